// The possible results of a battle, and how the player gets to know them.
#pragma once

#include <array>
#include <functional>
#include <string>

namespace battle {

class Game;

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

struct UnitCells {
  int free = 0;
  std::array<int, 2> taken{};  // by the units of each side
  bool areFull() const { return free == 0; }
};
UnitCells CountUnitCells(const Game& game);

// To be called at the end of a battle: closes open questions, such as whether to retreat, and blocks new
// ones.
void CloseQuestions(Game& game);
// Shows the result in a box. Calls `onClosed` when the player closes it, or after some seconds. If `text` is
// empty, the player reads the result's usual text.
void OpenResultBox(Game& game, const std::string& type, const std::string& text,
                   std::function<void()> onClosed);

}  // namespace battle
