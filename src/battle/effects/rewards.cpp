// Rewards that drop out of a card: treasure flies to a corner of the screen, and skill charges to a hero.
#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/particle_emitter.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

struct RewardLook {
  const char* picture;  // a name that ends in "_" stands for a spinning clip
  double size;
  const char* star;    // picture that glows behind the reward, or null
  const char* flash;   // preset of the flash with which treasure appears
  runtime::Rgb color;  // colour of flash and sparks
  Range velocity;      // of the drop on each axis, in pixels per frame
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

// A reward drops out of a card, rests for a second, and flies to its receiver.
class Reward : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const RewardLook* look = nullptr;  // never changes, since each look has its own effect pool

  // Called in each frame.
  void Update(double seconds) override {
    if (phase_ == Phase::drop && dropSpeed_ <= 0) StartRest();
    if (phase_ == Phase::rest && framesOfRestLeft_ <= 0) StartFlight();

    const double frames = 60 * seconds;
    switch (phase_) {
      case Phase::drop:
        return Drop(seconds);
      case Phase::rest:
        framesOfRestLeft_ -= frames;
        return;
      case Phase::flight:
        return Fly(frames);
    }
  }

 protected:
  virtual void Landed() {}  // called when the reward has dropped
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

    phase_ = Phase::drop;
    firstDropSpeed_ = game.random.wholeBetween(1, 3);
    dropSpeed_ = firstDropSpeed_;
    swellingSpeed_ = firstDropSpeed_;  // rewards that drop faster also swell more
  }

 private:
  enum class Phase { drop, rest, flight };

  // The reward tumbles out of the card, more and more slowly. During the first half of this time, it swells
  // more and more slowly; during the second, it shrinks faster and faster.
  void Drop(double seconds) {
    const double frames = 60 * seconds;
    item_->rotation += rotationRate_ * frames;
    setPosition(position() + velocity_ * (dropSpeed_ * frames));
    constexpr double changePerSecond = 3;
    dropSpeed_ -= changePerSecond * seconds;  // the drop ends at 0

    const bool isFirstHalf = dropSpeed_ > firstDropSpeed_ / 2;
    const int direction = isFirstHalf ? 1 : -1;
    setScale(scaleX + direction * swellingSpeed_ * look->swelling * seconds);
    swellingSpeed_ -= direction * changePerSecond * seconds;
  }

  void StartRest() {
    phase_ = Phase::rest;
    framesOfRestLeft_ = 60;
    Landed();
    setScale(1);
    if (!clip_) return;  // the reward is a single picture
    clip_->stop();
    clip_->setCurrentFrame(0);
  }

  void StartFlight() {
    phase_ = Phase::flight;
    game.sounds.PlaySound(look->getSound, look->volume);
  }

  // Flies towards the receiver, who can move, so each step calculates the direction again.
  void Fly(double frames) {
    const Point way = destination() - position();
    const double distance = way.length();
    const double speed = flightSpeed();
    const bool hasArrived = distance <= 1.5 * speed * frames;
    if (hasArrived) return Recycle();  // ends the effect
    setPosition(position() + way * (speed * frames / distance));
  }

  runtime::Image* item_ = nullptr;
  runtime::Clip* clip_ = nullptr;  // the same as `item_`, or null if the reward is a single picture
  Phase phase_ = Phase::drop;
  double framesOfRestLeft_ = 0;

  // While the reward drops
  Point velocity_;                             // pixels per frame, multiplied by `dropSpeed_`
  double dropSpeed_ = 0, firstDropSpeed_ = 0;  // decreases from the first value to 0
  double swellingSpeed_ = 0;                   // of the scale, per second; multiplied by the look's factor
  double rotationRate_ = 0;                    // radians per frame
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

// Lets treasure fly to the corner of this side.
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

}  // namespace battle
