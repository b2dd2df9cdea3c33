// The accounts with which the player can log in on this device: its own, or those of social networks.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/social_network.h"

namespace lobby {

class Client;

struct UserAccountBundle {
  std::string title;
  std::shared_ptr<platform::ILoginPlatformAPI> login_api;
  std::shared_ptr<platform::ISocialNetworkAPI> social_api;
  std::string community_uri;  // the game's page in the account's social network, or ""
};

// Returns the accounts that this device supports, its own first.
std::vector<UserAccountBundle> accountsOfDevice(Client& client);

// Returns the accounts in the order in which they are tried at the game's start, beginning with the one that
// the player last chose in the settings. The device's own is always included, since it never rejects players.
std::vector<const UserAccountBundle*> accountsToTry(const std::vector<UserAccountBundle>& accounts,
                                                    const std::string& last_account_id);

}  // namespace lobby
