// Units that perform a ritual for three phases. After that, it takes effect once.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/skills/choices.h"
#include "battle/skills/created_cards.h"
#include "battle/skills/phase_countdown.h"
#include "battle/skills/rules.h"
#include "battle/skills/special.h"

namespace battle {

namespace {

class Ritual : public Skill {
 public:
  using Skill::Skill;

  int phasesLeft() const override { return countdown_.phasesLeft(); }

  // Called before the fights, each time that the board is resolved, which can happen several times in a
  // phase. Begins the ritual, and casts its effect three phases later.
  void Use(PausedResolution resolution) override {
    const bool hasBegun = phasesLeft() > 0;
    if (!hasBegun) {
      countdown_.Start(currentPhase());
      lastingEffect = EffectCardRitual(*owner());  // also shows the countdown
      return resolution.continueWithNextSkill();
    }

    countdown_.CountPhaseOnce(currentPhase(), /*sign=*/lastingEffect);
    if (phasesLeft() > 0) return resolution.continueWithNextSkill();
    MarkUsed();
    Cast(resolution);  // also lets the resolution continue
  }

 protected:
  // Casts the ritual's effect. Must call one of the functions of `resolution` when it has finished.
  virtual void Cast(const PausedResolution& resolution) = 0;

 private:
  PhaseCountdown countdown_;
};

class CastFlamesSkill : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  // Creates up to four spells in the cells around the unit.
  void Cast(const PausedResolution& resolution) override {
    for (int flame = 0; flame < 4; ++flame) {
      const std::vector<CardCell*> freeCells = FreeCellsNear(*owner()->parentCell, game.scene.supportCells);
      CardCell* cell = PickRandomCell(game, freeCells);
      if (cell) MakeSpell(game, "d_red_flame", *cell, owner()->team, /*power=*/settings.amount);
    }
    EndSkillAndResolveBoardAgain(resolution);
  }
};

// Base class of rituals whose effect hits a random foe
class RitualOnFoe : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  // Called when the ritual is over. Draws the foe on which the subclass casts its effect.
  void Cast(const PausedResolution& resolution) override {
    // Sorted, because both players' games must pick the same one.
    CardObjectUnit* target = PickRandomSortedBy(game, FoesOnBoard(), &CardObject::rank);
    if (!target) return EndSkillAndResolveBoardAgain(resolution);
    CastOn(*target, resolution);
  }
  virtual void CastOn(CardObjectUnit& target, const PausedResolution& resolution) = 0;
};

class CastFreezeSkill : public RitualOnFoe {
 public:
  using RitualOnFoe::RitualOnFoe;

 private:
  // Shoots at the target, then freezes it. The resolution of the board waits for both animations, and starts
  // again after them, since a frozen unit doesn't fight.
  void CastOn(CardObjectUnit& target, const PausedResolution& resolution) override {
    const auto onFrozen = [this, resolution] { EndSkillAndResolveBoardAgain(resolution); };
    const auto freeze = [this, &target, onFrozen] {
      Special_frozen(*owner(), target, game.callback(onFrozen));  // acts like the special card "frozen"
    };
    EffectDungeonSpellAtttack(game, {.start = owner()->position(),
                                     .end = target.position(),
                                     .element = Element::WATER,
                                     .speedMult = 2,
                                     .callback = game.callback(freeze)});
  }
};

class CastDrainSkill : public RitualOnFoe {
 public:
  using RitualOnFoe::RitualOnFoe;

 private:
  // Adds the corners of the target to those of the owner, and sets the target's corners to 0.
  void CastOn(CardObjectUnit& target, const PausedResolution& resolution) override {
    const auto drain = [this, &target, resolution] {
      target.EndCornerRaises();  // temporary raises can't be drained
      const Corners drained = target.params;
      constexpr int everything = 9999;
      target.ChangeParams(-everything, {.canBeNegative = false});  // sets all corners to 0
      owner()->ChangeParams(drained, CornerChange::rise);
      EndSkillAndResolveBoardAgain(resolution);
    };
    EffectParamsVampiric(*owner(), target, game.callback(drain));
  }
};

class CastLikenessSkill : public Ritual {
 public:
  using Ritual::Ritual;

 private:
  // Replaces the unit by a copy of the opponent's newest one, then resolves the board again.
  void Cast(const PausedResolution& resolution) override {
    CardObjectUnit& self = *owner();
    const std::vector<CardObjectUnit*> foes = FoesOnBoard();  // in order of their arrival
    if (foes.empty()) return EndSkillAndResolveBoardAgain(resolution);
    const CardObjectUnit& newestFoe = *foes.back();
    self.links.RemoveAllAssists();
    CardObjectUnit& copy = ReplaceByCopy(self, newestFoe);

    const auto onCopyShown = [this, &self, resolution] {
      Clear();  // ends this skill, but its object exists until the battle ends
      game.scene.Remove(&self);
      resolution.resolveBoardAgain();
    };
    EffectFacelessCopying(copy, game.callback(onCopyShown));
  }
};

}  // namespace

SkillPtr CastFlames(CardObjectUnit& owner, const SkillRow& row) {
  return create<CastFlamesSkill>(owner, row);
}

SkillPtr CastFreeze(CardObjectUnit& owner, const SkillRow& row) {
  return create<CastFreezeSkill>(owner, row);
}

SkillPtr CastDrain(CardObjectUnit& owner, const SkillRow& row) { return create<CastDrainSkill>(owner, row); }

SkillPtr CastLikeness(CardObjectUnit& owner, const SkillRow& row) {
  return create<CastLikenessSkill>(owner, row);
}

}  // namespace battle
