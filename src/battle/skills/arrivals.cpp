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

using SkillPtr = std::unique_ptr<Skill>;
using Act = void(CardObjectUnit& unit, const SkillRow& row);

class Arrival : public Skill {
 public:
  Arrival(CardObjectUnit& owner, const SkillRow& row, Act* act) : Skill(owner, row), act_(act) {}

  void Use(PausedResolution resolution) override {
    if (!isUsed) {
      MarkUsed();
      act_(*owner(), row);
    }
    resolution.resume();
  }

 private:
  Act* const act_;
};

SkillPtr once(CardObjectUnit& owner, const SkillRow& row, Act* act) {
  return std::make_unique<Arrival>(owner, row, act);
}

std::vector<CardObjectSpell*> spellsAround(const CardObjectUnit& unit) {
  std::vector<CardObjectSpell*> spells = unit.parentCell->debuffCards;
  // Ignores spells that have been removed from the board since the list was made.
  std::erase_if(spells, [](const CardObjectSpell* spell) { return !spell->parentCell; });
  return spells;
}

template <std::vector<CardCell*> Scene::*cells, bool taken>
void grow(CardObjectUnit& unit, const SkillRow& row) {
  const int bonus =
      row.amount * static_cast<int>(std::ranges::count_if(unit.game.scene.*cells, [](const CardCell* cell) {
        return (cell->childCard != nullptr) == taken;
      }));
  if (bonus == 0) return;
  unit.CacheParams({bonus, bonus, bonus, bonus});
  unit.ChangeParams(bonus);
}

template <EffectHandle (*reward)(Game&, Point, int)>
void earn(CardObjectUnit& unit, const SkillRow&) {
  reward(unit.game, unit.position(), unit.team);
}

}  // namespace

SkillPtr Idle(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit&, const SkillRow&) {});
}

// Skills that affect the spells within reach

SkillPtr IgnoreSpells(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    bool isAny = false;
    for (CardObjectSpell* spell : spellsAround(unit)) {
      if (spell->cardInfo->element == unit.cardInfo->element) continue;
      spell->immuneToDebuffUnits.push_back(&unit);
      isAny = true;
    }
    if (isAny) EffectAntimagicFlash(unit.game, unit.position());
  });
}

SkillPtr DispelSpells(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    for (CardObjectSpell* spell : spellsAround(unit)) {
      EffectSpellSetup(*spell, spell->position());
      unit.game.scene.Remove(spell);
    }
  });
}

SkillPtr DevourSpells(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    int power = 0;
    for (const CardObjectSpell* spell : spellsAround(unit)) {
      if (spell->cardInfo->element == unit.cardInfo->element) power += spell->params[0];
    }
    if (power > 0) unit.ChangeParams(power);
  });
}

SkillPtr RecastSpells(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    for (CardObjectSpell* spell : spellsAround(unit)) {
      CardCell& cell = *spell->parentCell;
      unit.game.scene.Remove(spell);
      MakeSpell(unit.game, "d_yellow_tornado", cell, unit.team, spell->params[0]);
    }
  });
}

// Skills that depend on the whole board

SkillPtr GrowByUnits(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, grow<&Scene::unitCells, true>);
}

SkillPtr GrowByRoom(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, grow<&Scene::unitCells, false>);
}

SkillPtr GrowBySpells(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, grow<&Scene::supportCells, true>);
}

SkillPtr GrowBySpellRoom(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, grow<&Scene::supportCells, false>);
}

// Rewards. They are only shown here; the server adds them after the battle.

SkillPtr EarnCoins(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, [](CardObjectUnit& unit, const SkillRow&) {
    FMath& random = unit.game.random;
    for (int i = 0; i < 10; ++i) {
      const auto offset = [&] { return random.RandomInt(36) * random.RandomSign(); };
      const double dx = offset(), dy = offset();
      EffectGoldCoin(unit.game, unit.position() + Point{dx, dy}, i, unit.team);
    }
  });
}

SkillPtr EarnCatalyst(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, earn<EffectCatalizator>);
}

SkillPtr EarnDiamond(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, earn<EffectDiamond>);
}

SkillPtr EarnScroll(CardObjectUnit& owner, const SkillRow& row) {
  return once(owner, row, earn<EffectScroll>);
}

}  // namespace battle
