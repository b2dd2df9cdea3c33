// Listeners for events of the application and its stage. Destroying one unsubscribes it.
#pragma once

#include <functional>

#include "runtime/stage.h"

namespace gui {

// Calls back once, when the application returns to the foreground. To be called again, create a new one, even
// inside the callback.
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

// Calls back once, when the application leaves the foreground.
class AppDeactivateListener : public AppActivateListener {
 public:
  AppDeactivateListener(runtime::Stage& stage, std::function<void()> callback)
      : AppActivateListener(stage.deactivated, std::move(callback)) {}
};

// Calls the layout function whenever the stage's size changes while the object is on the stage. Once the
// object has left the stage, the listener never calls it again.
class StageResizeListener {
 public:
  using Layout = std::function<void(runtime::DisplayObject& object, int width, int height)>;

  // With `layoutAtStart`, the function is also called as soon as the object is on the stage.
  StageResizeListener(runtime::DisplayObject& object, Layout layout, bool layoutAtStart);
  StageResizeListener(const StageResizeListener&) = delete;

 private:
  void listenToStage();

  runtime::DisplayObject& object_;
  const Layout layout_;
  const bool layoutAtStart_;
  runtime::Listener reachedStage_, leftStage_, resized_;
};

}  // namespace gui
