#include "runtime/text_field.h"

#include <algorithm>
#include <limits>

#include "runtime/bitmap_font.h"
#include "runtime/canvas.h"
#include "runtime/text.h"

namespace runtime {

namespace {

struct Paragraph {
  std::size_t start;  // index of its first character in the text
  Font::Line shapes;  // all of it in a single line
};

}  // namespace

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

  // Lays out a text in lines of up to this length.
  Layout(std::u32string_view text, const std::vector<Paragraph>& paragraphs, const Font& font, double scale,
         double longestLine);

  std::size_t endOfLine(std::size_t line) const {  // index of the cluster after the line's last one
    const bool isLast = line + 1 == lines.size();
    return isLast ? clusters.size() : lines[line + 1].firstCluster;
  }

 private:
  class LineBreaker;
  void addParagraph(const Paragraph& paragraph, std::u32string_view text, double longestLine);
  void placeClusters(std::size_t first, std::size_t end);
};

// Sets the horizontal positions of a line's clusters. As usual for bidirectional text, the parts with the
// highest embedding level are reversed first.
void TextField::Layout::placeClusters(std::size_t first, std::size_t end) {
  std::vector<Cluster*> fromLeft;
  int highestLevel = 0;
  for (std::size_t i = first; i < end; ++i) {
    fromLeft.push_back(&clusters[i]);
    highestLevel = std::max(highestLevel, clusters[i].level);
  }
  for (int level = highestLevel; level > 0; --level) {
    // Reverses each part: successive clusters of at least this level.
    const auto isInPart = [&](const Cluster* cluster) { return cluster->level >= level; };
    auto partStart = std::find_if(fromLeft.begin(), fromLeft.end(), isInPart);
    while (partStart != fromLeft.end()) {
      const auto partEnd = std::find_if_not(partStart, fromLeft.end(), isInPart);
      std::reverse(partStart, partEnd);
      partStart = std::find_if(partEnd, fromLeft.end(), isInPart);
    }
  }
  double x = 0;
  for (Cluster* cluster : fromLeft) {
    cluster->x = x;
    x += cluster->advance;
  }
}

// Chinese and Japanese have no blanks: lines may break next to each character, but not before punctuation.
static bool mayBreakBetween(char32_t before, char32_t after) {
  const auto isEastAsian = [](char32_t code) {
    const bool isPunctuation = code >= 0x3000 && code <= 0x303F;
    const bool isKanaOrChinese = code >= 0x2E80 && code < 0xA000 && !isPunctuation;
    const bool isChineseVariant = code >= 0xF900 && code < 0xFB00;
    const bool isRareChinese = code >= 0x20000;
    return isKanaOrChinese || isChineseVariant || isRareChinese;
  };
  const auto isLetter = [](char32_t code) { return toUpper(code) != toLower(code); };
  return isEastAsian(after) || (isEastAsian(before) && isLetter(after));
}

// A blank between groups of digits doesn't separate words, so that a number like "12 345" is never broken.
static bool isInNumber(std::u32string_view text, std::size_t blank) {
  if (text[blank] != ' ' || blank == 0) return false;
  const auto isDigit = [&](std::size_t i) { return i < text.size() && text[i] >= '0' && text[i] <= '9'; };
  if (!isDigit(blank - 1)) return false;
  // Exactly three digits must follow.
  return isDigit(blank + 1) && isDigit(blank + 2) && isDigit(blank + 3) && !isDigit(blank + 4);
}

// Returns the character as it counts for line breaks: a tab is a blank, but a blank in a number isn't.
static char32_t breakingCode(std::u32string_view text, std::size_t index) {
  constexpr char32_t noBreakSpace = 0xA0;
  if (text[index] == '\t') return ' ';
  if (isInNumber(text, index)) return noBreakSpace;
  return text[index];
}

// Adds the clusters of a paragraph to the layout, and breaks them into lines.
class TextField::Layout::LineBreaker {
 public:
  LineBreaker(Layout& layout, std::size_t paragraphStart, double longestLine)
      : layout_(layout), paragraphStart_(paragraphStart), longestLine_(longestLine) {}

  // Adds a cluster to the line, or to a new line if this one is full. `code` is the cluster's character as it
  // counts for line breaks.
  void add(const Font::Cluster& cluster, char32_t code) {
    const std::size_t index = layout_.clusters.size();
    const bool endsWord = previousCode_ != ' ' && (code == ' ' || mayBreakBetween(previousCode_, code));
    // The line can be broken here. If a blank follows, the next word only begins after it.
    if (endsWord) lastBreak_ = {.wordEnd = index, .nextWord = index, .width = x_, .nextWordX = x_};
    const bool isLineFull = code != ' ' && x_ + cluster.advance > longestLine_;
    if (isLineFull) breakLine(index, cluster.advance);

    layout_.clusters.push_back({cluster});
    x_ += cluster.advance;
    if (code == ' ') {
      lastBreak_.nextWord = index + 1;
      lastBreak_.nextWordX = x_;
    }
    previousCode_ = code;
  }

  void endParagraph() { endLine(layout_.clusters.size(), layout_.clusters.size(), x_); }

 private:
  // Begins a new line, because the next cluster doesn't fit. Afterwards, `x_` is its position in that line.
  void breakLine(std::size_t nextCluster, double advance) {
    const bool canBreakBetweenWords = lastBreak_.nextWordX > 0;
    if (canBreakBetweenWords) {  // the current word moves to the new line
      endLine(lastBreak_.wordEnd, lastBreak_.nextWord, lastBreak_.width);
      x_ -= lastBreak_.nextWordX;
    }
    const bool isWordTooLong = x_ + advance > longestLine_ && x_ > 0;
    if (isWordTooLong) {  // only the next cluster moves to the new line
      endLine(nextCluster, nextCluster, x_);
      x_ = 0;
      layout_.wordBroken = true;
    }
    lastBreak_.nextWordX = 0;  // the new line has no complete word yet
  }

  // Adds the clusters up to `end` as a line of this width. Those between `end` and `nextLineStart` are
  // blanks.
  void endLine(std::size_t end, std::size_t nextLineStart, double width) {
    std::vector<Cluster>& clusters = layout_.clusters;
    layout_.placeClusters(lineStart_, end);
    for (std::size_t i = end; i < nextLineStart; ++i) {  // blanks at the end of a full line have no width
      clusters[i].x = width;
      clusters[i].advance = 0;
    }
    const bool isEmpty = lineStart_ == clusters.size();  // true for a paragraph without text
    const std::size_t firstCharacter = isEmpty ? paragraphStart_ : clusters[lineStart_].character;
    layout_.lines.push_back({lineStart_, firstCharacter, width});
    layout_.size.x = std::max(layout_.size.x, width);
    lineStart_ = nextLineStart;
  }

  // The last place where the line can be broken: between the last complete word and the current one.
  struct Break {
    std::size_t wordEnd, nextWord;  // clusters; blanks are between them
    double width;                   // of the line up to `wordEnd`
    double nextWordX;               // 0 while the line has no such place
  };

  Layout& layout_;
  const std::size_t paragraphStart_;
  const double longestLine_;
  std::size_t lineStart_ = layout_.clusters.size();  // the current line's first cluster
  double x_ = 0;                                     // of the next cluster, from the start of its line
  Break lastBreak_{.wordEnd = lineStart_, .nextWord = lineStart_, .width = 0, .nextWordX = 0};
  char32_t previousCode_ = ' ';
};

// Adds the paragraph's clusters and glyphs, and divides it into lines of up to `longestLine`.
void TextField::Layout::addParagraph(const Paragraph& paragraph, std::u32string_view text,
                                     double longestLine) {
  LineBreaker lineBreaker(*this, paragraph.start, longestLine);
  for (Font::Cluster cluster : paragraph.shapes.clusters) {
    // So far, both indices are relative to the paragraph.
    cluster.character += paragraph.start;
    cluster.firstGlyph += glyphs.size();
    lineBreaker.add(cluster, breakingCode(text, cluster.character));
  }
  lineBreaker.endParagraph();
  glyphs.insert(glyphs.end(), paragraph.shapes.glyphs.begin(), paragraph.shapes.glyphs.end());
}

TextField::Layout::Layout(std::u32string_view text, const std::vector<Paragraph>& paragraphs,
                          const Font& font, double scale, double longestLine)
    : scale(scale), numCharacters(text.size()) {
  for (const Paragraph& paragraph : paragraphs) addParagraph(paragraph, text, longestLine);
  size.y = static_cast<double>(lines.size()) * font.lineHeight();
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
  if (layout().wordBroken) return false;
  constexpr double roundingError = 1e-6;
  const Point size = textSize();
  const Point box = boxSize();
  return size.x <= box.x + roundingError && size.y <= box.y + roundingError;
}

int TextField::numLines() const { return static_cast<int>(layout().lines.size()); }

// Where the box has no size of its own, it is as large as the text.
Point TextField::boxSize() const {
  Point size = textSize();
  if (style_.boxWidth > 0) size.x = style_.boxWidth;
  if (style_.boxHeight > 0) size.y = style_.boxHeight;
  return size;
}

// Splits the text at its line breaks, and arranges the glyphs of each paragraph.
static std::vector<Paragraph> paragraphsOf(std::u32string_view text, const Font& font) {
  std::vector<Paragraph> paragraphs;
  std::size_t start = 0;
  while (start <= text.size()) {
    const std::size_t end = std::min(text.find_first_of(U"\r\n", start), text.size());
    const std::u32string_view paragraph = text.substr(start, end - start);
    paragraphs.push_back({.start = start, .shapes = font.layOut(paragraph)});
    const bool hasTwoCharacters = text.compare(end, 2, U"\r\n") == 0;  // the line break
    start = end + (hasTwoCharacters ? 2 : 1);
  }
  return paragraphs;
}

// Makes the lines about equally long: looks for the smallest width, from half of `width` on, for which the
// text needs no more lines than in `layout`.
static auto withEvenLines(auto layout, double width, const auto& breakLines) {
  double tooNarrow = width / 2;
  double sufficient = width;
  for (int step = 0; step < 6; ++step) {  // binary search
    const double middle = (tooNarrow + sufficient) / 2;
    auto narrower = breakLines(/*longestLine=*/middle);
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

// Returns the layout. It is computed when it is first needed after a change.
const TextField::Layout& TextField::layout() const {
  if (layout_) return *layout_;
  const std::u32string text = decode(text_);
  const std::vector<Paragraph> paragraphs = paragraphsOf(text, *font_);
  const double scale = style_.size / font_->size();
  const auto breakLines = [&](double longestLine) {
    return std::make_shared<Layout>(text, paragraphs, *font_, scale, longestLine);
  };
  const bool wraps = style_.wrap && style_.boxWidth > 0;
  if (!wraps) {
    layout_ = breakLines(/*longestLine=*/std::numeric_limits<double>::infinity());
    return *layout_;
  }

  // A box that was made as wide as a measured text must fit that text, despite rounding.
  const double width = style_.boxWidth / scale + 1e-6;
  const auto layout = breakLines(width);
  const bool hasBrokenLines = layout->lines.size() > paragraphs.size();
  if (style_.even && hasBrokenLines) {
    layout_ = withEvenLines(layout, width, breakLines);
  } else {
    layout_ = layout;
  }
  return *layout_;
}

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
  const double lineWidth = layout().lines[line].width * layout().scale;
  const double freeWidth = boxSize().x - lineWidth;
  return spaceBefore(style_.align, freeWidth) - scroll_.x;
}

// Calls `call` with each glyph and its position.
template <class Call>
void TextField::forEachGlyph(Call call) const {
  const Layout& layout = this->layout();
  double lineTop = textTop();
  for (std::size_t line = 0; line < layout.lines.size(); ++line) {
    const double left = lineLeft(line);
    const std::size_t end = layout.endOfLine(line);
    for (std::size_t i = layout.lines[line].firstCluster; i < end; ++i) {
      const Layout::Cluster& cluster = layout.clusters[i];
      for (std::size_t j = 0; j < cluster.numGlyphs; ++j) {
        const Font::Glyph& glyph = layout.glyphs[cluster.firstGlyph + j];
        const double x = left + (cluster.x + glyph.x) * layout.scale;
        const double y = lineTop + glyph.y * layout.scale;
        call(glyph, Point{x, y});
      }
    }
    lineTop += font_->lineHeight() * layout.scale;
  }
}

Rectangle TextField::drawnBounds() const {
  Rectangle bounds;  // empty, which `united` ignores
  const double scale = layout().scale;
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const Matrix toField{.a = scale, .d = scale, .tx = position.x, .ty = position.y};
    const Rectangle glyphBounds = toField.boundsOf(font_->bounds(glyph));
    bounds = bounds.united(glyphBounds);
  });
  return bounds;
}

void TextField::draw(Canvas& canvas) const {
  const Color color(style_.color);
  const double scale = layout().scale;
  const double pixelsPerFontUnit = scale * canvas.pixelsPerUnit();
  forEachGlyph([&](const Font::Glyph& glyph, Point position) {
    const auto& [texture, x, y] = font_->image(glyph, pixelsPerFontUnit);
    if (!texture) return;
    const double left = position.x + x * scale;
    const double top = position.y + y * scale;
    canvas.draw(*texture, {.a = scale, .d = scale, .tx = left, .ty = top}, color);
  });
}

Rectangle TextField::caretBefore(std::size_t character) const {
  const Layout& layout = this->layout();
  std::size_t line = layout.lines.size() - 1;
  while (line > 0 && layout.lines[line].firstCharacter > character) --line;

  // A cluster is a character, or a letter with its accents. The caret is at the start of the character's
  // cluster, in a Hebrew text its right edge. At the end of the line, it is at the end of the last cluster.
  double x = 0;
  const std::size_t end = layout.endOfLine(line);
  for (std::size_t i = layout.lines[line].firstCluster; i < end; ++i) {
    const Layout::Cluster& cluster = layout.clusters[i];
    const std::size_t firstCharacter = cluster.character;
    if (firstCharacter > character) break;
    x = firstCharacter == character ? cluster.startX() : cluster.endX();
  }

  const double lineHeight = font_->lineHeight() * layout.scale;
  const double left = lineLeft(line) + x * layout.scale;
  const double top = textTop() + static_cast<double>(line) * lineHeight;
  return {left, top, /*width=*/0, lineHeight};
}

Rectangle TextField::characterBox(std::size_t character) const {
  const Layout& layout = this->layout();
  const auto cluster = std::ranges::lower_bound(layout.clusters, character, {}, &Layout::Cluster::character);
  // Line breaks have no cluster, and accents belong to the cluster of their letter.
  const bool hasOwnCluster = cluster != layout.clusters.end() && cluster->character == character;
  if (!hasOwnCluster) return {};

  const Rectangle caret = caretBefore(character);
  const double width = cluster->advance * layout.scale;
  const double left = cluster->isRightToLeft() ? caret.x - width : caret.x;
  return {left, caret.y, width, caret.height};
}

std::size_t TextField::caretNear(Point point) const {
  const Layout& layout = this->layout();
  const double lineHeight = font_->lineHeight() * layout.scale;
  const std::size_t lastLine = layout.lines.size() - 1;
  const double row = std::clamp((point.y - textTop()) / lineHeight, 0., static_cast<double>(lastLine));
  const auto line = static_cast<std::size_t>(row);

  // Begins with the end of the line. If "one two" is wrapped, the first line ends before the blank.
  std::size_t nearest = layout.numCharacters;
  if (line < lastLine) nearest = layout.lines[line + 1].firstCharacter - 1;
  // Compares that with the start of each cluster. A cluster is a character, or a letter with its accents.
  const auto distance = [&](std::size_t character) { return std::abs(caretBefore(character).x - point.x); };
  const std::size_t end = layout.endOfLine(line);
  for (std::size_t i = layout.lines[line].firstCluster; i < end; ++i) {
    const std::size_t firstCharacter = layout.clusters[i].character;
    if (distance(firstCharacter) < distance(nearest)) nearest = firstCharacter;
  }
  return nearest;
}

}  // namespace runtime
