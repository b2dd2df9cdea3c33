#include "runtime/text_field.h"

#include <algorithm>
#include <limits>

#include "runtime/bitmap_font.h"
#include "runtime/canvas.h"
#include "runtime/text.h"

namespace runtime {

// All lengths here are in units of the font. Multiplied by `scale` they are in the field's own units.
struct TextField::Layout {
  struct Cluster : Font::Cluster {
    double x = 0;  // of its left end, relative to its line
  };
  struct Line {
    std::size_t firstCluster, firstCharacter;
    double width;
  };
  double scale = 1;
  std::vector<Cluster> clusters;
  std::vector<Font::Glyph> glyphs;
  std::vector<Line> lines;
  Point size;
  std::size_t numCharacters = 0;
  bool wordBroken = false;  // whether a word had to be broken because it was longer than a line

  std::size_t endOf(std::size_t line) const {
    return line + 1 < lines.size() ? lines[line + 1].firstCluster : clusters.size();
  }
  void addParagraph(const Font::Line& shapes, std::u32string_view text, std::size_t start, double limit);
  void arrange(std::size_t first, std::size_t last);
};

// Sets the horizontal positions of a line's clusters. As usual for bidirectional text, the parts with the
// highest embedding level are reversed first.
void TextField::Layout::arrange(std::size_t first, std::size_t last) {
  std::vector<Cluster*> order;
  int deepest = 0;
  for (std::size_t i = first; i < last; ++i) {
    order.push_back(&clusters[i]);
    deepest = std::max(deepest, clusters[i].level);
  }
  for (int level = deepest; level > 0; --level) {
    const auto isDeep = [&](const Cluster* cluster) { return cluster->level >= level; };
    for (auto start = order.begin(); start != order.end();) {
      start = std::find_if(start, order.end(), isDeep);
      const auto end = std::find_if_not(start, order.end(), isDeep);
      std::reverse(start, end);
      start = end;
    }
  }
  double x = 0;
  for (Cluster* cluster : order) {
    cluster->x = x;
    x += cluster->advance;
  }
}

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
    if (size.x <= width && size.y <= height && !layout().wordBroken) return;
    style_.size = std::max(style_.size - 1, smallest);
    layout_.reset();
  }
}

Point TextField::textSize() const { return layout().size * layout().scale; }

bool TextField::fits() const {
  const Point size = textSize(), box = boxSize();
  return size.x <= box.x + 1e-6 && size.y <= box.y + 1e-6 && !layout().wordBroken;
}

int TextField::numLines() const { return static_cast<int>(layout().lines.size()); }

Point TextField::boxSize() const {
  const Point size = textSize();
  return {style_.boxWidth > 0 ? style_.boxWidth : size.x, style_.boxHeight > 0 ? style_.boxHeight : size.y};
}

// Chinese and Japanese have no blanks between words: lines may break next to each character, but not before
// punctuation.
static bool maySplit(char32_t before, char32_t after) {
  const auto isWord = [](char32_t code) {
    return (code >= 0x2E80 && code < 0xA000 && (code < 0x3000 || code > 0x303F)) ||
           (code >= 0xF900 && code < 0xFB00) || code >= 0x20000;
  };
  return isWord(after) || (isWord(before) && toUpper(after) != toLower(after));
}

// A blank between groups of digits doesn't separate words, so that a number like "12 345" is never broken.
static bool isInNumber(std::u32string_view text, std::size_t blank) {
  const auto isDigit = [&](std::size_t i) { return i < text.size() && text[i] >= '0' && text[i] <= '9'; };
  return text[blank] == ' ' && blank > 0 && isDigit(blank - 1) && isDigit(blank + 1) && isDigit(blank + 2) &&
         isDigit(blank + 3) && !isDigit(blank + 4);
}

// Breaks a paragraph that begins at character `start` of the text into lines.
void TextField::Layout::addParagraph(const Font::Line& shapes, std::u32string_view text, std::size_t start,
                                     double limit) {
  std::size_t lineStart = clusters.size();
  // `textEnd` is the end of the last complete word, `wordStart` the start of the current one. Blanks are
  // between them.
  std::size_t textEnd = lineStart, wordStart = lineStart;
  double x = 0, textWidth = 0, wordX = 0;

  const auto endLine = [&](std::size_t last, std::size_t next, double width) {
    arrange(lineStart, last);
    for (std::size_t i = last; i < next; ++i) {  // blanks at the end of a full line have no width
      clusters[i].x = width;
      clusters[i].advance = 0;
    }
    lines.push_back({lineStart, lineStart < clusters.size() ? clusters[lineStart].character : start, width});
    size.x = std::max(size.x, width);
    lineStart = next;
  };
  char32_t previous = ' ';
  for (Font::Cluster cluster : shapes.clusters) {
    cluster.character += start;
    cluster.firstGlyph += glyphs.size();
    const std::size_t here = clusters.size();
    const char32_t code = text[cluster.character] == '\t'       ? U' '
                          : isInNumber(text, cluster.character) ? U'\u00A0'
                                                                : text[cluster.character];
    if (previous != ' ' && (code == ' ' || maySplit(previous, code))) {
      textEnd = wordStart = here;
      textWidth = wordX = x;
    }
    if (code != ' ' && x + cluster.advance > limit) {
      if (wordX > 0) {
        endLine(textEnd, wordStart, textWidth);
        x -= wordX;
      }
      if (x + cluster.advance > limit && x > 0) {
        endLine(here, here, x);
        x = 0;
        wordBroken = true;
      }
      wordX = 0;
    }
    clusters.push_back({cluster});
    x += cluster.advance;
    if (code == ' ') {
      wordStart = here + 1;
      wordX = x;
    }
    previous = code;
  }
  endLine(clusters.size(), clusters.size(), x);
  glyphs.insert(glyphs.end(), shapes.glyphs.begin(), shapes.glyphs.end());
}

const TextField::Layout& TextField::layout() const {
  if (layout_) return *layout_;
  const std::u32string text = decode(text_);
  const double scale = style_.size / font_->size();
  std::vector<std::pair<std::size_t, Font::Line>> paragraphs;  // each with the index of its first character
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t end = std::min(text.find_first_of(U"\r\n", start), text.size());
    paragraphs.emplace_back(start, font_->layOut(std::u32string_view(text).substr(start, end - start)));
    start = end + (text.compare(end, 2, U"\r\n") == 0 ? 2 : 1);
  }
  const auto breakLines = [&](double limit) {
    auto layout = std::make_shared<Layout>();
    layout->scale = scale;
    layout->numCharacters = text.size();
    for (const auto& [start, shapes] : paragraphs) layout->addParagraph(shapes, text, start, limit);
    layout->size.y = static_cast<double>(layout->lines.size()) * font_->lineHeight();
    return layout;
  };

  if (!style_.wrap || style_.boxWidth <= 0) {
    layout_ = breakLines(std::numeric_limits<double>::infinity());
    return *layout_;
  }
  // A box that was made as wide as a measured text must fit that text, despite rounding.
  double widest = style_.boxWidth / scale + 1e-6, tooNarrow = widest / 2;
  auto layout = breakLines(widest);
  // For the style `even`, looks for the narrowest line width that doesn't need more lines.
  for (int step = 0; step < 6 && style_.even && layout->lines.size() > paragraphs.size(); ++step) {
    const double middle = (tooNarrow + widest) / 2;
    auto narrower = breakLines(middle);
    const bool isAsGood = narrower->lines.size() == layout->lines.size() && !narrower->wordBroken;
    (isAsGood ? widest : tooNarrow) = middle;
    if (isAsGood) layout = std::move(narrower);
  }
  layout_ = std::move(layout);
  return *layout_;
}

std::optional<Rectangle> TextField::contentBounds(const Matrix& toSpace) const {
  const Point box = boxSize();
  return toSpace.boundsOf({0, 0, box.x, box.y});
}

static double shift(auto align, double free) { return free * static_cast<int>(align) / 2; }

double TextField::textTop() const {
  return shift(style_.verticalAlign, boxSize().y - textSize().y) - scroll_.y;
}

double TextField::lineLeft(std::size_t line) const {
  return shift(style_.align, boxSize().x - layout().lines[line].width * layout().scale) - scroll_.x;
}

// Calls `call` with each glyph and its position.
template <class Call>
void TextField::forEachGlyph(Call call) const {
  const Layout& layout = this->layout();
  double y = textTop();
  for (std::size_t line = 0; line < layout.lines.size(); ++line) {
    const double left = lineLeft(line);
    for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
      const Layout::Cluster& cluster = layout.clusters[i];
      for (std::size_t j = 0; j < cluster.numGlyphs; ++j) {
        const Font::Glyph& glyph = layout.glyphs[cluster.firstGlyph + j];
        call(glyph, Point{left + (cluster.x + glyph.x) * layout.scale, y + glyph.y * layout.scale});
      }
    }
    y += font_->lineHeight() * layout.scale;
  }
}

Rectangle TextField::drawnBounds() const {
  Rectangle all;
  const double scale = layout().scale;
  forEachGlyph([&](const Font::Glyph& glyph, Point place) {
    all = all.united(Matrix{scale, 0, 0, scale, place.x, place.y}.boundsOf(font_->bounds(glyph)));
  });
  return all;
}

void TextField::draw(Canvas& canvas) const {
  const Color color(style_.color);
  const double scale = layout().scale, pixels = scale * canvas.pixelsPerUnit();
  forEachGlyph([&](const Font::Glyph& glyph, Point place) {
    const auto& [texture, x, y] = font_->image(glyph, pixels);
    if (texture) canvas.draw(*texture, {scale, 0, 0, scale, place.x + x * scale, place.y + y * scale}, color);
  });
}

Rectangle TextField::caretBefore(std::size_t character) const {
  const Layout& layout = this->layout();
  std::size_t line = layout.lines.size() - 1;
  while (line > 0 && layout.lines[line].firstCharacter > character) --line;
  double x = 0;
  for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
    const Layout::Cluster& cluster = layout.clusters[i];
    const double start = cluster.level % 2 ? cluster.x + cluster.advance : cluster.x;
    const double end = cluster.level % 2 ? cluster.x : cluster.x + cluster.advance;
    if (cluster.character > character) break;
    x = cluster.character == character ? start : end;
  }
  const double height = font_->lineHeight() * layout.scale;
  return {lineLeft(line) + x * layout.scale, textTop() + static_cast<double>(line) * height, 0, height};
}

Rectangle TextField::characterBox(std::size_t character) const {
  const Layout& layout = this->layout();
  const auto after = std::ranges::upper_bound(layout.clusters, character, {}, &Layout::Cluster::character);
  if (after == layout.clusters.begin() || (after - 1)->character != character) return {};
  const Rectangle caret = caretBefore(character);
  const double width = (after - 1)->advance * layout.scale;
  return {(after - 1)->level % 2 ? caret.x - width : caret.x, caret.y, width, caret.height};
}

std::size_t TextField::caretNear(Point point) const {
  const Layout& layout = this->layout();
  const double row = (point.y - textTop()) / (font_->lineHeight() * layout.scale);
  const auto line =
      static_cast<std::size_t>(std::clamp(row, 0., static_cast<double>(layout.lines.size() - 1)));
  std::size_t nearest =
      line + 1 < layout.lines.size() ? layout.lines[line + 1].firstCharacter - 1 : layout.numCharacters;
  const auto distance = [&](std::size_t character) { return std::abs(caretBefore(character).x - point.x); };
  for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
    if (distance(layout.clusters[i].character) < distance(nearest)) nearest = layout.clusters[i].character;
  }
  return nearest;
}

}  // namespace runtime
