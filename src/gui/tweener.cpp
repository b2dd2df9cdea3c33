#include "gui/tweener.h"

#include <algorithm>

namespace gui {

struct Tweener::Property {
  double (*read)(const runtime::DisplayObject&);
  void (*write)(runtime::DisplayObject&, double);
};

Tweener::Tweener(core::FrameLoop& loop)
    : clock_(loop.clock), frames_(loop.enterFrame.add([this] { process(); })) {}

void Tweener::Start::alpha(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.alpha; },
      [](runtime::DisplayObject& object, double value) { object.alpha = value; }};
  towards(property, target);
}

void Tweener::Start::width(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.width(); },
      [](runtime::DisplayObject& object, double value) { object.setWidth(value); }};
  towards(property, target);
}

void Tweener::Start::height(double target) const {
  static constexpr Property property{
      [](const runtime::DisplayObject& object) { return object.height(); },
      [](runtime::DisplayObject& object, double value) { object.setHeight(value); }};
  towards(property, target);
}

void Tweener::Start::towards(const Property& property, double target) const {
  auto& running = tweener.running_;
  const auto known = std::ranges::find_if(running, [&](const Running& tween) {
    return tween.property == &property && tween.object.lock().get() == &object;
  });
  const double value = property.read(object);
  if (known != running.end()) {
    known->value.setInstant(value);
    known->value.setTarget(target);
  } else {
    running.push_back({object.weak_from_this(), &property, {tweener.clock_, value, unitsPerSecond, curve}});
    running.back().value.setTarget(target);
  }
}

void Tweener::process() {
  std::erase_if(running_, [](Running& tween) {
    const auto object = tween.object.lock();
    if (!object) return true;
    tween.property->write(*object, tween.value.value());
    return tween.value.targetReached();
  });
}

}  // namespace gui
