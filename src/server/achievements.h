// Achievements, such as a hundred duels. Each category has several, with higher and higher thresholds, which
// the rules set. The player's record marks those that were reached.
#pragma once

#include <cstdint>
#include <string_view>

namespace server {

class Player;

// Called when a statistic that counts for achievements has reached `total`.
void markAchievements(Player& player, std::string_view statistic, std::uint32_t total);
// Called when a building was upgraded: the builder's achievements need a level that all mines have reached.
void markBuilderAchievements(Player& player);

}  // namespace server
