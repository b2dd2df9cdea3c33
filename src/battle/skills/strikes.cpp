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
    // A skill of the target can save it. For example, a struck mecha stays on the board as a wreck.
    const bool isSaved = target.skill && target.skill->ReactToStrike(*owner()) == Fate::staysOnBoard;
    if (!isSaved) {
      target.hitPoints = 1;  // removes the lives that a shield has added, since Defeat takes only one
      target.RemoveAllAssists();
      target.Defeat();
    }
    EndSkillAndResolveBoardAgain(resolution);
  }
  virtual void Miss(const PausedResolution& resolution) { EndSkillAndResolveBoardAgain(resolution); }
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

  // A unit without neighbours shoots at a foe. The next call of Use or Complete then destroys the target.
  void Use(PausedResolution resolution) override {
    const bool hasShot = target_ != nullptr;
    if (hasShot) return StrikeAfterShot(resolution);
    const CardCell& home = *owner()->parentCell;
    const bool hasNeighbour = home.influencedByPlayer || home.influencedByEnemy;
    if (!hasNeighbour) ShootAtRandomFoe();
    resolution.continueWithNextSkill();  // while the shot is flying
  }
  void Complete(PausedResolution resolution) override {
    if (!target_) return resolution.continueWithNextSkill();
    StrikeAfterShot(resolution);
  }

 private:
  void ShootAtRandomFoe() {
    target_ = PickRandomCard(game, Foes());
    if (!target_) return;
    target_->isPreparedToRemove = true;  // so that no other skill chooses the same target
    MarkUsed();
    CompleteInEndStep();  // strikes the target even if this unit falls first
    Done onShotEnd = BeginShot();
    EffectTitanBeam(*owner(), *target_, std::move(onShotEnd));
  }
  void Miss(const PausedResolution& resolution) override {  // the unit can shoot again
    isUsed = false;
    owner()->SkillContainerVisibility(true);
    resolution.resolveBoardAgain();
  }
};

class WreckSkill : public Shooter {
 public:
  using Shooter::Shooter;

  // A beaten mecha costs its side 1 health as usual, but stays on the board as a wreck. This can't be
  // attacked, and destroys a foe with a rocket three phases later.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& wreck = *owner();
    wreck.RemoveAllAssists();  // weakens linked neighbours, which matters when the board is next resolved
    CancelDestructionForOneHealth(wreck);
    wreck.isImmune = true;  // and no longer takes part in fights
    wreck.ShowParams(false);
    wreck.face->portrait.texture = game.cardTexture(CardInfo::ID_FIGHTER, "c_red_mekka_hulk");
    EffectCardDestroy(game, Element::FIRE, wreck.position());
    game.sounds.PlaySound("mekka_explosion");
    stage_ = Stage::wreck;
    MarkUsed();
  }
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::staysOnBoard;
  }

  // Called each time that the board is resolved. A wreck takes aim in Complete, which starts a countdown of
  // three phases. At its end, the wreck shoots here, and the next call destroys the target.
  void Use(PausedResolution resolution) override {
    if (stage_ == Stage::wreckThatHasShot) return StrikeAfterShot(resolution);
    if (target_ && !CanStrike()) {
      target_ = nullptr;  // Complete chooses another one
      lastingEffect.end();
    } else if (target_) {
      CountDownOncePerPhase();
      if (phasesLeft == 0) Shoot();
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
    std::erase_if(foes, [](const CardObjectUnit* unit) { return unit->isTargeted; });  // by another wreck
    target_ = PickRandomCard(game, foes);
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
    resolution.resolveBoardAgain();
  }

  enum class Stage { alive, wreck, wreckThatHasShot } stage_ = Stage::alive;
};

class Avenger : public Striker {
 public:
  using Striker::Striker;

  // A beaten unit strikes back: in the end step, it destroys the one that has beaten it.
  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    const bool canStrikeBack = std::ranges::min(owner()->params) > 0;  // a rule of this card
    if (!canStrikeBack || !instigatorCell || Ignores(instigator)) return;
    target_ = &instigator;
    lastingEffect = EffectMinotaurConterstrike(*owner(), instigator);
    MarkUsed();
    CompleteInEndStep();
  }
  void Complete(PausedResolution resolution) override {
    if (!target_) return resolution.continueWithNextSkill();
    Strike(resolution);
  }
};

}  // namespace

SkillPtr ShootWhenAlone(CardObjectUnit& owner, const SkillRow& row) {
  return create<LoneShooter>(owner, row);
}
SkillPtr ShootAsWreck(CardObjectUnit& owner, const SkillRow& row) { return create<WreckSkill>(owner, row); }
SkillPtr StrikeBack(CardObjectUnit& owner, const SkillRow& row) { return create<Avenger>(owner, row); }

}  // namespace battle
