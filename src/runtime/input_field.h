// A text that the user can edit, or only select and copy.
#pragma once

#include <functional>

#include "runtime/text_editor.h"
#include "runtime/text_field.h"

namespace runtime {

struct KeyEvent;
struct PointerEvent;

// One line that scrolls with the caret, or several lines if the style wraps. A pointer press, the tab key or
// `takeFocus` moves the focus to the field, which then receives typed text.
class InputField : public TextField {
 public:
  InputField(FontPtr font, std::string text, Style style);

  // Moves the caret to the end if the field has the focus, otherwise to the start.
  void setText(std::string_view text) override;

  // Limits
  std::size_t maxLength = 0;      // in characters; 0: no limit
  std::string allowedCharacters;  // characters and ranges, such as "A-Za-z0-9 "; empty: all
  bool readOnly = false;

  // Callbacks for the user's input
  std::function<bool(const std::string& text)> accepts;  // returns whether this text may be typed or pasted
  std::function<void()> changed;
  std::function<void(int code)> keyPressed;  // called for every key, including Enter (13)

  void takeFocus();
  void dropFocus();
  bool hasFocus() const;
  // Selects the characters from `first` up to, but not including, `last`, and places the caret before `last`.
  void select(std::size_t first, std::size_t last);
  std::string selectedText() const;

  void draw(Canvas& canvas) const override;

 private:
  using Direction = TextEditor::Direction;

  void listenTo(Stage& stage);
  bool receivesKeys() const;  // whether it has the focus and is visible
  void focusNext(bool backwards);
  void selectAll();

  void handle(PointerEvent& event);
  void press(Point position);
  void handle(KeyEvent& event);
  std::optional<std::size_t> placeAfter(const KeyEvent& event) const;
  void erase(Direction direction, bool byWord);
  void handleShortcut(int letter);
  void insert(const std::string& text);
  std::u32string allowedPart(const std::string& text) const;
  void replaceSelection(std::u32string_view characters);
  double caretWidth() const;
  void drawSelection(Canvas& canvas) const;
  bool isCaretVisible() const;
  void fillBox(Canvas& canvas, const Rectangle& box, float alpha) const;

  TextEditor editor_;                     // has the same text as the field
  double secondsSinceCaretMoved_ = 0;     // for its blinking
  double secondsLeftForDoubleClick_ = 0;  // during which another press is a double click
  bool isSelecting_ = false;              // whether the user is dragging to select text
  std::vector<Listener> listeners_, stageListeners_;
};

}  // namespace runtime
