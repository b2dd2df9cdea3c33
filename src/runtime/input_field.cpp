#include "runtime/input_field.h"

#include <algorithm>
#include <cmath>

#include "runtime/canvas.h"
#include "runtime/container.h"
#include "runtime/keys.h"
#include "runtime/stage.h"
#include "runtime/text.h"

namespace runtime {

static constexpr double blinkTime = 0.5, doubleClickTime = 0.4;  // seconds

InputField::InputField(FontPtr font, std::string text, Style style)
    : TextField(std::move(font), std::move(text), style) {
  listeners_.push_back(reachedStage().add([this] { listenTo(*stage()); }));
  listeners_.push_back(leftStage().add([this] { stageListeners_.clear(); }));
}

void InputField::listenTo(Stage& stage) {
  // The field gets keys before other listeners, which would treat typed letters as shortcuts.
  constexpr int highPriority = 1;
  stageListeners_.push_back(stage.pointerFilter.add([this](PointerEvent& event) { handle(event); }));
  stageListeners_.push_back(stage.keyDown.add([this](KeyEvent& event) { handle(event); }, highPriority));
  stageListeners_.push_back(stage.typed.add([this](const std::string& text) {
    if (receivesKeys()) insert(text);
  }));
  stageListeners_.push_back(stage.frame.add([this](double seconds) { secondsSinceCaretMoved_ += seconds; }));
}

void InputField::setText(std::string_view text) {
  if (text == this->text()) return;
  TextField::setText(text);
  const std::size_t place = hasFocus() ? length(this->text()) : 0;
  select(place, place);
}

// Focus

bool InputField::hasFocus() const { return stage() && stage()->focus.lock().get() == this; }

void InputField::takeFocus() {
  if (Stage* stage = this->stage()) stage->focus = weak_from_this();
  secondsSinceCaretMoved_ = 0;  // so that the caret is visible at first
}

void InputField::dropFocus() {
  if (hasFocus()) stage()->focus.reset();
}

bool InputField::receivesKeys() const {
  for (const DisplayObject* object = this; object; object = object->parent()) {
    if (!object->visible) return false;
  }
  return hasFocus();
}

// Adds the visible input fields of the container, in the order in which they are drawn.
static void collectFields(const Container& container, std::vector<InputField*>& fields) {
  for (const auto& child : container.children()) {
    if (!child->visible) continue;
    auto* const field = dynamic_cast<InputField*>(child.get());
    if (field && field->touchable) fields.push_back(field);
    if (const auto* inner = dynamic_cast<const Container*>(child.get())) collectFields(*inner, fields);
  }
}

// Moves the focus to the next or previous input field. Only considers the smallest surrounding container that
// has several of them.
void InputField::focusNext(bool backwards) {
  std::vector<InputField*> fields;
  for (const Container* group = parent(); group && fields.size() < 2; group = group->parent()) {
    fields.clear();
    collectFields(*group, fields);
  }
  if (fields.empty()) return;
  if (backwards) std::ranges::reverse(fields);
  const auto self = std::ranges::find(fields, this);
  const bool isLast = self == fields.end() || self + 1 == fields.end();
  InputField& nextField = isLast ? *fields.front() : **(self + 1);
  nextField.takeFocus();
  nextField.select(0, length(nextField.text()));
}

// Selection

// Returns how far a text must be scrolled along one axis, so that its part from `start` to `end` becomes
// visible. Both are relative to the box, while the text is scrolled by `oldScroll`.
static double scrollToShow(double start, double end, double textSize, double boxSize, double oldScroll) {
  const bool showsAll = textSize <= boxSize || boxSize <= 0;  // a box without a size adapts to the text
  if (showsAll) return 0;
  const double hiddenBefore = std::min(start, 0.), hiddenAfter = std::max(end - boxSize, 0.);
  return oldScroll + (hiddenBefore + hiddenAfter);
}

void InputField::select(std::size_t first, std::size_t last) {
  const std::size_t end = length(text());
  anchor_ = std::min(first, end);
  caret_ = std::min(last, end);
  secondsSinceCaretMoved_ = 0;

  const Rectangle caret = caretBefore(caret_);
  const Point size = textSize();
  scroll_.x = scrollToShow(caret.x, caret.x + caretWidth(), size.x, style().boxWidth, scroll_.x);
  scroll_.y = scrollToShow(caret.y, caret.bottom(), size.y, style().boxHeight, scroll_.y);
}

std::string InputField::selectedText() const {
  const auto [first, last] = std::minmax(anchor_, caret_);
  return substring(text(), first, last - first);
}

void InputField::handle(PointerEvent& event) {
  if (event.kind == PointerEvent::press) {
    isSelecting_ = event.target == this;
    if (isSelecting_) {
      press(event.position);
    } else {
      dropFocus();
    }
  } else if (event.kind == PointerEvent::move && event.isDown && isSelecting_) {
    select(anchor_, caretNear(globalToLocal(event.position)));
  }
}

// Places the caret. Another press at the same place soon afterwards is a double click, and selects a word.
void InputField::press(Point position) {
  const std::size_t place = caretNear(globalToLocal(position));
  const bool isDoubleClick = hasFocus() && secondsSinceCaretMoved_ < doubleClickTime && place == caret_;
  takeFocus();
  if (isDoubleClick) {
    select(wordEnd(place, Direction::left), wordEnd(place, Direction::right));
  } else {
    select(place, place);
  }
}

// Returns the start of the word to the left, or the end of the word to the right.
std::size_t InputField::wordEnd(std::size_t place, Direction direction) const {
  const std::u32string all = decode(text());
  const auto isBlank = [&](std::size_t index) { return all[index] == ' ' || all[index] == '\n'; };
  if (direction == Direction::left) {
    while (place > 0 && isBlank(place - 1)) --place;
    while (place > 0 && !isBlank(place - 1)) --place;
  } else {
    while (place < all.size() && isBlank(place)) ++place;
    while (place < all.size() && !isBlank(place)) ++place;
  }
  return place;
}

// Keys

void InputField::handle(KeyEvent& event) {
  if (!receivesKeys()) return;
  const auto self = shared_from_this();  // keeps this object alive even if a callback removes it
  if (event.code != keyBack) event.stop();

  const std::optional<std::size_t> place = placeAfter(event);
  if (place) {
    select(event.shift ? anchor_ : *place, *place);  // Shift extends the selection
  } else if (event.code == keyBackspace) {
    erase(Direction::left, /*byWord=*/event.control);
  } else if (event.code == keyDelete) {
    erase(Direction::right, /*byWord=*/event.control);
  } else if (event.code == keyTab) {
    focusNext(/*backwards=*/event.shift);
  } else if (event.code == keyEnter) {
    insert("\n");
  } else if (event.control) {
    handleShortcut(event.code);
  }
  if (const auto callback = keyPressed) callback(event.code);
}

// Returns where the key moves the caret. Not set if it is neither an arrow key nor Home or End.
std::optional<std::size_t> InputField::placeAfter(const KeyEvent& event) const {
  const Rectangle caret = caretBefore(caret_);
  const double middle = caret.y + caret.height / 2;
  constexpr double farAway = 1e6;  // beyond the end of each line
  const bool leavesSelection = anchor_ != caret_ && !event.shift && !event.control;
  switch (event.code) {
    case arrowLeft:
      return leavesSelection ? std::min(anchor_, caret_) : neighbour(Direction::left, event.control);
    case arrowRight:
      return leavesSelection ? std::max(anchor_, caret_) : neighbour(Direction::right, event.control);
    case arrowUp:
      return caretNear({caret.x, middle - caret.height});
    case arrowDown:
      return caretNear({caret.x, middle + caret.height});
    case keyHome:
      return caretNear({-farAway, middle});
    case keyEnd:
      return caretNear({farAway, middle});
    default:
      return std::nullopt;
  }
}

// The place one character or one word away from the caret
std::size_t InputField::neighbour(Direction direction, bool byWord) const {
  if (byWord) return wordEnd(caret_, direction);
  if (direction == Direction::left) return caret_ > 0 ? caret_ - 1 : 0;
  return std::min(caret_ + 1, length(text()));
}

// Erases the selection. If nothing is selected, erases the next character or word in this direction.
void InputField::erase(Direction direction, bool byWord) {
  if (readOnly) return;
  if (anchor_ == caret_) anchor_ = neighbour(direction, byWord);
  replaceSelection(U"");
}

void InputField::handleShortcut(int letter) {
  std::string& clipboard = stage()->clipboard;
  const bool hasSelection = anchor_ != caret_;
  if (letter == 'A') select(0, length(text()));
  if ((letter == 'C' || letter == 'X') && hasSelection) clipboard = selectedText();
  if (letter == 'X') replaceSelection(U"");
  if (letter == 'V') insert(std::string(clipboard));  // a copy, because callbacks may change the clipboard
}

// "A-Z0" matches "A" to "Z" and "0". An empty pattern matches everything.
static bool matches(std::u32string_view pattern, char32_t code) {
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const bool isRange = i + 2 < pattern.size() && pattern[i + 1] == '-';
    const char32_t last = isRange ? pattern[i + 2] : pattern[i];
    if (code >= pattern[i] && code <= last) return true;
    if (isRange) i += 2;
  }
  return pattern.empty();
}

// Inserts text that was typed or pasted, without the characters that aren't allowed.
void InputField::insert(const std::string& text) {
  const auto self = shared_from_this();  // keeps this object alive even if a callback removes it
  if (readOnly) return;
  std::u32string characters = decode(text);
  std::erase_if(characters, [](char32_t code) { return code < ' ' && code != '\n'; });
  const bool isSingleLine = !style().wrap;
  if (isSingleLine) {
    while (characters.ends_with(U'\n')) characters.pop_back();
    std::ranges::replace(characters, U'\n', U' ');
  }
  const std::u32string pattern = decode(allowedCharacters);
  std::erase_if(characters, [&](char32_t code) { return code != '\n' && !matches(pattern, code); });

  // `accepts` gets the whole text, because it may warn the player of characters that have been removed here.
  // The Enter key mustn't cause such a warning.
  const auto accepts = this->accepts;  // a copy, because the callback may replace it
  const bool isEnterKey = text == "\n";
  if (accepts && !text.empty() && !isEnterKey && !accepts(text)) return;
  if (!characters.empty()) replaceSelection(characters);
}

void InputField::replaceSelection(std::u32string_view characters) {
  if (readOnly) return;
  std::u32string all = decode(text());
  const std::size_t first = std::min({anchor_, caret_, all.size()});
  const std::size_t last = std::min(std::max(anchor_, caret_), all.size());
  const std::size_t numSelected = last - first, numOthers = all.size() - numSelected;
  if (maxLength > 0) {
    const std::size_t room = maxLength - std::min(maxLength, numOthers);
    characters = characters.substr(0, room);
  }
  if (numSelected == 0 && characters.empty()) return;
  all.replace(first, numSelected, characters);
  TextField::setText(encode(all));
  const std::size_t caret = first + characters.size();
  select(caret, caret);
  if (const auto callback = changed) callback();
}

// Drawing

double InputField::caretWidth() const { return std::max(1., style().size / 16); }

void InputField::draw(Canvas& canvas) const {
  const auto fill = [&](const Rectangle& box, float alpha) {
    canvas.fill(
        {Point{box.x, box.y}, {box.right(), box.y}, {box.x, box.bottom()}, {box.right(), box.bottom()}},
        Color(style().color), alpha);
  };
  const Point box = boxSize();
  if (style().boxWidth > 0) canvas.clip({0, 0, box.x, box.y});
  if (hasFocus()) {
    const std::size_t first = std::min(anchor_, caret_),
                      last = std::min(std::max(anchor_, caret_), length(text()));
    for (std::size_t i = first; i < last; ++i) fill(characterBox(i), /*alpha=*/0.3F);
  }
  TextField::draw(canvas);

  const bool showsCaret =
      hasFocus() && !readOnly && std::fmod(secondsSinceCaretMoved_, 2 * blinkTime) < blinkTime;
  if (!showsCaret) return;
  Rectangle caret = caretBefore(caret_);
  caret.width = caretWidth();
  fill(caret, 1);
}

}  // namespace runtime
