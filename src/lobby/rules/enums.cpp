#include "lobby/rules/enums.h"

#include <algorithm>

#include "bridge/lobby_connection.h"
#include "runtime/log.h"

namespace lobby {

namespace result = bridge::result;

std::uint32_t CardElementType::CounterElement(std::uint32_t id) {
  ASSERT(id < MAX_ELEMENTS, std::to_string(id).c_str());
  if (id == FIRE) return WATER;
  if (id == WATER) return FIRE;
  if (id == EARTH) return AIR;
  return EARTH;
}

core::Text CardSubtierType::CategoryName(std::uint32_t subtier) {
  static constexpr std::array<core::Text, 5> names{{{"Карты Боссов", "Boss Cards"},
                                                    {"Карты Портала", "Portal Cards"},
                                                    {"Карты Фракции", "Faction Cards"},
                                                    {"Карты Лояльности", "Loyalty Cards"},
                                                    {"Карты Событий", "Event Cards"}}};
  static_assert(names.size() == SUBTIER_EVENT - SUBTIER_BOSS + 1);
  const bool is_tierless = subtier >= SUBTIER_BOSS && subtier <= SUBTIER_EVENT;
  if (!is_tierless) return {};
  return names[subtier - SUBTIER_BOSS];
}

std::string_view DuelResultType::fromServer(std::string_view code, std::uint32_t my_index) {
  struct Outcome {
    std::string_view code;
    std::array<std::string_view, 2> results;  // for the first player and for the second
  };
  static constexpr Outcome outcomes[] = {
      {"P1_VICTORY", {result::VICTORY, result::DEFEAT}},
      {"P2_VICTORY", {result::DEFEAT, result::VICTORY}},
      {"P1_GONE", {result::LOST_CONNECTION, result::ENEMY_LOST_CONNECTION}},
      {"P2_GONE", {result::ENEMY_LOST_CONNECTION, result::LOST_CONNECTION}},
      {"P1_RETREAT", {result::RETREAT, result::ENEMY_RETREAT}},
      {"P2_RETREAT", {result::ENEMY_RETREAT, result::RETREAT}},
      {"DRAW", {result::DRAW, result::DRAW}},
      {"NOT_STARTED", {result::NOT_STARTED, result::NOT_STARTED}},
      {"P1_AFK", {result::AFK, result::ENEMY_AFK}},
      {"P2_AFK", {result::ENEMY_AFK, result::AFK}},
  };
  const auto outcome = std::ranges::find(outcomes, code, &Outcome::code);
  if (outcome == std::end(outcomes)) return "";
  if (my_index > 1) return "";  // duels have only two players
  return outcome->results[my_index];
}

bool DuelResultType::isVictory(std::string_view duel_result) {
  // A player also wins if the opponent leaves or does nothing.
  return duel_result == result::VICTORY || duel_result == result::ENEMY_LOST_CONNECTION ||
         duel_result == result::ENEMY_RETREAT || duel_result == result::ENEMY_AFK;
}

}  // namespace lobby
