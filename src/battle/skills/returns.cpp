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
  void ReturnInEndStep(CardObjectUnit& unit) {  // to the hand
    unit.isPreparedToRemove = true;
    EffectCardReturn(unit);
    returningUnits_.push_back(&unit);
  }
  void ReturnOwnerInEndStep() {
    ReturnInEndStep(*owner());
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
  // Sends the owner and a foe with a skill back to their hands, and ends the foe's skill.
  void ReactTo(CardObjectUnit& foe, int) override {
    if (!foe.skill) return;
    ReturnOwnerInEndStep();
    ScheduleCompletion();  // lets this skill return the foe even if the owner falls first
    ReturnInEndStep(foe);
    foe.SkillContainerVisibility(false);
    const bool hasReturnSkill = dynamic_cast<Return*>(foe.skill.get()) != nullptr;
    const bool willReturnUnits = hasReturnSkill && foe.skill->isUsed;  // in the end step, and ends after that
    if (!willReturnUnits) foe.skill->Clear();
  }
};

class Escape : public ReturnBesideFoe {
 public:
  using ReturnBesideFoe::ReturnBesideFoe;

 private:
  void ReactTo(CardObjectUnit&, int direction) override {
    const bool wouldLose = FoesCorner(direction) > owner()->params[direction];
    if (wouldLose) ReturnOwnerInEndStep();
  }
};

class HitAndRun : public Return {
 public:
  using Return::Return;

  // When this unit has beaten another one, it returns to its hand. A hit taken at the same time is undone.
  void OwnerHit(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& self = *owner();
    self.CostNoHealthWhenDestroyed();
    if (!self.parentCell) return;  // the unit was destroyed by a bomb on the one that it has beaten
    self.isShaking = self.isAttacked = false;
    self.hitPoints = 1;
    std::erase(mode().CARDS_TO_DESTROY, &self);
    if (!isUsed) ReturnOwnerInEndStep();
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
  // Takes a spell of another element off its cell. In the end step it bursts, and the owner goes to its hand.
  void TakeSpellAlong() {
    std::vector<CardObjectSpell*> spells;
    for (CardObjectSpell* spell : owner()->parentCell->debuffCards) {
      const bool isOnBoard = spell->parentCell != nullptr;
      if (isOnBoard && spell->cardInfo->element != owner()->cardInfo->element) spells.push_back(spell);
    }
    spell_ = PickRandomSortedBy(game, std::move(spells), &CardObject::parentCellID);
    if (!spell_) return;
    spell_->LeaveCell();
    ReturnOwnerInEndStep();
    ScheduleCompletion();  // so that the spell bursts even if the owner falls first
  }

  CardObjectSpell* spell_ = nullptr;  // the spell that the owner takes along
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
