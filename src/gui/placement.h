// Functions that place and resize display objects. Bounds are those of an object's own content.
#pragma once

#include "runtime/display_object.h"

namespace gui {

// Returns the bounds of the object's content in its own space. They are empty if there is no content.
runtime::Rectangle ownBounds(const runtime::DisplayObject& object);

// Moves the object so that the top left corner of its bounds is at `corner`.
void MoveByTopleftCorner(runtime::DisplayObject& object, runtime::Point corner);
// Moves the object so that the bottom left corner of its bounds is at `corner`.
void MoveByBottomleftCorner(runtime::DisplayObject& object, runtime::Point corner);
// Moves the object so that the bottom right corner of its bounds is at `corner`.
void MoveByBottomrightCorner(runtime::DisplayObject& object, runtime::Point corner);
// Moves the object so that the lower edge of its bounds is at `y`.
void MoveByBottom(runtime::DisplayObject& object, double y);
// Moves the object's origin to the centre of the target, whose own origin has to be its top left corner.
void SnapToObjectCenter(runtime::DisplayObject& object, const runtime::DisplayObject& target);

// Moves the centre of the object's bounds to this point of the stage.
void MoveByCenter(runtime::DisplayObject& object, runtime::Point center);
void MoveToStageCenter(runtime::DisplayObject& object);

// These scale the object and keep its proportions.
void SetWidthProportionally(runtime::DisplayObject& object, double width);
void SetHeightProportionally(runtime::DisplayObject& object, double height);  // also scales its width
// Scales the screen so that its right edge is at this distance from its origin.
void SetScreenWidthProportionally(runtime::DisplayObject& screen, double width);
// Gives the object the largest size at which it fits into a box of this size.
void FitIntoBoxProportionally(runtime::DisplayObject& object, double width, double height);
void ScaleProportionally(runtime::DisplayObject& object, double factor);  // multiplies its scale

// Places, rotates and scales the object. The matrix mustn't skew it. Leaves the object unchanged and returns
// false if no number of the matrix differs by more than the threshold.
bool SetTransformMatrix(runtime::DisplayObject& object, const runtime::Matrix& matrix,
                        double threshold = 0.001);

}  // namespace gui
