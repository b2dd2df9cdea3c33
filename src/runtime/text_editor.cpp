/*
 * Finds places in a text and replaces its selected part. Looking for a place leaves the caret
 * alone; `select` moves it and keeps both ends within the text, so later indexing and cutting stay
 * in range.
 */
#include "runtime/text_editor.h"

namespace runtime {

void TextEditor::select(std::size_t anchor, std::size_t caret) {
  anchor_ = std::min(anchor, text_.size());
  caret_ = std::min(caret, text_.size());
}

static bool isBlank(char32_t character) { return character == ' ' || character == '\n'; }

// In "ab cd", going left from 5 gives 3, and from there 0; going right from 2 gives 5.
std::size_t TextEditor::wordEnd(std::size_t place, Direction direction) const {
  if (direction == Direction::left) {
    while (place > 0 && isBlank(text_[place - 1])) --place;
    while (place > 0 && !isBlank(text_[place - 1])) --place;
  } else {
    while (place < text_.size() && isBlank(text_[place])) ++place;
    while (place < text_.size() && !isBlank(text_[place])) ++place;
  }
  return place;
}

std::size_t TextEditor::neighbour(Direction direction, bool byWord) const {
  if (byWord) return wordEnd(caret_, direction);
  if (direction == Direction::right) return std::min(caret_ + 1, text_.size());
  const bool isAtStart = caret_ == 0;
  return isAtStart ? 0 : caret_ - 1;
}

bool TextEditor::replaceSelection(std::u32string_view characters, std::size_t maxLength) {
  const std::size_t first = selectionStart();
  const std::size_t numSelected = selectionEnd() - first;
  if (maxLength > 0) {
    const std::size_t numOthers = text_.size() - numSelected;
    // An unsigned difference would wrap around if the text is already too long. With 6 characters,
    // 2 of them selected, and a limit of 5, there is room for 1.
    const std::size_t room = maxLength > numOthers ? maxLength - numOthers : 0;
    characters = characters.substr(0, room);
  }
  const bool changesNothing = numSelected == 0 && characters.empty();
  if (changesNothing) return false;

  text_.replace(first, numSelected, characters);
  const std::size_t end = first + characters.size();
  // Must follow the replacement, because `select` limits places to the current length.
  select(end, end);
  return true;
}

}  // namespace runtime
