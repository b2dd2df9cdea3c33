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
    CardObjectUnit& target = *std::exchange(target_, nullptr);
    if (!canStrike) return Miss(resolution);
    if (!target.skill || !target.skill->OwnerStruck(*owner())) {
      target.hitPoints = 1;
      target.RemoveAllAssists();
      target.Defeat();
    }
    EndAndRestart(resolution);
  }
  virtual void Miss(const PausedResolution& resolution) { EndAndRestart(resolution); }
};

// Base class of skills that shoot. The resolution of the board continues while the shot is flying. The target
// is hit the next time that the skill is called.
class Shooter : public Striker {
 public:
  using Striker::Striker;

 protected:
  Done BeginShot() {  // returns the callback for the end of the shot's effect
    isFlying_ = true;
    return game.callback([this] {
      isFlying_ = false;
      if (const auto resolution = std::exchange(waiting_, std::nullopt)) Strike(*resolution);
    });
  }
  void StrikeAfterShot(const PausedResolution& resolution) {
    if (!isFlying_) return Strike(resolution);
    waiting_ = resolution;
  }

 private:
  bool isFlying_ = false;
  std::optional<PausedResolution> waiting_;
};

class LoneShooter : public Shooter {
 public:
  using Shooter::Shooter;

  void Use(PausedResolution resolution) override {
    if (target_) return StrikeAfterShot(resolution);
    const CardCell& home = *owner()->parentCell;
    if (!home.influencedByPlayer && !home.influencedByEnemy) {
      target_ = PickRandom(game, Foes(), &CardObject::parentCellID);
    }
    if (target_) {
      target_->isPreparedToRemove = true;  // so that no other skill chooses the same target
      MarkUsed();
      mode().AddSavedSkill(*this);  // the beam strikes even if its titan falls first
      EffectTitanBeam(*owner(), *target_, BeginShot());
    }
    resolution.resume();
  }
  void Complete(PausedResolution resolution) override {
    target_ ? StrikeAfterShot(resolution) : resolution.resume();
  }

 private:
  void Miss(const PausedResolution& resolution) override {
    isUsed = false;
    owner()->SkillContainerVisibility(true);
    resolution.restart();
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
    MarkUsed();
  }
  bool OwnerStruck(CardObjectUnit& striker) override {
    OwnerTakeDamage(striker, striker.parentCell);
    return true;
  }

  void Use(PausedResolution resolution) override {
    if (hasShot_) return StrikeAfterShot(resolution);
    if (target_ && !CanStrike()) {
      target_ = nullptr;
      lastingEffect.end();
    } else if (target_ && CountPhase()) {
      DecreaseCount(lastingEffect);
      if (phasesLeft == 0) {
        hasShot_ = true;
        EffectRocket(*owner(), *target_, BeginShot());
      }
    }
    resolution.resume();
  }
  void Complete(PausedResolution resolution) override {
    if (hasShot_) return StrikeAfterShot(resolution);
    if (isUsed && !target_) TakeAim();
    resolution.resume();
  }

 private:
  void TakeAim() {
    auto foes = Foes();
    std::erase_if(foes, [](const CardObjectUnit* unit) { return unit->isTargeted; });
    target_ = PickRandom(game, foes, &CardObject::parentCellID);
    if (!target_) return;
    target_->isTargeted = true;
    lastingEffect = EffectCardTargeted(*owner(), *target_);
    StartCountdown();
  }
  void Miss(const PausedResolution& resolution) override {
    hasShot_ = false;
    resolution.restart();
  }

  bool hasShot_ = false;
};

class Avenger : public Striker {
 public:
  using Striker::Striker;

  void OwnerTakeDamage(CardObjectUnit& instigator, CardCell* instigatorCell) override {
    if (std::ranges::min(owner()->params) <= 0 || !instigatorCell || Ignores(instigator)) return;
    target_ = &instigator;
    lastingEffect = EffectMinotaurConterstrike(*owner(), instigator);
    MarkUsed();
    mode().AddSavedSkill(*this);
  }
  void Complete(PausedResolution resolution) override { target_ ? Strike(resolution) : resolution.resume(); }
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
