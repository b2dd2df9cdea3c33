// Animates single properties of display objects.
#pragma once

#include <memory>
#include <vector>

#include "core/ease_number.h"
#include "core/frame_loop.h"
#include "runtime/display_object.h"

namespace gui {

class Tweener {
  struct Property;

 public:
  explicit Tweener(core::FrameLoop& loop);

  // Usage: tween(gears).alpha(0). A property that is already moving continues to the new target with its old
  // speed and curve.
  class Start {
   public:
    void alpha(double target) const;
    void width(double target) const;
    void height(double target) const;

   private:
    friend class Tweener;
    void animate(const Property& property, double target) const;
    Tweener& tweener;
    runtime::DisplayObject& object;
    double unitsPerSecond;
    core::easing::Curve curve;
    Start(Tweener& tweener, runtime::DisplayObject& object, double unitsPerSecond, core::easing::Curve curve)
        : tweener(tweener), object(object), unitsPerSecond(unitsPerSecond), curve(curve) {}
  };
  Start operator()(runtime::DisplayObject& object, double unitsPerSecond = 1,
                   core::easing::Curve curve = core::easing::cubic_out) {
    return {*this, object, unitsPerSecond, curve};
  }

 private:
  struct Tween {
    std::weak_ptr<runtime::DisplayObject> object;
    const Property* property;
    core::EaseNumber number;  // the property's value
  };
  Tween* find(const runtime::DisplayObject& object, const Property& property);
  void updateProperties();

  const core::GameClock& clock_;
  std::vector<Tween> tweens_;
  runtime::Listener frames_;
};

}  // namespace gui
