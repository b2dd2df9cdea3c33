// Units that act when they are beaten: on the cells around them, or by staying as a ghost.
#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

class ActingWhenBeaten : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!ownersCell_) ownersCell_ = owner()->parentCell;  // needed after the owner has fallen
    resolution.continueWithNextSkill();
  }
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    isBeaten_ = true;
    CompleteInEndStep();
  }
  void Complete(PausedResolution resolution) override {
    const bool hasActed = isBeaten_ && ApplyEffect();
    if (!hasActed) return resolution.continueWithNextSkill();
    MarkUsed();
    EndSkillAndResolveBoardAgain(resolution);
  }

 protected:
  // Applies the skill's effect. Returns false if no unit was affected. If the owner was saved by a shield,
  // its skill then tries again later.
  virtual bool ApplyEffect() = 0;

  CardCell* ownersCell_ = nullptr;  // the cell where the owner stood when its skill was first called

 private:
  bool isBeaten_ = false;
};

enum class Affected { friends, foes };

class ActingOnNeighboursWhenBeaten : public ActingWhenBeaten {
 public:
  using UnitEffect = void(CardObjectUnit& unit);
  ActingOnNeighboursWhenBeaten(CardObjectUnit& owner, const SkillRow& row, Affected affected,
                               UnitEffect* applyTo, const char* sound)
      : ActingWhenBeaten(owner, row), affected_(affected), applyTo_(applyTo), sound_(sound) {}

 private:
  bool ApplyEffect() override {
    bool hasAffectedAny = false;
    for (const CardCell* cell : ownersCell_->connections) {
      CardObjectUnit* unit = unitOn(cell);
      if (!unit || Ignores(*unit)) continue;
      const Affected relation = unit->team == owner()->team ? Affected::friends : Affected::foes;
      if (relation != affected_) continue;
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

class StinkingWhenBeaten : public ActingWhenBeaten {
 public:
  using ActingWhenBeaten::ActingWhenBeaten;

  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    ActingWhenBeaten::OwnerTakeDamage(instigator, instigatorCell);
    // ApplyEffect is called later, but only cells that are free now get a stench.
    freeCells_ = FreeCellsNear(*ownersCell_, game.scene.supportCells);
  }
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::falls;
  }

 private:
  bool ApplyEffect() override {
    for (CardCell* cell : freeCells_) {
      if (!cell->childCard) MakeSpell(game, "d_green_stench", *cell, owner()->team, settings.amount);
    }
    return true;  // the skill is used up even if no cell was free
  }

  std::vector<CardCell*> freeCells_;
};

class Haunting : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    owner()->canLooseAssistsOnTakingHit = false;
    resolution.continueWithNextSkill();
  }
  // A beaten unit costs its side 1 health as usual, but stays on its cell as a ghost.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& ghost = *owner();
    CancelDestructionForOneHealth(ghost);
    ghost.hitPoints = 0;  // so that no unit attacks it
    ghost.SetAction(Action::GHOST);
    EffectGhost(ghost);
    game.sounds.PlaySound("card_fly");
    MarkUsed();
    CompleteInEndStep();  // which only ends the skill; the ghost stays
  }
  void Complete(PausedResolution resolution) override {
    if (!isUsed) return resolution.continueWithNextSkill();
    EndSkillAndResolveBoardAgain(resolution);
  }
};

}  // namespace

SkillPtr ShieldFriends(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ActingOnNeighboursWhenBeaten>(owner, row, Affected::friends, Shield,
                                                        /*sound=*/"card_spell_air_fadeIn");
}

SkillPtr FreezeFoes(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ActingOnNeighboursWhenBeaten>(owner, row, Affected::foes, Freeze,
                                                        /*sound=*/"card_spell_ice_fadeIn");
}

SkillPtr LeaveStench(CardObjectUnit& owner, const SkillRow& row) {
  return create<StinkingWhenBeaten>(owner, row);
}

SkillPtr HauntCell(CardObjectUnit& owner, const SkillRow& row) { return create<Haunting>(owner, row); }

}  // namespace battle
