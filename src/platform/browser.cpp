#include "platform/browser.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

extern char** environ;

namespace platform {

bool openInBrowser(const std::string& address) {
  const bool isWebAddress = address.starts_with("https://") || address.starts_with("http://");
  if (!isWebAddress) return false;

  // setsid detaches the browser, so that the game doesn't have to wait for its end.
  std::string words[] = {"setsid", "--fork", "xdg-open", address};
  char* arguments[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(), nullptr};

  // The game has inherited locks from `./run` that mark it as running. The browser mustn't inherit them.
  constexpr int firstInherited = 3;  // after the three standard streams
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, firstInherited);
  pid_t child;
  const bool isStarted = posix_spawnp(&child, arguments[0], &files, nullptr, arguments, environ) == 0;
  posix_spawn_file_actions_destroy(&files);
  if (!isStarted) return false;

  int status = 0;
  const bool hasEnded = waitpid(child, &status, 0) == child;
  return hasEnded && status == 0;
}

}  // namespace platform
