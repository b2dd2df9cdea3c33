// battle [mode] [session.json]: plays a battle without the lobby, which it stands in for.
#include <cstdio>
#include <cstring>
#include <optional>

#include "host/hosted_battle.h"
#include "host/session_file.h"
#include "host/sessions.h"

namespace {

struct Arguments {
  std::string mode = "practice";
  std::string sessionFile;
  std::string picture;  // drawn without a display, after so many seconds
  double seconds = 3;
  int width = 1280, height = 720;
};

Arguments read(int count, char** words) {
  Arguments arguments;
  for (int i = 1; i < count; ++i) {
    const std::string word = words[i];
    if (word == "--picture" && i + 1 < count) {
      arguments.picture = words[++i];
      continue;
    }
    if (word == "--after" && i + 1 < count) {
      arguments.seconds = std::atof(words[++i]);
      continue;
    }
    if (word == "--size" && i + 1 < count) {
      std::sscanf(words[++i], "%dx%d", &arguments.width, &arguments.height);
      continue;
    }
    (word.ends_with(".json") ? arguments.sessionFile : arguments.mode) = word;
  }
  return arguments;
}

bridge::Session session(runtime::Application& application, const Arguments& arguments) {
  host::Sessions sessions(application);
  bridge::Session session = sessions.make(arguments.mode);
  if (!arguments.sessionFile.empty()) host::readSessionFile(arguments.sessionFile, session);
  if (session.gameMode == "replay" && session.replayContent.is_null()) {
    throw std::runtime_error("a replay needs a session file with \"replay_content\"");
  }
  sessions.drawPlayers(session);
  return session;
}

int play(runtime::Application& application, const bridge::Session& session) {
  host::WillingLobby lobby(application);
  std::optional<host::HostedBattle> battle(std::in_place, application, lobby, session);
  lobby.closed = [&] {
    battle.reset();
    application.quit();
  };
  // A desktop's stand-in for a phone's back key
  const auto forward = [&](bool down) {
    return [&application, down](const runtime::KeyEvent& key) {
      if (key.code == runtime::keyEscape) application.stage.key(runtime::keyBack, down);
    };
  };
  const auto pressed = application.stage.keyDown.add(forward(true));
  const auto released = application.stage.keyUp.add(forward(false));

  const int exitCode = application.run();
  battle.reset();
  application.turn();  // frees the battle while the lobby is still there
  return exitCode;
}

}  // namespace

int main(int count, char** words) {
  try {
    const Arguments arguments = read(count, words);
    runtime::Application application({.display = arguments.picture.empty()
                                                     ? runtime::Application::Display::window
                                                     : runtime::Application::Display::offscreen,
                                      .width = arguments.width,
                                      .height = arguments.height,
                                      .sound = true});
    std::optional<bridge::Session> given;
    given.emplace(session(application, arguments));
    runtime::DelayedCall picture;
    if (!arguments.picture.empty()) {
      picture = runtime::DelayedCall(application.timers, arguments.seconds * 1000, [&] {
        application.snapshot()->save(arguments.picture);
        application.quit();
      });
    }
    return play(application, *given);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "battle: %s\n", error.what());
    return 2;
  }
}
