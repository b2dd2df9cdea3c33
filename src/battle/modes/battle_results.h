// What the player reads at the end of a battle, and what the lobby hears.
#pragma once

#include <string>

namespace battle {

// Texts are keys of the text bank.
struct BattleResult {
  const char* type;
  bool victory;  // reported to the lobby
  const char* title;
  const char* text;
  const char* fullFieldText;  // when no unit cell is free; none: the same
};
const BattleResult& resultOf(const std::string& type);  // an unknown type reads like a defeat

}  // namespace battle
