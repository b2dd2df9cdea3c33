// The identity of a computer on which the game runs. It determines the player, so it must never change.
#pragma once

#include <filesystem>
#include <string>

namespace platform {

// Returns the identity in this file, which is created at the first start. If the file can't be read, throws
// std::runtime_error with its name, because a new identity would be a different player.
std::string readOrCreateIdentity(const std::filesystem::path& file);

}  // namespace platform
