// Functions that place and resize display objects. Bounds are those of an object's own content.
#pragma once

#include "runtime/image.h"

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

// Adds a picture above all other children of the container.
runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x = 0,
                                 double y = 0);

// Moves the object's centre to this point of the stage. Before the call, the object has to be at (0, 0), in a
// parent that isn't moved or scaled.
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

// These leave the object unchanged if the difference is below the threshold. The matrix may rotate and scale,
// but not skew.
void SetAlpha(runtime::DisplayObject& object, double alpha, double threshold = 1 / 256.);
bool SetTransformMatrix(runtime::DisplayObject& object, const runtime::Matrix& matrix,
                        double threshold = 0.001);  // returns true if the object was changed

}  // namespace gui
