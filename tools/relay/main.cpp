// Connects two battles that play each other.
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "host/sessions.h"
#include "relay.h"

static constexpr char help[] =
    "relay [PORT]  connects two `build/battle pvp` on this machine for a duel; they expect port 7777, the default\n";

int main(int count, char** words) {
  const int port = count > 1 ? std::atoi(words[1]) : 7777;
  if (port <= 0 || port > 65535) {
    const bool asksForHelp = std::string_view(words[1]) == "--help";
    std::fputs(help, asksForHelp ? stdout : stderr);
    return asksForHelp ? 0 : 2;
  }
  try {
    runtime::Application application({});
    host::Sessions sessions(application);
    Relay relay(static_cast<std::uint16_t>(port), [&] { return sessions.make("pvp"); });
    std::printf("Listening on port %d\n", relay.port());
    std::fflush(stdout);
    constexpr int forever = -1;
    while (true) relay.turn(forever);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "relay: %s\n", error.what());
    return 2;
  }
}
