// Two kinds of platforms: the one that a player's identity comes from, and the store or website that the game
// runs in. Their numbers are unrelated. Their codes are sent to the server and stored in settings.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace platform {

struct LoginPlatform {
  enum : std::uint32_t {
    STANDALONE,
    WEBSITE_EMAILPASSWORD,
    ODNOKLASSNIKI,
    VKONTAKTE,
    FACEBOOK,
    STEAM,
    MOYMIR,
    KONGREGATE,
    ANDROIDDEVICE,
    GOOGLEPLAYGAMES,
    APPLEDEVICE,
    IOSGAMECENTER,
    NUM_PLATFORMS
  };
  static constexpr std::array<std::string_view, NUM_PLATFORMS> shortcodes{"se", "br", "ok", "vk", "fb", "sm",
                                                                          "mm", "kg", "gp", "ga", "io", "ce"};
  static_assert(!shortcodes.back().empty());

  // Symbols that mark the accounts of each platform; "" for an unknown platform
  static constexpr std::string_view iconOf(std::uint32_t platform) {
    return platform < NUM_PLATFORMS ? icons[platform] : "";
  }
  static constexpr std::array<std::string_view, NUM_PLATFORMS> icons{
      "asset_mc_standalone_icon", "asset_mc_standalone_icon",
      "asset_mc_ok_icon",         "asset_mc_vkontakte_icon",
      "asset_mc_facebook_icon",   "asset_mc_steam_icon",
      "asset_mc_mm_icon",         "asset_mc_kg_icon",
      "asset_mc_gplocal_icon",    "asset_mc_googleplaygames_icon",
      "asset_mc_ioslocal_icon",   "asset_mc_gamecenter_icon"};
  static_assert(!icons.back().empty());

  static constexpr std::uint32_t none = ~0u;
  // Finds a platform by its code. A suffix that begins with "_" is ignored.
  static constexpr std::uint32_t valueOf(std::string_view shortname) {
    const std::string_view code = shortname.substr(0, shortname.find('_'));
    const auto found = std::find(shortcodes.begin(), shortcodes.end(), code);
    if (found == shortcodes.end()) return none;
    return static_cast<std::uint32_t>(found - shortcodes.begin());
  }
};

struct ApplicationPlatform {
  enum : std::uint32_t {
    APPLEAPPSTORE,
    GOOGLEPLAY,
    AMAZONAPPSTORE,
    SAMSUNGAPPS,
    WINDOWSAPPSTORE,
    STEAM,
    STANDALONE,
    OK_RU,
    VK_COM,
    FACEBOOK_COM,
    MY_MAIL_RU,
    KONGREGATE_COM,
    STANDALONE_WEBBROWSER,
    NUM_PLATFORMS
  };
  static constexpr std::array<std::string_view, NUM_PLATFORMS> shortcodes{
      "io", "gp", "am", "sa", "wi", "sm", "se", "ok", "vk", "fb", "mm", "kg", "br"};
  static_assert(!shortcodes.back().empty());
};

// How a player came to the game
struct ReferrerType {
  enum : std::uint32_t { UNKNOWN, FEED, INVITATION, USER_APPS, CATALOG, FEATURED, ADVERTISING, CROSSPROMO };
};

}  // namespace platform
