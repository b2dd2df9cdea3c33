#include "gui/layouts.h"

#include <algorithm>
#include <charconv>
#include <numbers>
#include <pugixml.hpp>
#include <set>
#include <stdexcept>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/panel.h"
#include "gui/text_field.h"
#include "runtime/clip.h"
#include "runtime/input_field.h"
#include "runtime/lists.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace gui {

using runtime::Point;
using runtime::Rectangle;
using runtime::TexturePtr;
using ObjectPtr = std::shared_ptr<runtime::DisplayObject>;

struct Layouts::File {
  std::string path, text;
  pugi::xml_document document;

  pugi::xml_node root() const { return document.document_element(); }
  // Throws an error that names the line. `offset` is the place in `text`, or -1 if it is unknown.
  [[noreturn]] void fail(std::ptrdiff_t offset, const std::string& message) const {
    const auto place = text.begin() + std::max<std::ptrdiff_t>(0, offset);
    const auto line = 1 + std::count(text.begin(), place, '\n');
    throw std::runtime_error(path + ":" + std::to_string(line) + ": " + message);
  }
};

// An XML element of a layout. Attributes that it lacks are taken from its style.
class Element {
 public:
  // The attributes of a `use` element, by name. They replace each $name in the symbol that it uses.
  struct Parameters {
    std::map<std::string, std::string> values;
    // The names for which a value was looked up; shared by all copies of these parameters
    std::shared_ptr<std::set<std::string>> usedNames = std::make_shared<std::set<std::string>>();
  };

  Element(Layouts& layouts, const Layouts::File& file, pugi::xml_node node, const Parameters& parameters)
      : parameters_(parameters), sources_{{&file, node}} {
    // Attributes are looked up in all sources: first in the element, then in its styles, which are in the
    // theme.
    addStyles(layouts.file("theme"));
  }

  std::string_view kind() const { return node().name(); }
  auto children() const { return node().children(); }
  const Layouts::File& file() const { return *sources_[0].file; }
  const Parameters& parameters() const { return parameters_; }

  // Returns the attribute's value, or otherwise that of its style. Not set if neither has the attribute.
  std::optional<std::string> find(const char* name) const {
    runtime::addOnce(readAttributes_, std::string_view(name));  // for `checkAllWereRead`
    for (const Source& source : sources_) {
      if (isNameOfStyle(source, name)) continue;  // names the style, not the element
      const pugi::xml_attribute attribute = source.node.attribute(name);
      if (attribute) return withParameters(attribute.value());
    }
    return std::nullopt;
  }

  // These return the attribute's value, or otherwise the second argument. They fail if the value is invalid.
  std::string text(const char* name) const { return find(name).value_or(""); }
  double number(const char* name, double otherwise) const {
    const auto value = find(name);
    if (!value) return otherwise;
    return numbers(name, *value, /*most=*/1).front();
  }
  Point point(const char* name, Point otherwise) const {  // a single number sets both coordinates
    const auto value = find(name);
    if (!value) return otherwise;
    const std::vector<double> coordinates = numbers(name, *value, /*most=*/2);
    return {coordinates.front(), coordinates.back()};
  }
  runtime::Rgb color(const char* name, runtime::Rgb otherwise) const {
    const auto value = find(name);
    if (!value) return otherwise;
    runtime::Rgb color = 0;
    const char* const end = value->data() + value->size();
    const char* const parsedEnd = std::from_chars(value->data(), end, color, /*base=*/16).ptr;
    const bool isHexadecimal = parsedEnd == end;
    if (value->size() != 6 || !isHexadecimal) fail(std::string(name) + " isn't a colour like FFCC00");
    return color;
  }
  // `choices` contains each word that the attribute may have, with the value that it stands for.
  template <class Value>
  Value choice(const char* name, std::initializer_list<std::pair<std::string_view, Value>> choices,
               Value otherwise) const {
    const auto value = find(name);
    if (!value) return otherwise;
    for (const auto& [word, meaning] : choices) {
      if (word == *value) return meaning;
    }
    fail(std::string(name) + " can't be '" + *value + "'");
  }
  bool flag(const char* name, bool otherwise) const {
    return choice<bool>(name, {{"true", true}, {"false", false}}, otherwise);
  }

  // Makes `checkAllWereRead` accept an attribute that is handled elsewhere.
  void markRead(const char* name) const { find(name); }
  // Returns the attributes that weren't read yet, and marks them as read.
  std::map<std::string, std::string> takeUnreadAttributes() const {
    std::map<std::string, std::string> unread;
    for (const pugi::xml_attribute attribute : node().attributes()) {
      const char* const name = attribute.name();
      const bool wasRead = runtime::holds(readAttributes_, std::string_view(name));
      if (wasRead) continue;
      const auto value = find(name);  // also marks it as read
      if (value) unread[name] = *value;
    }
    return unread;
  }
  // Fails if the element or its styles have an attribute that nothing has read, such as a misspelled one.
  void checkAllWereRead() const {
    for (const Source& source : sources_) {
      for (const pugi::xml_attribute attribute : source.node.attributes()) {
        const std::string name = attribute.name();
        const bool wasRead = runtime::holds(readAttributes_, name);
        if (wasRead || isNameOfStyle(source, name)) continue;
        source.file->fail(source.node.offset_debug(), "a " + std::string(kind()) + " has no '" + name + "'");
      }
    }
  }

  [[noreturn]] void fail(const std::string& message) const { file().fail(node().offset_debug(), message); }

 private:
  struct Source {
    const Layouts::File* file;
    pugi::xml_node node;
  };
  pugi::xml_node node() const { return sources_[0].node; }

  // Adds the element's style to its sources, then the style of that style, and so on.
  void addStyles(const Layouts::File& theme) {
    constexpr std::size_t mostSources = 10;
    std::optional<std::string> style = find("style");
    while (style) {
      const pugi::xml_node styleNode =
          theme.root().find_child_by_attribute(node().name(), "name", style->c_str());
      if (!styleNode) fail("there is no style '" + *style + "' for a " + node().name());
      sources_.push_back({&theme, styleNode});
      if (sources_.size() > mostSources) fail("its styles go round in a circle");

      const pugi::xml_attribute nextStyle = styleNode.attribute("style");
      style.reset();
      if (nextStyle) style = nextStyle.value();
    }
  }

  // The name of a style identifies it in the theme; elements of this style don't get that name.
  bool isNameOfStyle(const Source& source, std::string_view attribute) const {
    const bool isStyle = &source != &sources_[0];
    return isStyle && attribute == "name";
  }

  // Replaces $names by their values. If the whole value is one $name that wasn't passed, the attribute counts
  // as not set.
  std::optional<std::string> withParameters(std::string value) const {
    std::size_t dollar = value.find('$');
    while (dollar != std::string::npos) {
      const std::string name = parameterNameAt(value, dollar + 1);
      if (name.empty()) {  // a plain dollar sign
        dollar = value.find('$', dollar + 1);
        continue;
      }
      parameters_.usedNames->insert(name);
      const auto parameter = parameters_.values.find(name);
      const bool isPassed = parameter != parameters_.values.end();
      const std::size_t lengthWithDollar = 1 + name.size();
      const bool isWholeValue = lengthWithDollar == value.size();
      if (!isPassed && isWholeValue) return std::nullopt;

      const std::string replacement = isPassed ? parameter->second : "";
      value.replace(dollar, lengthWithDollar, replacement);
      dollar = value.find('$', dollar + replacement.size());  // the replacement itself isn't changed
    }
    return value;
  }

  // Returns the lower-case letters and underscores from this place on.
  static std::string parameterNameAt(const std::string& text, std::size_t start) {
    const std::size_t end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz_", start);
    if (end == text.npos) return text.substr(start);
    return text.substr(start, end - start);
  }

  // Parses numbers that are separated by single blanks, such as "12 -0.5".
  std::vector<double> numbers(const char* name, const std::string& value, std::size_t most) const {
    std::vector<double> result;
    const char* start = value.data();
    const char* const end = start + value.size();
    bool isValid = !value.empty();
    while (isValid && start < end) {
      double number = 0;
      const auto [numberEnd, error] = std::from_chars(start, end, number);
      result.push_back(number);
      const bool isNumber = error == std::errc();
      const bool isSeparated = numberEnd == end || *numberEnd == ' ';
      isValid = isNumber && isSeparated;
      start = numberEnd + 1;  // after the blank
    }
    if (!isValid || result.size() > most) {
      const std::string expected = most == 1 ? "a number" : "one or two numbers";
      fail(std::string(name) + " '" + value + "' isn't " + expected);
    }
    return result;
  }

  const Parameters& parameters_;
  std::vector<Source> sources_;  // the element, its style, the style of that style, and so on
  mutable std::vector<std::string_view> readAttributes_{"style"};  // names; for `checkAllWereRead`
};

class Builder {
 public:
  explicit Builder(Gui& gui) : gui_(gui), layouts_(gui.layouts) {}

  // Adds the layout's children to the symbol. The parameters replace each $name in the layout.
  void build(Symbol& symbol, const std::string& layout, const Element::Parameters& parameters) {
    const TexturePtr picture = layouts_.pictureInstead(layout);
    if (picture) {
      symbol.make<runtime::Image>(picture);
      symbol.bounds_ = {0, 0, picture->width(), picture->height()};
      return;
    }

    const Layouts::File& file = layouts_.file(layout);
    const Element root(layouts_, file, file.root(), parameters);
    if (root.kind() != "symbol") root.fail("a layout begins with <symbol>");
    const Point size = root.point("size", {});
    const Point origin = root.point("origin", {});
    if (size.x <= 0 || size.y <= 0) root.fail("a symbol needs a size");
    // Screens read `center` and `bottom` themselves. Here, they are only accepted as valid attributes.
    root.number("center", 0);  // fails if it isn't a number
    root.markRead("bottom");   // any text, since it is a list of names
    root.checkAllWereRead();
    addChildren(symbol, root);
    symbol.bounds_ = {-origin.x, -origin.y, size.x, size.y};
  }

 private:
  // Adds an object to the symbol for each element in `parent`.
  void addChildren(Symbol& symbol, const Element& parent) {
    for (const pugi::xml_node node : parent.children()) {
      const bool isElement = node.type() == pugi::node_element;  // and not a text
      if (!isElement) continue;

      const Element element(layouts_, parent.file(), node, parent.parameters());
      const std::string name = element.text("name");
      const bool isNumbered = name.find("..") != std::string::npos;
      if (isNumbered) {
        addNumberedChildren(symbol, parent, node, element);
      } else {
        addChild(symbol, element, name, /*shift=*/{});
      }
    }
  }

  // Such as "wg_slot", 1 and 8
  struct NumberedName {
    std::string prefix;
    int first, last;
  };

  // Splits the element's name, such as "wg_slot1..8". It has to contain "..".
  static NumberedName splitNumberedName(const Element& element) {
    const std::string name = element.text("name");
    const std::size_t dots = name.find("..");
    const std::size_t firstDigit = name.find_last_not_of("0123456789", dots - 1) + 1;
    const bool hasFirstNumber = firstDigit != dots;
    const int first = std::atoi(name.c_str() + firstDigit);  // reads up to the dots
    const int last = std::atoi(name.c_str() + dots + 2);
    if (!hasFirstNumber || last < first) element.fail("name '" + name + "' isn't like 'wg_row1..7'");
    return {name.substr(0, firstDigit), first, last};
  }

  // Adds a copy of the element for each number in its name: "wg_slot1..8" creates eight children.
  void addNumberedChildren(Symbol& symbol, const Element& parent, pugi::xml_node node,
                           const Element& element) {
    const int columns = static_cast<int>(element.number("columns", 0));
    const Point step = element.point("step", {});
    const NumberedName name = splitNumberedName(element);
    const int count = name.last - name.first + 1;
    for (int i = 0; i < count; ++i) {
      const std::string number = std::to_string(name.first + i);
      Element::Parameters parameters = parent.parameters();
      parameters.values["n"] = number;                                // replaces $n in the copy's attributes
      const Element copy(layouts_, parent.file(), node, parameters);  // the same element with its own $n
      for (const char* handledHere : {"name", "columns", "step"}) copy.markRead(handledHere);

      int column = i, row = i;  // without columns, the step moves each copy in both directions
      if (columns > 0) {
        column = i % columns;
        row = i / columns;
      }
      const Point shift{step.x * column, step.y * row};
      addChild(symbol, copy, name.prefix + number, shift);
    }
  }

  // Adds the element's object. `shift` is added to the position in the layout.
  void addChild(Symbol& symbol, const Element& element, const std::string& name, Point shift) {
    if (!name.empty() && symbol.childByName(name)) element.fail("there is a second child '" + name + "'");
    // These attributes are read before `make`, which may pass all unread ones on to another symbol.
    const Point place = element.point("at", {}) + shift;
    const Point scale = element.point("scale", {1, 1});
    const double degrees = element.number("rotation", 0);
    const double alpha = element.number("alpha", 1);
    const bool visible = element.flag("visible", true);
    const bool isText = element.kind() == "text";
    const bool touchable = element.flag("touchable", !isText);  // by default, texts let the pointer through
    const std::string clickSound = element.text("click");

    const ObjectPtr child = make(element);
    element.checkAllWereRead();
    child->name = name;
    child->setPosition(place);
    child->scaleX *= scale.x;  // `make` has already scaled a picture to its size
    child->scaleY *= scale.y;
    child->rotation = degrees * std::numbers::pi / 180;
    child->alpha = alpha;
    child->visible = visible;
    child->touchable = touchable;

    auto* group = dynamic_cast<Symbol*>(child.get());
    if (group) {
      group->touchableChildren = touchable;
      group->clickSound = clickSound;
    } else if (!clickSound.empty()) {
      element.fail("only a symbol has a sound for clicks");
    }
    symbol.addChild(child);
  }

  // Creates the object that the element describes.
  ObjectPtr make(const Element& element) {
    const std::string_view kind = element.kind();
    if (kind == "panel") return makePanel(element);
    if (kind == "picture") return makePicture(element);
    if (kind == "shape") return makeShape(element);
    if (kind == "clip") return makeClip(element);
    if (kind == "text") return makeText(element);
    if (kind == "input") return makeInput(element);
    if (kind == "button") return makeButton(element);
    if (kind == "use") return makeUse(element);
    if (kind == "group") return makeGroup(element);
    if (kind == "box") return makeBox(element);
    element.fail("there is no <" + std::string(kind) + ">");
  }

  // A panel is a picture that can be stretched without distorting its corners.
  ObjectPtr makePanel(const Element& element) {
    const TexturePtr texture = pictureOf(element);
    const Point border = element.point("border", {});
    const Point size = element.point("size", {texture->width(), texture->height()});
    return std::make_shared<Panel>(texture, border, size);
  }

  ObjectPtr makePicture(const Element& element) {
    const auto image = std::make_shared<runtime::Image>(pictureOf(element));
    image->tint = element.color("color", image->tint);
    const Point size = element.point("size", {image->width(), image->height()});
    image->setWidth(size.x);
    image->setHeight(size.y);
    return image;
  }

  ObjectPtr makeShape(const Element& element) {
    const Point size = element.point("size", {});
    const runtime::Rgb color = element.color("color", 0xFFFFFF);
    const double cornerRadius = element.number("radius", 0);
    const auto shape = std::make_shared<runtime::Shape>();
    shape->rectangle({0, 0, size.x, size.y}, color, /*alpha=*/1, cornerRadius);
    return shape;
  }

  // A clip plays all pictures whose names begin with the same prefix.
  ObjectPtr makeClip(const Element& element) {
    const std::string prefix = element.text("pictures");
    const std::vector<TexturePtr> frames = gui_.pictures(prefix);
    if (frames.empty()) element.fail("there are no pictures '" + prefix + "...'");
    const double framesPerSecond = element.number("rate", 30);
    const auto clip = std::make_shared<runtime::Clip>(frames, framesPerSecond);
    clip->play(gui_.application.clips);
    return clip;
  }

  ObjectPtr makeText(const Element& element) {
    const std::string text = translatedText(element);
    const Point size = element.point("size", {});
    return makeTextField(element, text, size);
  }

  ObjectPtr makeInput(const Element& element) {
    const Point size = element.point("size", {});
    runtime::TextField::Style style = styleOf(element, size);
    style.wrap = element.flag("wrap", false);
    const auto input = std::make_shared<runtime::InputField>(gui_.font, "", style);
    input->maxLength = static_cast<std::size_t>(element.number("limit", 0));  // 0: no limit
    input->allowedCharacters = element.text("allowed");
    input->readOnly = element.flag("readonly", false);
    return input;
  }

  // A button can have a background (its `picture`), content and a caption, from bottom to top.
  ObjectPtr makeButton(const Element& element) {
    const auto button = std::make_shared<Button>(gui_);
    // All attributes are read before `addContent`, which may pass the unread ones on to another symbol.
    button->fingerReach = element.number("reach", 0);
    Point size = element.point("size", {});
    const std::string captionStyle = element.text("caption");  // the name of a text style
    const std::string captionText = translatedText(element);
    const Panel* background = nullptr;
    if (element.find("picture")) {
      const TexturePtr texture = pictureOf(element);
      if (size == Point{}) size = {texture->width(), texture->height()};
      const Point border = element.point("border", {});
      background = &button->make<Panel>(texture, border, size);
    }

    const int numChildrenBefore = button->numChildren();
    const Rectangle contentBounds = addContent(*button, element);
    const bool hasContent = button->numChildren() > numChildrenBefore;
    const bool isAsLargeAsContent = size == Point{};
    button->bounds_ = isAsLargeAsContent ? contentBounds : Rectangle{0, 0, size.x, size.y};

    const bool hasText = !captionText.empty();
    if (captionStyle.empty()) {
      if (hasText) element.fail("its style has no caption");
    } else if (hasText || !hasContent) {  // without content, the text may also be set later
      const double margin = background ? background->border().x : 0;
      addCaption(*button, element, captionStyle, captionText, margin);
    }
    return button;
  }

  // Adds the button's `symbol`, or the elements in it, and returns their bounds.
  Rectangle addContent(Button& button, const Element& element) {
    const auto symbol = element.find("symbol");
    if (symbol) {
      buildWithParameters(button, element, *symbol);
      return button.bounds_;
    }
    addChildren(button, element);
    return boundsOfChildren(button);
  }

  // Adds the caption as if the layout contained <text style="..."/>. There is a margin on its left and right.
  void addCaption(Button& button, const Element& element, const std::string& style, const std::string& text,
                  double margin) {
    pugi::xml_document document;
    pugi::xml_node node = document.append_child("text");
    node.append_attribute("style") = style.c_str();
    const Element caption(layouts_, element.file(), node, element.parameters());
    const Point size{button.bounds_.width - 2 * margin, button.bounds_.height};
    const std::shared_ptr<TextField> field = makeTextField(caption, text, size);
    field->x = margin;
    button.addChild(field);
  }

  // Creates a symbol from the layout that the element names.
  ObjectPtr makeUse(const Element& element) {
    const auto symbol = std::make_shared<Symbol>(gui_);
    buildWithParameters(*symbol, element, element.text("symbol"));
    return symbol;
  }

  // A group contains other elements. It is as large as these, unless it has a size.
  ObjectPtr makeGroup(const Element& element) {
    const auto group = std::make_shared<Symbol>(gui_);
    const Point size = element.point("size", {});
    addChildren(*group, element);
    const bool isAsLargeAsContent = size == Point{};
    group->bounds_ = isAsLargeAsContent ? boundsOfChildren(*group) : Rectangle{0, 0, size.x, size.y};
    return group;
  }

  // A box is an empty group, which code fills.
  ObjectPtr makeBox(const Element& element) {
    const auto box = std::make_shared<Symbol>(gui_);
    const Point size = element.point("size", {});
    box->bounds_ = {0, 0, size.x, size.y};
    return box;
  }

  // Builds a layout in which the element's attributes replace $names: room="cave" is the value of $room.
  void buildWithParameters(Symbol& symbol, const Element& element, const std::string& layout) {
    const Element::Parameters parameters{element.takeUnreadAttributes()};
    constexpr int deepest = 20;
    ++depth_;
    if (depth_ > deepest) element.fail("its symbols hold each other");
    build(symbol, layout, parameters);  // adds the $names in the layout to `usedNames`
    --depth_;

    for (const auto& [name, value] : parameters.values) {
      const bool isUsed = parameters.usedNames->contains(name);
      if (!isUsed) element.fail("symbol '" + layout + "' has no $" + name);
    }
  }

  TexturePtr pictureOf(const Element& element) {
    const std::string name = element.text("picture");
    const TexturePtr found = gui_.picture(name);
    if (!found) element.fail("there is no picture '" + name + "'");
    return found;
  }

  // Returns the element's caption in the player's language.
  std::string translatedText(const Element& element) {
    const auto common = element.find("text");  // the same in both languages
    const auto russian = element.find("ru");
    const auto english = element.find("en");
    const bool isAmbiguous = common && (russian || english);
    const bool lacksLanguage = russian.has_value() != english.has_value();
    if (isAmbiguous || lacksLanguage) element.fail("a caption is 'text', or 'ru' and 'en'");

    std::string caption;
    if (common) {
      caption = *common;
    } else if (russian) {
      caption = gui_.language.tr(*russian, *english);
    }
    const std::vector<std::string> lines = runtime::split(caption, "\\n");  // a backslash and an n
    return runtime::join(lines, "\n");
  }

  std::shared_ptr<TextField> makeTextField(const Element& element, const std::string& text, Point size) {
    const auto field = std::make_shared<TextField>(gui_.font, text, styleOf(element, size));
    using enum TextField::Overflow;
    const auto overflow = element.choice<std::optional<TextField::Overflow>>(
        "overflow", {{"smaller", smaller}, {"shorter", shorter}}, std::nullopt);
    if (overflow) field->setOverflow(*overflow);
    return field;
  }

  static runtime::TextField::Style styleOf(const Element& element, Point size) {
    using Align = runtime::Align;
    using Vertical = runtime::VerticalAlign;
    runtime::TextField::Style style;
    style.size = element.number("height", 24);
    style.color = element.color("color", 0xFFFFFF);
    style.align = element.choice<Align>(
        "align", {{"left", Align::left}, {"center", Align::center}, {"right", Align::right}}, Align::left);
    style.verticalAlign = element.choice<Vertical>(
        "valign", {{"top", Vertical::top}, {"center", Vertical::center}, {"bottom", Vertical::bottom}},
        Vertical::top);
    style.wrap = element.flag("wrap", true);
    style.even = style.align == Align::center;  // centred texts are wrapped into lines of similar length
    style.boxWidth = size.x;
    style.boxHeight = size.y;
    return style;
  }

  // Returns the bounds of all children, including hidden ones, so that a size never depends on what is shown.
  static Rectangle boundsOfChildren(const Symbol& symbol) {
    std::optional<Rectangle> united;  // not set until the first child
    for (const ObjectPtr& child : symbol.children()) {
      const Rectangle bounds = child->getBounds(&symbol);
      united = united ? united->united(bounds) : bounds;
    }
    return united.value_or(Rectangle{});
  }

  Gui& gui_;
  Layouts& layouts_;
  int depth_ = 0;  // of nested symbols at the place that is being built
};

Layouts::Layouts(Gui& gui) : gui_(gui) {}
Layouts::~Layouts() = default;

void Layouts::build(Symbol& symbol, const std::string& layout) {
  Builder builder(gui_);
  builder.build(symbol, layout, /*parameters=*/{});
}

std::string Layouts::attribute(const std::string& layout, const char* name) {
  return file(layout).root().attribute(name).value();
}

// Returns the picture of this name if there is no layout, otherwise null.
TexturePtr Layouts::pictureInstead(const std::string& name) const {
  const bool isLoaded = files_.contains(name);
  if (isLoaded) return nullptr;
  const std::filesystem::path file = gui_.application.file("assets/layouts/" + name + ".xml");
  if (exists(file)) return nullptr;
  return gui_.picture(name);
}

// Returns the parsed layout file. It is loaded when it is first needed.
const Layouts::File& Layouts::file(const std::string& name) {
  std::unique_ptr<File>& cached = files_[name];
  if (cached) return *cached;

  auto file = std::make_unique<File>();
  file->path = "assets/layouts/" + name + ".xml";
  file->text = gui_.application.readText(file->path);
  const pugi::xml_parse_result result = file->document.load_buffer(file->text.data(), file->text.size());
  if (!result) file->fail(result.offset, result.description());
  cached = std::move(file);
  return *cached;
}

}  // namespace gui
