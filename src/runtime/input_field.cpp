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
  listeners_.push_back(reachedStage().add([this] { listen(*stage()); }));
  listeners_.push_back(leftStage().add([this] { onStage_.clear(); }));
}

void InputField::listen(Stage& stage) {
  // The field gets keys before other listeners, which would treat typed letters as shortcuts.
  constexpr int first = 1;
  onStage_.push_back(stage.pointerFilter.add([this](PointerEvent& event) { handle(event); }));
  onStage_.push_back(stage.keyDown.add([this](KeyEvent& event) { handle(event); }, first));
  onStage_.push_back(stage.typed.add([this](const std::string& text) {
    if (receivesKeys()) write(text);
  }));
  onStage_.push_back(stage.frame.add([this](double seconds) { sinceMove_ += seconds; }));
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
  sinceMove_ = 0;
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

static void collect(const Container& container, std::vector<InputField*>& fields) {
  for (const auto& child : container.children()) {
    if (!child->visible) continue;
    if (auto* field = dynamic_cast<InputField*>(child.get()); field && field->touchable)
      fields.push_back(field);
    if (const auto* inner = dynamic_cast<const Container*>(child.get())) collect(*inner, fields);
  }
}

// Moves the focus to the next or previous input field. Only considers the smallest surrounding container that
// has several of them.
void InputField::focusNext(bool backwards) {
  std::vector<InputField*> fields;
  for (const Container* group = parent(); group && fields.size() < 2; group = group->parent()) {
    fields.clear();
    collect(*group, fields);
  }
  if (fields.empty()) return;
  if (backwards) std::ranges::reverse(fields);
  const auto self = std::ranges::find(fields, this);
  InputField& next = self == fields.end() || self + 1 == fields.end() ? *fields.front() : **(self + 1);
  next.takeFocus();
  next.select(0, length(next.text()));
}

// Selection

void InputField::select(std::size_t first, std::size_t last) {
  const std::size_t end = length(text());
  anchor_ = std::min(first, end);
  caret_ = std::min(last, end);
  sinceMove_ = 0;

  // If the text is larger than its box, scrolls it so that the caret is visible.
  const Rectangle caret = caretBefore(caret_);
  const auto follow = [](double& scroll, double start, double end, double text, double room) {
    if (text <= room || room <= 0) {
      scroll = 0;
    } else {
      scroll += std::min(start, 0.) + std::max(end - room, 0.);
    }
  };
  follow(scroll_.x, caret.x, caret.x + caretWidth(), textSize().x, style().boxWidth);
  follow(scroll_.y, caret.y, caret.bottom(), textSize().y, style().boxHeight);
}

std::string InputField::selectedText() const {
  const auto [first, last] = std::minmax(anchor_, caret_);
  return substring(text(), first, last - first);
}

void InputField::handle(PointerEvent& event) {
  const bool isOwn = event.target == this;
  if (event.kind == PointerEvent::press) {
    isHeld_ = isOwn;
    if (!isOwn) return dropFocus();
    const std::size_t place = caretNear(globalToLocal(event.position));
    const bool isDouble = hasFocus() && sinceMove_ < doubleClickTime && place == caret_;
    takeFocus();
    if (isDouble) {
      select(wordEnd(place, -1), wordEnd(place, 1));
    } else {
      select(place, place);
    }
  } else if (event.kind == PointerEvent::move && event.isDown && isHeld_) {
    select(anchor_, caretNear(globalToLocal(event.position)));
  }
}

// Returns the start of the word to the left (direction -1), or the end of the word to the right (1).
std::size_t InputField::wordEnd(std::size_t place, int direction) const {
  const std::u32string all = decode(text());
  const auto isBlank = [&](std::size_t index) { return all[index] == ' ' || all[index] == '\n'; };
  if (direction < 0) {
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

  const Rectangle caret = caretBefore(caret_);
  const double middle = caret.y + caret.height / 2, far = 1e6;
  const auto go = [&](std::size_t place) { select(event.shift ? anchor_ : place, place); };
  const auto step = [&](int direction) {
    if (event.control) return wordEnd(caret_, direction);
    return direction < 0 ? caret_ - (caret_ > 0) : std::min(caret_ + 1, length(text()));
  };
  const bool leavesSelection = anchor_ != caret_ && !event.shift && !event.control;
  const auto erase = [&](int direction) {
    if (anchor_ == caret_) anchor_ = step(direction);
    replaceSelection(U"");
  };
  switch (event.code) {
    case arrowLeft:
      go(leavesSelection ? std::min(anchor_, caret_) : step(-1));
      break;
    case arrowRight:
      go(leavesSelection ? std::max(anchor_, caret_) : step(1));
      break;
    case arrowUp:
      go(caretNear({caret.x, middle - caret.height}));
      break;
    case arrowDown:
      go(caretNear({caret.x, middle + caret.height}));
      break;
    case keyHome:
      go(caretNear({-far, middle}));
      break;
    case keyEnd:
      go(caretNear({far, middle}));
      break;
    case keyBackspace:
      erase(-1);
      break;
    case keyDelete:
      erase(1);
      break;
    case keyTab:
      focusNext(event.shift);
      break;
    case keyEnter:
      write("\n");
      break;
    default:
      if (event.control) edit(event.code);
  }
  if (const auto call = keyPressed) call(event.code);
}

void InputField::edit(int code) {
  std::string& clipboard = stage()->clipboard;
  if (code == 'A') select(0, length(text()));
  if ((code == 'C' || code == 'X') && anchor_ != caret_) clipboard = selectedText();
  if (code == 'X') replaceSelection(U"");
  if (code == 'V') write(std::string(clipboard));
}

// "A-Z0" allows "A" to "Z" and "0".
static bool allows(std::u32string_view pattern, char32_t code) {
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const bool isRange = i + 2 < pattern.size() && pattern[i + 1] == '-';
    const char32_t last = isRange ? pattern[i + 2] : pattern[i];
    if (code >= pattern[i] && code <= last) return true;
    if (isRange) i += 2;
  }
  return pattern.empty();
}

void InputField::write(const std::string& text) {
  const auto self = shared_from_this();
  if (readOnly) return;
  std::u32string characters = decode(text);
  const std::u32string pattern = decode(allowed);
  std::erase_if(characters, [](char32_t code) { return code < ' ' && code != '\n'; });
  if (!style().wrap) {
    while (characters.ends_with(U'\n')) characters.pop_back();
    std::ranges::replace(characters, U'\n', U' ');
  }
  std::erase_if(characters, [&](char32_t code) { return code != '\n' && !allows(pattern, code); });
  if (const auto call = accepts; call && !text.empty() && text != "\n" && !call(text)) return;
  if (!characters.empty()) replaceSelection(characters);
}

void InputField::replaceSelection(std::u32string_view characters) {
  if (readOnly) return;
  std::u32string all = decode(text());
  const std::size_t first = std::min({anchor_, caret_, all.size()});
  const std::size_t last = std::min(std::max(anchor_, caret_), all.size());
  if (maxLength > 0)
    characters = characters.substr(0, maxLength - std::min(maxLength, all.size() - (last - first)));
  if (first == last && characters.empty()) return;
  all.replace(first, last - first, characters);
  TextField::setText(encode(all));
  select(first + characters.size(), first + characters.size());
  if (const auto call = changed) call();
}

// Drawing

double InputField::caretWidth() const { return std::max(1., style().size / 16); }

void InputField::draw(Canvas& canvas) const {
  const auto fill = [&](const Rectangle& box, float alpha) {
    canvas.fill(
        {Point{box.x, box.y}, {box.right(), box.y}, {box.x, box.bottom()}, {box.right(), box.bottom()}},
        Color(style().color), alpha);
  };
  const Point room = boxSize();
  if (style().boxWidth > 0) canvas.clip({0, 0, room.x, room.y});
  if (hasFocus()) {
    const std::size_t first = std::min(anchor_, caret_),
                      last = std::min(std::max(anchor_, caret_), length(text()));
    for (std::size_t i = first; i < last; ++i) fill(characterBox(i), 0.3F);
  }
  TextField::draw(canvas);
  if (!hasFocus() || readOnly || std::fmod(sinceMove_, 2 * blinkTime) >= blinkTime) return;
  Rectangle caret = caretBefore(caret_);
  caret.width = caretWidth();
  fill(caret, 1);
}

}  // namespace runtime
