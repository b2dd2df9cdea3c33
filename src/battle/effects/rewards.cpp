// Treasure that pops out of a card and flies to a corner or to a hero, and the fireworks of a victory.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/particle_emitter.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

struct RewardLook {
  const char* picture;  // a name that ends in "_" stands for a spinning clip
  double size;
  const char* star;  // picture that glows behind the reward
  const char* flash;
  runtime::Rgb color;  // colour of flash and sparks
  Range velocity;      // initial velocity on each axis
  double rotation;     // maximum speed of rotation, in radians per frame
  double swelling;     // factor for how much the reward swells when it drops
  const char* dropSound;
  const char* getSound;
  double volume;
};
// clang-format off
//                            picture               size  star           flash         colour    velocity  turn  swelling  drop              get              volume
constexpr RewardLook coin    {"goldcoin_rotating_", 1,    nullptr,       "hitFlash",   0xFFFF00, {0.2, 1}, 0.5,  1,        "goldcoins_drop", "goldcoins_get", 1};
constexpr RewardLook diamond {"diamond_",           1,    "star_green",  "hitFlash",   0x3FFF5B, {1, 2},   0.5,  1,        "diamond_drop",   "diamond_get",   2};
constexpr RewardLook catalyst{"catal_",             1.5,  "star_red",    "smallFlash", 0xFF5F3F, {1, 2},   0.5,  0.5,      "catal_drop",     "catal_get",     2};
constexpr RewardLook scroll  {"scroll",             2,    "star_yellow", "hitFlash",   0xFFC83F, {1, 2},   0.3,  0.5,      "scroll_drop",    "scroll_get",    2};
constexpr RewardLook charge  {"iceball",            0.5,  nullptr,       nullptr,      0,        {1, 2},   0.3,  0.5,      "catal_drop",     "catal_get",     2};
// clang-format on

// A reward drops out of a card, stays there for a second, and flies to its receiver.
class Reward : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const RewardLook* look = nullptr;  // never changes, since each look has its own effect pool

  // Called in each frame.
  void Update(double seconds) override {
    const double frames = 60 * seconds;
    if (dropSpeed_ > 0) {
      Drop(seconds);
    } else if (framesUntilFlight_ > 0) {
      const bool hasJustLanded = framesUntilFlight_ == framesAtRest;
      if (hasJustLanded) Landed();
      StandStill();
      framesUntilFlight_ -= frames;
    } else {
      Fly(frames);
    }
  }

 protected:
  virtual void Landed() {}
  virtual Point destination() const = 0;
  virtual double flightSpeed() const = 0;  // per frame

  runtime::Image& AddStar(const char* picture) {
    runtime::Image& star = AddImage(picture);
    star.setScale(2);
    star.blendMode = runtime::BlendMode::add;
    return star;
  }
  // Adds the reward itself: a picture or a clip.
  runtime::Image& AddItem() {
    const std::string picture = look->picture;
    const bool isClip = picture.ends_with('_');  // such as "diamond_", which begins the names of its frames
    if (isClip) {
      const int frameRate = game.random.wholeBetween(10, 20);
      clip_ = &AddLoopingClip(picture, frameRate);
      item_ = clip_;
    } else {
      item_ = &AddImage(picture);
    }
    item_->setScale(look->size);
    return *item_;
  }

  // Called when the effect starts. Chooses at random how the reward drops out of its card.
  void Start() override {
    const auto randomWithSign = [&](Range range) {
      return game.random.between(range.min, range.max) * game.random.RandomSign();
    };
    item_->rotation = 0;
    rotationRate_ = randomWithSign({0.1, look->rotation});
    velocity_.x = randomWithSign(look->velocity);
    velocity_.y = randomWithSign(look->velocity);

    firstDropSpeed_ = game.random.wholeBetween(1, 3);
    dropSpeed_ = firstDropSpeed_;
    scaleSpeed_ = firstDropSpeed_;  // rewards that drop faster also swell more
    framesUntilFlight_ = framesAtRest;
    isFlying_ = false;
  }

 private:
  static constexpr double framesAtRest = 60;  // 60 frames are a second

  // The reward tumbles out of the card, more and more slowly. It swells during the first half of this time,
  // and shrinks during the second. `dropSpeed_` is a factor for `velocity_`, which is in pixels per frame.
  void Drop(double seconds) {
    const double frames = 60 * seconds;
    item_->rotation += rotationRate_ * frames;
    setPosition(position() + velocity_ * (dropSpeed_ * frames));
    constexpr double changePerSecond = 3;
    dropSpeed_ -= changePerSecond * seconds;  // the drop ends at 0

    const double scaleChange = scaleSpeed_ * look->swelling * seconds;
    const bool isFirstHalf = dropSpeed_ > firstDropSpeed_ / 2;
    if (isFirstHalf) {  // swells more and more slowly
      setScale(scaleX + scaleChange);
      scaleSpeed_ -= changePerSecond * seconds;
    } else {  // shrinks faster and faster
      setScale(scaleX - scaleChange);
      scaleSpeed_ += changePerSecond * seconds;
    }
  }

  // Called in each frame between the drop and the flight.
  void StandStill() {
    setScale(1);
    if (!clip_) return;  // the reward is a single picture
    clip_->stop();
    clip_->setCurrentFrame(0);
  }

  // Flies towards the receiver, who can move, so each step calculates the direction again.
  void Fly(double frames) {
    if (!isFlying_) {
      isFlying_ = true;
      game.sounds.PlaySound(look->getSound, look->volume);
    }

    const Point way = destination() - position();
    const double distance = way.length();
    const double speed = flightSpeed();
    const bool hasArrived = distance <= 1.5 * speed * frames;
    if (hasArrived) return Recycle();  // ends the effect
    setPosition(position() + way * (speed * frames / distance));
  }

  runtime::Image* item_ = nullptr;
  runtime::Clip* clip_ = nullptr;  // the same as `item_`, or null if the reward is a single picture
  // While the reward drops. `dropSpeed_` is a factor for `velocity_`, and decreases to 0.
  double dropSpeed_ = 0, firstDropSpeed_ = 0, scaleSpeed_ = 0, rotationRate_ = 0;
  Point velocity_;
  double framesUntilFlight_ = 0;
  bool isFlying_ = false;
};

// Treasure that flies to the screen corner of a side.
class Treasure : public Reward {
 public:
  using Reward::Reward;

  int team = 0;
  int indexInDrop = 0;  // among the treasures that drop together; only the first (0) sparkles

  void Update(double seconds) override {
    if (star_) star_->setScale(3 * (1 + pulsingValue()));
    Reward::Update(seconds);
  }

 protected:
  Point destination() const override { return game.scene.cornerOf(team); }
  double flightSpeed() const override { return 100; }

  void CreatePictures() override {
    if (look->star) star_ = &AddStar(look->star);
    AddItem();
  }
  void Start() override {
    if (indexInDrop == 0) Sparkle();
    Reward::Start();
  }

 private:
  // Shows a flash with sparks, and plays the sound of the drop.
  void Sparkle() {
    AddColoredEmitter(look->flash);
    AddColoredEmitter("hitSparks");
    game.sounds.PlaySound(look->dropSound, look->volume);
  }
  // Adds particles in the treasure's colour.
  void AddColoredEmitter(const char* preset) {
    const EffectHandle emitter = EmitParticles(game, preset, *this);
    AddPart(emitter);  // so that it ends with the treasure
    if (emitter.running()) emitter.get()->color = runtime::Color(look->color);
  }

  runtime::Image* star_ = nullptr;  // glows behind the treasure
};

// A skill charge that flies to a hero, in the colour of the hero's element.
class SkillCharge : public Reward {
 public:
  using Reward::Reward;

  const CardObject* hero = nullptr;  // always of the same element, since each element has its own effect pool

 protected:
  Point destination() const override { return hero->position(); }
  double flightSpeed() const override { return 50; }
  void Landed() override { game.sounds.PlaySound(look->dropSound, look->volume); }

  void CreatePictures() override {
    const std::string& element = hero->cardInfo->element;
    AddStar(starOf(element));
    AddItem().tint = game.colorOfElement(element);
  }

 private:
  // Returns the name of the star's picture.
  static const char* starOf(const std::string& element) {
    if (element == Element::FIRE) return "star_red";
    if (element == Element::WATER) return "star_blue";
    if (element == Element::EARTH) return "star_green";
    return "star_yellow";  // air
  }
};

constexpr double fireworkStepsPerSecond = 25;  // the unit in which fireworks measure time

// A star that shoots through the sky with a trail behind it.
class Star {
 public:
  Star(runtime::Container& sky, const runtime::TexturePtr& star, const runtime::TexturePtr& trail)
      : head_(&sky.make<runtime::Image>(star)) {
    head_->center();
    for (Segment& segment : trail_) {
      segment.image = &sky.make<runtime::Image>(trail).center();
      segment.image->pivotX *= 1.5;  // most of the segment is behind the star
    }
  }

  // Lets the star shoot out of an explosion, in a random direction.
  void Launch(Point explosion, RandomNumbers& random) {
    life_ = random.wholeBetween(30, 40);
    segmentLife_ = std::floor(life_ / 2);
    const double wayX = random.between(-1, 1);
    const double wayY = random.between(-1, 1);
    const Point way{wayX, wayY};
    const double length = std::max(way.length(), 0.001);  // never 0, since it is a divisor
    const int speed = random.wholeBetween(25, 30);
    velocity_ = way * (speed / length);
    head_->setPosition(explosion);
    head_->rotation = random.RandomNumber(359);  // radians: many full turns, and so any angle

    const auto numSegments = static_cast<double>(trail_.size());
    for (std::size_t i = 0; i < trail_.size(); ++i) {
      // The lives are spread evenly, so that the segments return to the star one after another.
      trail_[i].life = segmentLife_ * static_cast<double>(i) / numSegments;
      trail_[i].image->setPosition(explosion);
      trail_[i].image->rotation = angleOf(way);
    }
  }

  // Called in each frame. Moves the star, which twinkles, and its trail.
  void Update(double seconds, RandomNumbers& random) {
    const double steps = fireworkStepsPerSecond * seconds;
    life_ -= steps;
    head_->visible = life_ > 0;
    head_->setPosition(head_->position() + velocity_ * steps);
    head_->setScale(random.wholeBetween(2, 5));
    for (Segment& segment : trail_) UpdateSegment(segment, steps);
  }

 private:
  struct Segment {
    runtime::Image* image;
    double life;  // while it lasts, the segment stays in place, shrinks and fades
  };

  // Lets the segment shrink and fade where it is. When its life is over, it starts again at the star.
  void UpdateSegment(Segment& segment, double steps) {
    constexpr double fullLength = 150, fullHeight = 30;
    runtime::Image& image = *segment.image;
    if (segment.life > 0) {
      segment.life -= steps;
    } else {
      image.setPosition(head_->position());
      segment.life = segmentLife_;
    }

    const double remainingShare = std::max(0.0, segment.life / segmentLife_);
    image.visible = head_->visible;
    image.alpha = remainingShare;
    image.setScale(1);
    if (!image.texture) return;  // the picture is missing
    image.scaleX = fullLength * remainingShare / image.texture->width();
    image.scaleY = fullHeight * remainingShare / image.texture->height();
  }

  runtime::Image* head_;
  std::array<Segment, 10> trail_{};
  Point velocity_;                     // distance per step
  double life_ = 0, segmentLife_ = 0;  // in steps
};

// Fireworks that continue until the battle is closed.
class Fireworks : public EffectBase {
 public:
  using EffectBase::EffectBase;

  // Called in each frame. Moves the stars. When the pause is over, lets them explode again.
  void Update(double seconds) override {
    if (stepsUntilExplosion_ <= 0) {
      Explode();  // also starts the next pause
    } else {
      stepsUntilExplosion_ -= fireworkStepsPerSecond * seconds;
    }

    if (flash_->alpha > 0) flash_->alpha -= 10 * seconds;
    for (Star& star : stars_) star.Update(seconds, game.random);
  }

 protected:
  // Called before the first use. Adds the flash of the explosions, and the stars that fly out of it.
  void CreatePictures() override {
    flash_ = &AddImage("fireworks_flash");
    flash_->blendMode = runtime::BlendMode::add;
    flash_->setScale(30);

    constexpr const char* pictures[] = {"star_yellow", "star_red", "star_blue", "star_purple", "star_ocean"};
    const runtime::TexturePtr trail = Picture("trail");
    const int numStars = game.random.wholeBetween(10, 15);
    for (int i = 0; i < numStars; ++i) {
      const int pictureIndex = game.random.RandomIndex(std::size(pictures));
      const runtime::TexturePtr star = Picture(pictures[pictureIndex]);
      stars_.emplace_back(*this, star, trail);
    }
  }
  void Start() override {
    visible = false;           // until the first explosion
    stepsUntilExplosion_ = 0;  // explodes in the next frame
  }

 private:
  // Lets all stars shoot out of a flash, which is anywhere in the sky. Then chooses the time until the next
  // explosion.
  void Explode() {
    const double farthest = game.screenHeight / 2.0;  // from the effect's position
    const int placeX = game.random.wholeBetween(-farthest, farthest);
    const int placeY = game.random.wholeBetween(-farthest, farthest);
    const Point place{double(placeX), double(placeY)};
    flash_->setPosition(place);
    flash_->alpha = 1;
    visible = true;
    for (Star& star : stars_) star.Launch(place, game.random);

    constexpr const char* sounds[] = {"fireworks_0", "fireworks_1", "fireworks_2"};
    const int soundIndex = game.random.RandomIndex(std::size(sounds));
    game.sounds.PlaySound(sounds[soundIndex]);
    stepsUntilExplosion_ = game.random.wholeBetween(10, 40);
  }

  runtime::Image* flash_ = nullptr;
  std::vector<Star> stars_;
  double stepsUntilExplosion_ = 0;
};

// Two crossed rays over a treasure, which swell and fade.
class Glint : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  void Update(double) override { alpha = 0.2 + 0.4 * pulsingValue(); }

 protected:
  // Called before the first use. Adds the two crossed rays.
  void CreatePictures() override {
    blendMode = runtime::BlendMode::add;
    for (const double degrees : {45, 135}) {
      runtime::Image& ray = AddImage("light_flare");
      ray.setScale(10);
      ray.rotation = degrees * FMath::RAD;
      ray.tint = 0xFFE132;  // gold
    }
  }
  // Called when the effect starts. Adds the sparks over the treasure.
  void Start() override {
    const EffectHandle sparks = EmitParticles(game, "chestGlint", *layer, position());
    AddPart(sparks);  // so that they end with the glint
    if (sparks.running()) sparks.get()->color = runtime::Color(yellow);
    Update(/*seconds=*/0);  // sets the opacity
  }
};

EffectHandle PlayTreasure(Game& game, const RewardLook& look, Point at, int team, int indexInDrop = 0) {
  const auto prepare = [&](Treasure& treasure) {
    treasure.look = &look;
    treasure.team = team;
    treasure.indexInDrop = indexInDrop;
  };
  return Play<Treasure>(game, at, /*done=*/{}, prepare, /*pool=*/look.picture);
}

}  // namespace

EffectHandle EffectGoldCoin(Game& game, Point at, int num, int team) {
  return PlayTreasure(game, coin, at, team, /*indexInDrop=*/num);
}
EffectHandle EffectDiamond(Game& game, Point at, int team) { return PlayTreasure(game, diamond, at, team); }
EffectHandle EffectCatalizator(Game& game, Point at, int team) {
  return PlayTreasure(game, catalyst, at, team);
}
EffectHandle EffectScroll(Game& game, Point at, int team) { return PlayTreasure(game, scroll, at, team); }
// Lets a skill charge drop at `at` and fly to the hero.
EffectHandle EffectDungeonSkillCharge(const CardObject& hero, Point at) {
  const auto prepare = [&hero](SkillCharge& skillCharge) {
    skillCharge.look = &charge;
    skillCharge.hero = &hero;
  };
  return Play<SkillCharge>(hero.game, at, /*done=*/{}, prepare, /*pool=*/hero.cardInfo->element);
}

// Lets a chest glint.
EffectHandle EffectChestDungeon(Game& game, Point at) {
  // Units on the chest stay visible, because they are drawn in front of this layer.
  runtime::Container* layerBehindCards = game.scene.cellsContainer;
  const auto prepare = [layerBehindCards](Glint& glint) { glint.layer = layerBehindCards; };
  return Play<Glint>(game, at, /*done=*/{}, prepare);
}

EffectHandle EffectFireworks(Game& game, runtime::Container& layer) {
  const auto prepare = [&layer](Fireworks& fireworks) { fireworks.layer = &layer; };
  return Play<Fireworks>(game, /*at=*/{}, /*done=*/{}, prepare);
}

}  // namespace battle
