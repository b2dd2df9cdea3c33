// Draws display objects into pictures, so that what never changes isn't drawn or filtered again in each
// frame. Bounds are those of an object's own content.
#pragma once

#include <memory>
#include <vector>

#include "runtime/application.h"
#include "runtime/filter.h"
#include "runtime/image.h"

namespace gui {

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
// removal lowers the indices of the children above: {0, 0} are the two lowest ones. The picture is moved down
// by `yOffset`.
void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double yOffset = 0);

}  // namespace gui
