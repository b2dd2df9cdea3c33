// Connects two battles that play each other.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "host/sessions.h"
#include "relay.h"

static constexpr char help[] =
    "relay [PORT]  connects two `build/battle pvp` on this machine for a duel; they expect port 7777, the default\n";

// Leaves only by an exception, such as the one that Relay's constructor throws when the port is
// taken.
static void runRelay(std::uint16_t port) {
  runtime::Application application({});
  host::Sessions sessions(application);
  // Called when both modules have sent their greeting, so each duel gets its own session. Refers
  // to `sessions`, which must outlive the relay.
  const auto makeSession = [&] { return sessions.make("pvp"); };
  Relay relay(port, makeSession);
  std::printf("Listening on port %d\n", relay.port());
  // The loop below never ends, so a pipe's reader might otherwise wait for this line forever.
  std::fflush(stdout);
  constexpr int forever = -1;  // until a message arrives
  while (true) relay.turn(forever);
}

int main(int count, char** words) {
  const std::string argument = count > 1 ? words[1] : "7777";
  if (argument == "--help") {
    std::fputs(help, stdout);
    return 0;
  }
  const int port = std::atoi(argument.c_str());  // 0 if it isn't a number
  // Checked before the cast to 16 bits, which would turn 65537 into 1. Relay would take 0 as any
  // free port.
  const bool isValid = port > 0 && port <= 65535;
  if (!isValid) {
    std::fputs(help, stderr);
    return 2;
  }

  try {
    runRelay(static_cast<std::uint16_t>(port));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "relay: %s\n", error.what());
    return 2;
  }
}
