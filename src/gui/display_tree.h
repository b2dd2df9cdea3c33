// Functions for a part of the display tree: an object with everything in it.
#pragma once

#include <string>

#include "runtime/application.h"
#include "runtime/image.h"

namespace gui {

// Adds a picture above all other children of the container.
runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x = 0,
                                 double y = 0);

// Returns the container's own child that is the object or contains it; null if the object isn't in there.
runtime::DisplayObject* DeepScanForParentsChild(runtime::DisplayObject& object,
                                                const runtime::Container& container);

// Resets the look of all buttons in `root`, as if the pointer weren't on any of them.
void ResetButtonsState(runtime::Application& application, runtime::Container& root);

// Describes all objects in the tree below `root`, one line for each: its index among its parent's children,
// name, size and position.
std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent = "");

}  // namespace gui
