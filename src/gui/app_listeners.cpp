#include "gui/app_listeners.h"

namespace gui {

AppActivateListener::AppActivateListener(runtime::Signal<>& signal, std::function<void()> callback)
    : listener_(signal.add([this, callback = std::move(callback)] {
        listener_.remove();  // this function is only freed after its call
        callback();          // may destroy this object
      })) {}

StageResizeListener::StageResizeListener(runtime::DisplayObject& object, Layout layout, bool layoutAtStart)
    : object_(object), layout_(std::move(layout)), layoutAtStart_(layoutAtStart) {
  if (object.stage()) {
    start();
  } else {
    reachedStage_ = object.reachedStage().add([this] { start(); });
  }
}

void StageResizeListener::start() {
  reachedStage_.remove();
  runtime::Stage& stage = *object_.stage();
  const auto callLayout = [this, &stage] { layout_(object_, stage.stageWidth(), stage.stageHeight()); };
  resized_ = stage.resized.add(callLayout);
  leftStage_ = object_.leftStage().add([this] {
    resized_.remove();
    leftStage_.remove();
  });
  if (layoutAtStart_) callLayout();
}

}  // namespace gui
