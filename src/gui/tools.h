// Placing, sizing and drawing what stands in the display tree. Bounds are those of an object's own content.
#pragma once

#include "runtime/application.h"
#include "runtime/text_field.h"

namespace gui {

// Puts an edge or a corner of the bounds there
void MoveByTopleftCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottomleftCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottomrightCorner(runtime::DisplayObject& object, runtime::Point corner);
void MoveByBottom(runtime::DisplayObject& object, double y);
void SnapToObjectCenter(runtime::DisplayObject& object, const runtime::DisplayObject& target);

void MoveByCenter(runtime::DisplayObject& object, runtime::Point center);
void MoveToStageCenter(runtime::DisplayObject& object);

// The other side follows
void SetWidthProportionally(runtime::DisplayObject& object, double width);
void SetHeightProportionally(runtime::DisplayObject& object, double height);
void SetScreenWidthProportionally(runtime::DisplayObject& screen, double width);  // measured from its origin
void FitIntoBoxProportionally(runtime::DisplayObject& object, double width, double height);

// The first of these heights at which a text of one line fits into its box; the last one stays if none does.
bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights);

// The object's ancestor or itself that lies directly in the container; none for what isn't in there
runtime::DisplayObject* DeepScanForParentsChild(runtime::DisplayObject& object,
                                                const runtime::Container& container);

// A picture that the object's bounds fill exactly, whatever their proportions
runtime::PicturePtr Bake(runtime::Application& application, const runtime::DisplayObject& object, int width,
                         int height);

// The tree below an object, a line for each: its place among the children, name, size and position
std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent = "");

}  // namespace gui
