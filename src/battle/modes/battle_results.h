// The texts that the player reads at the end of a battle, and the result that is reported to the lobby.
#pragma once

#include <string>

namespace battle {

// `title`, `text` and `fullFieldText` are keys of the text bank.
struct BattleResult {
  const char* type;
  bool victory;  // reported to the lobby
  const char* title;
  const char* text;
  // Shown instead of `text` if the battle has ended with no free unit cell. If it is null, `text` is always
  // shown.
  const char* fullFieldText;
};
const BattleResult& resultOf(const std::string& type);  // the row for a defeat if the type is unknown

}  // namespace battle
