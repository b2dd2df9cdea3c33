#include "gui/placement.h"

#include <algorithm>
#include <cmath>

#include "runtime/container.h"
#include "runtime/stage.h"

namespace gui {

using runtime::DisplayObject;
using runtime::Matrix;
using runtime::Point;
using runtime::Rectangle;

Rectangle ownBounds(const DisplayObject& object) {
  const Matrix ownSpace;  // the identity matrix
  return object.contentBounds(ownSpace).value_or(Rectangle{});
}

void MoveByTopleftCorner(DisplayObject& object, Point corner) {
  const Rectangle bounds = ownBounds(object);
  object.x = corner.x - bounds.x * object.scaleX;
  object.y = corner.y - bounds.y * object.scaleY;
}

void MoveByBottomleftCorner(DisplayObject& object, Point corner) {
  const double left = ownBounds(object).x * object.scaleX;  // relative to the object's position
  object.x = corner.x - left;
  MoveByBottom(object, corner.y);
}

void MoveByBottomrightCorner(DisplayObject& object, Point corner) {
  const double right = ownBounds(object).right() * object.scaleX;  // relative to the object's position
  object.x = corner.x - right;
  MoveByBottom(object, corner.y);
}

void MoveByBottom(DisplayObject& object, double y) {
  const double bottom = ownBounds(object).bottom() * object.scaleY;  // relative to the object's position
  object.y = y - bottom;
}

void SnapToObjectCenter(DisplayObject& object, const DisplayObject& target) {
  const Point targetSize{target.width(), target.height()};
  object.setPosition(target.position() + targetSize * 0.5);
}

void MoveByCenter(DisplayObject& object, Point center) {
  const Point oldCenter = object.globalMatrix() * ownBounds(object).center();  // on the stage
  const runtime::Container* parent = object.parent();
  const auto toParent = [parent](Point onStage) { return parent ? parent->globalToLocal(onStage) : onStage; };
  object.setPosition(object.position() + toParent(center) - toParent(oldCenter));
}

void MoveToStageCenter(DisplayObject& object) {
  const runtime::Stage* stage = object.stage();
  ASSERT(stage, "it isn't on the stage");
  const double left = (stage->stageWidth() - object.width()) / 2;
  const double top = (stage->stageHeight() - object.height()) / 2;
  object.setPosition({left, top});
}

void SetWidthProportionally(DisplayObject& object, double width) {
  const double heightPerWidth = object.height() / object.width();
  object.setWidth(width);
  object.setHeight(width * heightPerWidth);
}

void SetHeightProportionally(DisplayObject& object, double height) {
  const double heightPerWidth = object.height() / object.width();
  object.setHeight(height);
  object.setWidth(height / heightPerWidth);
}

void SetScreenWidthProportionally(DisplayObject& screen, double width) {
  const double unscaledWidth = ownBounds(screen).right();  // from the screen's origin to its right edge
  screen.setScale(width / unscaledWidth);
}

void FitIntoBoxProportionally(DisplayObject& object, double width, double height) {
  object.setScale(1);  // to measure its unscaled size
  const double scaleForWidth = width / object.width();
  const double scaleForHeight = height / object.height();
  object.setScale(std::min(scaleForWidth, scaleForHeight));
}

void ScaleProportionally(DisplayObject& object, double factor) {
  object.scaleX *= factor;
  object.scaleY *= factor;
}

// Whether no number differs by more than the threshold
static bool areAlmostEqual(const Matrix& one, const Matrix& other, double threshold) {
  const auto isNear = [threshold](double number, double otherNumber) {
    return std::abs(number - otherNumber) <= threshold;
  };
  const bool haveSameXAxis = isNear(one.a, other.a) && isNear(one.b, other.b);
  const bool haveSameYAxis = isNear(one.c, other.c) && isNear(one.d, other.d);
  const bool haveSamePlace = isNear(one.tx, other.tx) && isNear(one.ty, other.ty);
  return haveSameXAxis && haveSameYAxis && haveSamePlace;
}

bool SetTransformMatrix(DisplayObject& object, const Matrix& matrix, double threshold) {
  if (areAlmostEqual(object.matrix(), matrix, threshold)) return false;

  object.pivotX = 0;
  object.pivotY = 0;
  object.setPosition({matrix.tx, matrix.ty});
  // The matrix maps the x axis to the vector (a, b).
  object.rotation = std::atan2(matrix.b, matrix.a);
  object.scaleX = std::hypot(matrix.a, matrix.b);
  const double areaFactor = matrix.a * matrix.d - matrix.b * matrix.c;  // negative if the matrix mirrors
  object.scaleY = areaFactor / object.scaleX;
  return true;
}

}  // namespace gui
