/*
 * Builds the list of accounts that the device offers, and the order in which a login tries them.
 * An account pairs an object that logs in with one that gives access to the social network.
 * `accountsOfDevice` puts the device's own account first, and `accountsToTry` relies on this when
 * it takes the front of the list as its fallback. The order consists of pointers into that list,
 * so the list has to outlive it and must not grow or shrink meanwhile.
 */
#include "lobby/start/login_accounts.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "platform/device_account.h"
#include "platform/facebook_mobile_api.h"
#include "platform/google_play_games_api.h"
#include "platform/login_platform.h"
#include "platform/steam_social_api.h"
#include "platform/vkontakte_mobile_api.h"

namespace lobby {

using platform::ApplicationPlatform;
using platform::LoginPlatform;
using runtime::Record;

// Creates the connection to Steam's friends, with the services of the client that it uses.
static std::shared_ptr<platform::SteamSocialAPI> steamNetwork(Client& client) {
  const auto precache = [&client](const std::string& address, const runtime::PicturePtr& picture) {
    client.gui.images.PrecacheImage(address, picture);
  };
  // The server is passed as a function, so each use gets the transport that the client has at that
  // moment, not the one from the time of creation. Both lambdas refer to the client, which
  // therefore has to outlive this object.
  return std::make_shared<platform::SteamSocialAPI>(
      platform::SteamSocialAPI::Services{.backend = client.device,
                                         .extension = client.extension(),
                                         .http = client.web,
                                         .imageCache = client.config.IMAGE_CACHE_BASE,
                                         .server = [&client] { return client.server.transport; },
                                         .precache = precache});
}

// Returns the device's own account or, on Steam, the player's account there.
static UserAccountBundle deviceAccount(Client& client) {
  const core::Language& language = client.language;
  const std::string device_id = client.device.UIDSource();
  UserAccountBundle account;
  account.title = language.tr("Локальный", "Local Device");

  // On Steam, neither the device's id nor a device user goes into the account.
  const bool is_on_steam = client.device.appPlatform() == ApplicationPlatform::STEAM;
  if (is_on_steam) {
    account.social_api = steamNetwork(client);
    const Record proof = runtime::member(client.device.loggedIn(), "proof");  // of the player's identity
    account.login_api = std::make_shared<platform::AutoLoginPlatformAPI>(LoginPlatform::STEAM, proof);
    return account;
  }

  const std::string player(language.tr("Игрок", "Player"));
  account.social_api = std::make_shared<platform::DummySocialAPI>(platform::deviceUser(device_id, player));
  const bool is_android = client.device.os() == platform::OS::ANDROID;
  // Every system other than Android counts as an Apple device here.
  const std::uint32_t login_platform = is_android ? LoginPlatform::ANDROIDDEVICE : LoginPlatform::APPLEDEVICE;
  account.login_api =
      std::make_shared<platform::AutoLoginPlatformAPI>(login_platform, platform::deviceProof(device_id));
  return account;
}

std::vector<UserAccountBundle> accountsOfDevice(Client& client) {
  std::vector<UserAccountBundle> accounts{deviceAccount(client)};
  // On other systems, including Steam's, the list ends with the device's own account.
  if (client.device.os() != platform::OS::ANDROID) return accounts;

  const core::Language& language = client.language;
  const auto google = std::make_shared<platform::GooglePlayGamesAPI>(client.device);
  const auto vkontakte = std::make_shared<platform::VkontakteMobileAPI>(client.extension(), client.config);
  const auto facebook = std::make_shared<platform::FacebookMobileAPI>(client.extension(), client.config,
                                                                      std::string(language.code()));
  const std::string vkontakte_title(language.tr("ВКонтакте", "VKontakte"));
  const std::string& vkontakte_page = client.config.VK_GROUP_URL;

  // Each of these objects implements both parts of an account, the login and the social network.
  accounts.push_back({"Google", google, google, /*community_uri=*/""});
  accounts.push_back({vkontakte_title, vkontakte, vkontakte, vkontakte_page});
  accounts.push_back({"Facebook", facebook, facebook, /*community_uri=*/""});
  return accounts;
}

std::vector<const UserAccountBundle*> accountsToTry(const std::vector<UserAccountBundle>& accounts,
                                                    const std::string& last_account_id) {
  std::vector<const UserAccountBundle*> order;
  // Adds nothing if the device has no account of this platform, so the calls below need no check
  // of the system.
  const auto add = [&](std::uint32_t platform, bool only_if_logged_in) {
    for (const UserAccountBundle& account : accounts) {
      if (account.login_api->loginPlatform() != platform) continue;
      if (only_if_logged_in && !account.social_api->userLoggedIn()) continue;
      order.push_back(&account);
    }
  };
  // Facebook and VKontakte are tried only if the player is logged in there already. Google is
  // tried in any case.
  add(LoginPlatform::FACEBOOK, /*only_if_logged_in=*/true);
  add(LoginPlatform::VKONTAKTE, /*only_if_logged_in=*/true);
  add(LoginPlatform::GOOGLEPLAYGAMES, /*only_if_logged_in=*/false);
  // Needs a list that isn't empty.
  order.push_back(&accounts.front());

  // The account that the player last chose in the settings moves to the front.
  const std::uint32_t last_platform = LoginPlatform::valueOf(last_account_id);
  const auto was_chosen_last = [last_platform](const UserAccountBundle* account) {
    return account->login_api->loginPlatform() == last_platform;
  };
  // Searches only the accounts chosen above. If the last one was Facebook but the player has
  // logged out there, it isn't found and the order stays as it is.
  const auto last_chosen = std::find_if(order.begin(), order.end(), was_chosen_last);
  if (last_chosen != order.end()) {
    // Copies the pointer first, because `erase` invalidates the iterator. The others keep their
    // order: with Google chosen last, Facebook, Google, device becomes Google, Facebook, device.
    const UserAccountBundle* account = *last_chosen;
    order.erase(last_chosen);
    order.insert(order.begin(), account);
  }
  return order;
}

}  // namespace lobby
