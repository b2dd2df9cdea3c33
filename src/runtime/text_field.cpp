#include "runtime/text_field.h"

#include <algorithm>
#include <limits>

#include "runtime/canvas.h"
#include "runtime/text.h"

namespace runtime {

// Everything here is in units of the font; `scale` leads to the field's own.
struct TextField::Layout {
  struct Glyph {
    const Font::Character* character;
    double x, y;
  };
  struct Line {
    std::size_t firstGlyph;
    double width;
  };
  double scale = 1;
  std::vector<Glyph> glyphs;
  std::vector<Line> lines;
  Point size;
  bool wordBroken = false;  // one was longer than a line
};

TextField::Style TextField::Style::centered(double size, double boxWidth, double boxHeight, Rgb color) {
  return {size, color, Align::center, VerticalAlign::center, boxWidth, boxHeight};
}

TextField::TextField(FontPtr font, std::string text, Style style)
    : font_(font ? std::move(font) : Font::standIn()), text_(std::move(text)), style_(style) {}

void TextField::setText(const std::string& text) {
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
    if (size.x <= width && size.y <= height && !layout().wordBroken) return;
    style_.size = std::max(style_.size - 1, smallest);
    layout_.reset();
  }
}

Point TextField::textSize() const { return layout().size * layout().scale; }

int TextField::numLines() const { return static_cast<int>(layout().lines.size()); }

Point TextField::boxSize() const {
  const Point size = textSize();
  return {style_.boxWidth > 0 ? style_.boxWidth : size.x, style_.boxHeight > 0 ? style_.boxHeight : size.y};
}

const TextField::Layout& TextField::layout() const {
  if (layout_) return *layout_;
  auto layout = std::make_shared<Layout>();
  layout->scale = style_.size / font_->size();
  // A box made from a measured width must hold that text, whatever the rounding.
  const double limit = style_.wrap && style_.boxWidth > 0 ? style_.boxWidth / layout->scale + 1e-6
                                                          : std::numeric_limits<double>::infinity();
  auto& glyphs = layout->glyphs;
  std::size_t firstGlyph = 0, wordGlyph = 0;  // of the line, and of its last word
  double x = 0, wordX = 0, textEnd = 0;       // textEnd: where the blanks before the last word begin
  char32_t previous = 0;

  const auto endLine = [&](double width) {
    layout->lines.push_back({firstGlyph, width});
    layout->size.x = std::max(layout->size.x, width);
    firstGlyph = wordGlyph;
    x -= wordX;
    for (std::size_t i = wordGlyph; i < glyphs.size(); ++i) {
      glyphs[i].x -= wordX;
      glyphs[i].y += font_->lineHeight();
    }
    wordX = textEnd = 0;
  };
  const auto startWord = [&] {
    wordGlyph = glyphs.size();
    wordX = x;
  };

  const std::u32string characters = decode(text_);
  for (std::size_t i = 0; i < characters.size(); ++i) {
    char32_t code = characters[i] == '\t' ? ' ' : characters[i];
    if (code == '\r' && i + 1 < characters.size() && characters[i + 1] == '\n') continue;
    if (code == '\n' || code == '\r') {
      const double width = x;
      startWord();
      endLine(width);
      previous = 0;
      continue;
    }
    for (char32_t instead : {toUpper(code), U'?'}) {
      if (!font_->character(code)) code = instead;
    }
    const Font::Character* character = font_->character(code);
    if (!character) continue;
    x += font_->kerning(previous, code);
    if (code == ' ') {
      if (previous != ' ') textEnd = x;
      x += character->advance;
      startWord();
    } else {
      if (x + character->advance > limit && wordX > 0) endLine(textEnd);
      if (x + character->advance > limit && x > 0) {
        const double width = x;
        startWord();
        endLine(width);
        layout->wordBroken = true;
      }
      glyphs.push_back({character, x, static_cast<double>(layout->lines.size()) * font_->lineHeight()});
      x += character->advance;
    }
    previous = code;
  }
  startWord();
  const double width = x;
  endLine(width);
  layout->size.y = static_cast<double>(layout->lines.size()) * font_->lineHeight();
  layout_ = std::move(layout);
  return *layout_;
}

std::optional<Rectangle> TextField::contentBounds(const Matrix& toSpace) const {
  const Point box = boxSize();
  return toSpace.boundsOf({0, 0, box.x, box.y});
}

// Calls with each visible glyph and its place.
template <class Call>
void TextField::forEachGlyph(Call call) const {
  const Layout& layout = this->layout();
  const Point room = boxSize();
  const auto shift = [](auto align, double free) { return free * static_cast<int>(align) / 2; };
  const double top = shift(style_.verticalAlign, room.y - layout.size.y * layout.scale);
  for (std::size_t i = 0; i < layout.lines.size(); ++i) {
    const auto& line = layout.lines[i];
    const std::size_t end =
        i + 1 < layout.lines.size() ? layout.lines[i + 1].firstGlyph : layout.glyphs.size();
    const double left = shift(style_.align, room.x - line.width * layout.scale);
    for (std::size_t j = line.firstGlyph; j < end; ++j) {
      const auto& [character, x, y] = layout.glyphs[j];
      if (!character->texture) continue;
      const double scale = layout.scale * character->texture->scale();
      call(*character->texture, Matrix{scale, 0, 0, scale, left + (x + character->offsetX) * layout.scale,
                                       top + (y + character->offsetY) * layout.scale});
    }
  }
}

Rectangle TextField::drawnBounds() const {
  Rectangle all;
  forEachGlyph([&](const Texture& glyph, const Matrix& place) {
    all = all.united(place.boundsOf({0, 0, glyph.width(), glyph.height()}));
  });
  return all;
}

void TextField::draw(Canvas& canvas) const {
  const Color color(style_.color);
  forEachGlyph([&](const Texture& glyph, const Matrix& place) { canvas.draw(glyph, place, color); });
}

}  // namespace runtime
