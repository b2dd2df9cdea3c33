#include "gui/panel.h"

#include <algorithm>

#include "runtime/canvas.h"

namespace gui {

using runtime::Point;
using runtime::Rectangle;

Panel::Panel(const runtime::TexturePtr& picture, Point border, Point size)
    : picture_{picture->width(), picture->height()}, border_(border), size_(size) {
  const double scale = picture->scale();
  const double columns[] = {0, border.x, picture_.x - border.x, picture_.x};
  const double rows[] = {0, border.y, picture_.y - border.y, picture_.y};
  for (int i = 0; i < 9; ++i) {
    const double *column = columns + i % 3, *row = rows + i / 3;
    const Rectangle part{column[0] * scale, row[0] * scale, (column[1] - column[0]) * scale,
                         (row[1] - row[0]) * scale};
    if (!part.empty()) pieces_[i] = std::make_shared<runtime::Texture>(*picture, part);
  }
}

std::optional<Rectangle> Panel::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({0, 0, size_.x, size_.y});
}

// Returns the size of the drawn corners, which shrink if the panel is too small for them.
Point Panel::border() const {
  double scale = border_.y > 0 ? 1 : size_.y / picture_.y;
  if (border_.x > 0) scale = std::min(scale, size_.x / 2 / border_.x);
  if (border_.y > 0) scale = std::min(scale, size_.y / 2 / border_.y);
  return border_ * scale;
}

void Panel::draw(runtime::Canvas& canvas) const {
  const Point border = this->border();
  const double columns[] = {0, border.x, size_.x - border.x, size_.x};
  const double rows[] = {0, border.y, size_.y - border.y, size_.y};
  for (int i = 0; i < 9; ++i) {
    if (!pieces_[i]) continue;
    const double *column = columns + i % 3, *row = rows + i / 3;
    canvas.draw(*pieces_[i], {(column[1] - column[0]) / pieces_[i]->width(), 0, 0,
                              (row[1] - row[0]) / pieces_[i]->height(), column[0], row[0]});
  }
}

}  // namespace gui
