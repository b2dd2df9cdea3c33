// Placing, sizing and drawing what stands in the display tree. Bounds are those of an object's own content.
#pragma once

#include "runtime/application.h"
#include "runtime/filter.h"
#include "runtime/text_field.h"

namespace gui {

// Puts an edge or a corner of the bounds there
void MoveByTopleftCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottomleftCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottomrightCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottom(runtime::DisplayObject& object, double y);
void SnapToObjectCenter(runtime::DisplayObject& object, const runtime::DisplayObject& target);

// Adds a picture on top of all that the container holds
runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x = 0,
                                 double y = 0);

void MoveByCenter(runtime::DisplayObject& object, runtime::Point center);
void MoveToStageCenter(runtime::DisplayObject& object);

// The other side follows
void SetWidthProportionally(runtime::DisplayObject& object, double width);
void SetHeightProportionally(runtime::DisplayObject& object, double height);
void SetScreenWidthProportionally(runtime::DisplayObject& screen, double width);  // measured from its origin
void FitIntoBoxProportionally(runtime::DisplayObject& object, double width, double height);
void ScaleProportionally(runtime::DisplayObject& object, double factor);  // on top of its scale

// These leave alone what hardly differs. The matrix turns and scales, but skews nothing.
void SetAlpha(runtime::DisplayObject& object, double alpha, double threshold = 1 / 256.);
bool SetTransformMatrix(runtime::DisplayObject& object, const runtime::Matrix& matrix,
                        double threshold = 0.001);  // true: it was set

// Lets all buttons below look as if the pointer had never been there
void ResetButtonsState(runtime::Application& application, runtime::Container& root);

// The first of these heights at which a text of one line fits into its box; the last one stays if none does.
bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights);

// The object's ancestor or itself that lies directly in the container; none for what isn't in there
runtime::DisplayObject* DeepScanForParentsChild(runtime::DisplayObject& object,
                                                const runtime::Container& container);

// A picture that the object's bounds fill exactly, whatever their proportions
runtime::PicturePtr Bake(runtime::Application& application, const runtime::DisplayObject& object, int width,
                         int height);
runtime::PicturePtr BakeUnscaled(runtime::Application& application, const runtime::DisplayObject& object);

// Pictures that wear their filter for good, so that nobody has to work it out with each frame. Each lies
// where the picture alone would: its glow may reach beyond the corner.
using ImagePtr = std::shared_ptr<runtime::Image>;
using FilterPtr = std::shared_ptr<runtime::Filter>;
ImagePtr GenerateFilteredBitmap(runtime::Application& application, runtime::PicturePtr picture,
                                const FilterPtr& filter);
ImagePtr BakeWithFilter(runtime::Application& application, const runtime::DisplayObject& object,
                        const FilterPtr& filter);
// In place of the first shape among the children; false: there is none.
bool ApplyFilterToBackground(runtime::Application& application, runtime::Container& container,
                             const FilterPtr& filter);
// In place of these children, and beneath all others. Each place counts once the ones before are out.
void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double y_offset = 0);

// The tree below an object, a line for each: its place among the children, name, size and position
std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent = "");

}  // namespace gui
