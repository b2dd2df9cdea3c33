// Units whose skill acts once, as soon as they are on the board. The resolution of the board doesn't wait for
// its animation.
#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

using Act = void(CardObjectUnit& unit, const SkillRow& settings);

class Arrival : public Skill {
 public:
  Arrival(CardObjectUnit& owner, const SkillRow& row, Act* act) : Skill(owner, row), act_(act) {}

  void Use(PausedResolution resolution) override {
    if (!isUsed) {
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

std::vector<CardObjectSpell*> spellsAround(const CardObjectUnit& unit) {
  std::vector<CardObjectSpell*> spells = unit.parentCell->debuffCards;
  // Ignores spells that have been removed from the board since the list was made.
  std::erase_if(spells, [](const CardObjectSpell* spell) { return !spell->parentCell; });
  return spells;
}

enum class Counted { taken, free };

// Raises all corners by the skill's amount for each taken or free cell in a list of the scene, such as
// `unitCells`.
template <std::vector<CardCell*> Scene::*cells, Counted counted>
void grow(CardObjectUnit& unit, const SkillRow& settings) {
  const auto isCounted = [](const CardCell* cell) {
    const bool isTaken = cell->childCard != nullptr;
    return isTaken == (counted == Counted::taken);
  };
  const int count = static_cast<int>(std::ranges::count_if(unit.game.scene.*cells, isCounted));
  const int bonus = settings.amount * count;
  if (bonus == 0) return;
  // A rule of these skills: if the unit returns to its hand, its new card has only the bonus as its corners.
  const Corners cornersInHand{bonus, bonus, bonus, bonus};
  unit.CacheParams(cornersInHand);  // stored in the unit until then
  unit.ChangeParams(bonus);         // adds the bonus to its present corners
}

template <EffectHandle (*showReward)(Game&, Point, int)>
void earn(CardObjectUnit& unit, const SkillRow&) {
  showReward(unit.game, unit.position(), unit.team);
}

}  // namespace

SkillPtr Idle(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit&, const SkillRow&) {});
}

// Skills that affect the spells within reach

SkillPtr IgnoreSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    bool ignoresAny = false;
    for (CardObjectSpell* spell : spellsAround(unit)) {
      if (spell->cardInfo->element == unit.cardInfo->element) continue;
      spell->immuneToDebuffUnits.push_back(&unit);
      ignoresAny = true;
    }
    if (ignoresAny) EffectAntimagicFlash(unit.game, unit.position());
  });
}

SkillPtr DispelSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    for (CardObjectSpell* spell : spellsAround(unit)) {
      EffectSpellSetup(*spell, spell->position());  // the spell bursts
      unit.game.scene.Remove(spell);
    }
  });
}

// Adds the power of these spells to the unit's corners. The spells stay on the board.
SkillPtr DevourSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    int powerOfOwnElement = 0;
    for (const CardObjectSpell* spell : spellsAround(unit)) {
      if (spell->cardInfo->element == unit.cardInfo->element) powerOfOwnElement += spell->params[0];
    }
    if (powerOfOwnElement > 0) unit.ChangeParams(powerOfOwnElement);
  });
}

// Replaces each spell around the unit by a tornado of the unit's side with the same power.
SkillPtr RecastSpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    for (CardObjectSpell* spell : spellsAround(unit)) {
      CardCell& cell = *spell->parentCell;
      const int power = spell->params[0];
      unit.game.scene.Remove(spell);
      MakeSpell(unit.game, "d_yellow_tornado", cell, unit.team, power);
    }
  });
}

// Skills that depend on the whole board

SkillPtr GrowByUnits(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, grow<&Scene::unitCells, Counted::taken>);
}

SkillPtr GrowByRoom(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, grow<&Scene::unitCells, Counted::free>);
}

SkillPtr GrowBySpells(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, grow<&Scene::supportCells, Counted::taken>);
}

SkillPtr GrowBySpellRoom(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, grow<&Scene::supportCells, Counted::free>);
}

// Rewards are only shown here; the server adds them after the battle.
SkillPtr EarnCoins(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    constexpr int coins = 10, spread = 36;
    FMath& random = unit.game.random;
    const auto randomOffset = [&] { return random.RandomInt(spread) * random.RandomSign(); };
    for (int coin = 0; coin < coins; ++coin) {
      const double dx = randomOffset(), dy = randomOffset();
      EffectGoldCoin(unit.game, unit.position() + Point{dx, dy}, coin, unit.team);
    }
  });
}

SkillPtr EarnCatalyst(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, earn<EffectCatalizator>);
}

SkillPtr EarnDiamond(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, earn<EffectDiamond>);
}

SkillPtr EarnScroll(CardObjectUnit& owner, const SkillRow& row) {
  return actingOnce(owner, row, earn<EffectScroll>);
}

}  // namespace battle
