#include "platform/static_config.h"

#include "platform/login_platform.h"
#include "runtime/bytes.h"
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
  const auto [first, count] = rangesByLeague[league];
  return std::span(boards).subspan(first, count);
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

std::string avatarFile(unsigned position) {
  // Each group has three pictures of women, then three of men.
  static constexpr const char* groups[] = {"alchemists", "elves", "mystics", "wizards"};
  const unsigned group = position % 24 / 6, positionInGroup = position % 6;
  const bool isFemale = positionInGroup < 3;
  const unsigned number = positionInGroup % 3 + 1;
  return std::string("avatar_") + groups[group] + (isFemale ? "_female_0" : "_male_0") +
         std::to_string(number) + ".png";
}

// The last four hexadecimal digits of the text's digest, as a number
static std::uint32_t digestNumber(const std::string& text) {
  const std::string digest = runtime::md5(text);
  return static_cast<std::uint32_t>(std::stoul(digest.substr(digest.size() - 4), nullptr, 16));
}

std::string GenerateDefaultAvatarUrl(std::string_view qvuid) {
  return "default://" + avatarFile(digestNumber(std::string(qvuid)) % 24);
}

std::string GetAvatarUrl(std::string_view qvuid, std::string_view avatar_url) {
  return avatar_url == "?" ? GenerateDefaultAvatarUrl(qvuid) : std::string(avatar_url);
}

std::string GenerateBossAvatarUrl(std::string_view boss_id) {
  return "default://" + runtime::toLower(boss_id);
}

std::uint32_t GenerateWorldMapSeed(std::string_view qvuid) {
  return digestNumber("World map for" + std::string(qvuid));
}

}  // namespace platform::StaticConfig
