#include "gui/tweener.h"

#include <algorithm>

namespace gui {

struct Tweener::Property {
  double (*read)(const runtime::DisplayObject&);
  void (*write)(runtime::DisplayObject&, double);
};

Tweener::Tweener(core::FrameLoop& loop)
    : clock_(loop.clock), frames_(loop.enterFrame.add([this] { updateProperties(); })) {}

void Tweener::Start::alpha(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.alpha; },
      [](runtime::DisplayObject& object, double value) { object.alpha = value; }};
  animate(property, target);
}

void Tweener::Start::width(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.width(); },
      [](runtime::DisplayObject& object, double value) { object.setWidth(value); }};
  animate(property, target);
}

void Tweener::Start::height(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.height(); },
      [](runtime::DisplayObject& object, double value) { object.setHeight(value); }};
  animate(property, target);
}

void Tweener::Start::animate(const Property& property, double target) const {
  auto& tweens = tweener.tweens_;
  const auto running = std::ranges::find_if(tweens, [&](const Tween& tween) {
    return tween.property == &property && tween.object.lock().get() == &object;
  });
  const double current = property.read(object);
  if (running != tweens.end()) {  // it keeps its speed and curve
    running->number.setInstant(current);
    running->number.setTarget(target);
  } else {
    core::EaseNumber number(tweener.clock_, current, unitsPerSecond, curve);
    number.setTarget(target);
    tweens.push_back({object.weak_from_this(), &property, number});
  }
}

void Tweener::updateProperties() {
  std::erase_if(tweens_, [](Tween& tween) {
    const auto object = tween.object.lock();
    if (!object) return true;
    tween.property->write(*object, tween.number.value());
    return tween.number.targetReached();
  });
}

}  // namespace gui
