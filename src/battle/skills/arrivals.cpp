// Units whose skill acts once, as soon as they are on the board. The resolution of the board doesn't wait for
// its animation.
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/created_cards.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

// What the skill does. `settings` are the parameters of its card.
using Act = void(CardObjectUnit& unit, const SkillRow& settings);

class Arrival : public Skill {
 public:
  Arrival(CardObjectUnit& owner, const SkillRow& row, Act* act) : Skill(owner, row), act_(act) {}

  // Called each time that the board is resolved. The skill only acts the first time.
  void Use(PausedResolution resolution) override {
    if (!isUsed()) {
      MarkUsed();
      act_(*owner(), settings);
    }
    resolution.continueWithNextSkill();
  }

 private:
  Act* const act_;
};

SkillPtr actingOnce(CardObjectUnit& owner, const SkillRow& row, Act* act) {
  return std::make_unique<Arrival>(owner, row, act);
}

void doNothing(CardObjectUnit&, const SkillRow&) {}

// Spells

// Returns the spells that reach the unit's cell.
std::vector<CardObjectSpell*> spellsAround(const CardObjectUnit& unit) {
  std::vector<CardObjectSpell*> spells;
  for (CardObjectSpell* spell : unit.parentCell->debuffCards) {
    const bool isOnBoard = spell->parentCell != nullptr;  // it may have been removed since the list was made
    if (isOnBoard) spells.push_back(spell);
  }
  return spells;
}

// The spells around the unit don't weaken it. Those of its own element never do.
void ignoreSpells(CardObjectUnit& unit, const SkillRow&) {
  bool ignoresAny = false;
  for (CardObjectSpell* spell : spellsAround(unit)) {
    const bool isHarmless = spell->cardInfo->element == unit.cardInfo->element;
    if (isHarmless) continue;
    spell->immuneToDebuffUnits.push_back(&unit);
    ignoresAny = true;
  }
  if (ignoresAny) EffectAntimagicFlash(unit.game, unit.position());
}

// Removes the spells around the unit from the board.
void dispelSpells(CardObjectUnit& unit, const SkillRow&) {
  for (CardObjectSpell* spell : spellsAround(unit)) {
    EffectSpellSetup(*spell, spell->position());  // the spell bursts
    unit.game.scene.Remove(spell);
  }
}

// Adds the power of the spells around the unit to its corners, if they are of its element. They stay on the
// board.
void devourSpells(CardObjectUnit& unit, const SkillRow&) {
  int gain = 0;
  for (const CardObjectSpell* spell : spellsAround(unit)) {
    const bool isOfOwnElement = spell->cardInfo->element == unit.cardInfo->element;
    const int power = spell->params[0];
    if (isOfOwnElement) gain += power;
  }
  if (gain > 0) unit.ChangeParams(gain);
}

// Replaces each spell around the unit by a tornado of the unit's side with the same power.
void recastSpells(CardObjectUnit& unit, const SkillRow&) {
  for (CardObjectSpell* spell : spellsAround(unit)) {
    CardCell& cell = *spell->parentCell;
    const int power = spell->params[0];
    unit.game.scene.Remove(spell);
    MakeSpell(unit.game, "d_yellow_tornado", cell, unit.team, power);
  }
}

// Growth

int countTaken(const std::vector<CardCell*>& cells) {
  int taken = 0;
  for (const CardCell* cell : cells) {
    if (cell->childCard) ++taken;
  }
  return taken;
}

int countFree(const std::vector<CardCell*>& cells) {
  return static_cast<int>(cells.size()) - countTaken(cells);
}

// Adds the bonus to all corners of the unit.
void growBy(CardObjectUnit& unit, int bonus) {
  if (bonus == 0) return;
  // A rule of these skills: if the unit returns to its hand, its new card has only the bonus as its corners.
  const Corners cornersInHand{bonus, bonus, bonus, bonus};
  unit.CacheParams(cornersInHand);  // stored in the unit until then
  unit.ChangeParams(bonus);         // adds the bonus to its present corners
}

void growByUnits(CardObjectUnit& unit, const SkillRow& settings) {
  const int unitsOnBoard = countTaken(unit.game.scene.unitCells);
  growBy(unit, settings.amount * unitsOnBoard);
}

void growByRoom(CardObjectUnit& unit, const SkillRow& settings) {
  const int freeCells = countFree(unit.game.scene.unitCells);
  growBy(unit, settings.amount * freeCells);
}

void growBySpells(CardObjectUnit& unit, const SkillRow& settings) {
  const int spellsOnBoard = countTaken(unit.game.scene.supportCells);
  growBy(unit, settings.amount * spellsOnBoard);
}

void growBySpellRoom(CardObjectUnit& unit, const SkillRow& settings) {
  const int freeCells = countFree(unit.game.scene.supportCells);
  growBy(unit, settings.amount * freeCells);
}

// Rewards. They are only shown here; the server adds them after the battle.

// Ten coins appear on the unit, and fly to the screen corner of its side.
void showCoins(CardObjectUnit& unit, const SkillRow&) {
  RandomNumbers& random = unit.game.random;
  constexpr int greatestDistance = 36;  // of a coin from the unit's centre, on each axis
  const auto randomDistance = [&] { return random.RandomInt(greatestDistance) * random.RandomSign(); };
  constexpr int coins = 10;
  for (int coin = 0; coin < coins; ++coin) {
    const double dx = randomDistance();
    const double dy = randomDistance();
    const Point place = unit.position() + Point{dx, dy};
    EffectGoldCoin(unit.game, place, /*num=*/coin, unit.team);  // only the first coin (0) sparkles
  }
}

void showCatalyst(CardObjectUnit& unit, const SkillRow&) {
  EffectCatalizator(unit.game, unit.position(), unit.team);
}

void showDiamond(CardObjectUnit& unit, const SkillRow&) {
  EffectDiamond(unit.game, unit.position(), unit.team);
}

void showScroll(CardObjectUnit& unit, const SkillRow&) {
  EffectScroll(unit.game, unit.position(), unit.team);
}

}  // namespace

SkillPtr Idle(CardObjectUnit& owner, const SkillRow& row) { return actingOnce(owner, row, doNothing); }

SkillPtr IgnoreSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, ignoreSpells);
}

SkillPtr DispelSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, dispelSpells);
}

SkillPtr DevourSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, devourSpells);
}

SkillPtr RecastSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, recastSpells);
}

SkillPtr GrowByUnits(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, growByUnits);
}

SkillPtr GrowByRoom(CardObjectUnit& owner, const SkillRow& row) { return actingOnce(owner, row, growByRoom); }

SkillPtr GrowBySpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, growBySpells);
}

SkillPtr GrowBySpellRoom(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, growBySpellRoom);
}

SkillPtr EarnCoins(CardObjectUnit& owner, const SkillRow& row) { return actingOnce(owner, row, showCoins); }

SkillPtr EarnCatalyst(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, showCatalyst);
}

SkillPtr EarnDiamond(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, showDiamond);
}

SkillPtr EarnScroll(CardObjectUnit& owner, const SkillRow& row) { return actingOnce(owner, row, showScroll); }

}  // namespace battle
