// Units that act when they are beaten: on the cells around them, or by staying as a ghost.
#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/choices.h"
#include "battle/skills/created_cards.h"
#include "battle/skills/rules.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

// Base class of skills that take effect in the end step after their owner was beaten.
class ActingWhenBeaten : public Skill {
 public:
  using Skill::Skill;

  // Called before the fights, each time that the board is resolved.
  void Use(PausedResolution resolution) override {
    if (!firstCell_) firstCell_ = owner()->parentCell;
    resolution.continueWithNextSkill();
  }

  // Called when the owner has lost a fight. The effect follows in Complete.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    isBeaten_ = true;
    CompleteInEndStep();
  }

  // Called in the end step.
  void Complete(PausedResolution resolution) override {
    if (!isBeaten_) return resolution.continueWithNextSkill();
    const bool hasActed = TryToApplyEffect();
    if (!hasActed) return resolution.continueWithNextSkill();
    MarkUsed();
    EndSkillAndResolveBoardAgain(resolution);
  }

 protected:
  // Applies the skill's effect. Returns false if no unit was affected. If the owner was saved by a shield,
  // its skill then tries again later.
  virtual bool TryToApplyEffect() = 0;

  // Where the owner stood when its skill was first called. The effect starts there, even if the owner has
  // moved since then.
  CardCell* firstCell_ = nullptr;

 private:
  bool isBeaten_ = false;
};

// Effects on the neighbours of a beaten unit

// The unit survives one more hit.
void addShield(CardObjectUnit& unit) {
  ++unit.hitPoints;  // each hit takes one
  EffectEnergyShield(unit);
}

void setCanAttack(CardObjectUnit& unit, bool canAttack) {
  unit.damage = canAttack ? 1 : 0;  // units attack only while this is above 0
}

// The unit can't attack in the next three passes, in which the board is resolved. It thaws when the fourth
// one starts.
void freezeForThreePasses(CardObjectUnit& unit) {
  constexpr int startsUntilThaw = 4;
  setCanAttack(unit, false);
  EffectHandle ice = EffectTemporaryFreezing(unit, startsUntilThaw);  // shows this number

  // Called when a pass starts. Returns whether the unit stays frozen.
  const auto onPassStart = [&unit, ice](int startsLeft) mutable {
    DecreaseCount(ice);
    const bool staysFrozen = startsLeft > 0 && !unit.isDestroyed;
    if (staysFrozen) return true;
    setCanAttack(unit, true);
    ice.end();
    return false;
  };
  unit.game.mode->EFFECTS_COUNTERS.push_back({startsUntilThaw, onPassStart});
}

enum class Affected { friends, foes };

class ActingOnNeighboursWhenBeaten : public ActingWhenBeaten {
 public:
  using UnitEffect = void(CardObjectUnit& unit);
  ActingOnNeighboursWhenBeaten(CardObjectUnit& owner, const SkillRow& row, Affected affected,
                               UnitEffect* applyTo, const char* sound)
      : ActingWhenBeaten(owner, row), affected_(affected), applyTo_(applyTo), sound_(sound) {}

 private:
  // Applies the effect, such as a freeze, to the neighbours of the beaten unit.
  bool TryToApplyEffect() override {
    bool hasAffectedAny = false;
    for (const CardCell* cell : firstCell_->connections) {
      CardObjectUnit* unit = unitOn(cell);
      if (!unit || Ignores(*unit)) continue;
      const bool isFriend = unit->team == owner()->team;
      const bool isAffected = affected_ == Affected::friends ? isFriend : !isFriend;
      if (!isAffected) continue;
      applyTo_(*unit);
      hasAffectedAny = true;
    }
    if (hasAffectedAny) game.sounds.PlaySound(sound_);
    return hasAffectedAny;
  }

  const Affected affected_;
  UnitEffect* const applyTo_;
  const char* const sound_;
};

class LeaveStenchSkill : public ActingWhenBeaten {
 public:
  using ActingWhenBeaten::ActingWhenBeaten;

  // Called when the unit has lost a fight. The stench appears later, but only in cells that are free now.
  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    ActingWhenBeaten::OwnerTakeDamage(instigator, instigatorCell);
    freeCells_ = FreeCellsNear(*firstCell_, game.scene.supportCells);
  }

  // Called before a beam, a rocket or a counterstrike destroys the unit.
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::falls;
  }

 private:
  // Creates a spell, the stench, in each of the free cells around the beaten unit.
  bool TryToApplyEffect() override {
    for (CardCell* cell : freeCells_) {
      const bool isStillFree = cell->childCard == nullptr;
      if (isStillFree) MakeSpell(game, "d_green_stench", *cell, owner()->team, /*power=*/settings.amount);
    }
    return true;  // the skill is used up even if no cell was free
  }

  std::vector<CardCell*> freeCells_;
};

class HauntCellSkill : public Skill {
 public:
  using Skill::Skill;

  // Called before the fights, each time that the board is resolved.
  void Use(PausedResolution resolution) override {
    owner()->canLooseAssistsOnTakingHit = false;  // a ghost keeps its links to neighbouring units
    resolution.continueWithNextSkill();
  }

  // Called when the unit has lost a fight. This costs its side 1 health as usual, but the unit stays on its
  // cell as a ghost.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& ghost = *owner();
    SaveOwnerForOneHealth();
    ghost.hitPoints = 0;  // so that no unit attacks it
    ghost.SetAction(Action::GHOST);
    EffectGhost(ghost);
    game.sounds.PlaySound("card_fly");
    MarkUsed();
    CompleteInEndStep();
  }

  // Called in the end step. Ends the skill if the unit has become a ghost. The ghost stays.
  void Complete(PausedResolution resolution) override {
    if (!isUsed()) return resolution.continueWithNextSkill();
    EndSkillAndResolveBoardAgain(resolution);
  }
};

}  // namespace

SkillPtr ShieldFriends(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ActingOnNeighboursWhenBeaten>(owner, row, Affected::friends, addShield,
                                                        /*sound=*/"card_spell_air_fadeIn");
}

SkillPtr FreezeFoes(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ActingOnNeighboursWhenBeaten>(owner, row, Affected::foes, freezeForThreePasses,
                                                        /*sound=*/"card_spell_ice_fadeIn");
}

SkillPtr LeaveStench(CardObjectUnit& owner, const SkillRow& row) {
  return create<LeaveStenchSkill>(owner, row);
}

SkillPtr HauntCell(CardObjectUnit& owner, const SkillRow& row) { return create<HauntCellSkill>(owner, row); }

}  // namespace battle
