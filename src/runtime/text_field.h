// A text in the display tree.
#pragma once

#include "runtime/display_object.h"
#include "runtime/font.h"

namespace runtime {

class TextLayout;

enum class Align { left, center, right };
enum class VerticalAlign { top, center, bottom };

// The layout is computed when it is first needed after a change, so the text's size is always correct.
class TextField : public DisplayObject {
 public:
  struct Style {
    double size = 12;
    Rgb color = 0xFFFFFF;
    Align align = Align::left;
    VerticalAlign verticalAlign = VerticalAlign::top;
    double boxWidth = 0;   // 0: as wide as the text; otherwise lines are aligned within this width
    double boxHeight = 0;  // 0: as high as the text
    bool wrap = true;      // breaks lines between words if the box has a width
    bool even = false;     // makes the lines about equally long, so that the last one isn't a single word

    // Centred horizontally and vertically in a box.
    static Style centered(double size, double boxWidth, double boxHeight, Rgb color = 0xFFFFFF);
  };

  TextField(FontPtr font, std::string text, Style style);

  const std::string& text() const { return text_; }
  virtual void setText(std::string_view text);
  const Style& style() const { return style_; }
  void setStyle(const Style& style);
  void setColor(Rgb color) { style_.color = color; }  // faster than `setStyle`, because the layout stays
  void shrinkToFit(double width, double height, double smallest = 8);  // reduces the size until the text fits

  Point textSize() const;  // size of the text itself, not of its box
  int numLines() const;
  bool fits() const;              // whether the text fits into its box without breaking a word
  Rectangle drawnBounds() const;  // bounds of the glyphs themselves, in the field's own space

  // Returns the box of the caret before this character, counted from 0. The box has no width. If the index is
  // too large, the caret is at the end of the text.
  Rectangle caretBefore(std::size_t character) const;
  // Returns the index of the character before which the caret is nearest to the point.
  std::size_t caretNear(Point point) const;

  Rectangle characterBox(std::size_t character) const;  // empty for a line break

  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;  // the bounds of its box
  void draw(Canvas& canvas) const override;

 protected:
  Point boxSize() const;
  Point scroll_;  // by how much the text is scrolled to the left and up

 private:
  const TextLayout& layout() const;
  double scale() const;
  double lineLeft(std::size_t line) const;
  double textTop() const;
  template <class Call>
  void forEachGlyph(Call call) const;

  FontPtr font_;
  std::string text_;
  Style style_;
  mutable std::shared_ptr<const TextLayout> layout_;  // null: it has to be computed
};

}  // namespace runtime
