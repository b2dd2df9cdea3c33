// Blows and shots in the dungeon, and the texts that show their result.
#include <algorithm>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"
#include "runtime/filter.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

constexpr double arrowSpeed = 3000;  // per second

void ShowImpact(Game& game, Point at, bool isCrit) {
  EffectCompareHit(game, at);  // a flash with sparks
  game.sounds.PlaySound(isCrit ? "card_comparing_hit" : "sword_hit");
}

// An arrow that flies straight to `end`. It hits as soon as its distance to `end` is two steps or less.
class FlyingArrow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;

 protected:
  virtual void ShowHit() = 0;

  // Moves the arrow by this distance. If its end is near, shows the hit and ends the effect instead.
  void Fly(double distance) {
    const int remainingDistance = FMath::Dist(x, y, end.x, end.y);
    const bool hasArrived = remainingDistance <= 2 * distance;
    if (!hasArrived) return setPosition(position() + direction_ * distance);
    ShowHit();
    Recycle();  // ends the effect, and calls `callback`
  }

  // Called when the effect starts. Turns the arrow towards its end.
  void Start() override {
    const Point way = end - position();
    direction_ = unitVector(way);
    rotation = angleOf(way);
  }

  runtime::Image& AddArrow() {
    runtime::Image& arrow = AddImage("bow_bolt");
    arrow.setScale(1.5);
    return arrow;
  }

 private:
  Point direction_;
};

// An arrow that one unit shoots at another.
class ShotArrow : public FlyingArrow {
 public:
  using FlyingArrow::FlyingArrow;

  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit
  double speed = 0;
  runtime::Rgb glowColor = 0;  // 0 for no glow

  void Update(double seconds) override { Fly(speed * seconds); }

 protected:
  void ShowHit() override {
    if (!isAvoided) ShowImpact(game, position(), isCrit);
  }

  // Called before the first use. Adds the arrow and its glow.
  void CreatePictures() override {
    glow_ = &AddImage("light_glow");
    glow_->setWidth(360);
    glow_->setHeight(130);
    glow_->blendMode = runtime::BlendMode::add;
    AddArrow();
  }
  void Start() override {
    FlyingArrow::Start();
    glow_->visible = glowColor != 0;
    glow_->tint = glowColor;
    game.sounds.PlaySound("element_swing");
  }

 private:
  runtime::Image* glow_ = nullptr;
};

// The poisoned arrow of a trap, which may hit the hero on its way.
class TrapArrow : public FlyingArrow {
 public:
  using FlyingArrow::FlyingArrow;

  std::function<void(Point at)> onStep;

  // Called in each frame. The time of a step is fixed, so that the frame rate doesn't affect which units are
  // hit.
  void Update(double seconds) override {
    constexpr double secondsPerStep = 1 / 60.0;
    secondsSinceStep_ += seconds;
    while (secondsSinceStep_ >= secondsPerStep && !isRecycled()) {
      onStep(position());  // may end the effect
      if (!isRecycled()) Fly(arrowSpeed * secondsPerStep);
      secondsSinceStep_ -= secondsPerStep;
    }
  }

 protected:
  void ShowHit() override {
    EffectCompareHit(game, position());
    game.sounds.PlaySound("card_comparing_hit", /*volume=*/0.5);
    onStep = nullptr;  // frees what it has captured, since the pool keeps the arrow
  }

  // Called before the first use. Adds the arrow and the star at its tip.
  void CreatePictures() override {
    const runtime::Image& arrow = AddArrow();
    runtime::Image& star = AddImage("star_purple");
    star.setScale(2);
    star.x = arrow.width() / 2;
    star.blendMode = runtime::BlendMode::add;
  }
  void Start() override {
    FlyingArrow::Start();
    secondsSinceStep_ = 0;
    game.sounds.PlaySound("element_swing", /*volume=*/0.6);
  }

 private:
  double secondsSinceStep_ = 0;  // less than a step, left over from the last update
};

// A blade stabs from the attacker's card into the target, and is drawn back.
class MeleeStrike : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point targetPoint;
  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit
  Done onAvoided;          // called at the impact if `isAvoided`; otherwise only `callback` is called

  // Called in each frame. The blade grows until it reaches the target, and then shrinks.
  void Update(double seconds) override {
    const bool isDrawnBack = !isStabbing_ && blade_->scaleX <= smallestBlade;
    if (isDrawnBack) return Recycle();  // ends the effect, and calls `callback`
    if (isStabbing_) {
      Stab(seconds);
    } else {
      DrawBack(seconds);
    }
  }

 protected:
  // Called before the first use. Adds the blade, and the light of its sweep over the target.
  void CreatePictures() override {
    blade_ = &AddImage("blade");
    blade_->pivotY = blade_->height();    // it grows from its lower end
    blade_->y = -0.45 * Game::MORV_SIZE;  // near the edge of the attacker's card

    sweep_ = &AddImage("slash");
    sweep_->center();
    sweep_->blendMode = runtime::BlendMode::add;
  }
  // Called when the effect starts. Turns the blade towards the target.
  void Start() override {
    isStabbing_ = true;
    blade_->setScale(smallestBlade);
    sweep_->alpha = 0;
    const Point wayToTarget = targetPoint - position();
    rotation = angleOf(wayToTarget) + 90 * FMath::RAD;  // a quarter turn more, because the pictures point up
    // In the rotated effect, the target is straight above the attacker, who is at (0, 0).
    const double distanceToTarget = wayToTarget.length();
    sweep_->y = -distanceToTarget;
    game.sounds.PlaySound("melee_swing");
  }

 private:
  static constexpr double smallestBlade = 0.1, scalePerSecond = 5;

  // Lets the blade grow until it reaches the target. If the hit is avoided, `onAvoided` is called then.
  // Otherwise, `callback` is called when the blade has been drawn back.
  void Stab(double seconds) {
    const double size = std::min(1.0, blade_->scaleX + scalePerSecond * seconds);
    blade_->setScale(size);
    sweep_->alpha = size;                   // appears while the blade grows
    const double degrees = 60 * size - 50;  // from about -45 to 10
    sweep_->rotation = degrees * FMath::RAD;

    const bool hasReachedTarget = size >= 1;
    if (!hasReachedTarget) return;
    isStabbing_ = false;  // from now on, Update draws the blade back
    if (isAvoided) {
      const Done done = std::exchange(onAvoided, {});
      done();
    } else {
      ShowImpact(game, targetPoint, isCrit);
    }
  }

  // Called in each frame after the stab.
  void DrawBack(double seconds) {
    const double size = std::max(smallestBlade, blade_->scaleX - scalePerSecond * seconds);
    blade_->setScale(size);
    sweep_->alpha = size;  // fades while the blade shrinks
  }

  runtime::Image *blade_ = nullptr, *sweep_ = nullptr;
  bool isStabbing_ = true;  // false while the blade is drawn back
};

struct ResultLook {
  const char* text;  // null if the damage is shown instead
  runtime::Rgb textColor, glowColor;
  double scale;
};
constexpr ResultLook resultLooks[] = {
    // text                color   glow   scale
    {nullptr, white, green, 1},             // hit
    {"DUNGEON_HIT_TYPE_0", white, red, 1},  // block
    {"DUNGEON_HIT_TYPE_1", white, red, 1},  // miss
    {nullptr, yellow, red, 2},              // crit
    {"DUNGEON_HIT_TYPE_3", red, red, 1.5},  // kill
    {"DUNGEON_PASS", white, red, 1.5},      // pass
};
static_assert(std::size(resultLooks) == static_cast<int>(HitResult::pass) + 1);

// A text that rises from a unit. It follows the unit, but stays in place once the unit has been defeated.
class RisingWords : public EffectBase {
 public:
  using EffectBase::EffectBase;

  std::weak_ptr<runtime::DisplayObject> unit;
  const ResultLook* look = nullptr;
  int damage = 0;

  // Called in each frame. The text rises and fades out within a second.
  void Update(double seconds) override {
    const auto existingUnit = unit.lock();  // null if it has been freed
    const bool isUnitOnBoard = existingUnit && existingUnit->visible;
    if (isUnitOnBoard) unitPosition_ = existingUnit->position();

    height_ += 100 * seconds;
    setPosition(unitPosition_ - Point{0, height_});
    FadeOut(seconds);
  }

 protected:
  // Called before the first use. Adds the text and the glow behind it.
  void CreatePictures() override {
    glow_ = &AddImage("hp_glow_inc");
    glow_->setWidth(170);
    glow_->setHeight(420);
    glow_->rotation = 90 * FMath::RAD;

    text_ = &make<runtime::TextField>(game.font, "", runtime::TextField::Style{});  // see ShowText
    auto shade = std::make_shared<runtime::Glow>();  // keeps the text readable on any card
    shade->color = 0;
    shade->blurX = shade->blurY = 4;
    shade->strength = 6;
    text_->filters.push_back(shade);
  }
  // Called when the effect starts. Shows the result of the hit: a word, or the lost health.
  void Start() override {
    unitPosition_ = position();
    height_ = 0;
    setScale(look->scale);
    glow_->tint = look->glowColor;
    if (look->text) {
      ShowText(game.Text(look->text), /*textScale=*/3);
    } else {
      const std::string lostHealth = std::to_string(-damage);  // such as "-20"
      ShowText(lostHealth, /*textScale=*/4);                   // numbers are larger than words
    }
  }

 private:
  // Shows the text centred on the effect's position, in a smaller font if it would be too wide for the board.
  void ShowText(std::string text, double textScale) {
    constexpr double fontSize = 30, boxWidth = 600, boxHeight = 120;  // before scaling
    text_->setStyle(runtime::TextField::Style::centered(fontSize, boxWidth, boxHeight, look->textColor));
    std::ranges::replace(text, ' ', '\n');  // one word per line
    text_->setText(text);
    text_->setScale(textScale);
    text_->setPosition({-boxWidth / 2 * textScale, -boxHeight / 2 * textScale});  // centres the scaled box

    // The text is scaled twice: by `textScale`, and together with the whole effect by `look->scale`.
    const double totalScale = textScale * look->scale;
    constexpr double widestOnBoard = 1.6 * Game::MORV_SIZE;  // 1.6 cells: hardly covers the neighbouring ones
    const double widestBeforeScaling = widestOnBoard / totalScale;
    text_->shrinkToFit(widestBeforeScaling, boxHeight);  // the smaller text stays centred in its box
  }

  runtime::Image* glow_ = nullptr;
  runtime::TextField* text_ = nullptr;
  Point unitPosition_;  // the last one, if the unit has been defeated
  double height_ = 0;   // by how much the text has risen
};

// Sparks that converge on a unit while it is healed.
class Healing : public EffectBase {
 public:
  using EffectBase::EffectBase;

  void Update(double seconds) override { FadeOut(0.6 * seconds); }

 protected:
  void Start() override {
    AddPart(EmitParticles(game, "healingSparks", *this));
    game.sounds.PlaySound("heal");
  }
};

}  // namespace

// Shoots an arrow at a unit.
EffectHandle EffectDungeonBowAtttack(Game& game, Blow blow) {
  const auto prepare = [&blow](ShotArrow& arrow) {
    arrow.end = blow.end;
    arrow.isCrit = blow.isCrit;
    arrow.isAvoided = blow.isAvoided();
    arrow.speed = arrowSpeed * blow.speedMult;
    arrow.glowColor = blow.glow;
  };
  return Play<ShotArrow>(game, blow.start, blow.impactCallback(), prepare);
}

// Shoots an arrow out of a trap.
EffectHandle EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                    Done done) {
  const auto prepare = [&](TrapArrow& arrow) {
    arrow.end = end;
    arrow.onStep = std::move(onStep);
  };
  return Play<TrapArrow>(game, start, std::move(done), prepare);
}

// Stabs the target with a blade.
EffectHandle EffectDungeonMeleeHit(Game& game, Blow blow) {
  const auto prepare = [&blow](MeleeStrike& strike) {
    strike.targetPoint = blow.end;
    strike.isCrit = blow.isCrit;
    strike.isAvoided = blow.isAvoided();
    strike.onAvoided = blow.saveCallback;
  };
  return Play<MeleeStrike>(game, blow.start, blow.callback, prepare);
}

// Lets the result of a hit rise from the unit as a text.
EffectHandle EffectHitResultDungeon(CardObject& unit, HitResult result, int damage) {
  const ResultLook& look = resultLooks[static_cast<int>(result)];
  const auto prepare = [&](RisingWords& words) {
    words.unit = unit.weak_from_this();
    words.look = &look;
    words.damage = damage;
  };
  return Play<RisingWords>(unit.game, unit.position(), /*done=*/{}, prepare);
}

EffectHandle EffectDungeonHeal(Game& game, Point at) { return Play<Healing>(game, at); }

}  // namespace battle
