#include "platform/google_play_games_api.h"

#include <nlohmann/json.hpp>

#include "platform/login_platform.h"
#include "platform/static_config.h"

namespace platform {

std::uint32_t GooglePlayGamesAPI::loginPlatform() const { return LoginPlatform::GOOGLEPLAYGAMES; }

// Returns the profile of the player who is logged in. Asks the device each time instead of caching the
// profile, since a different player may have logged in.
std::optional<SocialNetworkUser> GooglePlayGamesAPI::viewer() {
  const runtime::Record profile = backend_.loggedIn();
  if (!profile.is_object()) return std::nullopt;

  SocialNetworkUser user;
  user.uid = runtime::toText(runtime::member(profile, "id"));
  user.first_name = runtime::toText(runtime::member(profile, "name"));
  user.setPicture(StaticConfig::GenerateDefaultAvatarUrl(user.uid));
  return user;
}

// Returns the player's id; not set if nobody is logged in.
std::optional<std::string> GooglePlayGamesAPI::userLoggedIn() {
  const std::optional<SocialNetworkUser> user = viewer();  // the player who is logged in
  if (!user) return std::nullopt;
  return user->uid;
}

void GooglePlayGamesAPI::requestUserLoggedIn(UserCallback answer) { answer(viewer()); }

}  // namespace platform
