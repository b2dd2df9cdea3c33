/*
 * Walks the display tree in both directions: upwards along the parents to find which child of a
 * container holds an object, and downwards by recursion to reset buttons or to describe a whole
 * branch as text. It also puts pictures into a container, wrapping each in a texture of its own.
 */
#include "gui/display_tree.h"

#include <sstream>

#include "gui/button.h"
#include "runtime/text_field.h"

namespace gui {

using runtime::DisplayObject;

runtime::Image& PlaceBitmapAsset(runtime::Container& parent, runtime::PicturePtr picture, double x,
                                 double y) {
  const auto texture = std::make_shared<runtime::Texture>(std::move(picture));
  auto& image = parent.make<runtime::Image>(texture);
  image.setPosition({x, y});
  return image;
}

DisplayObject* DeepScanForParentsChild(DisplayObject& object, const runtime::Container& container) {
  // Starts with the object itself, so a direct child is returned as it is. The climb ends with
  // null at the root of the tree, which is also the result if the object is the container.
  DisplayObject* child = &object;
  while (child && child->parent() != &container) child = child->parent();
  return child;
}

void ResetButtonsState(runtime::Application& application, runtime::Container& root) {
  for (const auto& child : root.children()) {
    auto* button = dynamic_cast<Button*>(child.get());
    auto* container = dynamic_cast<runtime::Container*>(child.get());
    // Buttons are tested first, so the search doesn't descend into one, even if it is a container
    // too.
    if (button) {  // it gets the same event as if the pointer left it
      runtime::PointerEvent event{.kind = runtime::PointerEvent::out, .position = {}, .target = button};
      button->pointer().dispatch(application.errors, event);
    } else if (container) {
      ResetButtonsState(application, *container);
    }
  }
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
    // The lines of the children directly follow that of their parent, indented by two more spaces
    // for each level.
    if (container) lines << TraceDisplayObject(*container, indent + "  ");
  }
  return lines.str();
}

}  // namespace gui
