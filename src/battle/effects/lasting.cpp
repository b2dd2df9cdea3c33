// Effects that stay on a unit for several turns and show how many are left.
#include <algorithm>
#include <array>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

class Counter : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  CardObject* owner = nullptr;
  int remainCount = 3;

  void Update(double) override {
    if (owner->isDestroyed) return Finish();
    setPosition(owner->position());
    visible = owner->visible;
  }
  virtual void CountDown() { SetCount(remainCount - 1); }

 protected:
  void AddCount(int textSize, Point at = {}) {
    const double box = 1.25 * textSize;
    const auto style = runtime::TextField::Style::centered(textSize, box, box);
    countText_ = &make<runtime::TextField>(game.font, "", style);
    countText_->setPosition(at - Point{box / 2, box / 2});
  }
  // Positions of icons beside the centre, where they leave the unit's face and corners visible
  static constexpr double leftX = -34, rightX = 34;
  runtime::Image& AddIcon(const char* picture, double x) {
    runtime::Image& icon = AddImage(picture);
    icon.setPosition({x, 0});
    icon.setScale(0.6);
    icon.alpha = 0.8;
    AddCount(/*textSize=*/28, icon.position());
    return icon;
  }
  void Start() override {
    setScale(2);
    SetCount(remainCount);
  }
  void SetCount(int count) {
    remainCount = count;
    countText_->setText(std::to_string(count));
  }

 private:
  runtime::TextField* countText_ = nullptr;
};

// The sign on a unit that is preparing a ritual.
class RitualSign : public Counter {
 public:
  using Counter::Counter;

  void Update(double seconds) override {
    Counter::Update(seconds);
    alpha = pulsingValue();
  }
  void CountDown() override {
    Counter::CountDown();
    if (remainCount == 0) Finish();
  }

 protected:
  void CreatePictures() override {
    sign_ = &AddImage("ritual_effect");
    auto& blackDisc = AddImage("spark_red");  // behind the count
    blackDisc.tint = 0;
    blackDisc.setWidth(130);
    blackDisc.setHeight(130);
    AddCount(/*textSize=*/40);
  }
  void Start() override {
    const std::string& element = owner->cardInfo->element;
    sign_->tint = element == Element::FIRE    ? 0xFF7C7C
                  : element == Element::WATER ? 0x7C7CFF
                  : element == Element::AIR   ? 0xFFE57C
                                              : 0x7FFF7C;
    Counter::Start();
    alpha = pulsingValue();
  }

 private:
  runtime::Image* sign_ = nullptr;
};

// The sign on a unit that takes aim, with arrows that close in on its target.
class Targeting : public RitualSign {
 public:
  using RitualSign::RitualSign;

  CardObjectUnit* target = nullptr;

  void Update(double seconds) override {
    RitualSign::Update(seconds);
    distance_ -= 100 * seconds;
    if (distance_ < nearest) distance_ = farthest;
    alpha = distance_ / farthest;
    PlaceArrows();
  }

 protected:
  void CreatePictures() override {
    RitualSign::CreatePictures();
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      arrows_[i] = &AddImage("conter_effect");
      arrows_[i]->rotation = static_cast<double>(i) * 90 * FMath::RAD;
      arrows_[i]->tint = 0xFF6464;
    }
  }
  void Start() override {
    RitualSign::Start();
    distance_ = farthest;
    PlaceArrows();
  }

 private:
  static constexpr double nearest = 50, farthest = 126;

  void PlaceArrows() {
    constexpr Point sides[] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
    const Point targetCentre = (target->position() - position()) * (1 / scaleX);  // in the sign's coordinates
    for (std::size_t i = 0; i < arrows_.size(); ++i) {
      arrows_[i]->setPosition(targetCentre + sides[i] * distance_);
    }
  }

  std::array<runtime::Image*, 4> arrows_{};
  double distance_ = 0;  // distance of the arrows from the target's centre
};

// Ice that gets thinner whenever its count decreases.
class ThawingIce : public Counter {
 public:
  using Counter::Counter;

  void CountDown() override {
    Counter::CountDown();
    flake_->alpha -= 0.2;
    EffectCardDestroy(game, Element::WATER, position());  // a burst of ice
  }

 protected:
  void CreatePictures() override {
    AddImage("freezing_effect").alpha = 0.4;
    flake_ = &AddIcon("iceflake_icon", leftX);
  }
  void Start() override {
    Counter::Start();
    flake_->alpha = 0.8;
  }

 private:
  runtime::Image* flake_ = nullptr;
};

// Shows how many hits the shield can still absorb: 1 or 0.
class EnergyShield : public Counter {
 public:
  using Counter::Counter;

  void Update(double seconds) override {
    Counter::Update(seconds);
    if (owner->hitPoints <= 0) return Recycle();  // ends the effect
    const bool isUsedUp = owner->hitPoints == 1;  // units have one hit point; only shields add more
    if (!isUsedUp) return;
    const bool wasJustUsedUp = remainCount > 0;  // the old number is still shown
    if (wasJustUsedUp) {
      SetCount(0);
      EffectCardDestroy(game, Element::AIR, position());  // a burst of lightning
    }
    edges_->alpha = 0.4 * pulsingValue();  // the used-up shield blinks
  }

 protected:
  void CreatePictures() override {
    edges_ = &addFourQuadrants(*this, Picture("energy_shield"));
    edges_->setScale(0.5);
    AddIcon("shield", rightX);
  }
  void Start() override {
    Counter::Start();
    edges_->alpha = 0.5;
  }

 private:
  runtime::Container* edges_ = nullptr;
};

// Shows the element of the foes that a unit's skill is waiting for.
class SoughtElement : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* owner = nullptr;
  std::string element;  // never changes, since each element has its own effect pool

  void Update(double) override {
    if (owner->isDestroyed) return Recycle();
    setPosition(owner->position() + Point{0, 45});
    visible = owner->visible;
    alpha = pulsingValue();
  }

 protected:
  void CreatePictures() override { AddCardImage("element_" + element).setScale(2); }
  void Start() override { Update(0); }
};

// Lets the copy of a unit fade in.
class TakingShape : public EffectBase {
 public:
  using EffectBase::EffectBase;

  CardObjectUnit* copy = nullptr;

  void Update(double seconds) override {
    copy->alpha = std::min(1.0, copy->alpha + seconds);
    if (copy->alpha == 1) Recycle();
  }

 protected:
  void Start() override {
    copy->alpha = 0;
    EffectCardDestroy(game, Element::AIR, position());  // a burst of lightning
  }
};

template <class T>
EffectHandle PlayCounter(const char* pool, CardObject& owner, int count, Done done,
                         const std::function<void(T&)>& set = {}) {
  return Play<T>(owner.game, pool, owner.position(), std::move(done), [&](T& counter) {
    counter.owner = &owner;
    counter.remainCount = count;
    if (set) set(counter);
  });
}

}  // namespace

EffectHandle EffectCardRitual(CardObject& owner, Done done) {
  return PlayCounter<RitualSign>("ritual", owner, 3, std::move(done));
}

EffectHandle EffectCardTargeted(CardObject& owner, CardObjectUnit& target) {
  return PlayCounter<Targeting>("targeting", owner, 3, {}, [&](Targeting& aim) { aim.target = &target; });
}

EffectHandle EffectTemporaryFreezing(CardObjectUnit& owner, int passes) {
  return PlayCounter<ThawingIce>("thawingIce", owner, passes, {});
}

EffectHandle EffectEnergyShield(CardObjectUnit& owner) {
  return PlayCounter<EnergyShield>("energyShield", owner, 1, {});
}

EffectHandle EffectSoughtElement(CardObjectUnit& owner, const std::string& element) {
  return Play<SoughtElement>(owner.game, "sought_" + element, {}, {}, [&](SoughtElement& sought) {
    sought.owner = &owner;
    sought.element = element;
  });
}

void DecreaseCount(const EffectHandle& counter) {
  if (IRecycle* effect = counter.get()) static_cast<Counter*>(effect)->CountDown();
}

EffectHandle EffectFacelessCopying(CardObjectUnit& copy, Done done) {
  return Play<TakingShape>(copy.game, "takingShape", copy.position(), std::move(done),
                           [&](TakingShape& shape) { shape.copy = &copy; });
}

}  // namespace battle
