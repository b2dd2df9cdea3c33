#include "gui/app_listeners.h"

namespace gui {

AppActivateListener::AppActivateListener(runtime::Signal<>& signal, std::function<void()> callback) {
  const auto callOnce = [this, callback = std::move(callback)] {
    listener_.remove();  // so that there is no second call; `callback` exists until this function returns
    callback();          // may destroy this object
  };
  listener_ = signal.add(callOnce);
}

StageResizeListener::StageResizeListener(runtime::DisplayObject& object, Layout layout, bool layoutAtStart)
    : object_(object), layout_(std::move(layout)), layoutAtStart_(layoutAtStart) {
  const bool isOnStage = object.stage() != nullptr;
  if (isOnStage) {
    listenToStage();
  } else {
    reachedStage_ = object.reachedStage().add([this] { listenToStage(); });
  }
}

// Called once the object is on the stage. Listens until the object leaves it.
void StageResizeListener::listenToStage() {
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
