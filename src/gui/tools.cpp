#include "gui/tools.h"

#include <algorithm>
#include <sstream>

namespace gui {

using runtime::DisplayObject;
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

bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights) {
  runtime::TextField::Style style = text.style();
  ASSERT(!style.wrap, "the text has more than one line");
  for (const double height : heights) {
    if (text.text().empty()) break;
    if (height > style.boxHeight) continue;
    style.size = height;
    text.setStyle(style);
    if (text.textSize().y <= style.boxHeight && text.textSize().x < 0.98 * style.boxWidth) return true;
  }
  return text.text().empty();
}

DisplayObject* DeepScanForParentsChild(DisplayObject& object, const runtime::Container& container) {
  DisplayObject* child = &object;
  while (child && child->parent() != &container) child = child->parent();
  return child;
}

runtime::PicturePtr Bake(runtime::Application& application, const DisplayObject& object, int width,
                         int height) {
  const Rectangle bounds = boundsOf(object);
  const double x = width / bounds.width, y = height / bounds.height;
  return application.draw(object, width, height, {x, 0, 0, y, -bounds.x * x, -bounds.y * y});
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
