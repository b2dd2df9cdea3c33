#include "platform/static_config.h"

#include "platform/login_platform.h"
#include "runtime/crypto.h"
#include "runtime/text.h"

namespace platform::StaticConfig {

std::span<const std::string_view> battlefieldsByLeague(unsigned league) {
  // Each league uses a range of this list: higher leagues leave out easier boards and add harder ones.
  static constexpr std::string_view boards[] = {
      "l1_one_three_one", "l1_morv_4x4",   "l1_morv_5x5", "l2_b52",       "l2_crossroad",
      "l2_spidy",         "l3_boobs",      "l3_lizard",   "l3_snowflake", "l4_flower",
      "l4_hashtag",       "l4_square_4x4", "l5_swiss"};
  struct Range {
    std::size_t first, count;
  };
  static constexpr Range rangesByLeague[] = {{0, 3}, {0, 6}, {0, 9}, {2, 10}, {3, 10}};
  if (league >= std::size(rangesByLeague)) return {};
  const Range& range = rangesByLeague[league];
  return std::span(boards).subspan(range.first, range.count);
}

std::string_view loginplatformIcon(std::uint32_t loginPlatform) {
  static constexpr std::pair<std::uint32_t, std::string_view> icons[] = {
      {LoginPlatform::STANDALONE, "asset_mc_standalone_icon"},
      {LoginPlatform::WEBSITE_EMAILPASSWORD, "asset_mc_standalone_icon"},
      {LoginPlatform::ODNOKLASSNIKI, "asset_mc_ok_icon"},
      {LoginPlatform::VKONTAKTE, "asset_mc_vkontakte_icon"},
      {LoginPlatform::FACEBOOK, "asset_mc_facebook_icon"},
      {LoginPlatform::STEAM, "asset_mc_steam_icon"},
      {LoginPlatform::MOYMIR, "asset_mc_mm_icon"},
      {LoginPlatform::KONGREGATE, "asset_mc_kg_icon"},
      {LoginPlatform::ANDROIDDEVICE, "asset_mc_gplocal_icon"},
      {LoginPlatform::GOOGLEPLAYGAMES, "asset_mc_googleplaygames_icon"},
      {LoginPlatform::APPLEDEVICE, "asset_mc_ioslocal_icon"},
      {LoginPlatform::IOSGAMECENTER, "asset_mc_gamecenter_icon"}};
  static_assert(std::size(icons) == LoginPlatform::NUM_PLATFORMS);
  for (const auto& [platform, icon] : icons) {
    if (platform == loginPlatform) return icon;
  }
  return "";
}

static constexpr unsigned numAvatars = 24;

// Returns the name of a picture, such as "avatar_elves_male_02.png".
std::string avatarFile(unsigned position) {
  // There are four groups of six pictures. Each has three pictures of women, then three of men.
  static constexpr const char* groups[] = {"alchemists", "elves", "mystics", "wizards"};
  const unsigned index = position % numAvatars;
  const std::string group = groups[index / 6];
  const unsigned positionInGroup = index % 6;
  const std::string sex = positionInGroup < 3 ? "female" : "male";
  const unsigned number = positionInGroup % 3 + 1;  // 1 to 3
  return "avatar_" + group + "_" + sex + "_0" + std::to_string(number) + ".png";
}

// Returns a number from 0 to 65535 that is always the same for the same text.
static std::uint32_t digestNumber(const std::string& text) {
  const std::string digest = runtime::md5(text);  // hexadecimal digits
  const std::string lastDigits = digest.substr(digest.size() - 4);
  return static_cast<std::uint32_t>(std::stoul(lastDigits, nullptr, /*base=*/16));
}

// Returns the picture of players who haven't chosen one. It is always the same for the same player.
std::string GenerateDefaultAvatarUrl(std::string_view qvuid) {
  const unsigned position = digestNumber(std::string(qvuid)) % numAvatars;
  return "default://" + avatarFile(position);
}

std::string GetAvatarUrl(std::string_view qvuid, std::string_view avatarUrl) {
  if (avatarUrl == "?") return GenerateDefaultAvatarUrl(qvuid);
  return std::string(avatarUrl);
}

std::string GenerateBossAvatarUrl(std::string_view bossId) { return "default://" + runtime::toLower(bossId); }

std::uint32_t GenerateWorldMapSeed(std::string_view qvuid) {
  return digestNumber("World map for" + std::string(qvuid));
}

}  // namespace platform::StaticConfig
