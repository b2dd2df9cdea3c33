#include "gui/panel.h"

#include <algorithm>

#include "runtime/canvas.h"

namespace gui {

using runtime::Point;
using runtime::Rectangle;

// The parts into which a border divides a box: corners, edges and the middle, numbered row by row
struct NineParts {
  NineParts(Point size, Point border)
      : columnEdges{0, border.x, size.x - border.x, size.x},
        rowEdges{0, border.y, size.y - border.y, size.y} {}

  // Part 0 is the top left corner, 4 is the middle, and 8 is the bottom right corner.
  Rectangle part(int index) const {
    const int column = index % 3, row = index / 3;
    const double left = columnEdges[column];
    const double right = columnEdges[column + 1];
    const double top = rowEdges[row];
    const double bottom = rowEdges[row + 1];
    return {left, top, right - left, bottom - top};
  }

  const double columnEdges[4], rowEdges[4];  // where each column and row begins, and where the last one ends
};

// Cuts the picture into nine textures.
Panel::Panel(const runtime::TexturePtr& picture, Point border, Point size)
    : pictureSize_{picture->width(), picture->height()}, border_(border), size_(size) {
  const NineParts parts(pictureSize_, border);
  const double pixelsPerUnit = picture->scale();
  for (int i = 0; i < 9; ++i) {
    const Rectangle part = parts.part(i);
    const Rectangle pixels{part.x * pixelsPerUnit, part.y * pixelsPerUnit, part.width * pixelsPerUnit,
                           part.height * pixelsPerUnit};
    if (pixels.empty()) continue;  // without a border, there is only the middle
    pieces_[i] = std::make_shared<runtime::Texture>(*picture, pixels);
  }
}

std::optional<Rectangle> Panel::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({0, 0, size_.x, size_.y});
}

// Returns the size of the drawn corners, which shrink if the panel is too small for them.
Point Panel::border() const {
  // Layouts set border="34 0" to scale a picture to the panel's height, so that only its middle stretches.
  const bool isScaledToHeight = border_.y <= 0;
  double scale = isScaledToHeight ? size_.y / pictureSize_.y : 1;
  // The corners on both sides need room.
  if (border_.x > 0) scale = std::min(scale, size_.x / 2 / border_.x);
  if (border_.y > 0) scale = std::min(scale, size_.y / 2 / border_.y);
  return border_ * scale;
}

// Draws each piece of the picture stretched to its part of the panel.
void Panel::draw(runtime::Canvas& canvas) const {
  const NineParts parts(size_, border());
  for (int i = 0; i < 9; ++i) {
    if (!pieces_[i]) continue;
    const runtime::Texture& piece = *pieces_[i];
    const Rectangle part = parts.part(i);
    const double scaleX = part.width / piece.width();
    const double scaleY = part.height / piece.height();
    canvas.draw(piece, {.a = scaleX, .d = scaleY, .tx = part.x, .ty = part.y});
  }
}

}  // namespace gui
