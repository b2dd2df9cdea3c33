#include "gui/layouts.h"

#include <cstdlib>
#include <numbers>

#include "gui/button.h"
#include "gui/gui.h"
#include "gui/layout_element.h"
#include "gui/panel.h"
#include "gui/text_field.h"
#include "runtime/clip.h"
#include "runtime/input_field.h"
#include "runtime/shape.h"
#include "runtime/text.h"

namespace gui {

using runtime::Point;
using runtime::Rectangle;
using runtime::TexturePtr;
using ObjectPtr = std::shared_ptr<runtime::DisplayObject>;

// The attributes that all elements can have
static constexpr std::string_view commonAttributes[]{
    "style", "name", "columns", "step", "at", "scale", "rotation", "alpha", "visible", "touchable", "click"};

// Creates the objects that the elements of a layout describe.
class LayoutBuilder {
 public:
  explicit LayoutBuilder(Gui& gui) : gui_(gui), layouts_(gui.layouts) {}

  // Adds the layout's children to the symbol. The parameters replace each $name in the layout.
  void build(Symbol& symbol, const std::string& layout, const LayoutElement::Parameters& parameters) {
    const TexturePtr picture = layouts_.pictureInstead(layout);
    if (picture) {
      symbol.make<runtime::Image>(picture);
      symbol.bounds_ = {0, 0, picture->width(), picture->height()};
      return;
    }

    const LayoutFile& file = layouts_.file(layout);
    const LayoutElement root(theme(), file, file.root(), parameters);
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
  void addChildren(Symbol& symbol, const LayoutElement& parent) {
    for (const pugi::xml_node node : parent.children()) {
      const bool isElement = node.type() == pugi::node_element;  // and not a text
      if (!isElement) continue;

      const LayoutElement element(theme(), parent.file(), node, parent.parameters());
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
  static NumberedName splitNumberedName(const LayoutElement& element) {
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
  void addNumberedChildren(Symbol& symbol, const LayoutElement& parent, pugi::xml_node node,
                           const LayoutElement& element) {
    const int columns = static_cast<int>(element.number("columns", 0));
    const Point step = element.point("step", {});
    const NumberedName name = splitNumberedName(element);
    const int count = name.last - name.first + 1;
    for (int i = 0; i < count; ++i) {
      const std::string number = std::to_string(name.first + i);
      LayoutElement::Parameters parameters = parent.parameters();
      parameters.values["n"] = number;  // replaces $n in the copy's attributes
      const LayoutElement copy(theme(), parent.file(), node, parameters);  // the same element with its own $n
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
  void addChild(Symbol& symbol, const LayoutElement& element, const std::string& name, Point shift) {
    if (!name.empty() && symbol.childByName(name)) element.fail("there is a second child '" + name + "'");
    const ObjectPtr child = make(element);
    child->name = name;
    child->setPosition(element.point("at", {}) + shift);
    const Point scale = element.point("scale", {1, 1});
    child->scaleX *= scale.x;  // `make` has already scaled a picture to its size
    child->scaleY *= scale.y;
    child->rotation = element.number("rotation", 0) * std::numbers::pi / 180;
    child->alpha = element.number("alpha", 1);
    child->visible = element.flag("visible", true);
    const bool isText = element.kind() == "text";
    child->touchable = element.flag("touchable", !isText);  // by default, texts let the pointer through

    const std::string clickSound = element.text("click");
    auto* group = dynamic_cast<Symbol*>(child.get());
    if (group) {
      group->touchableChildren = child->touchable;
      group->clickSound = clickSound;
    } else if (!clickSound.empty()) {
      element.fail("only a symbol has a sound for clicks");
    }
    element.checkAllWereRead();
    symbol.addChild(child);
  }

  // Creates the object that the element describes.
  ObjectPtr make(const LayoutElement& element) {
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
  std::shared_ptr<Panel> makePanel(const LayoutElement& element) {
    const TexturePtr texture = pictureOf(element);
    const Point border = element.point("border", {});
    const Point size = element.point("size", {texture->width(), texture->height()});
    return std::make_shared<Panel>(texture, border, size);
  }

  ObjectPtr makePicture(const LayoutElement& element) {
    const auto image = std::make_shared<runtime::Image>(pictureOf(element));
    image->tint = element.color("color", image->tint);
    const Point size = element.point("size", {image->width(), image->height()});
    image->setWidth(size.x);
    image->setHeight(size.y);
    return image;
  }

  ObjectPtr makeShape(const LayoutElement& element) {
    const Point size = element.point("size", {});
    const runtime::Rgb color = element.color("color", 0xFFFFFF);
    const double cornerRadius = element.number("radius", 0);
    const auto shape = std::make_shared<runtime::Shape>();
    shape->rectangle({0, 0, size.x, size.y}, color, /*alpha=*/1, cornerRadius);
    return shape;
  }

  // A clip plays all pictures whose names begin with the same prefix.
  ObjectPtr makeClip(const LayoutElement& element) {
    const std::string prefix = element.text("pictures");
    const std::vector<TexturePtr> frames = gui_.pictures.getAll(prefix);
    if (frames.empty()) element.fail("there are no pictures '" + prefix + "...'");
    const double framesPerSecond = element.number("rate", 30);
    const auto clip = std::make_shared<runtime::Clip>(frames, framesPerSecond);
    clip->play(gui_.application.clips);
    return clip;
  }

  ObjectPtr makeText(const LayoutElement& element) {
    const std::string text = translatedText(element);
    const Point size = element.point("size", {});
    return makeTextField(element, text, size);
  }

  ObjectPtr makeInput(const LayoutElement& element) {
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
  ObjectPtr makeButton(const LayoutElement& element) {
    const auto button = std::make_shared<Button>(gui_);
    button->fingerReach = element.number("reach", 0);
    std::shared_ptr<Panel> background;
    if (element.find("picture")) {
      background = makePanel(element);
      button->addChild(background);
    }
    const int numChildrenBefore = button->numChildren();
    const Rectangle contentBounds = addContent(*button, element);
    const bool hasContent = button->numChildren() > numChildrenBefore;

    const Point size = background ? background->size() : element.point("size", {});
    const bool isAsLargeAsContent = size == Point{};
    button->bounds_ = isAsLargeAsContent ? contentBounds : Rectangle{0, 0, size.x, size.y};

    const double margin = background ? background->border().x : 0;
    addCaption(*button, element, hasContent, margin);
    return button;
  }

  // Adds the button's `symbol`, or the elements in it, and returns their bounds.
  Rectangle addContent(Button& button, const LayoutElement& element) {
    const auto symbol = element.find("symbol");
    if (symbol) {
      static constexpr std::string_view ownAttributes[]{"symbol",  "reach", "picture", "border", "size",
                                                        "caption", "text",  "ru",      "en"};
      buildWithParameters(button, *symbol, element, ownAttributes);
      return button.bounds_;
    }
    addChildren(button, element);
    return boundsOfChildren(button);
  }

  // Adds the button's caption, with a margin on its left and right. Its `caption` is the style of this text.
  void addCaption(Button& button, const LayoutElement& element, bool hasContent, double margin) {
    const std::string style = element.text("caption");
    const std::string text = translatedText(element);
    if (style.empty() && !text.empty()) element.fail("its style has no caption");
    // The text of a button without content may also be set later.
    const bool hasCaption = !style.empty() && (!text.empty() || !hasContent);
    if (!hasCaption) return;

    const pugi::xml_node styleNode = theme().root().find_child_by_attribute("text", "name", style.c_str());
    if (!styleNode) element.fail("there is no style '" + style + "' for a text");
    const LayoutElement caption(theme(), theme(), styleNode, element.parameters());
    const Point size{button.bounds_.width - 2 * margin, button.bounds_.height};
    const std::shared_ptr<TextField> field = makeTextField(caption, text, size);
    field->x = margin;
    button.addChild(field);
  }

  // Creates a symbol from the layout that the element names.
  ObjectPtr makeUse(const LayoutElement& element) {
    const auto symbol = std::make_shared<Symbol>(gui_);
    static constexpr std::string_view ownAttributes[]{"symbol"};
    buildWithParameters(*symbol, element.text("symbol"), element, ownAttributes);
    return symbol;
  }

  // A group contains other elements. It is as large as these, unless it has a size.
  ObjectPtr makeGroup(const LayoutElement& element) {
    const auto group = std::make_shared<Symbol>(gui_);
    const Point size = element.point("size", {});
    addChildren(*group, element);
    const bool isAsLargeAsContent = size == Point{};
    group->bounds_ = isAsLargeAsContent ? boundsOfChildren(*group) : Rectangle{0, 0, size.x, size.y};
    return group;
  }

  // A box is an empty group, which code fills.
  ObjectPtr makeBox(const LayoutElement& element) {
    const auto box = std::make_shared<Symbol>(gui_);
    const Point size = element.point("size", {});
    box->bounds_ = {0, 0, size.x, size.y};
    return box;
  }

  // Builds a layout in which the element's attributes replace $names: room="cave" is the value of $room.
  // Those that the element needs for itself aren't passed on.
  void buildWithParameters(Symbol& symbol, const std::string& layout, const LayoutElement& element,
                           std::span<const std::string_view> ownAttributes) {
    std::vector<std::string_view> notPassedOn(ownAttributes.begin(), ownAttributes.end());
    notPassedOn.insert(notPassedOn.end(), std::begin(commonAttributes), std::end(commonAttributes));
    const LayoutElement::Parameters parameters{element.readAllExcept(notPassedOn)};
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

  TexturePtr pictureOf(const LayoutElement& element) {
    const std::string name = element.text("picture");
    const TexturePtr found = gui_.picture(name);
    if (!found) element.fail("there is no picture '" + name + "'");
    return found;
  }

  // Returns the element's caption in the player's language.
  std::string translatedText(const LayoutElement& element) {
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

  std::shared_ptr<TextField> makeTextField(const LayoutElement& element, const std::string& text,
                                           Point size) {
    const auto field = std::make_shared<TextField>(gui_.font, text, styleOf(element, size));
    using enum TextField::Overflow;
    const auto overflow = element.choice<std::optional<TextField::Overflow>>(
        "overflow", {{"smaller", smaller}, {"shorter", shorter}}, std::nullopt);
    if (overflow) field->setOverflow(*overflow);
    return field;
  }

  static runtime::TextField::Style styleOf(const LayoutElement& element, Point size) {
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

  const LayoutFile& theme() { return layouts_.file("theme"); }  // contains the styles

  Gui& gui_;
  Layouts& layouts_;
  int depth_ = 0;  // of nested symbols at the place that is being built
};

Layouts::Layouts(Gui& gui) : gui_(gui) {}
Layouts::~Layouts() = default;

void Layouts::build(Symbol& symbol, const std::string& layout) {
  LayoutBuilder builder(gui_);
  builder.build(symbol, layout, /*parameters=*/{});
}

std::string Layouts::attribute(const std::string& layout, const char* name) {
  return file(layout).root().attribute(name).value();
}

// Returns the picture of this name if there is no layout, otherwise null.
TexturePtr Layouts::pictureInstead(const std::string& name) const {
  const bool isLoaded = files_.contains(name);
  if (isLoaded) return nullptr;
  const std::filesystem::path file = gui_.application.files.path("assets/layouts/" + name + ".xml");
  if (exists(file)) return nullptr;
  return gui_.picture(name);
}

// Returns the parsed layout file. It is loaded when it is first needed.
const LayoutFile& Layouts::file(const std::string& name) {
  std::unique_ptr<LayoutFile>& cached = files_[name];
  if (cached) return *cached;

  auto file = std::make_unique<LayoutFile>();
  file->path = "assets/layouts/" + name + ".xml";
  file->text = gui_.application.files.readText(file->path);
  const pugi::xml_parse_result result = file->document.load_buffer(file->text.data(), file->text.size());
  if (!result) file->fail(result.offset, result.description());
  cached = std::move(file);
  return *cached;
}

}  // namespace gui
