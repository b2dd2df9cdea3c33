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

class Legacy : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!home_) home_ = owner()->parentCell;
    resolution.resume();
  }
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    isBeaten_ = true;
    mode().AddSavedSkill(*this);
  }
  void Complete(PausedResolution resolution) override {
    if (!isBeaten_ || !LeaveLegacy()) return resolution.resume();
    MarkUsed();
    EndAndRestart(resolution);
  }

 protected:
  // Applies the skill's effect. Returns false if no unit was affected. If the owner was saved by a shield,
  // its skill then tries again later.
  virtual bool LeaveLegacy() = 0;

  CardCell* home_ = nullptr;  // the cell where the owner stood when its skill was first called

 private:
  bool isBeaten_ = false;
};

class LegacyToNeighbours : public Legacy {
 public:
  using Give = void(CardObjectUnit& unit);
  LegacyToNeighbours(CardObjectUnit& owner, const SkillRow& row, bool toFriends, Give* give,
                     const char* sound)
      : Legacy(owner, row), toFriends_(toFriends), give_(give), sound_(sound) {}

 private:
  bool LeaveLegacy() override {
    bool isAny = false;
    for (const CardCell* cell : home_->connections) {
      CardObjectUnit* unit = unitOn(cell);
      if (!unit || (unit->team == owner()->team) != toFriends_ || Ignores(*unit)) continue;
      give_(*unit);
      isAny = true;
    }
    if (isAny) game.sounds.PlaySound(sound_);
    return isAny;
  }

  const bool toFriends_;
  Give* const give_;
  const char* const sound_;
};

class LegacyOfStench : public Legacy {
 public:
  using Legacy::Legacy;

  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    cells_ = FreeCells(game.scene.supportCells, *home_);
    Legacy::OwnerTakeDamage(instigator, instigatorCell);
  }
  bool OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);
    return false;
  }

 private:
  bool LeaveLegacy() override {
    for (CardCell* cell : cells_) {
      if (!cell->childCard) MakeSpell(game, "d_green_stench", *cell, owner()->team, row.amount);
    }
    return true;
  }

  std::vector<CardCell*> cells_;
};

class Haunting : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    owner()->canLooseAssistsOnTakingHit = false;
    resolution.resume();
  }
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& ghost = *owner();
    KeepOnBoard(ghost);
    ghost.hitPoints = 0;  // so that the ghost can't be beaten again
    ghost.SetAction(Action::GHOST);
    EffectGhost(ghost);
    game.sounds.PlaySound("card_fly");
    MarkUsed();
    mode().AddSavedSkill(*this);
  }
  void Complete(PausedResolution resolution) override {
    isUsed ? EndAndRestart(resolution) : resolution.resume();
  }
};

}  // namespace

std::unique_ptr<Skill> ShieldFriends(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LegacyToNeighbours>(owner, row, true, Shield, "card_spell_air_fadeIn");
}

std::unique_ptr<Skill> FreezeFoes(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LegacyToNeighbours>(owner, row, false, Freeze, "card_spell_ice_fadeIn");
}

std::unique_ptr<Skill> LeaveStench(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LegacyOfStench>(owner, row);
}

std::unique_ptr<Skill> HauntCell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Haunting>(owner, row);
}

}  // namespace battle
