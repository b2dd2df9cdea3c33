#include "battle/cards/debuffs.h"

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/sound_manager.h"

namespace battle {

void Debuffs::Debuff(int value, const std::string& element, Done callback) {
  constexpr double delay = 500;  // milliseconds
  if (!unit_.isDestroyed) inflictedDebuffs_[element] = true;
  const auto takeEffect = [this, value, callback] {
    if (!unit_.isDestroyed) TakeEffect(value);
    callback();
  };
  unit_.game.after(delay, takeEffect);
}

void Debuffs::TakeEffect(int value) {
  LowerCorners(value);
  const CardCell* cell = unit_.parentCell;
  if (!cell) return;  // the unit is flying off the board
  Game& game = unit_.game;
  EffectCornerBuff(game, cell->position(), CornerChange::drop);
  EffectDebuff(game, cell->position());
  game.sounds.PlaySound("debuff_count_new");
  unit_.UpdateParamsTexts();
}

// If Debuff is still waiting for its delay, the corners rise now and fall back afterwards, so the result is
// the same.
void Debuffs::RemoveDebuff(int value, const std::string& element) {
  if (unit_.isDestroyed) return;
  inflictedDebuffs_[element] = false;
  LowerCorners(-value);  // raises them

  const bool isEffectShown = unit_.parentCell && !unit_.game.isRestarted;  // restarted replays don't show it
  if (isEffectShown) EffectCornerBuff(unit_.game, unit_.parentCell->position(), CornerChange::rise);
  unit_.UpdateParamsTexts();
}

void Debuffs::LowerCorners(int value) {
  const Corners inAllCorners{value, value, value, value};
  if (!debuffValues_) debuffValues_ = Corners{};
  SubtractCorners(unit_.params, inAllCorners);
  AddCorners(*debuffValues_, inAllCorners);  // RemoveAllDebuffs gives them back
}

void Debuffs::RemoveAllDebuffs() {
  for (CardObjectSpell* spell : unit_.game.scene.spells) std::erase(spell->debuffedUnits, &unit_);
  for (auto& [element, isInflicted] : inflictedDebuffs_) isInflicted = false;
  if (!debuffValues_) return;
  AddCorners(unit_.params, *debuffValues_);
  debuffValues_->fill(0);
  unit_.UpdateParamsTexts();
}

}  // namespace battle
