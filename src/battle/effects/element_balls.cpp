// The ball of an element. It carries a defeated card off the board, or is thrown at a unit.
#include <array>

#include "battle/cards/card_object.h"
#include "battle/effects/effect_base.h"
#include "battle/sound_manager.h"

namespace battle {

namespace {

class ElementBall : public EffectBase {
 public:
  using EffectBase::EffectBase;

  std::string element;  // never changes, since each element has its own effect pool

  // Called in each frame.
  void Update(double) override {
    rotation += spin_;
    if (element == Element::AIR) Crackle();
  }

 protected:
  // Called before the first use. Adds the picture of the ball, which depends on its element.
  void CreatePictures() override {
    if (element == Element::EARTH) {
      AddImage("stoneball");
    } else if (element == Element::WATER) {
      AddImage("iceball");
    } else if (element == Element::AIR) {
      CreateLightning();
    } else {
      AddLoopingClip("fireball");
    }
  }

  // Called when the effect starts. Balls of earth spin, and those of air crackle.
  void Start() override {
    const bool isLargePicture = element == Element::WATER || element == Element::EARTH;
    if (!isLargePicture) setScale(2);
    spin_ = 0;
    if (element == Element::EARTH) spin_ = game.random.RandomSign() * game.random.between(0.1, 0.2);
    if (element == Element::AIR) Crackle();
  }

 private:
  // Creates a ball of lightning, and bolts around it.
  void CreateLightning() {
    blendMode = runtime::BlendMode::add;
    const runtime::Clip& ball = AddLoopingClip("airball");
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

  double spin_ = 0;                         // radians per update
  std::array<runtime::Image*, 3> bolts_{};  // only set for air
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
    if (element == Element::AIR) {
      AddTrail("airBallSparks");
    } else if (element == Element::WATER) {
      AddTrail("iceBallDust");
    } else if (element == Element::EARTH) {
      AddTrail("stoneBallPieces");
      AddTrail("stoneBallDirt");
    } else {
      AddTrail("fireBallSparks");
    }
  }

 private:
  void AddTrail(const char* preset) {
    const EffectHandle emitter = EmitParticles(game, preset, *layer, position());
    AddPart(emitter);  // so that it ends with the ball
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
      EffectCardDestroy(game, element, position());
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
    ball.element = element;
    ball.card = &card;
  };
  return Play<CarryingBall>(card.game, card.position(), /*done=*/{}, prepare, /*pool=*/element);
}

// Throws a ball of the spell's element at a unit.
EffectHandle EffectDungeonSpellAtttack(Game& game, Blow blow) {
  const auto prepare = [&blow](Projectile& projectile) {
    projectile.element = blow.element;
    projectile.end = blow.end;
    projectile.isCrit = blow.isCrit;
    projectile.isAvoided = blow.isAvoided();
    projectile.speed = 1500 * blow.speedMult;  // distance per second
  };
  return Play<Projectile>(game, blow.start, blow.impactCallback(), prepare, /*pool=*/blow.element);
}

}  // namespace battle
