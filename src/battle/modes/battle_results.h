// The texts that the player reads at the end of a battle, and the result that is reported to the lobby.
#pragma once

#include <string>

namespace battle {

// Texts are keys of the text bank.
struct BattleResult {
  const char* type;
  bool victory;  // reported to the lobby
  const char* title;
  const char* text;
  const char* fullFieldText;  // if no unit cell is free; null: the same as `text`
};
const BattleResult& resultOf(const std::string& type);  // the row for a defeat if the type is unknown

}  // namespace battle
