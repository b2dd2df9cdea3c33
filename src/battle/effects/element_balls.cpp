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

  void Update(double) override {
    rotation += spin_;
    if (element == Element::AIR) Crackle();
  }

 protected:
  void CreatePictures() override {
    if (element == Element::EARTH) {
      AddImage("stoneball");
    } else if (element == Element::WATER) {
      AddImage("iceball");
    } else if (element == Element::AIR) {
      blendMode = runtime::BlendMode::add;
      const double width = AddLoopingClip("airball").width();
      for (runtime::Image*& bolt : bolts_) {
        bolt = &AddImage("thunderbolt");
        bolt->pivotX = -0.4 * width;  // the bolts start near the ball's edge
      }
    } else {
      AddLoopingClip("fireball");
    }
  }

  void Start() override {
    const bool isLargePicture = element == Element::WATER || element == Element::EARTH;
    if (!isLargePicture) setScale(2);
    spin_ = element == Element::EARTH ? game.random.RandomSign() * game.random.between(0.1, 0.2) : 0;
    if (element == Element::AIR) Crackle();
  }

 private:
  void Crackle() {
    for (runtime::Image* bolt : bolts_) {
      bolt->rotation = RandomRotation();
      bolt->setScale(game.random.between(0.1, 0.5));
      bolt->scaleX *= game.random.RandomSign();
      bolt->scaleY *= game.random.RandomSign();
      bolt->alpha = game.random.between(0.25, 1);
    }
  }

  double spin_ = 0;  // radians per update
  std::array<runtime::Image*, 3> bolts_{};
};

class CarryingBall : public ElementBall {
 public:
  using ElementBall::ElementBall;

  CardObject* card = nullptr;

  void Update(double seconds) override {
    const bool isCardRemoved = !card->stage();
    if (isCardRemoved) return Recycle();
    ElementBall::Update(seconds);
    setPosition(card->position());
    MoveParts(position());
  }

 protected:
  void Start() override {
    ElementBall::Start();
    const auto addTrail = [&](const char* preset) {
      AddPart(EmitParticles(game, preset, *layer, position()));
    };
    if (element == Element::AIR) {
      addTrail("airBallSparks");
    } else if (element == Element::WATER) {
      addTrail("iceBallDust");
    } else if (element == Element::EARTH) {
      addTrail("stoneBallPieces");
      addTrail("stoneBallDirt");
    } else {
      addTrail("fireBallSparks");
    }
  }
};

class Projectile : public ElementBall {
 public:
  using ElementBall::ElementBall;

  Point end;
  bool isCrit = false;
  bool isAvoided = false;  // the target blocks or evades the hit
  double speed = 0;

  void Update(double seconds) override {
    ElementBall::Update(seconds);
    const double step = speed * seconds;
    const bool hasArrived = FMath::Dist(x, y, end.x, end.y) <= 2 * step;
    if (!hasArrived) {
      setPosition(position() + direction_ * step);
      return;
    }
    if (!isAvoided) {
      EffectCardDestroy(game, element, position());
      if (isCrit) game.sounds.PlaySound("card_comparing_hit");
    }
    Recycle();
  }

 protected:
  void Start() override {
    ElementBall::Start();
    direction_ = unitVector(end - position());
    game.sounds.PlaySound("spell_cast");
  }

 private:
  Point direction_;
};

}  // namespace

EffectHandle EffectElementBall(const std::string& element, CardObject& card) {
  return Play<CarryingBall>(card.game, "ball_" + element, card.position(), {}, [&](CarryingBall& ball) {
    ball.element = element;
    ball.card = &card;
  });
}

EffectHandle EffectDungeonSpellAtttack(Game& game, Blow blow) {
  return Play<Projectile>(game, "projectile_" + blow.element, blow.start, blow.impactCallback(),
                          [&](Projectile& projectile) {
                            projectile.element = blow.element;
                            projectile.end = blow.end;
                            projectile.isCrit = blow.isCrit;
                            projectile.isAvoided = blow.isAvoided();
                            projectile.speed = 1500 * blow.speedMult;
                          });
}

}  // namespace battle
