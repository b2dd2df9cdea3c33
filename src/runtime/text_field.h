// A text in the display tree.
#pragma once

#include "runtime/display_object.h"
#include "runtime/font.h"

namespace runtime {

enum class Align { left, center, right };
enum class VerticalAlign { top, center, bottom };

// Laid out when it is first measured or drawn after a change, so its size is right at once.
class TextField : public DisplayObject {
 public:
  struct Style {
    double size = 12;
    Rgb color = 0xFFFFFF;
    Align align = Align::left;
    VerticalAlign verticalAlign = VerticalAlign::top;
    double boxWidth = 0;   // 0: grows with the text; otherwise lines are aligned in it
    double boxHeight = 0;  // 0: grows with the text
    bool wrap = true;      // breaks lines between words where the box has a width
    bool even = false;     // and that into lines of about the same length, so that none holds a lonely word

    // In the middle of a box
    static Style centered(double size, double boxWidth, double boxHeight, Rgb color = 0xFFFFFF);
  };

  TextField(FontPtr font, std::string text, Style style);

  const std::string& text() const { return text_; }
  virtual void setText(std::string_view text);
  const Style& style() const { return style_; }
  void setStyle(const Style& style);
  void setColor(Rgb color) { style_.color = color; }                   // without a new layout
  void shrinkToFit(double width, double height, double smallest = 8);  // lowers the size until the text fits

  Point textSize() const;  // of the text itself, whatever the box
  int numLines() const;
  bool fits() const;              // into its box, with no word broken
  Rectangle drawnBounds() const;  // of the glyphs themselves, in its own space

  // Characters, counted from 0
  Rectangle caretBefore(std::size_t character) const;  // has no width; past the last one it is the text's end
  std::size_t caretNear(Point point) const;            // the character before which the nearest caret stands

  Rectangle characterBox(std::size_t character) const;  // empty for a line break

  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;  // a text counts with its box
  void draw(Canvas& canvas) const override;

 protected:
  Point boxSize() const;
  Point scroll_;  // how far the text is moved up and to the left in its box

 private:
  struct Layout;
  const Layout& layout() const;
  double lineLeft(std::size_t line) const;
  double textTop() const;
  template <class Call>
  void forEachGlyph(Call call) const;

  FontPtr font_;
  std::string text_;
  Style style_;
  mutable std::shared_ptr<const Layout> layout_;
};

}  // namespace runtime
