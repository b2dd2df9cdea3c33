// The ball of an element. It carries a defeated card off the board, or is thrown at a unit.
#include <algorithm>
#include <array>

#include "battle/cards/card_object.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

struct BallLook {
  const char* element;
  const char* picture;
  bool isClip = false;  // `picture` is the beginning of the names of the clip's frames
  double scale = 1;
  bool spins = false;
  bool crackles = false;               // with lightning around it
  std::array<const char*, 2> trail{};  // presets of the particles that a flying card leaves behind
};
constexpr BallLook ballLooks[] = {
    {.element = Element::FIRE,
     .picture = "fireball",
     .isClip = true,
     .scale = 2,
     .trail = {"fireBallSparks"}},
    {.element = Element::WATER, .picture = "iceball", .trail = {"iceBallDust"}},
    {.element = Element::EARTH,
     .picture = "stoneball",
     .spins = true,
     .trail = {"stoneBallPieces", "stoneBallDirt"}},
    {.element = Element::AIR,
     .picture = "airball",
     .isClip = true,
     .scale = 2,
     .crackles = true,
     .trail = {"airBallSparks"}},
};

// Returns the look of fire for cards without an element.
const BallLook& ballLookOf(const std::string& element) {
  const auto* look = std::ranges::find(ballLooks, element, &BallLook::element);
  return look == std::end(ballLooks) ? ballLooks[0] : *look;
}

class ElementBall : public EffectBase {
 public:
  using EffectBase::EffectBase;

  const BallLook* look = nullptr;  // never changes, since each element has its own effect pool

  // Called in each frame.
  void Update(double) override {
    rotation += turnPerFrame_;
    if (look->crackles) Crackle();
  }

 protected:
  // Called before the first use.
  void CreatePictures() override {
    runtime::Image& ball = look->isClip ? AddLoopingClip(look->picture) : AddImage(look->picture);
    if (look->crackles) AddBolts(ball);
  }

  // Called when the effect starts.
  void Start() override {
    setScale(look->scale);
    turnPerFrame_ = 0;
    if (look->spins) turnPerFrame_ = game.random.RandomSign() * game.random.between(0.1, 0.2);
    if (look->crackles) Crackle();
  }

 private:
  void AddBolts(const runtime::Image& ball) {
    blendMode = runtime::BlendMode::add;
    for (runtime::Image*& bolt : bolts_) {
      bolt = &AddImage("thunderbolt");
      bolt->pivotX = -0.4 * ball.width();  // the bolts start near the ball's edge
    }
  }

  // Gives each bolt a new direction, size and brightness.
  void Crackle() {
    for (runtime::Image* bolt : bolts_) {
      bolt->rotation = RandomRotation();
      bolt->setScale(game.random.between(0.1, 0.5));
      bolt->scaleX *= game.random.RandomSign();
      bolt->scaleY *= game.random.RandomSign();
      bolt->alpha = game.random.between(0.25, 1);
    }
  }

  double turnPerFrame_ = 0;                 // radians
  std::array<runtime::Image*, 3> bolts_{};  // only set if the ball crackles
};

// Covers a defeated card while it flies off the board.
class CarryingBall : public ElementBall {
 public:
  using ElementBall::ElementBall;

  CardObject* card = nullptr;

  // Called in each frame. Follows the card.
  void Update(double seconds) override {
    const bool isCardRemoved = card->stage() == nullptr;
    if (isCardRemoved) return Recycle();  // ends the effect
    ElementBall::Update(seconds);
    setPosition(card->position());
    MoveParts(position());  // the emitters of the trail
  }

 protected:
  // Called when the effect starts. Adds the particles that the ball leaves behind.
  void Start() override {
    ElementBall::Start();
    for (const char* preset : look->trail) {
      if (preset) AddPart(EmitParticles(game, preset, *layer, position()));
    }
  }
};

// A ball that is thrown at a unit, and bursts there unless the unit avoids the hit.
class Projectile : public ElementBall {
 public:
  using ElementBall::ElementBall;

  Point end;
  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit
  double speed = 0;

  // Called in each frame. Moves the ball towards `end`, where it bursts unless the hit is avoided.
  void Update(double seconds) override {
    ElementBall::Update(seconds);
    const double step = speed * seconds;
    const int remainingDistance = FMath::Dist(x, y, end.x, end.y);
    const bool hasArrived = remainingDistance <= 2 * step;
    if (!hasArrived) {
      setPosition(position() + direction_ * step);
      return;
    }

    if (!isAvoided) {
      EffectCardDestroy(game, look->element, position());
      if (isCrit) game.sounds.PlaySound("card_comparing_hit");
    }
    Recycle();  // ends the effect, and calls `callback`
  }

 protected:
  // Called when the effect starts. Turns the flight towards `end`.
  void Start() override {
    ElementBall::Start();
    direction_ = unitVector(end - position());
    game.sounds.PlaySound("spell_cast");
  }

 private:
  Point direction_;
};

}  // namespace

// Covers a defeated card with a ball that follows it.
EffectHandle EffectElementBall(const std::string& element, CardObject& card) {
  const auto prepare = [&](CarryingBall& ball) {
    ball.look = &ballLookOf(element);
    ball.card = &card;
  };
  return Play<CarryingBall>(card.game, card.position(), /*done=*/{}, prepare, /*pool=*/element);
}

// Throws a ball of the spell's element at a unit.
EffectHandle EffectDungeonSpellAtttack(Game& game, Blow blow) {
  const auto prepare = [&blow](Projectile& projectile) {
    projectile.look = &ballLookOf(blow.element);
    projectile.end = blow.end;
    projectile.isCrit = blow.isCrit;
    projectile.isAvoided = blow.isAvoided();
    projectile.speed = 1500 * blow.speedMult;  // distance per second
  };
  return Play<Projectile>(game, blow.start, blow.done(), prepare, /*pool=*/blow.element);
}

}  // namespace battle
