// Units that perform a ritual for three phases. After that, it takes effect once.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"
#include "battle/skills/special.h"

namespace battle {

namespace {

class Ritual : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    const bool hasBegun = phasesLeft > 0;
    if (!hasBegun) {
      StartCountdown();
      lastingEffect = EffectCardRitual(*owner());
    } else if (CountDownIfNewPhase()) {
      DecreaseCount(lastingEffect);  // on the screen
      if (phasesLeft == 0) {
        MarkUsed();
        return Cast(resolution);
      }
    }
    resolution.continueWithNextSkill();
  }

 protected:
  // Casts the ritual's effect. Must call one of the functions of `resolution` when it has finished.
  virtual void Cast(const PausedResolution& resolution) = 0;
};

class FlameRitual : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  void Cast(const PausedResolution& resolution) override {
    for (int flame = 0; flame < 4; ++flame) {
      CardCell* cell = PickRandomCell(game, FreeCellsNear(*owner()->parentCell, game.scene.supportCells));
      if (cell) MakeSpell(game, "d_red_flame", *cell, owner()->team, row.amount);
    }
    EndAndResolveFromStart(resolution);
  }
};

class RitualOnFoe : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  void Cast(const PausedResolution& resolution) override {
    CardObjectUnit* target = PickRandomSortedBy(game, Foes(), &CardObject::rank);
    if (!target) return EndAndResolveFromStart(resolution);
    CastOn(*target, resolution);
  }
  virtual void CastOn(CardObjectUnit& target, const PausedResolution& resolution) = 0;
};

class FreezeRitual : public RitualOnFoe {
 public:
  using RitualOnFoe::RitualOnFoe;

 private:
  void CastOn(CardObjectUnit& target, const PausedResolution& resolution) override {
    const auto onFrozen = [this, resolution] { EndAndResolveFromStart(resolution); };
    const auto freeze = [this, &target, onFrozen] {
      Special_frozen(*owner(), target, game.callback(onFrozen));
    };
    EffectDungeonSpellAtttack(game, {.start = owner()->position(),
                                     .end = target.position(),
                                     .element = Element::WATER,
                                     .speedMult = 2,
                                     .callback = game.callback(freeze)});
  }
};

class DrainRitual : public RitualOnFoe {
 public:
  using RitualOnFoe::RitualOnFoe;

 private:
  void CastOn(CardObjectUnit& target, const PausedResolution& resolution) override {
    const auto drain = [this, &target, resolution] {
      target.EndCornerRaises();  // temporary raises can't be drained
      const Corners drained = target.params;
      constexpr int everything = 9999;
      target.ChangeParams(-everything, {.canBeNegative = false});  // sets all corners to 0
      owner()->ChangeParams(drained, CornerChange::rise);
      EndAndResolveFromStart(resolution);
    };
    EffectParamsVampiric(*owner(), target, game.callback(drain));
  }
};

class LikenessRitual : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  void Cast(const PausedResolution& resolution) override {
    CardObjectUnit& self = *owner();
    const auto foes = Foes();
    if (foes.empty()) return EndAndResolveFromStart(resolution);
    const CardObjectUnit& newestFoe = *foes.back();
    self.RemoveAllAssists();
    CardObjectUnit& copy = TakeShape(self, newestFoe);
    const auto onCopyShown = [this, &self, resolution] {
      Clear();  // ends this skill, but its object exists until the battle ends
      game.scene.Remove(&self);
      resolution.resolveFromStart();
    };
    EffectFacelessCopying(copy, game.callback(onCopyShown));
  }
};

}  // namespace

std::unique_ptr<Skill> CastFlames(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<FlameRitual>(owner, row);
}

std::unique_ptr<Skill> CastFreeze(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<FreezeRitual>(owner, row);
}

std::unique_ptr<Skill> CastDrain(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<DrainRitual>(owner, row);
}

std::unique_ptr<Skill> CastLikeness(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LikenessRitual>(owner, row);
}

}  // namespace battle
