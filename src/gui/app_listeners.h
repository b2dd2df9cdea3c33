// Who waits for something that happens to the application or its stage. Each ends with the object.
#pragma once

#include <functional>

#include "runtime/stage.h"

namespace gui {

// Calls once, when the application comes to the front again. Whoever wants to hear more makes a new one, also
// from inside the call.
class AppActivateListener {
 public:
  AppActivateListener(runtime::Stage& stage, std::function<void()> callback)
      : AppActivateListener(stage.activated, std::move(callback)) {}
  void stop() { listener_.remove(); }

 protected:
  AppActivateListener(runtime::Signal<>& signal, std::function<void()> callback);

 private:
  runtime::Listener listener_;
};

// Calls once, when the application leaves the front.
class AppDeactivateListener : public AppActivateListener {
 public:
  AppDeactivateListener(runtime::Stage& stage, std::function<void()> callback)
      : AppActivateListener(stage.deactivated, std::move(callback)) {}
};

// Lays an object out at every change of the stage's size, from when it reaches the stage until it leaves it.
class StageResizeListener {
 public:
  using Layout = std::function<void(runtime::DisplayObject& object, int width, int height)>;

  StageResizeListener(runtime::DisplayObject& object, Layout layout, bool layoutAtStart);
  StageResizeListener(const StageResizeListener&) = delete;

 private:
  void start();

  runtime::DisplayObject& object_;
  const Layout layout_;
  const bool layoutAtStart_;
  runtime::Listener reached_, left_, resized_;
};

}  // namespace gui
