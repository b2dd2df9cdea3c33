/*
 * Looks up how a battle's result is worded and shows it in a box. A text from the caller comes
 * first, then the text for a full field if no unit cell is free, then the usual one. The cells are
 * counted when the box opens, so a unit that has left the board before that no longer fills its
 * cell.
 */
#include "battle/modes/battle_results.h"

#include <array>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "bridge/lobby_connection.h"

namespace battle {

namespace {

using namespace bridge::result;

// clang-format off
constexpr std::array results{
    // type, victory, title, text, text on a full field
    BattleResult{DEFEAT, false, TextBank::BATTLE_RESULT_DEFEAT, TextBank::BATTLE_DEFEAT_TEXT,
                 TextBank::BATTLE_DEFEAT_FULL_FIELD_TEXT},
    BattleResult{VICTORY, true, TextBank::BATTLE_RESULT_VICTORY, TextBank::BATTLE_VICTORY_TEXT,
                 TextBank::BATTLE_VICTORY_FULL_FIELD_TEXT},
    BattleResult{DRAW, true, TextBank::BATTLE_RESULT_DRAW, TextBank::BATTLE_DRAW_TEXT,
                 TextBank::BATTLE_DRAW_FULL_FIELD_TEXT},
    BattleResult{ENEMY_RETREAT, true, TextBank::BATTLE_RESULT_ENEMY_RETREAT,
                 TextBank::BATTLE_ENEMY_RETREAT_TEXT, nullptr},
    BattleResult{LOST_CONNECTION, false, TextBank::BATTLE_RESULT_LOST_CONNECTION,
                 TextBank::BATTLE_LOST_CONNECTION_TEXT, nullptr},
    BattleResult{ENEMY_LOST_CONNECTION, false, TextBank::BATTLE_RESULT_ENEMY_LOST_CONNECTION,
                 TextBank::BATTLE_ENEMY_LOST_CONNECTION_TEXT, nullptr},
    BattleResult{AFK, false, TextBank::BATTLE_RESULT_DEFEAT,
                 TextBank::BATTLE_AUTO_DEFEAT, nullptr},
    BattleResult{ENEMY_AFK, true, TextBank::BATTLE_RESULT_VICTORY,
                 TextBank::BATTLE_ENEMY_AUTO_DEFEAT, nullptr},
    BattleResult{NOT_STARTED, false, TextBank::BATTLE_RESULT_LOST_CONNECTION,
                 TextBank::OPPONENT_NOT_LOADED, nullptr},
};
// clang-format on

}  // namespace

// Compares the characters, not the pointers. The row is static, so the reference stays valid.
const BattleResult& resultOf(const std::string& type) {
  for (const BattleResult& result : results) {
    if (result.type == type) return result;
  }
  // Relies on the defeat being the first row of the table.
  return results.front();  // a defeat
}

// On nine cells with five visible units of team 0 and four of team 1, `taken` is {5, 4} and `free`
// is 0, so the board is full. If one of these units is invisible, its cell counts as free. A board
// without cells counts as full.
UnitCells CountUnitCells(const Game& game) {
  UnitCells count;
  for (const CardCell* cell : game.scene.unitCells) {
    const CardObject* card = cell->childCard;
    const bool isTaken = card && card->visible && !card->isDestroyed;  // beaten units don't count
    if (isTaken) {
      ++count.taken[card->team];
    } else {
      ++count.free;
    }
  }
  return count;
}

void CloseQuestions(Game& game) {
  auto* toolBar = game.gui.GetWindow<WindowTools>();
  if (toolBar) toolBar->BlockAll();  // its buttons ask questions
  for (WindowPlask* box : game.gui.GetWindows<WindowPlask>()) {
    const bool isQuestion = !box->settings.isInfoPlask;     // has buttons for "yes" and "no"
    const bool offersToLeave = box->settings.isExitButton;  // while the player waits for the opponent
    if (isQuestion || offersToLeave) game.gui.CloseWindow(box);
  }
}

void OpenResultBox(Game& game, const std::string& type, const std::string& text,
                   std::function<void()> onClosed) {
  const BattleResult& result = resultOf(type);
  const bool isBoardFull = CountUnitCells(game).areFull();
  const char* usualText = result.text;  // a key of the text bank
  // The enemy's retreat, for example, has no text for a full field and keeps its usual one.
  if (isBoardFull && result.fullFieldText) usualText = result.fullFieldText;

  WindowPlask::Settings box;
  box.titleType = WindowPlask::titleTypeOf(type);
  box.titleText = game.Text(result.title);
  // `text` is shown as it is, while `usualText` still has to be looked up.
  box.descriptionText = text.empty() ? game.Text(usualText) : text;
  box.isInfoPlask = true;     // one button instead of yes and no
  box.useAutoclosing = true;  // after some seconds
  box.cancelCallback = std::move(onClosed);
  const auto* window = game.gui.OpenWindow<WindowPlask>(std::move(box));
  // Depends on the type, not on `victory`: a draw and the enemy's retreat are reported to the
  // lobby as victories, but get no fireworks.
  if (type == VICTORY) EffectFireworks(game, *window->backdrop);
}

}  // namespace battle
