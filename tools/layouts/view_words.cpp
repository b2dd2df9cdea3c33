#include "view_words.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <regex>

#include "gui/button.h"
#include "gui/card_icon.h"
#include "gui/progress_wheel_widget.h"
#include "runtime/input_field.h"
#include "runtime/text.h"
#include "sample_lobby.h"

namespace {

// A text, a picture, a button, or a group of several parts
struct Part {
  std::string words;             // such as "<icon_coin> 1 500"
  runtime::Rectangle bounds;     // in the view
  std::vector<Part> parts = {};  // those of a group, otherwise empty
  bool isGroup() const { return !parts.empty(); }
};

std::string onOneLine(const std::string& text) {
  std::vector<std::string> lines = runtime::split(text, "\n");
  std::erase(lines, "");
  return runtime::join(lines, " ");
}

// Lets shortened names end after three letters, as in "WWW...". Otherwise the record would depend on the
// version of the typeface. The longest names of the samples consist of this letter.
std::string withShortNames(const std::string& text) {
  static const std::regex shortenedName("W+\\.\\.\\.");
  return std::regex_replace(text, shortenedName, "WWW...");
}

// Describes the texts, pictures and buttons that are visible in a view, from back to front. Panels and shapes
// are left out, since they are only backgrounds.
class Describer {
 public:
  explicit Describer(const gui::Symbol& view) : view_(view) {}

  std::vector<Part> parts() const { return partsOf(view_); }

 private:
  // Returns the visible parts in this container.
  std::vector<Part> partsOf(const runtime::Container& container) const {
    std::vector<Part> parts;
    for (const auto& child : container.children()) {
      if (!isVisible(*child, container)) continue;
      const Part part = describe(*child);
      if (!part.words.empty()) parts.push_back(part);
    }
    return parts;
  }

  static bool isVisible(const runtime::DisplayObject& child, const runtime::Container& parent) {
    if (!child.visible || child.alpha == 0) return false;
    const auto& scrolledArea = parent.scrollRectangle;  // only set for lists
    return !scrolledArea || scrolledArea->intersects(child.getBounds(&parent));
  }

  // Returns a part without words if the object is only a background.
  Part describe(const runtime::DisplayObject& object) const {
    const runtime::Rectangle bounds = object.getBounds(&view_);
    const auto* container = dynamic_cast<const runtime::Container*>(&object);
    const bool isCard = dynamic_cast<const gui::CardIcon*>(&object);  // a container, too
    if (container && !isCard) return describeContainer(*container, bounds);
    return {wordsOf(object), bounds};
  }

  // Returns "" if the object is only a background.
  std::string wordsOf(const runtime::DisplayObject& object) const {
    const auto* text = dynamic_cast<const runtime::TextField*>(&object);
    if (text) return wordsOfText(*text);

    const auto* image = dynamic_cast<const runtime::Image*>(&object);
    if (image) return wordsOfImage(*image);

    const auto* card = dynamic_cast<const gui::CardIcon*>(&object);
    if (card) return wordsOfCard(*card);

    const bool isWheel = dynamic_cast<const gui::ProgressWheelWidget*>(&object);
    return isWheel ? "<progress wheel>" : "";
  }

  Part describeContainer(const runtime::Container& container, const runtime::Rectangle& bounds) const {
    const std::vector<Part> parts = partsOf(container);
    std::vector<std::string> words;
    for (const Part& part : parts) words.push_back(part.words);
    const std::string content = runtime::join(words, " ");

    const auto* symbol = dynamic_cast<const gui::Symbol*>(&container);
    if (symbol && symbol->isClickable()) return {"[" + content + "]", bounds};
    const bool isDisabledButton = dynamic_cast<const gui::Button*>(symbol);
    if (isDisabledButton) return {"[disabled: " + content + "]", bounds};
    if (parts.size() == 1) return parts[0];
    return {content, bounds, parts};
  }

  static std::string wordsOfText(const runtime::TextField& field) {
    const std::string text = withShortNames(onOneLine(field.text()));
    const auto* input = dynamic_cast<const runtime::InputField*>(&field);
    const bool isEditable = input && !input->readOnly;
    return isEditable ? "[input: " + text + "]" : text;
  }

  std::string wordsOfImage(const runtime::Image& image) const {
    const std::string name = nameOf(image);
    return name.empty() ? "" : "<" + name + ">";
  }

  // Returns the card's picture and values, such as "<c_red_knight skilled 5 9 9 9>".
  std::string wordsOfCard(const gui::CardIcon& card) const {
    std::string words = nameOf(card.portrait());
    const bool isSkilled = card.skillMarks().numChildren() > 0;
    if (isSkilled) words += " skilled";
    for (const auto& value : card.values().children()) {
      const std::string number = numberIn(*value);
      if (!number.empty()) words += " " + number;
    }
    return "<" + words + ">";
  }

  // Cards show each character of a number as a picture: "params_minus", "params_5".
  std::string numberIn(const runtime::DisplayObject& object) const {
    std::string number;
    if (const auto* container = dynamic_cast<const runtime::Container*>(&object)) {
      for (const auto& child : container->children()) number += numberIn(*child);
    }
    if (const auto* image = dynamic_cast<const runtime::Image*>(&object)) {
      const std::string name = nameOf(*image);
      if (name == "params_minus") return "-";
      if (name == "params_plus") return "+";
      if (name.starts_with("params_")) return name.substr(7);  // the digit
    }
    return number;
  }

  // Returns the name of the image's picture. Avatars are drawn by code, so they only have the image's own
  // name.
  std::string nameOf(const runtime::Image& image) const {
    if (!image.texture) return "";
    const std::string name = view_.gui.pictures.nameOf(*image.texture);
    return name.empty() ? image.name : name;
  }

  const gui::Symbol& view_;
};

constexpr std::size_t longestLine = 120;

// Whether they are side by side, or a label and its value.
bool belongTogether(const Part& left, const Part& right) {
  if (left.isGroup() || right.isGroup()) return false;
  const bool isLabel = left.words.ends_with(":") && left.words.size() < 20;  // such as "TIME:"
  if (isLabel) return true;

  const runtime::Point leftCenter = left.bounds.center();
  const runtime::Point rightCenter = right.bounds.center();
  const double smallerHeight = std::min(left.bounds.height, right.bounds.height);
  const bool areInOneRow = std::abs(leftCenter.y - rightCenter.y) < smallerHeight / 5;
  const bool areInOrder = leftCenter.x < right.bounds.x;
  return areInOneRow && areInOrder;
}

// True for long groups, and for lists, which only consist of other groups.
bool needsSeveralLines(const Part& part) {
  if (!part.isGroup()) return false;
  const bool isLong = runtime::length(part.words) > longestLine;
  const bool isList = std::ranges::all_of(part.parts, &Part::isGroup);
  return isLong || isList;
}

std::vector<std::string> linesOf(const std::vector<Part>& parts);

// If the group begins with a text or a picture, this is its title, and the other lines are indented.
std::vector<std::string> linesOfGroup(const Part& group) {
  std::vector<std::string> lines = linesOf(group.parts);
  const Part& first = group.parts[0];
  const bool isButton = first.words.starts_with("[");
  const bool hasTitle = !first.isGroup() && !isButton;
  if (!hasTitle) return lines;

  for (std::size_t i = 1; i < lines.size(); ++i) lines[i].insert(0, "  ");
  return lines;
}

// Returns a line for each group, and for single parts that belong together.
std::vector<std::string> linesOf(const std::vector<Part>& parts) {
  std::vector<std::string> lines;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const Part& part = parts[i];
    const bool continuesLine = i > 0 && belongTogether(parts[i - 1], part);
    if (needsSeveralLines(part)) {
      std::ranges::copy(linesOfGroup(part), std::back_inserter(lines));
    } else if (continuesLine && runtime::length(lines.back() + part.words) < longestLine) {
      lines.back() += " " + part.words;
    } else {
      lines.push_back(part.words);
    }
  }
  return lines;
}

std::vector<std::string> linesOf(const gui::Symbol& view) { return linesOf(Describer(view).parts()); }

// Returns a line for each item that has a name, such as "booster_1 (Small Booster): A set of 2 cards."
std::vector<std::string> linesOfItems(lobby::AllItemsDatabase& items) {
  std::vector<std::string> lines;
  items.forEach([&](const lobby::InventorySKU& item) {
    if (item.name.empty()) return;
    std::string line = item.id + " (" + item.name + "): " + item.description;
    const auto* unit = dynamic_cast<const lobby::InventoryUnitCardSKU*>(&item);
    if (unit) line += " " + unit->fused_skill_name + ": " + unit->fused_skill_desc;
    lines.push_back(onOneLine(line));
  });
  return lines;
}

}  // namespace

std::string describe(const gui::Symbol& view) { return runtime::join(linesOf(view), "\n"); }

std::string describeViews() {
  setenv("TZ", "UTC", /*overwrite=*/1);  // some views show local time
  tzset();
  const auto clock = std::make_shared<runtime::ManualClock>();
  clock->startedAt = 1.7e12;  // in November 2023
  const runtime::Application::Options options{.clock = clock, .device = {}};
  runtime::Application application(options);
  SampleLobby firstLobby(application, core::Language::english);
  std::vector<std::string> names = firstLobby.names();
  std::ranges::sort(names);  // so that all states of a view are listed together

  std::vector<std::string> descriptions;
  for (const std::string& name : names) {
    runtime::Application newApplication(options);
    newApplication.random.seed(1);
    SampleLobby lobby(newApplication, core::Language::english);
    const std::vector<std::string> lines = linesOf(lobby.show(name));
    descriptions.push_back(name + "\n  " + runtime::join(lines, "\n  ") + "\n");
  }
  const std::vector<std::string> items = linesOfItems(firstLobby.session.items);
  descriptions.push_back("items\n  " + runtime::join(items, "\n  ") + "\n");
  return runtime::join(descriptions, "\n");  // with an empty line between them
}
