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
    if (!isUsed) return resolution.resume();
    // Units that have fallen in the meantime can't return.
    std::erase_if(leaving_, [](const CardObjectUnit* unit) { return !unit->parentCell; });
    if (leaving_.empty()) return EndAndRestart(resolution);
    flying_ = leaving_.size();
    for (CardObjectUnit* unit : leaving_) {
      FlyToHand(*unit, unit->team, game.callback([this, resolution] {
        if (--flying_ == 0) Arrive(resolution);
      }));
    }
  }

 protected:
  void Leave(CardObjectUnit& unit) {
    unit.isPreparedToRemove = true;
    EffectCardReturn(unit);
    leaving_.push_back(&unit);
  }
  void ReturnOwner() {
    Leave(*owner());
    MarkUsed();
  }
  // Returns the owner together with a unit or a spell. The other one leaves the board even if the owner falls
  // first.
  void LeaveWithOther() {
    ReturnOwner();
    mode().AddSavedSkill(*this);
  }

 private:
  // Creates all new cards at once, since the games of both players must create them in the same order.
  void Arrive(const PausedResolution& resolution) {
    for (CardObjectUnit* unit : leaving_) {
      unit->RemoveAllDebuffs();
      MakeRoomInHand(game, unit->team);
      PutIntoHand(*unit, unit->team, {.corners = &unit->params});
    }
    EndAndRestart(resolution);
  }

  std::vector<CardObjectUnit*> leaving_;
  std::size_t flying_ = 0;
};

class ReturnBesideFoe : public Return {
 public:
  using Return::Return;

  void Use(PausedResolution resolution) override {
    for (int direction = 0; direction < 4 && !owner()->isPreparedToRemove; ++direction) {
      CardObjectUnit* foe = Foe(direction);
      if (foe && !Ignores(*foe)) Meet(*foe, direction);
    }
    resolution.resume();
  }

 private:
  virtual void Meet(CardObjectUnit& foe, int direction) = 0;
};

class Boarding : public ReturnBesideFoe {
 public:
  using ReturnBesideFoe::ReturnBesideFoe;

 private:
  void Meet(CardObjectUnit& foe, int) override {
    if (!foe.skill) return;
    LeaveWithOther();
    Leave(foe);
    foe.SkillContainerVisibility(false);
    const bool isReturning = foe.skill->isUsed && dynamic_cast<Return*>(foe.skill.get());
    // A foe that is returning itself still needs its skill, to take others along.
    if (!isReturning) foe.skill->Clear();
  }
};

class Escape : public ReturnBesideFoe {
 public:
  using ReturnBesideFoe::ReturnBesideFoe;

 private:
  void Meet(CardObjectUnit&, int direction) override {
    if (FacingCorner(direction) > owner()->params[direction]) ReturnOwner();
  }
};

class HitAndRun : public Return {
 public:
  using Return::Return;

  // If the unit beats another one, a hit that it has taken at the same time is undone. A later hit destroys
  // the unit, but costs its side no health.
  void OwnerHit(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& self = *owner();
    self.canHitOwner = false;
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
    if (!isUsed) Bind();
    resolution.resume();
  }
  void Complete(PausedResolution resolution) override {
    if (CardObjectSpell* spell = std::exchange(spell_, nullptr)) {
      EffectSpellSetup(*spell, spell->position());
      game.scene.Remove(spell);
    }
    Return::Complete(resolution);
  }

 private:
  void Bind() {
    std::vector<CardObjectSpell*> spells;
    for (CardObjectSpell* spell : owner()->parentCell->debuffCards) {
      if (spell->parentCell && spell->cardInfo->element != owner()->cardInfo->element)
        spells.push_back(spell);
    }
    spell_ = PickRandom(game, std::move(spells), &CardObject::parentCellID);
    if (!spell_) return;
    spell_->LeaveCell();
    LeaveWithOther();
  }

  // The spell that the owner takes along. It is already off its cell, and removed in the end step.
  CardObjectSpell* spell_ = nullptr;
};

}  // namespace

std::unique_ptr<Skill> ReturnWithFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Boarding>(owner, row);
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
