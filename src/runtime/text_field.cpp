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
    bool isRightToLeft() const { return level % 2 == 1; }
    double startX() const { return isRightToLeft() ? x + advance : x; }
    double endX() const { return isRightToLeft() ? x : x + advance; }
  };
  struct Line {
    std::size_t firstCluster, firstCharacter;
    double width;
  };
  double scale = 1;
  std::vector<Cluster> clusters;  // in the order of the text
  std::vector<Font::Glyph> glyphs;
  std::vector<Line> lines;
  Point size;
  std::size_t numCharacters = 0;
  bool wordBroken = false;  // whether a word had to be broken because it was longer than a line

  std::size_t endOf(std::size_t line) const {
    return line + 1 < lines.size() ? lines[line + 1].firstCluster : clusters.size();
  }
  void addParagraph(const Font::Line& shapes, std::u32string_view text, std::size_t start,
                    double longestLine);
  void arrange(std::size_t first, std::size_t last);
};

// Sets the horizontal positions of a line's clusters. As usual for bidirectional text, the parts with the
// highest embedding level are reversed first.
void TextField::Layout::arrange(std::size_t first, std::size_t last) {
  std::vector<Cluster*> fromLeft;
  int highestLevel = 0;
  for (std::size_t i = first; i < last; ++i) {
    fromLeft.push_back(&clusters[i]);
    highestLevel = std::max(highestLevel, clusters[i].level);
  }
  for (int level = highestLevel; level > 0; --level) {
    const auto isInPart = [&](const Cluster* cluster) { return cluster->level >= level; };
    for (auto start = fromLeft.begin(); start != fromLeft.end();) {
      start = std::find_if(start, fromLeft.end(), isInPart);
      const auto end = std::find_if_not(start, fromLeft.end(), isInPart);
      std::reverse(start, end);
      start = end;
    }
  }
  double x = 0;
  for (Cluster* cluster : fromLeft) {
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
    const bool fits = size.x <= width && size.y <= height && !layout().wordBroken;
    if (fits) return;
    style_.size = std::max(style_.size - 1, smallest);
    layout_.reset();
  }
}

Point TextField::textSize() const { return layout().size * layout().scale; }

bool TextField::fits() const {
  constexpr double roundingError = 1e-6;
  const Point size = textSize(), box = boxSize();
  return size.x <= box.x + roundingError && size.y <= box.y + roundingError && !layout().wordBroken;
}

int TextField::numLines() const { return static_cast<int>(layout().lines.size()); }

Point TextField::boxSize() const {
  const Point size = textSize();
  return {style_.boxWidth > 0 ? style_.boxWidth : size.x, style_.boxHeight > 0 ? style_.boxHeight : size.y};
}

// Chinese and Japanese have no blanks: lines may break next to each character, but not before punctuation.
static bool mayBreakBetween(char32_t before, char32_t after) {
  const auto isEastAsian = [](char32_t code) {
    const bool isPunctuation = code >= 0x3000 && code <= 0x303F;
    const bool isKanaOrChinese = code >= 0x2E80 && code < 0xA000 && !isPunctuation;
    const bool isChineseVariant = code >= 0xF900 && code < 0xFB00, isRareChinese = code >= 0x20000;
    return isKanaOrChinese || isChineseVariant || isRareChinese;
  };
  const auto isLetter = [](char32_t code) { return toUpper(code) != toLower(code); };
  return isEastAsian(after) || (isEastAsian(before) && isLetter(after));
}

// A blank between groups of digits doesn't separate words, so that a number like "12 345" is never broken.
static bool isInNumber(std::u32string_view text, std::size_t blank) {
  const auto isDigit = [&](std::size_t i) { return i < text.size() && text[i] >= '0' && text[i] <= '9'; };
  return text[blank] == ' ' && blank > 0 && isDigit(blank - 1) && isDigit(blank + 1) && isDigit(blank + 2) &&
         isDigit(blank + 3) && !isDigit(blank + 4);
}

// Returns the character as it counts for line breaks: a tab is a blank, but a blank in a number isn't.
static char32_t breakingCode(std::u32string_view text, std::size_t index) {
  constexpr char32_t noBreakSpace = 0xA0;
  if (text[index] == '\t') return ' ';
  return isInNumber(text, index) ? noBreakSpace : text[index];
}

// Breaks a paragraph that begins at character `start` of the text into lines.
void TextField::Layout::addParagraph(const Font::Line& shapes, std::u32string_view text, std::size_t start,
                                     double longestLine) {
  std::size_t lineStart = clusters.size();
  double x = 0;  // of the next cluster, from the start of its line
  // The last place where the line can be broken: between the last complete word and the current one.
  struct Break {
    std::size_t wordEnd, nextWord;  // clusters; blanks are between them
    double width, nextWordX;        // `width` is that of the line up to `wordEnd`
  };
  Break lastBreak{lineStart, lineStart, 0, 0};  // `nextWordX` is 0 while the line has no such place

  const auto endLine = [&](std::size_t end, std::size_t nextLineStart, double width) {
    arrange(lineStart, end);
    for (std::size_t i = end; i < nextLineStart; ++i) {  // blanks at the end of a full line have no width
      clusters[i].x = width;
      clusters[i].advance = 0;
    }
    const bool isEmpty = lineStart == clusters.size();
    lines.push_back({lineStart, isEmpty ? start : clusters[lineStart].character, width});
    size.x = std::max(size.x, width);
    lineStart = nextLineStart;
  };
  // Begins a new line, because the next cluster doesn't fit. Afterwards, `x` is its position in that line.
  const auto breakLine = [&](std::size_t nextCluster, double advance) {
    const bool canBreakBetweenWords = lastBreak.nextWordX > 0;
    if (canBreakBetweenWords) {  // the current word moves to the new line
      endLine(lastBreak.wordEnd, lastBreak.nextWord, lastBreak.width);
      x -= lastBreak.nextWordX;
    }
    const bool isWordTooLong = x + advance > longestLine && x > 0;
    if (isWordTooLong) {  // only the next cluster moves to the new line
      endLine(nextCluster, nextCluster, x);
      x = 0;
      wordBroken = true;
    }
    lastBreak.nextWordX = 0;  // the new line has no complete word yet
  };

  char32_t previousCode = ' ';
  for (Font::Cluster cluster : shapes.clusters) {
    cluster.character += start;
    cluster.firstGlyph += glyphs.size();
    const std::size_t index = clusters.size();
    const char32_t code = breakingCode(text, cluster.character);
    const bool endsWord = previousCode != ' ' && (code == ' ' || mayBreakBetween(previousCode, code));
    if (endsWord) lastBreak = {.wordEnd = index, .nextWord = index, .width = x, .nextWordX = x};
    const bool isLineFull = code != ' ' && x + cluster.advance > longestLine;
    if (isLineFull) breakLine(index, cluster.advance);

    clusters.push_back({cluster});
    x += cluster.advance;
    if (code == ' ') {  // the next word begins after it
      lastBreak.nextWord = index + 1;
      lastBreak.nextWordX = x;
    }
    previousCode = code;
  }
  endLine(clusters.size(), clusters.size(), x);
  glyphs.insert(glyphs.end(), shapes.glyphs.begin(), shapes.glyphs.end());
}

// Each paragraph in a single line, with the index of its first character.
static std::vector<std::pair<std::size_t, Font::Line>> paragraphsOf(std::u32string_view text,
                                                                    const Font& font) {
  std::vector<std::pair<std::size_t, Font::Line>> paragraphs;
  std::size_t start = 0;
  while (start <= text.size()) {
    const std::size_t end = std::min(text.find_first_of(U"\r\n", start), text.size());
    paragraphs.emplace_back(start, font.layOut(text.substr(start, end - start)));
    const bool hasTwoCharacters = text.compare(end, 2, U"\r\n") == 0;
    start = end + (hasTwoCharacters ? 2 : 1);
  }
  return paragraphs;
}

// Looks for the narrowest lines, between half and all of the width, that aren't more than in `layout`.
static auto withEvenLines(auto layout, double width, const auto& breakLines) {
  double tooNarrow = width / 2, sufficient = width;
  for (int step = 0; step < 6; ++step) {
    const double middle = (tooNarrow + sufficient) / 2;
    auto narrower = breakLines(middle);
    const bool isAsGood = narrower->lines.size() == layout->lines.size() && !narrower->wordBroken;
    if (isAsGood) {
      sufficient = middle;
      layout = std::move(narrower);
    } else {
      tooNarrow = middle;
    }
  }
  return layout;
}

const TextField::Layout& TextField::layout() const {
  if (layout_) return *layout_;
  const std::u32string text = decode(text_);
  const double scale = style_.size / font_->size();
  const auto paragraphs = paragraphsOf(text, *font_);
  const auto breakLines = [&](double longestLine) {
    auto layout = std::make_shared<Layout>();
    layout->scale = scale;
    layout->numCharacters = text.size();
    for (const auto& [start, shapes] : paragraphs) layout->addParagraph(shapes, text, start, longestLine);
    layout->size.y = static_cast<double>(layout->lines.size()) * font_->lineHeight();
    return layout;
  };
  const bool wraps = style_.wrap && style_.boxWidth > 0;
  if (!wraps) {
    layout_ = breakLines(std::numeric_limits<double>::infinity());
    return *layout_;
  }

  // A box that was made as wide as a measured text must fit that text, despite rounding.
  const double width = style_.boxWidth / scale + 1e-6;
  const auto layout = breakLines(width);
  const bool hasBrokenLines = layout->lines.size() > paragraphs.size();
  layout_ = style_.even && hasBrokenLines ? withEvenLines(layout, width, breakLines) : layout;
  return *layout_;
}

std::optional<Rectangle> TextField::contentBounds(const Matrix& toSpace) const {
  const Point box = boxSize();
  return toSpace.boundsOf({0, 0, box.x, box.y});
}

// How much of the free space is before the text: nothing, half or all of it.
static double spaceBefore(auto align, double freeSpace) { return freeSpace * static_cast<int>(align) / 2; }

double TextField::textTop() const {
  return spaceBefore(style_.verticalAlign, boxSize().y - textSize().y) - scroll_.y;
}

double TextField::lineLeft(std::size_t line) const {
  return spaceBefore(style_.align, boxSize().x - layout().lines[line].width * layout().scale) - scroll_.x;
}

// Calls `call` with each glyph and its position.
template <class Call>
void TextField::forEachGlyph(Call call) const {
  const Layout& layout = this->layout();
  double lineTop = textTop();
  for (std::size_t line = 0; line < layout.lines.size(); ++line) {
    const double left = lineLeft(line);
    for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
      const Layout::Cluster& cluster = layout.clusters[i];
      for (std::size_t j = 0; j < cluster.numGlyphs; ++j) {
        const Font::Glyph& glyph = layout.glyphs[cluster.firstGlyph + j];
        const double x = left + (cluster.x + glyph.x) * layout.scale;
        call(glyph, Point{x, lineTop + glyph.y * layout.scale});
      }
    }
    lineTop += font_->lineHeight() * layout.scale;
  }
}

Rectangle TextField::drawnBounds() const {
  Rectangle bounds;  // empty, which `united` ignores
  const double scale = layout().scale;
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const Matrix toField{scale, 0, 0, scale, position.x, position.y};
    bounds = bounds.united(toField.boundsOf(font_->bounds(glyph)));
  });
  return bounds;
}

void TextField::draw(Canvas& canvas) const {
  const Color color(style_.color);
  const double scale = layout().scale, pixelsPerFontUnit = scale * canvas.pixelsPerUnit();
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const auto& [texture, x, y] = font_->image(glyph, pixelsPerFontUnit);
    if (!texture) return;
    canvas.draw(*texture, {scale, 0, 0, scale, position.x + x * scale, position.y + y * scale}, color);
  });
}

Rectangle TextField::caretBefore(std::size_t character) const {
  const Layout& layout = this->layout();
  std::size_t line = layout.lines.size() - 1;
  while (line > 0 && layout.lines[line].firstCharacter > character) --line;
  // A cluster is a character, or a letter with its accents. The caret is at the start of the character's
  // cluster, in a Hebrew text its right edge. At the end of the line, it is at the end of the last cluster.
  double x = 0;
  for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
    const Layout::Cluster& cluster = layout.clusters[i];
    const std::size_t firstCharacter = cluster.character;
    if (firstCharacter > character) break;
    x = firstCharacter == character ? cluster.startX() : cluster.endX();
  }
  const double height = font_->lineHeight() * layout.scale;
  return {lineLeft(line) + x * layout.scale, textTop() + static_cast<double>(line) * height, 0, height};
}

Rectangle TextField::characterBox(std::size_t character) const {
  const Layout& layout = this->layout();
  const auto cluster = std::ranges::lower_bound(layout.clusters, character, {}, &Layout::Cluster::character);
  // Line breaks have no cluster, and accents belong to the cluster of their letter.
  const bool hasOwnCluster = cluster != layout.clusters.end() && cluster->character == character;
  if (!hasOwnCluster) return {};
  const Rectangle caret = caretBefore(character);
  const double width = cluster->advance * layout.scale;
  return {cluster->isRightToLeft() ? caret.x - width : caret.x, caret.y, width, caret.height};
}

std::size_t TextField::caretNear(Point point) const {
  const Layout& layout = this->layout();
  const double row = (point.y - textTop()) / (font_->lineHeight() * layout.scale);
  const std::size_t lastLine = layout.lines.size() - 1;
  const auto line = static_cast<std::size_t>(std::clamp(row, 0., static_cast<double>(lastLine)));
  // The caret may be at the end of the line: if "one two" is wrapped, that is before the blank, character 3.
  std::size_t nearest = line < lastLine ? layout.lines[line + 1].firstCharacter - 1 : layout.numCharacters;
  // Or it may be before any cluster of the line, which is a character, or a letter with its accents.
  const auto distance = [&](std::size_t character) { return std::abs(caretBefore(character).x - point.x); };
  for (std::size_t i = layout.lines[line].firstCluster; i < layout.endOf(line); ++i) {
    const std::size_t firstCharacter = layout.clusters[i].character;
    if (distance(firstCharacter) < distance(nearest)) nearest = firstCharacter;
  }
  return nearest;
}

}  // namespace runtime
