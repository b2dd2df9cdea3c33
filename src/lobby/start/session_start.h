// What a login does with the player's data, before the views show them.
#pragma once

#include "platform/social_network_user.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// Replaces the session of the previous login. Throws if the data are invalid; then nothing has changed.
void beginSession(Client& client, const platform::SocialNetworkUser& me, const runtime::Record& data);

// Sets up what depends on the new session: the player's settings and name, the prices, and analytics. If
// there is a newer version of the game, the player may choose to update.
void applySession(Client& client, const platform::SocialNetworkUser& me);

}  // namespace lobby
