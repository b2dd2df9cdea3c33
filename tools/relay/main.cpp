// relay [port]: lets two `battle pvp` on this machine play each other.
#include <cstdio>
#include <cstdlib>

#include "host/sessions.h"
#include "relay.h"

int main(int count, char** words) {
  try {
    runtime::Application application({});
    host::Sessions sessions(application);
    Relay relay(static_cast<std::uint16_t>(count > 1 ? std::atoi(words[1]) : 7777),
                [&] { return sessions.make("pvp"); });
    std::printf("Listening on port %d\n", relay.port());
    std::fflush(stdout);
    while (true) relay.turn(-1);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "relay: %s\n", error.what());
    return 2;
  }
}
