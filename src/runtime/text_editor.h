// Edits a text at its caret, without showing it.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace runtime {

// A text with a caret. The characters between the caret and the anchor are selected. All places are counted
// in characters; 0 is before the first one.
class TextEditor {
 public:
  enum class Direction { left, right };

  explicit TextEditor(std::u32string text) : text_(std::move(text)) {}

  const std::u32string& text() const { return text_; }
  std::size_t anchor() const { return anchor_; }
  std::size_t caret() const { return caret_; }
  std::size_t selectionStart() const { return std::min(anchor_, caret_); }
  std::size_t selectionEnd() const { return std::max(anchor_, caret_); }
  bool hasSelection() const { return anchor_ != caret_; }

  void select(std::size_t anchor, std::size_t caret);  // places after the end become the end
  // The place one character or one word away from the caret
  std::size_t neighbour(Direction direction, bool byWord) const;
  // Returns the start of the word to the left, or the end of the word to the right. Skips the blanks before
  // it.
  std::size_t wordEnd(std::size_t place, Direction direction) const;

  // Replaces the selected text, or inserts the characters at the caret if nothing is selected. Characters are
  // left out if the text would be longer than `maxLength` (0: no limit). Returns false if nothing changes.
  bool replaceSelection(std::u32string_view characters, std::size_t maxLength);

 private:
  std::u32string text_;
  std::size_t anchor_ = 0, caret_ = 0;
};

}  // namespace runtime
