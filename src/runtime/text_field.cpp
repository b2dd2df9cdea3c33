#include "runtime/text_field.h"

#include <algorithm>
#include <limits>

#include "runtime/bitmap_font.h"
#include "runtime/canvas.h"
#include "runtime/text_layout.h"

namespace runtime {

TextField::Style TextField::Style::centered(double size, double boxWidth, double boxHeight, Rgb color) {
  return {size, color, Align::center, VerticalAlign::center, boxWidth, boxHeight};
}

TextField::TextField(FontPtr font, std::string text, Style style)
    : font_(font ? std::move(font) : BitmapFont::placeholder()), text_(std::move(text)), style_(style) {}

void TextField::setText(std::string_view text) {
  if (text == text_) return;
  text_ = text;
  layout_.reset();
}

void TextField::setStyle(const Style& style) {
  style_ = style;
  layout_.reset();
}

void TextField::shrinkToFit(double width, double height, double smallest) {
  while (style_.size > smallest) {
    const Point size = textSize();
    const bool fits = size.x <= width && size.y <= height && !layout().breaksWord();
    if (fits) return;
    style_.size = std::max(style_.size - 1, smallest);
    layout_.reset();
  }
}

Point TextField::textSize() const { return layout().size() * scale(); }

bool TextField::fits() const {
  if (layout().breaksWord()) return false;
  constexpr double roundingError = 1e-6;
  const Point size = textSize();
  const Point box = boxSize();
  return size.x <= box.x + roundingError && size.y <= box.y + roundingError;
}

int TextField::numLines() const { return static_cast<int>(layout().lines().size()); }

// Where the box has no size of its own, it is as large as the text.
Point TextField::boxSize() const {
  Point size = textSize();
  if (style_.boxWidth > 0) size.x = style_.boxWidth;
  if (style_.boxHeight > 0) size.y = style_.boxHeight;
  return size;
}

// Returns the layout. It is computed when it is first needed after a change.
const TextLayout& TextField::layout() const {
  if (layout_) return *layout_;
  const bool wraps = style_.wrap && style_.boxWidth > 0;
  double longestLine = std::numeric_limits<double>::infinity();
  // A box that was made as wide as a measured text must fit that text, despite rounding.
  if (wraps) longestLine = style_.boxWidth / scale() + 1e-6;
  layout_ = std::make_shared<TextLayout>(TextLayout::make(text_, *font_, longestLine, style_.even));
  return *layout_;
}

// The size of the font's units, in which the layout measures
double TextField::scale() const { return style_.size / font_->size(); }

std::optional<Rectangle> TextField::contentBounds(const Matrix& toSpace) const {
  const Point box = boxSize();
  return toSpace.boundsOf({0, 0, box.x, box.y});
}

// How much of the free space is before the text: nothing, half or all of it.
static double spaceBefore(auto align, double freeSpace) { return freeSpace * static_cast<int>(align) / 2; }

double TextField::textTop() const {
  const double freeHeight = boxSize().y - textSize().y;
  return spaceBefore(style_.verticalAlign, freeHeight) - scroll_.y;
}

double TextField::lineLeft(std::size_t line) const {
  const double lineWidth = layout().lines()[line].width * scale();
  const double freeWidth = boxSize().x - lineWidth;
  return spaceBefore(style_.align, freeWidth) - scroll_.x;
}

// Calls `call` with each glyph and its position.
template <class Call>
void TextField::forEachGlyph(Call call) const {
  const TextLayout& layout = this->layout();
  const double scale = this->scale();
  double lineTop = textTop();
  for (std::size_t line = 0; line < layout.lines().size(); ++line) {
    const double left = lineLeft(line);
    for (const TextLayout::Cluster& cluster : layout.clustersOf(line)) {
      for (const Font::Glyph& glyph : layout.glyphsOf(cluster)) {
        const double x = left + (cluster.x + glyph.x) * scale;
        const double y = lineTop + glyph.y * scale;
        call(glyph, Point{x, y});
      }
    }
    lineTop += font_->lineHeight() * scale;
  }
}

Rectangle TextField::drawnBounds() const {
  Rectangle bounds;  // empty, which `united` ignores
  const double scale = this->scale();
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const Matrix toField{.a = scale, .d = scale, .tx = position.x, .ty = position.y};
    const Rectangle glyphBounds = toField.boundsOf(glyph.shape->bounds());
    bounds = bounds.united(glyphBounds);
  });
  return bounds;
}

void TextField::draw(Canvas& canvas) const {
  const Color color(style_.color);
  const double scale = this->scale();
  const double pixelsPerFontUnit = scale * canvas.pixelsPerUnit();
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const auto& [texture, x, y] = glyph.shape->image(pixelsPerFontUnit);
    if (!texture) return;
    const double left = position.x + x * scale;
    const double top = position.y + y * scale;
    canvas.draw(*texture, {.a = scale, .d = scale, .tx = left, .ty = top}, color);
  });
}

Rectangle TextField::caretBefore(std::size_t character) const {
  const auto [line, x] = layout().caretBefore(character);
  const double lineHeight = font_->lineHeight() * scale();
  const double left = lineLeft(line) + x * scale();
  const double top = textTop() + static_cast<double>(line) * lineHeight;
  return {left, top, /*width=*/0, lineHeight};
}

Rectangle TextField::characterBox(std::size_t character) const {
  const TextLayout::Cluster* cluster = layout().clusterAt(character);
  if (!cluster) return {};
  const Rectangle caret = caretBefore(character);
  const double width = cluster->advance * scale();
  const double left = cluster->isRightToLeft() ? caret.x - width : caret.x;
  return {left, caret.y, width, caret.height};
}

std::size_t TextField::caretNear(Point point) const {
  const TextLayout& layout = this->layout();
  const double lineHeight = font_->lineHeight() * scale();
  const std::size_t lastLine = layout.lines().size() - 1;
  const double row = std::clamp((point.y - textTop()) / lineHeight, 0., static_cast<double>(lastLine));
  const auto line = static_cast<std::size_t>(row);

  // Begins with the end of the line. If "one two" is wrapped, the first line ends before the blank.
  std::size_t nearest = layout.numCharacters();
  if (line < lastLine) nearest = layout.lines()[line + 1].firstCharacter - 1;
  // Compares that with the start of each cluster.
  const auto distance = [&](std::size_t character) { return std::abs(caretBefore(character).x - point.x); };
  for (const TextLayout::Cluster& cluster : layout.clustersOf(line)) {
    if (distance(cluster.character) < distance(nearest)) nearest = cluster.character;
  }
  return nearest;
}

}  // namespace runtime
