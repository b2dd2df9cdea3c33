// Blows and shots in the dungeon, and the texts that show their result.
#include <algorithm>
#include <cmath>
#include <utility>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"
#include "runtime/filter.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

void Strike(Game& game, Point at, bool isCrit) {
  EffectCompareHit(game, at);
  game.sounds.PlaySound(isCrit ? "card_comparing_hit" : "sword_hit");
}

// An arrow that flies straight to `end`. It hits as soon as its distance to `end` is two steps or less.
class FlyingArrow : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;
  bool isCrit = false, isSaved = false;
  double speed = 0;
  runtime::Rgb glow = 0;                 // 0 for no glow
  std::function<void(Point at)> onStep;  // only set for the poisoned arrow of a trap

  void Update(double seconds) override {
    if (!onStep) return Fly(speed * seconds);
    constexpr double step = 1 / 60.0;  // fixed, so that the frame rate doesn't affect which units are hit
    for (time_ += seconds; time_ >= step && !isRecycled(); time_ -= step) {
      if (onStep) onStep(position());
      if (!isRecycled()) Fly(speed * step);
    }
  }

 protected:
  void Fly(double way) {
    if (FMath::Dist(x, y, end.x, end.y) > 2 * way) {
      setPosition(position() + direction_ * way);
      return;
    }
    if (std::exchange(onStep, nullptr)) {
      EffectCompareHit(game, position());
      game.sounds.PlaySound("card_comparing_hit", 0.5);
    } else if (!isSaved) {
      Strike(game, position(), isCrit);
    }
    Recycle();
  }

  void Build() override {
    glow_ = &AddImage("light_glow");
    glow_->setWidth(360);
    glow_->setHeight(130);
    glow_->blendMode = runtime::BlendMode::add;
    runtime::Image& bolt = AddImage("bow_bolt");
    bolt.setScale(1.5);
    star_ = &AddImage("star_purple");
    star_->setScale(2);
    star_->x = bolt.width() / 2;
    star_->blendMode = runtime::BlendMode::add;
  }
  void Start() override {
    time_ = 0;
    glow_->visible = glow != 0;
    glow_->tint = glow;
    star_->visible = bool{onStep};
    const Point way = end - position();
    direction_ = way.length() > 0 ? way * (1 / way.length()) : Point{};
    rotation = std::atan2(way.y, way.x);
    game.sounds.PlaySound("element_swing", onStep ? 0.6 : 1);
  }

 private:
  runtime::Image *glow_ = nullptr, *star_ = nullptr;
  Point direction_;
  double time_ = 0;
};
constexpr double arrowSpeed = 3000;

// A blade stabs from the attacker's card into the target, and is drawn back.
class MeleeStrike : public EffectBase {
 public:
  using EffectBase::EffectBase;

  Point end;
  bool isCrit = false, isSaved = false;
  Done saved;

  void Update(double seconds) override {
    constexpr double speed = 5, smallest = 0.1;
    if (grows_) {
      const double size = std::min(1.0, blade_->scaleX + speed * seconds);
      blade_->setScale(size);
      sweep_->alpha = size;
      sweep_->rotation = (60 * size - 50) * FMath::RAD;
      if (size < 1) return;
      grows_ = false;
      isSaved ? std::exchange(saved, {})() : Strike(game, end, isCrit);
    } else if (blade_->scaleX > smallest) {
      blade_->setScale(std::max(smallest, blade_->scaleX - speed * seconds));
      sweep_->alpha = blade_->scaleX;
    } else {
      Recycle();
    }
  }

 protected:
  void Build() override {
    blade_ = &AddImage("blade");
    blade_->pivotY = blade_->height();
    blade_->y = -0.45 * Game::MORV_SIZE;
    sweep_ = &AddImage("slash");
    sweep_->center();
    sweep_->blendMode = runtime::BlendMode::add;
  }
  void Start() override {
    grows_ = true;
    blade_->setScale(0.1);
    sweep_->alpha = 0;
    const Point way = end - position();
    rotation = std::atan2(way.y, way.x) + 90 * FMath::RAD;
    sweep_->y = -way.length();
    game.sounds.PlaySound("melee_swing");
  }

 private:
  runtime::Image *blade_ = nullptr, *sweep_ = nullptr;
  bool grows_ = true;
};

struct ResultLook {
  const char* text;  // null if the damage is shown instead
  runtime::Rgb color, glow;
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

  void Update(double seconds) override {
    if (const auto struck = unit.lock(); struck && struck->visible) place_ = struck->position();
    height_ += 100 * seconds;
    setPosition(place_ - Point{0, height_});
    FadeOut(seconds);
  }

 protected:
  void Build() override {
    glow_ = &AddImage("hp_glow_inc");
    glow_->setWidth(170);
    glow_->setHeight(420);
    glow_->rotation = 90 * FMath::RAD;
    text_ = &make<runtime::TextField>(game.font, "", runtime::TextField::Style{});
    auto shade = std::make_shared<runtime::Glow>();  // keeps the text readable on any card
    shade->color = 0;
    shade->blurX = shade->blurY = 4;
    shade->strength = 6;
    text_->filters.push_back(std::move(shade));
  }
  void Start() override {
    place_ = position();
    height_ = 0;
    setScale(look->scale);
    glow_->tint = look->glow;
    std::string text = look->text ? game.Text(look->text) : std::to_string(-damage);
    std::ranges::replace(text, ' ', '\n');
    const auto style = runtime::TextField::Style::centered(30, 600, 120);
    text_->setStyle(style);
    text_->setText(text);
    // The width is limited so that the text hardly covers neighbouring cells.
    const double size = look->text ? 3 : 4, widest = 1.6 * Game::MORV_SIZE;
    text_->shrinkToFit(widest / size / look->scale, style.boxHeight);
    text_->setScale(size);
    text_->setPosition({-style.boxWidth / 2 * size, -style.boxHeight / 2 * size});
    text_->setColor(look->color);
  }

 private:
  runtime::Image* glow_ = nullptr;
  runtime::TextField* text_ = nullptr;
  Point place_;
  double height_ = 0;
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

EffectHandle EffectDungeonBowAtttack(Game& game, Blow blow) {
  const bool isSaved{blow.saveCallback};
  return Play<FlyingArrow>(game, "arrow", blow.start, isSaved ? blow.saveCallback : blow.callback,
                           [&](FlyingArrow& arrow) {
                             arrow.end = blow.end;
                             arrow.isCrit = blow.isCrit;
                             arrow.isSaved = isSaved;
                             arrow.speed = arrowSpeed * blow.speedMult;
                             arrow.glow = blow.glow;
                             arrow.onStep = nullptr;
                           });
}

EffectHandle EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                    Done done) {
  return Play<FlyingArrow>(game, "arrow", start, std::move(done), [&](FlyingArrow& arrow) {
    arrow.end = end;
    arrow.isCrit = arrow.isSaved = false;
    arrow.speed = arrowSpeed;
    arrow.glow = 0;
    arrow.onStep = std::move(onStep);
  });
}

EffectHandle EffectDungeonMeleeHit(Game& game, Blow blow) {
  return Play<MeleeStrike>(game, "meleeStrike", blow.start, blow.callback, [&](MeleeStrike& strike) {
    strike.end = blow.end;
    strike.isCrit = blow.isCrit;
    strike.isSaved = bool{blow.saveCallback};
    strike.saved = blow.saveCallback;
  });
}

EffectHandle EffectHitResultDungeon(CardObject& unit, HitResult result, int damage) {
  return Play<RisingWords>(unit.game, "hitResult", unit.position(), {}, [&](RisingWords& words) {
    words.unit = unit.weak_from_this();
    words.look = &resultLooks[static_cast<int>(result)];
    words.damage = damage;
  });
}

EffectHandle EffectDungeonHeal(Game& game, Point at) { return Play<Healing>(game, "healing", at); }

}  // namespace battle
