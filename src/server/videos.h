// Videos that players watch for a reward: emeralds, catalysts, scrolls, bosscoins or raids. Each costs a
// point, and these regenerate slowly.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Player;

void startVideo(Player& player, const std::string& reward);

// When the video has ended, this is reported like a payment for this product, within a day.
inline constexpr char watchedVideo[] = "video";
// Ends the video that the player has started, and returns the type of its reward, such as "emeralds".
runtime::Record endVideo(Player& player);

}  // namespace server
