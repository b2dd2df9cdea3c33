#include "gui/tools.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "gui/button.h"
#include "runtime/image.h"
#include "runtime/shape.h"

namespace gui {

using runtime::DisplayObject;
using runtime::Matrix;
using runtime::Point;
using runtime::Rectangle;

static Rectangle boundsOf(const DisplayObject& object) {
  return object.contentBounds({}).value_or(Rectangle{});
}

void MoveByTopleftCorner(DisplayObject& object, Point corner) {
  const Rectangle bounds = boundsOf(object);
  object.setPosition({corner.x - bounds.x * object.scaleX, corner.y - bounds.y * object.scaleY});
}

void MoveByBottomleftCorner(DisplayObject& object, Point corner) {
  object.x = corner.x - boundsOf(object).x * object.scaleX;
  MoveByBottom(object, corner.y);
}

void MoveByBottomrightCorner(DisplayObject& object, Point corner) {
  object.x = corner.x - boundsOf(object).right() * object.scaleX;
  MoveByBottom(object, corner.y);
}

void MoveByBottom(DisplayObject& object, double y) {
  object.y = y - boundsOf(object).bottom() * object.scaleY;
}

void SnapToObjectCenter(DisplayObject& object, const DisplayObject& target) {
  object.setPosition(target.position() + Point{target.width(), target.height()} * 0.5);
}

runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x,
                                 double y) {
  auto& image = parent.make<runtime::Image>(std::make_shared<runtime::Texture>(std::move(picture)));
  image.setPosition({x, y});
  return image;
}

void MoveByCenter(DisplayObject& object, Point center) {
  object.setPosition(center - object.globalMatrix() * boundsOf(object).center());
}

void MoveToStageCenter(DisplayObject& object) {
  const runtime::Stage* stage = object.stage();
  ASSERT(stage, "it isn't on the stage");
  object.setPosition(
      {(stage->stageWidth() - object.width()) / 2, (stage->stageHeight() - object.height()) / 2});
}

void SetWidthProportionally(DisplayObject& object, double width) {
  const double ratio = object.height() / object.width();
  object.setWidth(width);
  object.setHeight(width * ratio);
}

void SetHeightProportionally(DisplayObject& object, double height) {
  const double ratio = object.height() / object.width();
  object.setHeight(height);
  object.setWidth(height / ratio);
}

void SetScreenWidthProportionally(DisplayObject& screen, double width) {
  screen.setScale(width / boundsOf(screen).right());
}

void FitIntoBoxProportionally(DisplayObject& object, double width, double height) {
  object.setScale(1);
  object.setScale(std::min(width / object.width(), height / object.height()));
}

void ScaleProportionally(DisplayObject& object, double factor) {
  object.scaleX *= factor;
  object.scaleY *= factor;
}

void SetAlpha(DisplayObject& object, double alpha, double threshold) {
  if (std::abs(alpha - object.alpha) >= threshold) object.alpha = alpha;
}

bool SetTransformMatrix(DisplayObject& object, const Matrix& matrix, double threshold) {
  const Matrix old = object.matrix();
  const double changes[] = {old.a - matrix.a, old.b - matrix.b,   old.c - matrix.c,
                            old.d - matrix.d, old.tx - matrix.tx, old.ty - matrix.ty};
  const bool isAlmostEqual =
      std::ranges::all_of(changes, [&](double change) { return std::abs(change) <= threshold; });
  if (isAlmostEqual) return false;

  object.pivotX = 0;
  object.pivotY = 0;
  object.setPosition({matrix.tx, matrix.ty});
  object.rotation = std::atan2(matrix.b, matrix.a);
  object.scaleX = std::hypot(matrix.a, matrix.b);
  const double areaFactor = matrix.a * matrix.d - matrix.b * matrix.c;  // negative if the matrix mirrors
  object.scaleY = areaFactor / object.scaleX;
  return true;
}

void ResetButtonsState(runtime::Application& application, runtime::Container& root) {
  for (const auto& child : root.children()) {
    if (auto* button = dynamic_cast<Button*>(child.get())) {
      runtime::PointerEvent event{.kind = runtime::PointerEvent::out, .position = {}, .target = button};
      button->pointer().dispatch(application.errors, event);
    } else if (auto* container = dynamic_cast<runtime::Container*>(child.get())) {
      ResetButtonsState(application, *container);
    }
  }
}

bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights) {
  runtime::TextField::Style style = text.style();
  ASSERT(!style.wrap, "the text has more than one line");
  if (text.text().empty()) return true;
  const double mostWidth = 0.98 * style.boxWidth;  // leaves a small margin
  for (const double height : heights) {
    if (height > style.boxHeight) continue;
    style.size = height;
    text.setStyle(style);
    if (text.textSize().y <= style.boxHeight && text.textSize().x < mostWidth) return true;
  }
  return false;
}

DisplayObject* DeepScanForParentsChild(DisplayObject& object, const runtime::Container& container) {
  DisplayObject* child = &object;
  while (child && child->parent() != &container) child = child->parent();
  return child;
}

runtime::PicturePtr Bake(runtime::Application& application, const DisplayObject& object, int width,
                         int height) {
  const Rectangle bounds = boundsOf(object);
  const double scaleX = width / bounds.width, scaleY = height / bounds.height;
  return application.draw(object, width, height,
                          {.a = scaleX, .d = scaleY, .tx = -bounds.x * scaleX, .ty = -bounds.y * scaleY});
}

runtime::PicturePtr BakeUnscaled(runtime::Application& application, const DisplayObject& object) {
  const Rectangle bounds = boundsOf(object);
  return application.draw(object, static_cast<int>(std::ceil(bounds.width)),
                          static_cast<int>(std::ceil(bounds.height)), {.tx = -bounds.x, .ty = -bounds.y});
}

// Returns the area that a filtered picture covers, which a glow extends.
static Rectangle filteredArea(const runtime::Image& image, const runtime::Filter& filter) {
  const Rectangle area{0, 0, image.width(), image.height()};
  const auto* glow = dynamic_cast<const runtime::Glow*>(&filter);
  if (!glow) return area;
  return area.united({glow->offset.x - glow->blurX / 2, glow->offset.y - glow->blurY / 2,
                      area.width + glow->blurX, area.height + glow->blurY});
}

ImagePtr GenerateFilteredBitmap(runtime::Application& application, runtime::PicturePtr picture,
                                const FilterPtr& filter) {
  runtime::Container holder;
  auto& image = holder.make<runtime::Image>(std::make_shared<runtime::Texture>(std::move(picture)));
  image.filters.push_back(filter);

  const Rectangle area = filteredArea(image, *filter);
  const Point corner{std::floor(area.x), std::floor(area.y)};
  const auto width = static_cast<int>(std::ceil(area.right() - corner.x)),
             height = static_cast<int>(std::ceil(area.bottom() - corner.y));
  const runtime::PicturePtr filtered =
      application.draw(holder, width, height, {.tx = -corner.x, .ty = -corner.y});
  const auto result = std::make_shared<runtime::Image>(std::make_shared<runtime::Texture>(filtered));
  result->setPosition(corner);
  return result;
}

ImagePtr BakeWithFilter(runtime::Application& application, const DisplayObject& object,
                        const FilterPtr& filter) {
  ASSERT(object.filters.empty(), "it wears a filter already");
  const ImagePtr image = GenerateFilteredBitmap(application, BakeUnscaled(application, object), filter);
  const Rectangle bounds = boundsOf(object);
  image->setPosition(image->position() + Point{bounds.x, bounds.y});
  return image;
}

bool ApplyFilterToBackground(runtime::Application& application, runtime::Container& container,
                             const FilterPtr& filter) {
  const auto& children = container.children();
  const auto shape = std::ranges::find_if(
      children, [](const auto& child) { return dynamic_cast<const runtime::Shape*>(child.get()); });
  if (shape == children.end()) return false;

  const Rectangle bounds = (*shape)->getBounds(&container);
  const auto width = static_cast<int>(std::ceil(bounds.width)),
             height = static_cast<int>(std::ceil(bounds.height));
  const ImagePtr image =
      GenerateFilteredBitmap(application, Bake(application, **shape, width, height), filter);
  // The picture's own position is that of its corner relative to the shape: a glow begins outside.
  image->setPosition(image->position() + Point{bounds.x, bounds.y});
  container.replaceChild(**shape, image);
  return true;
}

void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double y_offset) {
  runtime::Container extracted;
  for (const int child : children) extracted.addChild(container.childAt(child));
  const ImagePtr image = BakeWithFilter(application, extracted, filter);
  image->y += y_offset;
  container.addChildAt(image, 0);
}

std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent) {
  std::ostringstream lines;
  for (int i = 0; i < root.numChildren(); ++i) {
    const DisplayObject& child = root.childAt(i);
    lines << indent << '#' << i << ' ' << child.name << ' ' << child.width() << 'x' << child.height()
          << " at (" << child.x << ", " << child.y << ')';
    if (const auto* text = dynamic_cast<const runtime::TextField*>(&child))
      lines << " \"" << text->text() << '"';
    lines << '\n';
    if (const auto* container = dynamic_cast<const runtime::Container*>(&child)) {
      lines << TraceDisplayObject(*container, indent + "  ");
    }
  }
  return lines.str();
}

}  // namespace gui
