// Units that destroy a foe from afar.
#include <optional>
#include <utility>

#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/mode.h"
#include "battle/skills/choices.h"
#include "battle/skills/phase_countdown.h"
#include "battle/skills/rules.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

// Base class of these skills. Subclasses choose the target, and call Strike when it is to be destroyed.
class Striker : public Skill {
 public:
  using Skill::Skill;

 protected:
  CardObjectUnit* target_ = nullptr;

  // Whether the target can still be hit. It may have fallen, changed sides or been protected since it was
  // chosen.
  bool CanStrike() const {
    const bool isOnBoard = target_->parentCell && !target_->isDestroyed;
    const bool isFoe = target_->team != owner()->team;
    const bool isBeatenAlready = target_->isAttacked;
    if (!isOnBoard || !isFoe || isBeatenAlready) return false;
    return !target_->isImmune && !target_->HasAction(Action::FROZEN) && !target_->HasAction(Action::GHOST);
  }

  // Destroys the target. A shield doesn't protect it, but keeps other units from growing by its defeat. The
  // strike misses if the target can no longer be hit.
  void Strike(const PausedResolution& resolution) {
    const bool canStrike = CanStrike();
    CardObjectUnit& target = *target_;
    target_ = nullptr;
    if (!canStrike) return Miss(resolution);

    // A skill of the target can save it. For example, a struck mecha stays on the board as a wreck.
    Fate fate = Fate::falls;
    if (target.skill) fate = target.skill->ReactToStrike(*owner());
    if (fate == Fate::falls) {
      const bool hasShield = target.hitPoints > 1;
      target.hitPoints = 1;  // removes the lives that a shield has added, since Defeat takes only one
      target.links.RemoveAllAssists();
      target.Defeat({.sendsEvent = !hasShield});
    }
    EndSkillAndResolveBoardAgain(resolution);
  }

  // Called if the target can no longer be hit.
  virtual void Miss(const PausedResolution& resolution) { EndSkillAndResolveBoardAgain(resolution); }
};

// Base class of skills that shoot. The resolution of the board continues while the shot is flying.
class Shooter : public Striker {
 public:
  using Striker::Striker;

 protected:
  bool hasShot() const { return shot_ != Shot::none; }  // and hasn't struck the target yet

  // Returns the callback for the end of the shot's animation. The target is struck when two things have
  // happened, in any order: the animation has ended, and the skill has been called again.
  Done BeginShot() {
    shot_ = Shot::flying;
    const auto onShotEnd = [this] {
      shot_ = Shot::arrived;
      // Set by StrikeAfterShot if the skill has been called again during the shot
      const auto resolution = std::exchange(waitingResolution_, std::nullopt);
      if (resolution) StrikeAfterShot(*resolution);
    };
    return game.callback(onShotEnd);
  }

  // Called when the skill is called again after BeginShot.
  void StrikeAfterShot(const PausedResolution& resolution) {
    if (shot_ == Shot::flying) {
      waitingResolution_ = resolution;  // continues when the shot hits
    } else {
      shot_ = Shot::none;
      Strike(resolution);
    }
  }

 private:
  enum class Shot { none, flying, arrived } shot_ = Shot::none;
  std::optional<PausedResolution> waitingResolution_;
};

class ShootWhenAloneSkill : public Shooter {
 public:
  using Shooter::Shooter;

  // Called before the fights, each time that the board is resolved. A unit without neighbours shoots at a
  // foe. The next call of Use or Complete then destroys the target.
  void Use(PausedResolution resolution) override {
    if (hasShot()) return StrikeAfterShot(resolution);
    const CardCell& home = *owner()->parentCell;
    const bool hasNeighbour = home.influencedByPlayer || home.influencedByEnemy;
    if (!hasNeighbour) ShootAtRandomFoe();
    resolution.continueWithNextSkill();  // while the shot is flying
  }

  // Called in the end step.
  void Complete(PausedResolution resolution) override {
    if (!hasShot()) return resolution.continueWithNextSkill();
    StrikeAfterShot(resolution);
  }

 private:
  // Only shows the shot. StrikeAfterShot destroys the target later.
  void ShootAtRandomFoe() {
    target_ = PickRandomCard(game, FoesOnBoard());
    if (!target_) return;
    target_->isPreparedToRemove = true;  // so that no other skill chooses the same target
    MarkUsed();
    CompleteInEndStep();  // strikes the target even if this unit falls first
    Done onShotEnd = BeginShot();
    EffectTitanBeam(*owner(), *target_, std::move(onShotEnd));
  }

  // Called if the target can no longer be hit. The unit can shoot again.
  void Miss(const PausedResolution& resolution) override {
    MarkUnused();
    resolution.resolveBoardAgain();
  }
};

class ShootAsWreckSkill : public Shooter {
 public:
  using Shooter::Shooter;

  int phasesLeft() const override { return countdown_.phasesLeft(); }

  // Called when the mecha has lost a fight. This costs its side 1 health as usual, but the mecha stays on the
  // board as a wreck. The wreck can't be attacked, and destroys a foe with a rocket three phases later.
  void OwnerTakeDamage(CardObjectUnit&, CardCell*) override {
    CardObjectUnit& wreck = *owner();
    wreck.links.RemoveAllAssists();  // also lowers the corners of linked neighbours
    SaveOwnerForOneHealth();
    wreck.isImmune = true;  // and no longer takes part in fights
    wreck.ShowParams(false);
    wreck.face->portrait().texture = game.cardTexture(CardInfo::ID_FIGHTER, "c_red_mekka_hulk");
    EffectCardDestroy(game, Element::FIRE, wreck.position());
    game.sounds.PlaySound("mekka_explosion");
    MarkUsed();
  }

  // Called before a beam, a rocket or a counterstrike destroys the mecha.
  Fate ReactToStrike(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);  // reacts as to a hit in a fight
    return Fate::staysOnBoard;
  }

  // Called before the fights, each time that the board is resolved. Counts down the phases until the wreck
  // shoots at its target. The next call after the shot destroys the target.
  void Use(PausedResolution resolution) override {
    if (hasShot()) return StrikeAfterShot(resolution);
    const bool hasTarget = target_ != nullptr;
    if (hasTarget && CanStrike()) {
      countdown_.CountPhaseOnce(currentPhase(), /*sign=*/lastingEffect);
      if (phasesLeft() == 0) Shoot();
    } else if (hasTarget) {
      target_ = nullptr;  // Complete chooses another one
      lastingEffect.end();
    }
    resolution.continueWithNextSkill();
  }

  // Called in the end step.
  void Complete(PausedResolution resolution) override {
    if (hasShot()) return StrikeAfterShot(resolution);
    const bool isWreck = isUsed();
    const bool hasTarget = target_ != nullptr;
    if (isWreck && !hasTarget) TakeAim();  // Use counts down the phases until the shot
    resolution.continueWithNextSkill();
  }

 private:
  // Chooses a random foe at which no wreck has aimed yet.
  void TakeAim() {
    std::vector<CardObjectUnit*> targets;
    for (CardObjectUnit* foe : FoesOnBoard()) {
      if (!foe->isTargeted) targets.push_back(foe);
    }
    target_ = PickRandomCard(game, std::move(targets));
    if (!target_) return;
    target_->isTargeted = true;
    lastingEffect = EffectCardTargeted(*owner(), *target_);  // also shows the countdown
    countdown_.Start(currentPhase());
  }

  void Shoot() {
    Done onShotEnd = BeginShot();
    EffectRocket(*owner(), *target_, std::move(onShotEnd));
  }

  // Called if the target can no longer be hit. The wreck takes aim again.
  void Miss(const PausedResolution& resolution) override { resolution.resolveBoardAgain(); }

  PhaseCountdown countdown_;  // until the wreck shoots
};

class StrikeBackSkill : public Striker {
 public:
  using Striker::Striker;

  // Called when the unit has lost a fight. It strikes back: in the end step, it destroys the one that has
  // beaten it.
  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    const bool canStrikeBack = std::ranges::min(owner()->params) > 0;  // a rule of this card
    const bool isAttackerOnBoard = instigatorCell != nullptr;
    if (!canStrikeBack || !isAttackerOnBoard || Ignores(instigator)) return;
    target_ = &instigator;
    lastingEffect = EffectMinotaurConterstrike(*owner(), instigator);
    MarkUsed();
    CompleteInEndStep();
  }

  // Called in the end step.
  void Complete(PausedResolution resolution) override {
    const bool mustStrikeBack = target_ != nullptr;
    if (!mustStrikeBack) return resolution.continueWithNextSkill();
    Strike(resolution);
  }
};

}  // namespace

SkillPtr ShootWhenAlone(CardObjectUnit& owner, const SkillRow& row) {
  return create<ShootWhenAloneSkill>(owner, row);
}

SkillPtr ShootAsWreck(CardObjectUnit& owner, const SkillRow& row) {
  return create<ShootAsWreckSkill>(owner, row);
}

SkillPtr StrikeBack(CardObjectUnit& owner, const SkillRow& row) {
  return create<StrikeBackSkill>(owner, row);
}

}  // namespace battle
