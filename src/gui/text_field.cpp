#include "gui/text_field.h"

#include "runtime/text.h"

namespace gui {

void TextField::setText(std::string_view text) {
  if (!overflow_) {
    runtime::TextField::setText(text);
    return;
  }
  if (text == fullText_) return;
  fullText_ = text;
  fit();
}

void TextField::setOverflow(Overflow overflow) {
  if (!overflow_) {  // otherwise the text may already be shortened or shrunk
    fullText_ = text();
    fullSize_ = style().size;
  }
  overflow_ = overflow;
  fit();
}

// Shows the whole text in its original size, and then shrinks or shortens it until it fits into the box.
void TextField::fit() {
  const bool shrinks = overflow_ == Overflow::smaller;
  Style style = this->style();
  style.size = fullSize_;
  if (shrinks) style.wrap = false;
  setStyle(style);
  runtime::TextField::setText(fullText_);
  if (shrinks) shrinkToFit(style.boxWidth, style.boxHeight);
  // Cuts off what still doesn't fit. Letters only shrink down to a smallest size.
  std::size_t length = runtime::length(fullText_);
  while (length > 1 && !fits()) {
    --length;
    runtime::TextField::setText(runtime::substring(fullText_, 0, length) + "...");
  }
}

void TextField::resize(double width, double height) {
  Style style = this->style();
  if (style.boxWidth == width && style.boxHeight == height) return;
  style.boxWidth = width;
  style.boxHeight = height;
  setStyle(style);
  const bool mustFit = overflow_.has_value();  // a setting: whether long texts are shrunk or shortened
  if (mustFit) fit();
}

void TextField::alignVertically() {
  const bool wasMovedBefore = centerLine_.has_value();  // by this function
  if (!wasMovedBefore) centerLine_ = y + height() / 2;  // the middle of the box in its original place
  const runtime::Rectangle letters = drawnBounds();     // relative to the field's position
  y = *centerLine_ - letters.y - letters.height / 2;
}

void TextField::restoreAlignment() {
  if (!centerLine_) return;
  y = *centerLine_ - height() / 2;
  centerLine_.reset();
}

bool FitTextIntoWidth(runtime::TextField& text, const std::vector<double>& heights) {
  runtime::TextField::Style style = text.style();
  ASSERT(!style.wrap, "the text has more than one line");
  if (text.text().empty()) return true;
  const double mostWidth = 0.98 * style.boxWidth;
  for (const double height : heights) {
    if (height > style.boxHeight) continue;
    style.size = height;
    text.setStyle(style);
    const runtime::Point size = text.textSize();
    const bool fits = size.x < mostWidth && size.y <= style.boxHeight;
    if (fits) return true;
  }
  return false;
}

}  // namespace gui
