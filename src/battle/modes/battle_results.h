// The possible results of a battle, and the box that shows them to the player.
#pragma once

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

// Calls `onClosed` when the player closes the box, or after some seconds. If `text` is empty, the player
// reads the result's usual text.
void OpenResultBox(Game& game, const std::string& type, const std::string& text, bool isBoardFull,
                   std::function<void()> onClosed);

}  // namespace battle
