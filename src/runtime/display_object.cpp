#include "runtime/display_object.h"

#include <cmath>

#include "runtime/filter.h"
#include "runtime/stage.h"

namespace runtime {

struct DisplayObject::Signals {
  Signal<PointerEvent&> pointer;
  Signal<> reachedStage, leftStage;
};

DisplayObject::DisplayObject() = default;
DisplayObject::~DisplayObject() = default;

DisplayObject::Signals& DisplayObject::signals() {
  if (!signals_) signals_ = std::make_unique<Signals>();
  return *signals_;
}
Signal<PointerEvent&>& DisplayObject::pointer() { return signals().pointer; }
Signal<>& DisplayObject::reachedStage() { return signals().reachedStage; }
Signal<>& DisplayObject::leftStage() { return signals().leftStage; }

Stage* DisplayObject::stage() const { return parent_ ? parent_->stage() : nullptr; }

void DisplayObject::removeFromParent() {
  if (parent_) parent_->removeChild(*this);
}

void DisplayObject::notifyStageChange(Stage& stage, StageChange change) {
  if (change == StageChange::left) {
    stage.pointerTracker_.moveOutOf(*this);
    if (stage.focus.lock().get() == this) stage.focus.reset();
  }
  if (!signals_) return;  // nobody has subscribed
  Signal<>& signal = change == StageChange::reached ? signals_->reachedStage : signals_->leftStage;
  signal.dispatch(stage.errors_);
}

DisplayObject* DisplayObject::hit(Point point) { return touchable && covers(point) ? this : nullptr; }

bool DisplayObject::covers(Point point) const {
  const auto bounds = contentBounds({});
  return bounds && bounds->contains(point);
}

Matrix DisplayObject::matrix() const {
  const double cosine = std::cos(rotation), sine = std::sin(rotation);
  const double a = scaleX * cosine, b = scaleX * sine, c = -scaleY * sine, d = scaleY * cosine;
  // The last two numbers place the pivot at (x, y).
  return {a, b, c, d, x - a * pivotX - c * pivotY, y - b * pivotX - d * pivotY};
}

Matrix DisplayObject::globalMatrix() const {
  Matrix matrix = this->matrix();
  for (const DisplayObject* ancestor = parent_; ancestor; ancestor = ancestor->parent_) {
    matrix = ancestor->matrix() * matrix;
  }
  return matrix;
}

Rectangle DisplayObject::getBounds(const DisplayObject* space) const {
  // If `space` is an ancestor, only multiplies the matrices up to it. An inverse matrix would add rounding
  // errors, and the game's rules compare these numbers.
  Matrix toSpace;
  const DisplayObject* object = this;
  for (; object && object != space; object = object->parent_) toSpace = object->matrix() * toSpace;
  const bool isInSpace = object == space;  // also true for null, the root's space
  if (!isInSpace) toSpace = space->globalMatrix().inverted() * toSpace;

  if (const auto bounds = contentBounds(toSpace)) return *bounds;
  const Point position = toSpace * Point{pivotX, pivotY};  // an object without content has no size
  return {position.x, position.y, 0, 0};
}

double DisplayObject::width() const {
  const auto bounds = contentBounds(matrix());
  return bounds ? bounds->width : 0;
}

double DisplayObject::height() const {
  const auto bounds = contentBounds(matrix());
  return bounds ? bounds->height : 0;
}

// Measures at scale 1, so that an object of size 0 can grow again. A mirrored object stays mirrored.
void DisplayObject::setWidth(double width) {
  scaleX = std::signbit(scaleX) ? -1 : 1;
  const double unscaledWidth = this->width();
  if (unscaledWidth > 0) scaleX *= width / unscaledWidth;
}

void DisplayObject::setHeight(double height) {
  scaleY = std::signbit(scaleY) ? -1 : 1;
  const double unscaledHeight = this->height();
  if (unscaledHeight > 0) scaleY *= height / unscaledHeight;
}

}  // namespace runtime
