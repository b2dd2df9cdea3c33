#include "gui/text_field.h"

namespace gui {

void TextField::resize(double width, double height) {
  Style style = this->style();
  if (style.boxWidth == width && style.boxHeight == height) return;
  style.boxWidth = width;
  style.boxHeight = height;
  setStyle(style);
}

void TextField::alignVertically() {
  if (!centerLine_) centerLine_ = y + height() / 2;
  const runtime::Rectangle drawn = drawnBounds();
  y = *centerLine_ - drawn.y - drawn.height / 2;
}

void TextField::restoreAlignment() {
  if (!centerLine_) return;
  y = *centerLine_ - height() / 2;
  centerLine_.reset();
}

}  // namespace gui
