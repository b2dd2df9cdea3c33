// Checks what the lobby has passed to the battle.
#pragma once

namespace bridge {
struct Session;
}

namespace battle {

// Throws an error if the session contains values with which no battle can be played.
void checkSession(const bridge::Session& session);

}  // namespace battle
