// Units that destroy a foe from afar.
#include <optional>
#include <utility>

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/rules.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

class Striker : public Skill {
 public:
  using Skill::Skill;

 protected:
  CardObjectUnit* target_ = nullptr;

  bool CanStrike() const {
    return target_->parentCell && target_->team != owner()->team && !target_->isAttacked &&
           !target_->isDestroyed && !target_->isImmune && !target_->HasAction(Action::FROZEN) &&
           !target_->HasAction(Action::GHOST);
  }

  // A shield doesn't protect the target. The strike misses if the target can no longer be hit, for example
  // because it has left the board.
  void Strike(const Hold& hold) {
    const bool canStrike = CanStrike();
    CardObjectUnit& target = *std::exchange(target_, nullptr);
    if (!canStrike) return Miss(hold);
    if (!target.skill || !target.skill->OwnerStruck(*owner())) {
      target.hitPoints = 1;
      target.RemoveAllAssists();
      target.Defeat();
    }
    Finish(hold);
  }
  virtual void Miss(const Hold& hold) { Finish(hold); }
};

// Base class of skills that shoot. The resolution of the board continues while the shot is flying. The target
// is hit the next time that the skill is called.
class Shooter : public Striker {
 public:
  using Striker::Striker;

 protected:
  Done BeginShot() {  // returns the callback for the end of the shot's effect
    isFlying_ = true;
    return game.done([this] {
      isFlying_ = false;
      if (const auto hold = std::exchange(waiting_, std::nullopt)) Strike(*hold);
    });
  }
  void StrikeAfterShot(const Hold& hold) {
    if (!isFlying_) return Strike(hold);
    waiting_ = hold;
  }

 private:
  bool isFlying_ = false;
  std::optional<Hold> waiting_;
};

class LoneShooter : public Shooter {
 public:
  using Shooter::Shooter;

  void Use(Hold hold) override {
    if (target_) return StrikeAfterShot(hold);
    const CardCell& home = *owner()->parentCell;
    if (!home.influencedByPlayer && !home.influencedByEnemy) {
      target_ = Pick(game, Foes(), &CardObject::parentCellID);
    }
    if (target_) {
      target_->isPreparedToRemove = true;  // so that no other skill chooses the same target
      Spend();
      mode().AddSavedSkill(*this);  // the beam strikes even if its titan falls first
      EffectTitanBeam(*owner(), *target_, BeginShot());
    }
    hold.goOn();
  }
  void Complete(Hold hold) override { target_ ? StrikeAfterShot(hold) : hold.goOn(); }

 private:
  void Miss(const Hold& hold) override {
    isUsed = false;
    owner()->SkillContainerVisibility(true);
    hold.restart();
  }
};

class Wreck : public Shooter {
 public:
  using Shooter::Shooter;

  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& wreck = *owner();
    // This weakens the linked neighbours, which matters the next time that the board is resolved. That isn't
    // started here, because the wreck stays on the board.
    wreck.RemoveAllAssists();
    KeepOnBoard(wreck);
    wreck.isImmune = true;
    wreck.ShowParams(false);
    wreck.face->portrait.texture = game.cardTexture(CardInfo::ID_FIGHTER, "c_red_mekka_hulk");
    EffectCardDestroy(game, Element::FIRE, wreck.position());
    game.sounds.PlaySound("mekka_explosion");
    Spend();
  }
  bool OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);
    return true;
  }

  void Use(Hold hold) override {
    if (hasShot_) return StrikeAfterShot(hold);
    if (target_ && !CanStrike()) {
      target_ = nullptr;
      sign.end();
    } else if (target_ && CountPhase()) {
      DecreaseCount(sign);
      if (phasesLeft == 0) {
        hasShot_ = true;
        EffectRocket(*owner(), *target_, BeginShot());
      }
    }
    hold.goOn();
  }
  void Complete(Hold hold) override {
    if (hasShot_) return StrikeAfterShot(hold);
    if (isUsed && !target_) TakeAim();
    hold.goOn();
  }

 private:
  void TakeAim() {
    auto foes = Foes();
    std::erase_if(foes, [](const CardObjectUnit* unit) { return unit->isTargeted; });
    target_ = Pick(game, foes, &CardObject::parentCellID);
    if (!target_) return;
    target_->isTargeted = true;
    sign = EffectCardTargeted(*owner(), *target_);
    StartCountdown();
  }
  void Miss(const Hold& hold) override {
    hasShot_ = false;
    hold.restart();
  }

  bool hasShot_ = false;
};

class Avenger : public Striker {
 public:
  using Striker::Striker;

  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    if (std::ranges::min(owner()->params) <= 0 || !instigatorCell || PassesOver(instigator)) return;
    target_ = &instigator;
    sign = EffectMinotaurConterstrike(*owner(), instigator);
    Spend();
    mode().AddSavedSkill(*this);
  }
  void Complete(Hold hold) override { target_ ? Strike(hold) : hold.goOn(); }
};

}  // namespace

std::unique_ptr<Skill> ShootWhenAlone(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LoneShooter>(owner, row);
}

std::unique_ptr<Skill> ShootAsWreck(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Wreck>(owner, row);
}

std::unique_ptr<Skill> StrikeBack(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Avenger>(owner, row);
}

}  // namespace battle
