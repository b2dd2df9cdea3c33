// What follows from a player's id, and is the same for everybody who sees the player: the avatar of players
// who haven't chosen one, and their world map.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform::StaticConfig {

// Addresses of avatars. Those that begin with "default://" name a picture in the game's own folder.
std::string GenerateDefaultAvatarUrl(std::string_view qvuid);
std::vector<std::string> AllDefaultAvatarUrls();  // all that `GenerateDefaultAvatarUrl` may return
// `avatarUrl` is the player's choice. "?" stands for the default avatar.
std::string GetAvatarUrl(std::string_view qvuid, std::string_view avatarUrl);
std::string GenerateBossAvatarUrl(std::string_view bossId);

std::uint32_t GenerateWorldMapSeed(std::string_view qvuid);  // up to 65535

}  // namespace platform::StaticConfig
