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
  void Strike(const PausedResolution& resolution) {
    const bool canStrike = CanStrike();
    CardObjectUnit& target = *target_;
    target_ = nullptr;
    if (!canStrike) return Miss(resolution);
    const bool staysOnBoard = target.skill && target.skill->OwnerStruck(*owner()) == Fate::staysOnBoard;
    if (!staysOnBoard) {
      target.hitPoints = 1;  // removes the lives that a shield has added
      target.RemoveAllAssists();
      target.Defeat();
    }
    EndAndResolveFromStart(resolution);
  }
  virtual void Miss(const PausedResolution& resolution) { EndAndResolveFromStart(resolution); }
};

// Base class of skills that shoot. The resolution of the board continues while the shot is flying.
class Shooter : public Striker {
 public:
  using Striker::Striker;

 protected:
  // Returns the callback for the end of the shot's effect. The target is struck when this effect has ended
  // and the skill has been called again. The later of the two calls Strike.
  Done BeginShot() {
    isShotFlying_ = true;
    return game.callback([this] {
      isShotFlying_ = false;
      const auto resolution = std::exchange(waitingResolution_, std::nullopt);
      if (resolution) Strike(*resolution);  // the skill was called during the shot
    });
  }
  void StrikeAfterShot(const PausedResolution& resolution) {
    if (!isShotFlying_) return Strike(resolution);
    waitingResolution_ = resolution;  // continues when the shot hits
  }

 private:
  bool isShotFlying_ = false;
  std::optional<PausedResolution> waitingResolution_;
};

class LoneShooter : public Shooter {
 public:
  using Shooter::Shooter;

  // Shoots if the unit has no neighbours. The next call of Use or Complete then strikes the target.
  void Use(PausedResolution resolution) override {
    const bool hasShot = target_ != nullptr;
    if (hasShot) return StrikeAfterShot(resolution);
    const CardCell& home = *owner()->parentCell;
    const bool hasNeighbour = home.influencedByPlayer || home.influencedByEnemy;
    if (!hasNeighbour) target_ = PickRandomSortedBy(game, Foes(), &CardObject::parentCellID);
    if (target_) {
      target_->isPreparedToRemove = true;  // so that no other skill chooses the same target
      MarkUsed();
      ScheduleCompletion();
      Done onShotEnd = BeginShot();
      EffectTitanBeam(*owner(), *target_, std::move(onShotEnd));
    }
    resolution.continueWithNextSkill();
  }
  void Complete(PausedResolution resolution) override {
    if (!target_) return resolution.continueWithNextSkill();
    StrikeAfterShot(resolution);
  }

 private:
  void Miss(const PausedResolution& resolution) override {  // the unit can shoot again
    isUsed = false;
    owner()->SkillContainerVisibility(true);
    resolution.resolveFromStart();
  }
};

class WreckSkill : public Shooter {
 public:
  using Shooter::Shooter;

  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& wreck = *owner();
    // This weakens the linked neighbours, which matters the next time that the board is resolved. That isn't
    // started here, because the wreck stays on the board.
    wreck.RemoveAllAssists();
    RescueAtCostOfHealth(wreck);
    wreck.isImmune = true;
    wreck.ShowParams(false);
    wreck.face->portrait.texture = game.cardTexture(CardInfo::ID_FIGHTER, "c_red_mekka_hulk");
    EffectCardDestroy(game, Element::FIRE, wreck.position());
    game.sounds.PlaySound("mekka_explosion");
    stage_ = Stage::wreck;
    MarkUsed();
  }
  Fate OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::staysOnBoard;
  }

  void Use(PausedResolution resolution) override {
    if (stage_ == Stage::wreckThatHasShot) return StrikeAfterShot(resolution);
    if (target_ && !CanStrike()) {
      target_ = nullptr;  // Complete chooses another one
      lastingEffect.end();
    } else if (target_ && CountDownIfNewPhase()) {
      DecreaseCount(lastingEffect);  // on the screen
      if (phasesLeft == 0) Shoot();  // the target is hit at the next call
    }
    resolution.continueWithNextSkill();
  }
  void Complete(PausedResolution resolution) override {
    if (stage_ == Stage::wreckThatHasShot) return StrikeAfterShot(resolution);
    if (stage_ == Stage::wreck && !target_) TakeAim();  // Use counts down the phases until the shot
    resolution.continueWithNextSkill();
  }

 private:
  void TakeAim() {
    auto foes = Foes();
    std::erase_if(foes, [](const CardObjectUnit* unit) { return unit->isTargeted; });
    target_ = PickRandomSortedBy(game, foes, &CardObject::parentCellID);
    if (!target_) return;
    target_->isTargeted = true;
    lastingEffect = EffectCardTargeted(*owner(), *target_);
    StartCountdown();
  }
  void Shoot() {
    stage_ = Stage::wreckThatHasShot;
    Done onShotEnd = BeginShot();
    EffectRocket(*owner(), *target_, std::move(onShotEnd));
  }
  void Miss(const PausedResolution& resolution) override {
    stage_ = Stage::wreck;
    resolution.resolveFromStart();
  }

  enum class Stage { alive, wreck, wreckThatHasShot } stage_ = Stage::alive;
};

class Avenger : public Striker {
 public:
  using Striker::Striker;

  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    const bool canStrikeBack = std::ranges::min(owner()->params) > 0;  // a rule of this card
    if (!canStrikeBack || !instigatorCell || Ignores(instigator)) return;
    target_ = &instigator;
    lastingEffect = EffectMinotaurConterstrike(*owner(), instigator);
    MarkUsed();
    ScheduleCompletion();
  }
  void Complete(PausedResolution resolution) override {
    if (!target_) return resolution.continueWithNextSkill();
    Strike(resolution);
  }
};

}  // namespace

std::unique_ptr<Skill> ShootWhenAlone(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<LoneShooter>(owner, row);
}

std::unique_ptr<Skill> ShootAsWreck(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<WreckSkill>(owner, row);
}

std::unique_ptr<Skill> StrikeBack(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Avenger>(owner, row);
}

}  // namespace battle
