// Effects that stay on a unit and show a number, such as the turns until a ritual is complete.
#include <algorithm>
#include <array>

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/effect_base.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

// The base of effects that show a number on a unit and follow it.
class Counter : public HeldEffect {
 public:
  using HeldEffect::HeldEffect;

  CardObjectUnit* owner = nullptr;
  int remainCount = 3;  // the number

  // Called in each frame. Follows the unit, and ends with it.
  void Update(double) override {
    if (owner->isDestroyed) return Finish();  // ends the effect, and calls `callback`
    setPosition(owner->position());
    visible = owner->visible;
  }

  virtual void CountDown() { SetCount(remainCount - 1); }  // called by DecreaseCount

 protected:
  // Adds the text for the number, centred on this point.
  void AddCount(int textSize, Point centre = {}) {
    const double boxSize = 1.25 * textSize;
    const auto style = runtime::TextField::Style::centered(textSize, boxSize, boxSize);
    countText_ = &make<runtime::TextField>(game.font, "", style);
    const Point centreToCorner{-boxSize / 2, -boxSize / 2};
    countText_->setPosition(centre + centreToCorner);
  }

  // Positions of icons beside the centre, where they leave the unit's face and corners visible
  static constexpr double leftX = -34, rightX = 34;
  // Adds a small icon with the number on it.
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

  // Called in each frame.
  void Update(double seconds) override {
    Counter::Update(seconds);
    alpha = pulsingValue();
  }

  // The ritual is complete at 0.
  void CountDown() override {
    Counter::CountDown();
    if (remainCount == 0) Finish();  // ends the effect, and calls `callback`
  }

 protected:
  // Called before the first use. Adds the sign, and the number in the middle.
  void CreatePictures() override {
    sign_ = &AddImage("ritual_effect");
    runtime::Image& blackDisc = AddImage("spark_red");  // behind the number
    blackDisc.tint = 0;                                 // black
    blackDisc.setWidth(130);
    blackDisc.setHeight(130);
    AddCount(/*textSize=*/40);
  }
  // Called when the effect starts. Gives the sign the colour of the unit's element.
  void Start() override {
    sign_->tint = colorOf(owner->cardInfo->element);
    Counter::Start();
    alpha = pulsingValue();
  }

 private:
  static runtime::Rgb colorOf(const std::string& element) {
    if (element == Element::FIRE) return 0xFF7C7C;
    if (element == Element::WATER) return 0x7C7CFF;
    if (element == Element::AIR) return 0xFFE57C;
    return 0x7FFF7C;  // earth
  }

  runtime::Image* sign_ = nullptr;
};

// The sign on a unit that takes aim, with arrows that close in on its target.
class Targeting : public RitualSign {
 public:
  using RitualSign::RitualSign;

  CardObjectUnit* target = nullptr;

  // Called in each frame. The arrows close in on the target again and again, and fade on their way.
  void Update(double seconds) override {
    RitualSign::Update(seconds);
    distance_ -= 100 * seconds;
    if (distance_ < nearest) distance_ = farthest;  // the arrows close in again
    alpha = distance_ / farthest;
    PlaceArrows();
  }

 protected:
  // Called before the first use. Adds the sign on the unit, and the arrows around its target.
  void CreatePictures() override {
    RitualSign::CreatePictures();
    for (int i = 0; i < numArrows; ++i) {
      arrows_[i] = &AddImage("conter_effect");
      arrows_[i]->rotation = i * 90 * FMath::RAD;  // the arrow at the left points right, and so on
      arrows_[i]->tint = 0xFF6464;                 // light red
    }
  }
  // Called when the effect starts. The arrows begin far away from the target.
  void Start() override {
    RitualSign::Start();
    distance_ = farthest;
    PlaceArrows();
  }

 private:
  static constexpr double nearest = 50, farthest = 126;
  static constexpr int numArrows = 4;

  // Places one arrow on each side of the target.
  void PlaceArrows() {
    constexpr Point sides[numArrows] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
    const Point wayToTarget = target->position() - position();
    const Point targetCentre = wayToTarget * (1 / scaleX);  // in the sign's coordinates
    for (int i = 0; i < numArrows; ++i) {
      arrows_[i]->setPosition(targetCentre + sides[i] * distance_);
    }
  }

  std::array<runtime::Image*, numArrows> arrows_{};
  double distance_ = 0;  // distance of the arrows from the target's centre
};

// The ice of a freeze that ends by itself, with an icon that gets fainter whenever the count decreases.
class ThawingIce : public Counter {
 public:
  using Counter::Counter;

  // Called when the freezing gets shorter.
  void CountDown() override {
    Counter::CountDown();
    flake_->alpha -= 0.2;                                 // the icon with the number fades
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

  // Called in each frame. Shows when the shield is used up.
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
  // Called before the first use. Adds the shield's edges, and an icon with the number of hits that it can
  // still absorb.
  void CreatePictures() override {
    edges_ = &make<FourQuadrants>(Picture("energy_shield"));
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

// Plays a counter that begins with the number `count`. `prepare` sets the fields that only this class has.
template <class CounterClass>
EffectHandle PlayCounter(CardObjectUnit& owner, int count, Done done,
                         const std::function<void(CounterClass&)>& prepare = {}) {
  const auto prepareCounter = [&](CounterClass& counter) {
    counter.owner = &owner;
    counter.remainCount = count;
    if (prepare) prepare(counter);
  };
  return Play<CounterClass>(owner.game, owner.position(), std::move(done), prepareCounter);
}

}  // namespace

EffectHandle EffectCardRitual(CardObjectUnit& owner, Done done) {
  return PlayCounter<RitualSign>(owner, /*count=*/3, std::move(done));
}

EffectHandle EffectCardTargeted(CardObjectUnit& owner, CardObjectUnit& target) {
  const auto prepare = [&target](Targeting& targeting) { targeting.target = &target; };
  return PlayCounter<Targeting>(owner, /*count=*/3, /*done=*/{}, prepare);
}

EffectHandle EffectTemporaryFreezing(CardObjectUnit& owner, int passes) {
  return PlayCounter<ThawingIce>(owner, /*count=*/passes, /*done=*/{});
}

EffectHandle EffectEnergyShield(CardObjectUnit& owner) {
  return PlayCounter<EnergyShield>(owner, /*count=*/1, /*done=*/{});
}

void DecreaseCount(const EffectHandle& handle) {
  auto* counter = dynamic_cast<Counter*>(handle.get());
  if (counter) counter->CountDown();  // otherwise, the effect has ended
}

}  // namespace battle
