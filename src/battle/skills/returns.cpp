// Units that go back to their hand and lose their skill.
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Return : public Skill {
 public:
  using Skill::Skill;

  void Complete(PausedResolution resolution) override {
    if (!isUsed) return resolution.continueWithNextSkill();
    // Units that have fallen in the meantime can't return.
    std::erase_if(returningUnits_, [](const CardObjectUnit* unit) { return !unit->parentCell; });
    if (returningUnits_.empty()) return EndAndResolveFromStart(resolution);

    unitsInFlight_ = returningUnits_.size();
    const auto onArrival = [this, resolution] {
      --unitsInFlight_;
      if (unitsInFlight_ == 0) CreateCardsInHands(resolution);
    };
    for (CardObjectUnit* unit : returningUnits_) FlyToHand(*unit, unit->team, game.callback(onArrival));
  }

 protected:
  void BeginReturn(CardObjectUnit& unit) {  // the unit flies to its hand in the end step
    unit.isPreparedToRemove = true;
    EffectCardReturn(unit);
    returningUnits_.push_back(&unit);
  }
  void ReturnOwner() {
    BeginReturn(*owner());
    MarkUsed();
  }

 private:
  // Creates all new cards at once, since the games of both players must create them in the same order.
  void CreateCardsInHands(const PausedResolution& resolution) {
    for (CardObjectUnit* unit : returningUnits_) {
      unit->RemoveAllDebuffs();
      MakeRoomInHand(game, unit->team);
      PutIntoHand(*unit, unit->team, {.corners = &unit->params});
    }
    EndAndResolveFromStart(resolution);
  }

  std::vector<CardObjectUnit*> returningUnits_;
  std::size_t unitsInFlight_ = 0;
};

class ReturnBesideFoe : public Return {
 public:
  using Return::Return;

  void Use(PausedResolution resolution) override {
    for (int direction = 0; direction < 4 && !owner()->isPreparedToRemove; ++direction) {
      CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe)) ReactTo(*foe, direction);  // may send the owner back to the hand
    }
    resolution.continueWithNextSkill();
  }

 private:
  virtual void ReactTo(CardObjectUnit& foe, int direction) = 0;
};

class ReturnTogether : public ReturnBesideFoe {
 public:
  using ReturnBesideFoe::ReturnBesideFoe;

 private:
  void ReactTo(CardObjectUnit& foe, int) override {
    if (!foe.skill) return;
    ReturnOwner();
    ScheduleCompletion();  // the foe returns even if the owner falls first
    BeginReturn(foe);
    foe.SkillContainerVisibility(false);
    // If the foe is already returning by its own skill, it still needs this skill, to take others along.
    const bool hasReturnSkill = dynamic_cast<Return*>(foe.skill.get()) != nullptr;
    const bool isAlreadyReturning = hasReturnSkill && foe.skill->isUsed;
    if (!isAlreadyReturning) foe.skill->Clear();
  }
};

class Escape : public ReturnBesideFoe {
 public:
  using ReturnBesideFoe::ReturnBesideFoe;

 private:
  void ReactTo(CardObjectUnit&, int direction) override {
    const bool wouldLose = FoesCorner(direction) > owner()->params[direction];
    if (wouldLose) ReturnOwner();
  }
};

class HitAndRun : public Return {
 public:
  using Return::Return;

  // If the unit beats another one, a hit that it has taken at the same time is undone.
  void OwnerHit(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& self = *owner();
    self.canHitOwner = false;      // a later hit destroys the unit, but costs its side no health
    if (!self.parentCell) return;  // the unit was destroyed by a bomb on the one that it has beaten
    self.isShaking = self.isAttacked = false;
    self.hitPoints = 1;
    std::erase(mode().CARDS_TO_DESTROY, &self);
    if (!isUsed) ReturnOwner();
  }
};

class SpellTaker : public Return {
 public:
  using Return::Return;

  void Use(PausedResolution resolution) override {
    if (!isUsed) TakeSpellAlong();
    resolution.continueWithNextSkill();
  }
  void Complete(PausedResolution resolution) override {
    if (spell_) {
      EffectSpellSetup(*spell_, spell_->position());  // the spell bursts
      game.scene.Remove(spell_);
      spell_ = nullptr;
    }
    Return::Complete(resolution);
  }

 private:
  void TakeSpellAlong() {
    std::vector<CardObjectSpell*> spells;
    for (CardObjectSpell* spell : owner()->parentCell->debuffCards) {
      const bool isOnBoard = spell->parentCell != nullptr;
      if (isOnBoard && spell->cardInfo->element != owner()->cardInfo->element) spells.push_back(spell);
    }
    spell_ = PickRandomSortedBy(game, std::move(spells), &CardObject::parentCellID);
    if (!spell_) return;
    spell_->LeaveCell();
    ReturnOwner();
    ScheduleCompletion();  // the spell is removed even if the owner falls first
  }

  // The spell that the owner takes along. It is already off its cell, and removed in the end step.
  CardObjectSpell* spell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> ReturnWithFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ReturnTogether>(owner, row);
}

std::unique_ptr<Skill> ReturnFromFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Escape>(owner, row);
}

std::unique_ptr<Skill> ReturnByBeating(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<HitAndRun>(owner, row);
}

std::unique_ptr<Skill> ReturnWithSpell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<SpellTaker>(owner, row);
}

}  // namespace battle
