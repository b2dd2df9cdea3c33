#include "gui/tweener.h"

namespace gui {

// Reads and changes one number of an object, such as its width.
struct Tweener::Property {
  double (*read)(const runtime::DisplayObject&);
  void (*write)(runtime::DisplayObject&, double);
};

Tweener::Tweener(core::FrameLoop& loop)
    : clock_(loop.clock), frames_(loop.enterFrame.add([this] { updateProperties(); })) {}

void Tweener::Start::alpha(double target) const {
  static constexpr Property property{
      .read = [](const runtime::DisplayObject& object) { return object.alpha; },
      .write = [](runtime::DisplayObject& object, double value) { object.alpha = value; }};
  animate(property, target);
}

void Tweener::Start::width(double target) const {
  static constexpr Property property{
      .read = [](const runtime::DisplayObject& object) { return object.width(); },
      .write = [](runtime::DisplayObject& object, double value) { object.setWidth(value); }};
  animate(property, target);
}

void Tweener::Start::height(double target) const {
  static constexpr Property property{
      .read = [](const runtime::DisplayObject& object) { return object.height(); },
      .write = [](runtime::DisplayObject& object, double value) { object.setHeight(value); }};
  animate(property, target);
}

void Tweener::Start::animate(const Property& property, double target) const {
  const double current = property.read(object);
  Tween* running = tweener.find(object, property);
  if (running) {  // it keeps its speed and curve
    running->number.setInstant(current);
    running->number.setTarget(target);
  } else {
    core::EaseNumber number(tweener.clock_, current, unitsPerSecond, curve);
    number.setTarget(target);
    tweener.tweens_.push_back({object.weak_from_this(), &property, number});
  }
}

// Returns null if this property of the object isn't moving.
Tweener::Tween* Tweener::find(const runtime::DisplayObject& object, const Property& property) {
  for (Tween& tween : tweens_) {
    const bool isSameObject = tween.object.lock().get() == &object;
    const bool isSameProperty = tween.property == &property;
    if (isSameObject && isSameProperty) return &tween;
  }
  return nullptr;
}

// Called in each frame. Removes tweens that have arrived, or whose object has been destroyed.
void Tweener::updateProperties() {
  std::erase_if(tweens_, [](Tween& tween) {
    const auto object = tween.object.lock();
    if (!object) return true;
    tween.property->write(*object, tween.number.value());
    return tween.number.targetReached();
  });
}

}  // namespace gui
