// Functions that place, resize and draw display objects. Bounds are those of an object's own content.
#pragma once

#include "runtime/application.h"
#include "runtime/filter.h"
#include "runtime/text_field.h"

namespace gui {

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

// Resets the look of all buttons in `root`, as if the pointer weren't on any of them.
void ResetButtonsState(runtime::Application& application, runtime::Container& root);

// Sets the first of these letter heights at which the text fits into its box on one line. If none of them
// does, the text keeps the last height, and the function returns false.
bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights);

// Returns the container's own child that is the object or contains it; null if the object isn't in there.
runtime::DisplayObject* DeepScanForParentsChild(runtime::DisplayObject& object,
                                                const runtime::Container& container);

// Draws the object into a picture of this size. The object is stretched so that its bounds fill the picture.
runtime::PicturePtr Bake(runtime::Application& application, const runtime::DisplayObject& object, int width,
                         int height);
// Draws the object into a picture that has the size of its bounds.
runtime::PicturePtr BakeUnscaled(runtime::Application& application, const runtime::DisplayObject& object);

using ImagePtr = std::shared_ptr<runtime::Image>;
using FilterPtr = std::shared_ptr<runtime::Filter>;
// These apply a filter once and return the result as a picture, so that the filter isn't computed in each
// frame. The picture is placed so that the original doesn't move, even if a glow extends beyond its corner.
ImagePtr GenerateFilteredBitmap(runtime::Application& application, runtime::PicturePtr picture,
                                const FilterPtr& filter);
ImagePtr BakeWithFilter(runtime::Application& application, const runtime::DisplayObject& object,
                        const FilterPtr& filter);
// Replaces the container's first shape by a filtered picture of it; returns false if there is none.
bool ApplyFilterToBackground(runtime::Application& application, runtime::Container& container,
                             const FilterPtr& filter);
// Replaces the children with these indices by one filtered picture of them, below all other children. Each
// removal lowers the indices of the children above: {0, 0} are the two lowest ones.
void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double yOffset = 0);

// Describes all objects in the tree below `root`, one line for each: its index among its parent's children,
// name, size and position.
std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent = "");

}  // namespace gui
