#include "gui/baking.h"

#include <cmath>

#include "gui/placement.h"
#include "runtime/shape.h"

namespace gui {

using runtime::DisplayObject;
using runtime::Matrix;
using runtime::Point;
using runtime::Rectangle;

runtime::PicturePtr Bake(runtime::Application& application, const DisplayObject& object, int width,
                         int height) {
  const Rectangle bounds = ownBounds(object);
  const double scaleX = width / bounds.width;
  const double scaleY = height / bounds.height;
  // Scales the object, and moves its top left corner to that of the picture.
  const Matrix toPicture{.a = scaleX, .d = scaleY, .tx = -bounds.x * scaleX, .ty = -bounds.y * scaleY};
  return application.draw(object, width, height, toPicture);
}

runtime::PicturePtr BakeUnscaled(runtime::Application& application, const DisplayObject& object) {
  const Rectangle bounds = ownBounds(object);
  const int width = static_cast<int>(std::ceil(bounds.width));
  const int height = static_cast<int>(std::ceil(bounds.height));
  // Moves the object's top left corner to that of the picture.
  const Matrix toPicture{.tx = -bounds.x, .ty = -bounds.y};
  return application.draw(object, width, height, toPicture);
}

// Returns the area that the picture covers after it was filtered. A glow extends it.
static Rectangle filteredArea(const runtime::Image& image, const runtime::Filter& filter) {
  const Rectangle area{0, 0, image.width(), image.height()};
  const auto* glow = dynamic_cast<const runtime::Glow*>(&filter);
  if (!glow) return area;

  const Rectangle glowArea{glow->offset.x - glow->blurX / 2, glow->offset.y - glow->blurY / 2,
                           area.width + glow->blurX, area.height + glow->blurY};
  return area.united(glowArea);
}

ImagePtr GenerateFilteredBitmap(runtime::Application& application, runtime::PicturePtr picture,
                                const FilterPtr& filter) {
  runtime::Image image(std::make_shared<runtime::Texture>(std::move(picture)));
  image.filters.push_back(filter);

  // A glow may begin left of the image or above it.
  const Rectangle area = filteredArea(image, *filter);
  const Point corner{std::floor(area.x), std::floor(area.y)};
  const int width = static_cast<int>(std::ceil(area.right() - corner.x));
  const int height = static_cast<int>(std::ceil(area.bottom() - corner.y));
  const Matrix toPicture{.tx = -corner.x, .ty = -corner.y};
  const runtime::PicturePtr filtered = application.draw(image, width, height, toPicture);

  const auto result = std::make_shared<runtime::Image>(std::make_shared<runtime::Texture>(filtered));
  result->setPosition(corner);
  return result;
}

// Filters a picture of an object with these bounds. The result is placed where the object is.
static ImagePtr filteredInPlace(runtime::Application& application, runtime::PicturePtr picture,
                                const Rectangle& bounds, const FilterPtr& filter) {
  const ImagePtr image = GenerateFilteredBitmap(application, std::move(picture), filter);
  const Point corner{bounds.x, bounds.y};
  image->setPosition(image->position() + corner);  // a glow may begin left of the corner or above it
  return image;
}

ImagePtr BakeWithFilter(runtime::Application& application, const DisplayObject& object,
                        const FilterPtr& filter) {
  ASSERT(object.filters.empty(), "the object has a filter already");
  const runtime::PicturePtr picture = BakeUnscaled(application, object);
  return filteredInPlace(application, picture, ownBounds(object), filter);
}

// Returns the container's first shape, or null.
static runtime::Shape* findShape(const runtime::Container& container) {
  for (const auto& child : container.children()) {
    auto* shape = dynamic_cast<runtime::Shape*>(child.get());
    if (shape) return shape;
  }
  return nullptr;
}

bool ApplyFilterToBackground(runtime::Application& application, runtime::Container& container,
                             const FilterPtr& filter) {
  runtime::Shape* shape = findShape(container);
  if (!shape) return false;

  const Rectangle bounds = shape->getBounds(&container);
  const int width = static_cast<int>(std::ceil(bounds.width));
  const int height = static_cast<int>(std::ceil(bounds.height));
  const runtime::PicturePtr picture = Bake(application, *shape, width, height);
  container.replaceChild(*shape, filteredInPlace(application, picture, bounds, filter));
  return true;
}

void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double yOffset) {
  runtime::Container extracted;
  for (const int index : children) {
    extracted.addChild(container.childAt(index));  // also removes the child from the container
  }
  const ImagePtr image = BakeWithFilter(application, extracted, filter);
  image->y += yOffset;
  container.addChildAt(image, 0);
}

}  // namespace gui
