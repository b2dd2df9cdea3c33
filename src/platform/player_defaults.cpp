#include "platform/player_defaults.h"

#include "runtime/crypto.h"
#include "runtime/text.h"

namespace platform::StaticConfig {

static constexpr unsigned numAvatars = 24;

// Returns the name of a picture, such as "avatar_elves_male_02.png". `index` is less than `numAvatars`.
static std::string avatarFile(unsigned index) {
  // There are four groups of six pictures. Each has three pictures of women, then three of men.
  static constexpr const char* groups[] = {"alchemists", "elves", "mystics", "wizards"};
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
  const unsigned index = digestNumber(std::string(qvuid)) % numAvatars;
  return "default://" + avatarFile(index);
}

std::vector<std::string> AllDefaultAvatarUrls() {
  std::vector<std::string> urls;
  for (unsigned index = 0; index < numAvatars; ++index) urls.push_back("default://" + avatarFile(index));
  return urls;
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
