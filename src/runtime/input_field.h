// A text that the user can write, or only select and copy.
#pragma once

#include <functional>

#include "runtime/text_field.h"

namespace runtime {

struct KeyEvent;
struct PointerEvent;

// One line that moves along with the caret, or many if the style wraps. The pointer, the tab key or takeFocus
// lead to it; what is typed goes to the one that has the focus.
class InputField : public TextField {
 public:
  InputField(FontPtr font, std::string text, Style style);

  void setText(std::string_view text) override;  // the caret goes to its end, or without focus to its start

  // What may be written
  std::size_t maxLength = 0;  // in characters; 0: any
  std::string allowed;        // characters and ranges, such as "A-Za-z0-9 "; otherwise all
  bool readOnly = false;

  // What happens by the user's hand
  std::function<bool(const std::string& text)> accepts;  // whether this may be typed or pasted
  std::function<void()> changed;
  std::function<void(int code)> keyPressed;  // any key, Enter (13) too

  void takeFocus();
  void dropFocus();
  bool hasFocus() const;
  void select(std::size_t first, std::size_t last);  // the caret stands before `last`
  std::string selectedText() const;

  void draw(Canvas& canvas) const override;

 private:
  void listen(Stage& stage);
  bool receivesKeys() const;  // for what is typed
  void focusNext(bool backwards);

  void handle(PointerEvent& event);
  void handle(KeyEvent& event);
  void edit(int code);  // copy, paste and the like
  void write(const std::string& text);
  void replaceSelection(std::u32string_view characters);
  std::size_t wordEnd(std::size_t place, int direction) const;
  double caretWidth() const;

  std::size_t anchor_ = 0, caret_ = 0;  // the selection lies between them
  double sinceMove_ = 0;                // seconds: the caret blinks
  bool isHeld_ = false;                 // the pointer was pressed here
  std::vector<Listener> listeners_, onStage_;
};

}  // namespace runtime
