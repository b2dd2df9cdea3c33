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

// Called when the object has reached or left the stage. Notifies its listeners.
void DisplayObject::notifyStageChange(Stage& stage, StageChange change) {
  if (change == StageChange::left) stage.forget(*this);
  if (!signals_) return;  // nobody has subscribed
  Signal<>& signal = change == StageChange::reached ? signals_->reachedStage : signals_->leftStage;
  signal.dispatch(stage.errors());
}

DisplayObject* DisplayObject::hit(Point point) {
  const bool isHit = touchable && covers(point);
  return isHit ? this : nullptr;
}

bool DisplayObject::covers(Point point) const {
  const Matrix ownSpace;  // changes nothing, so the bounds are in the object's own space
  const auto bounds = contentBounds(ownSpace);
  return bounds && bounds->contains(point);
}

Matrix DisplayObject::matrix() const {
  const double cosine = std::cos(rotation);
  const double sine = std::sin(rotation);
  const double a = scaleX * cosine;
  const double b = scaleX * sine;
  const double c = -scaleY * sine;
  const double d = scaleY * cosine;
  // Where the origin of the object's space is in the parent's, so that the pivot is at (x, y)
  const double originX = x - a * pivotX - c * pivotY;
  const double originY = y - b * pivotX - d * pivotY;
  return {a, b, c, d, originX, originY};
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
  const DisplayObject* ancestor = this;
  while (ancestor && ancestor != space) {
    toSpace = ancestor->matrix() * toSpace;
    ancestor = ancestor->parent_;
  }
  const bool isSpaceReached = ancestor == space;  // also true for null, the root's space
  if (!isSpaceReached) toSpace = space->globalMatrix().inverted() * toSpace;

  if (const auto bounds = contentBounds(toSpace)) return *bounds;
  const Point position = toSpace * Point{pivotX, pivotY};
  return {position.x, position.y, /*width=*/0, /*height=*/0};  // an object without content has no size
}

double DisplayObject::width() const {
  const auto bounds = contentBounds(matrix());
  return bounds ? bounds->width : 0;
}

double DisplayObject::height() const {
  const auto bounds = contentBounds(matrix());
  return bounds ? bounds->height : 0;
}

// Changes the scale so that `measure` returns this length. Measures at scale 1 first, so that an object of
// size 0 can grow again. A mirrored object stays mirrored.
template <class Measure>
static void fit(double& scale, double length, Measure measure) {
  scale = std::signbit(scale) ? -1 : 1;
  const double unscaledLength = measure();
  if (unscaledLength > 0) scale *= length / unscaledLength;
}

void DisplayObject::setWidth(double width) {
  fit(scaleX, width, [this] { return this->width(); });
}

void DisplayObject::setHeight(double height) {
  fit(scaleY, height, [this] { return this->height(); });
}

}  // namespace runtime
