/*
 * Places, scales and draws display objects with free functions that keep no state between calls.
 * Those that align an edge measure the content in the object's own space, multiply by its scale
 * and then set its position. The filter functions build on the baking ones: an object is first
 * drawn into a plain picture, this is drawn again with the filter, and the resulting image is
 * shifted by the corner of the original's bounds, because each picture begins at its own (0, 0).
 */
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

// Returns the bounds of the object's content in its own space. They are empty if there is no content.
static Rectangle boundsOf(const DisplayObject& object) {
  const Matrix ownSpace;  // the identity matrix
  return object.contentBounds(ownSpace).value_or(Rectangle{});
}

// Only the scale is taken into account, so this holds for objects without rotation or pivot. With
// bounds that begin at x = -10, a scale of 2 and a corner at x = 100, the object moves to x = 120,
// and its left edge is at 120 - 20 = 100. An object without content gets its origin placed at the
// corner.
void MoveByTopleftCorner(DisplayObject& object, Point corner) {
  const Rectangle bounds = boundsOf(object);
  object.x = corner.x - bounds.x * object.scaleX;
  object.y = corner.y - bounds.y * object.scaleY;
}

void MoveByBottomleftCorner(DisplayObject& object, Point corner) {
  const double left = boundsOf(object).x * object.scaleX;  // relative to the object's position
  object.x = corner.x - left;
  MoveByBottom(object, corner.y);
}

void MoveByBottomrightCorner(DisplayObject& object, Point corner) {
  const double right = boundsOf(object).right() * object.scaleX;  // relative to the object's position
  object.x = corner.x - right;
  MoveByBottom(object, corner.y);
}

// Changes only y, so the functions for the bottom corners can set x on their own and leave the
// rest to this one.
void MoveByBottom(DisplayObject& object, double y) {
  const double bottom = boundsOf(object).bottom() * object.scaleY;  // relative to the object's position
  object.y = y - bottom;
}

// Positions are relative to a parent, so both objects need parents with the same coordinates. A
// target at (10, 20) with a size of 100x40 puts the object's origin at (60, 40).
void SnapToObjectCenter(DisplayObject& object, const DisplayObject& target) {
  const Point targetSize{target.width(), target.height()};
  object.setPosition(target.position() + targetSize * 0.5);
}

runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x,
                                 double y) {
  const auto texture = std::make_shared<runtime::Texture>(std::move(picture));
  auto& image = parent.make<runtime::Image>(texture);
  image.setPosition({x, y});
  return image;
}

void MoveByCenter(DisplayObject& object, Point center) {
  // This includes the object's current position. Only at (0, 0) is it purely the distance from the
  // origin to the centre: if that is (30, 20), a centre of (100, 100) needs the position (70, 80).
  const Point oldCenter = object.globalMatrix() * boundsOf(object).center();  // on the stage
  object.setPosition(center - oldCenter);
}

void MoveToStageCenter(DisplayObject& object) {
  const runtime::Stage* stage = object.stage();
  ASSERT(stage, "it isn't on the stage");
  // The result is used as the position of a top left corner, in the parent's coordinates. On a
  // stage 800 wide, an object 200 wide gets x = 300.
  const double left = (stage->stageWidth() - object.width()) / 2;
  const double top = (stage->stageHeight() - object.height()) / 2;
  object.setPosition({left, top});
}

void SetWidthProportionally(DisplayObject& object, double width) {
  // Has to be read before the width changes. An object of 200x100 has the ratio 0.5, so a width of
  // 50 leads to a height of 25.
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
  // Content left of the origin doesn't count. Bounds from 20 to 200 give 200 here, not 180, so a
  // width of 400 leads to a scale of 2.
  const double unscaledWidth = boundsOf(screen).right();  // from the screen's origin to its right edge
  screen.setScale(width / unscaledWidth);
}

void FitIntoBoxProportionally(DisplayObject& object, double width, double height) {
  object.setScale(1);  // to measure its unscaled size
  const double scaleForWidth = width / object.width();
  const double scaleForHeight = height / object.height();
  // The smaller scale satisfies both limits. For an object of 200x100 and a box of 100x80, the
  // scales are 0.5 and 0.8; with 0.5 it becomes 100x50, while 0.8 would make it 160 wide.
  object.setScale(std::min(scaleForWidth, scaleForHeight));
}

void ScaleProportionally(DisplayObject& object, double factor) {
  object.scaleX *= factor;
  object.scaleY *= factor;
}

void SetAlpha(DisplayObject& object, double alpha, double threshold) {
  // Compares with the value that the object really has, not with the last one requested, so small
  // steps in one direction add up until they reach the threshold.
  const double change = std::abs(alpha - object.alpha);
  if (change >= threshold) object.alpha = alpha;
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

  // Without a pivot, the position is exactly the matrix's translation.
  object.pivotX = 0;
  object.pivotY = 0;
  object.setPosition({matrix.tx, matrix.ty});
  // The matrix maps the x axis to the vector (a, b).
  object.rotation = std::atan2(matrix.b, matrix.a);
  object.scaleX = std::hypot(matrix.a, matrix.b);
  const double areaFactor = matrix.a * matrix.d - matrix.b * matrix.c;  // negative if the matrix mirrors
  // The area factor is the product of both scales, so this division leaves the vertical one with
  // its sign. For a = 0, b = 2, c = -3, d = 0, the rotation is a quarter turn, scaleX is 2, and
  // scaleY is 6 / 2 = 3. Mirroring always ends up in scaleY, as scaleX is never negative.
  object.scaleY = areaFactor / object.scaleX;
  return true;
}

void ResetButtonsState(runtime::Application& application, runtime::Container& root) {
  for (const auto& child : root.children()) {
    auto* button = dynamic_cast<Button*>(child.get());
    auto* container = dynamic_cast<runtime::Container*>(child.get());
    // Buttons are checked first, and the search doesn't go on inside them. Only other containers
    // are searched recursively.
    if (button) {  // it gets the same event as if the pointer left it
      runtime::PointerEvent event{.kind = runtime::PointerEvent::out, .position = {}, .target = button};
      button->pointer().dispatch(application.errors, event);
    } else if (container) {
      ResetButtonsState(application, *container);
    }
  }
}

// The heights are tried in the given order, so they have to descend for the largest fitting one to
// be chosen. Empty text counts as fitting and keeps its style.
bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights) {
  runtime::TextField::Style style = text.style();
  ASSERT(!style.wrap, "the text has more than one line");
  if (text.text().empty()) return true;
  const double mostWidth = 0.98 * style.boxWidth;  // leaves a small margin
  for (const double height : heights) {
    // Heights above that of the box are skipped without being set. If this applies to all of them,
    // the style stays as it was.
    if (height > style.boxHeight) continue;
    style.size = height;
    // The style has to be set before measuring, since the size is read from the text field itself.
    text.setStyle(style);
    const Point size = text.textSize();
    const bool fits = size.x < mostWidth && size.y <= style.boxHeight;
    if (fits) return true;
  }
  return false;
}

DisplayObject* DeepScanForParentsChild(DisplayObject& object, const runtime::Container& container) {
  // The search starts with the object itself, so a direct child is returned as it is. If it passes
  // the topmost parent, the result is null, also when the object is the container.
  DisplayObject* child = &object;
  while (child && child->parent() != &container) child = child->parent();
  return child;
}

runtime::PicturePtr Bake(runtime::Application& application, const DisplayObject& object, int width,
                         int height) {
  // The bounds need a width and height other than 0, as the scales are divided by them. For bounds
  // that begin at x = -10 and are 50 wide, a picture 100 wide gives the scale 2 and the shift 20,
  // so the left edge lands at -20 + 20 = 0.
  const Rectangle bounds = boundsOf(object);
  const double scaleX = width / bounds.width;
  const double scaleY = height / bounds.height;
  // Scales the object, and moves its top left corner to that of the picture.
  const Matrix toPicture{.a = scaleX, .d = scaleY, .tx = -bounds.x * scaleX, .ty = -bounds.y * scaleY};
  return application.draw(object, width, height, toPicture);
}

runtime::PicturePtr BakeUnscaled(runtime::Application& application, const DisplayObject& object) {
  const Rectangle bounds = boundsOf(object);
  // Rounded up so that a partly covered last pixel still has room: 30.2 becomes 31.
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

  // Half of the blur goes to each side. For a picture of 100x50, a blur of 10 and an offset of (4,
  // 4), the glow spans (-1, -1) to (109, 59). The union is needed because a large offset can leave
  // part of the picture outside the glow.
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
  // Rounding down keeps the shift a whole number of pixels and loses nothing at the edge. An area
  // from -2.5 to 102.5 begins at -3 and gets a width of 106.
  const Point corner{std::floor(area.x), std::floor(area.y)};
  const int width = static_cast<int>(std::ceil(area.right() - corner.x));
  const int height = static_cast<int>(std::ceil(area.bottom() - corner.y));
  const Matrix toPicture{.tx = -corner.x, .ty = -corner.y};
  const runtime::PicturePtr filtered = application.draw(image, width, height, toPicture);

  // This new image has no filter of its own, since the effect is already in its pixels.
  const auto result = std::make_shared<runtime::Image>(std::make_shared<runtime::Texture>(filtered));
  result->setPosition(corner);
  return result;
}

ImagePtr BakeWithFilter(runtime::Application& application, const DisplayObject& object,
                        const FilterPtr& filter) {
  ASSERT(object.filters.empty(), "the object has a filter already");
  const runtime::PicturePtr picture = BakeUnscaled(application, object);
  const ImagePtr image = GenerateFilteredBitmap(application, picture, filter);

  // So far, the image's position is relative to the object's top left corner.
  const Rectangle bounds = boundsOf(object);
  // Afterwards the position is in the object's own space, so it fits a parent that has the same
  // coordinates as that space.
  const Point corner{bounds.x, bounds.y};
  image->setPosition(image->position() + corner);
  return image;
}

// Returns the container's first shape, or null.
static runtime::Shape* findShape(const runtime::Container& container) {
  // Looks only at direct children, not at those of nested containers.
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

  // Measured in the container's space, so the shape's scale is included. A shape 100 wide with a
  // scale of 2 is baked 200 pixels wide, and the filter works at the displayed size.
  const Rectangle bounds = shape->getBounds(&container);
  const int width = static_cast<int>(std::ceil(bounds.width));
  const int height = static_cast<int>(std::ceil(bounds.height));
  const runtime::PicturePtr picture = Bake(application, *shape, width, height);
  const ImagePtr image = GenerateFilteredBitmap(application, picture, filter);

  // So far, the image's position is relative to the shape's top left corner.
  const Point corner{bounds.x, bounds.y};
  image->setPosition(image->position() + corner);
  container.replaceChild(*shape, image);
  return true;
}

void ApplyFilterToExtractedBackground(runtime::Application& application, runtime::Container& container,
                                      const FilterPtr& filter, const std::vector<int>& children,
                                      double yOffset) {
  // A temporary parent that isn't moved or scaled, so the baked image's position is also valid in
  // the original container. The order of the indices becomes the stacking order in the picture.
  runtime::Container extracted;
  for (const int index : children) {
    extracted.addChild(container.childAt(index));  // also removes the child from the container
  }
  const ImagePtr image = BakeWithFilter(application, extracted, filter);
  image->y += yOffset;
  container.addChildAt(image, 0);
}

std::string TraceDisplayObject(const runtime::Container& root, const std::string& indent) {
  std::ostringstream lines;
  for (int i = 0; i < root.numChildren(); ++i) {
    const DisplayObject& child = root.childAt(i);
    // Such as: #2 lbl_title 120x30 at (10, 5) "OK"
    lines << indent << '#' << i << ' ' << child.name;
    lines << ' ' << child.width() << 'x' << child.height();
    lines << " at (" << child.x << ", " << child.y << ')';
    const auto* text = dynamic_cast<const runtime::TextField*>(&child);
    if (text) lines << " \"" << text->text() << '"';
    lines << '\n';

    const auto* container = dynamic_cast<const runtime::Container*>(&child);
    // The lines of a container's children directly follow its own line, indented by two more
    // spaces. The root gets no line itself.
    if (container) lines << TraceDisplayObject(*container, indent + "  ");
  }
  return lines.str();
}

}  // namespace gui
