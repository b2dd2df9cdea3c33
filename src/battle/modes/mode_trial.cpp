#include "battle/modes/mode_trial.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/text_bank.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr double openingPause = 2000;  // milliseconds before the first banner

}  // namespace

// Called when the board's cells and the HUD are complete.
void ModeTrial::Start() {
  isPlayerTurn = false;  // until the opening banner has gone
  ModeBase::Start();
  PrepareBoard();
  game.after(openingPause, [this] { AnnounceAttack(); });
}

void ModeTrial::AnnounceAttack() { Announce(game.Text(TextBank::MODE_TITAN_BATTLE)); }

CardObjectUnit& ModeTrial::PutOnBoard(const CardInfo& info, CardCell& cell) {
  auto* unit = game.make<CardObjectUnit>(info, cell.x, cell.y, cell.team);
  unit->TakeCell(cell);
  game.scene.Add(unit, game.scene.unitsContainer);
  unit->SetupInCell({.silent = true, .calcImmediately = false});  // the units don't fight yet
  return *unit;
}

const CardInfo* ModeTrial::RandomUnit(int team) const {
  const std::vector<const CardInfo*>& units = game.side(team).deck()[CardInfo::ID_FIGHTER];
  if (units.empty()) return nullptr;
  return units[game.random.RandomIndex(units.size())];
}

}  // namespace battle
