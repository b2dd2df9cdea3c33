#include "style_sheet.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <pugixml.hpp>

#include "gui/button.h"

namespace {

constexpr int width = 1800, rowHeight = 96;
// The colours behind texts. The wood is a medium shade: that of dialogs goes from 0x241612 to 0x54382A.
constexpr std::uint32_t wood = 0x4A3224, parchment = 0xE9DCB8;

// Returns the relative luminance of a colour, from 0 to 1.
double luminance(std::uint32_t color) {
  const auto linear = [&](int shift) { return std::pow((color >> shift & 255) / 255.0, 2.2); };
  const double red = linear(16), green = linear(8), blue = linear(0);
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

// Returns the contrast ratio: 1 for equal colours, 21 for black and white.
double contrast(std::uint32_t a, std::uint32_t b) {
  const double light = std::max(luminance(a), luminance(b)), dark = std::min(luminance(a), luminance(b));
  return (light + 0.05) / (dark + 0.05);
}

// Returns the attribute of a text style, or of the style that it is based on.
std::string inherited(const pugi::xml_node& theme, pugi::xml_node style, const char* attribute) {
  while (style && !style.attribute(attribute))
    style = theme.find_child_by_attribute(style.name(), "name", style.attribute("style").value());
  return style.attribute(attribute).value();
}

// The sheet is a layout itself, generated from the theme.
class Sheet {
 public:
  // Shows panels in two columns, each button in a row of its own with all states, and texts in three columns.
  explicit Sheet(const pugi::xml_node& theme) : theme_(theme) {
    for (const pugi::xml_node& panel : theme.children("panel")) addPanel(panel.attribute("name").value());
    const bool isRowIncomplete = column_ > 0;  // `addPanel` has ended all complete rows
    if (isRowIncomplete) endRow(panelHeight);
    y_ += rowHeight;  // leaves an empty row
    for (const pugi::xml_node& button : theme.children("button")) {
      const bool hasFixedText = button.attribute("en");  // such as BACK: the style of a single button
      if (!hasFixedText) addButton(button.attribute("name").value());
    }
    y_ += rowHeight;  // leaves an empty row
    for (const char* kind : {"text", "input"})
      for (const pugi::xml_node& text : theme.children(kind)) addText(text);
  }

  int height() const { return y_ + rowHeight; }
  std::string text() const {
    return "<symbol size=\"" + std::to_string(width) + " " + std::to_string(height()) + "\">" + elements_ +
           "</symbol>";
  }

 private:
  static constexpr int panelHeight = 2 * rowHeight;

  void add(const std::string& kind, const std::string& style, int x, int y, int wide, int high,
           const std::string& otherAttributes) {
    elements_ += "<" + kind + " style=\"" + style + "\" at=\"" + std::to_string(x) + " " + std::to_string(y) +
                 "\" size=\"" + std::to_string(wide) + " " + std::to_string(high) + "\" " + otherAttributes +
                 "/>";
  }

  void endRow(int height) {
    column_ = 0;
    y_ += height;
  }

  void addPanel(const std::string& style) {
    const int x = column_ == 0 ? 20 : 910;
    add("text", "small", x, y_, 140, 30, "text=\"" + style + "\"");
    add("panel", style, x + 140, y_, 90, 70, "");
    add("panel", style, x + 250, y_, 190, 130, "");
    add("panel", style, x + 460, y_, 390, 170, "");
    ++column_;
    if (column_ == 2) endRow(panelHeight);
  }

  void addButton(const std::string& style) {
    add("text", "small", 20, y_, 200, 70, "text=\"" + style + "\"");
    int x = 220;
    const bool isRound = style == "round";  // without a text
    for (const std::string state : {"normal", "hovered", "selected", "disabled"}) {
      const std::string text = isRound ? "" : state;
      add("button", style, x, y_, isRound ? 72 : 320, 72,
          "name=\"" + state + "_" + style + "\" text=\"" + text + "\"");
      x += 380;
    }
    y_ += rowHeight;
  }

  // Adds a sample of a text style on a fitting background, with its height and contrast: "title 32, 6.5 : 1".
  void addText(const pugi::xml_node& style) {
    const std::string name = style.attribute("name").value();
    const auto color = static_cast<std::uint32_t>(std::stoul(inherited(theme_, style, "color"), nullptr, 16));
    const bool isDark = luminance(color) < 0.1;
    const std::uint32_t background = isDark ? parchment : wood;
    char caption[80], backgroundShape[80];
    std::snprintf(caption, sizeof caption, "%s %s, %.1f : 1", name.c_str(),
                  inherited(theme_, style, "height").c_str(), contrast(color, background));
    const int x = 20 + column_ * 590;
    std::snprintf(backgroundShape, sizeof backgroundShape,
                  R"(<shape at="%d %d" size="570 86" color="%06X"/>)", x, y_, background);
    elements_ += backgroundShape;
    // Texts can't have the style of an input field, so its sample has the text style with the same colour.
    const std::string sampleStyle = style.name() == std::string("input") ? "hint" : name;
    const std::string captionStyle = isDark ? "hint" : "label";  // a dark and a light text style
    add("text", sampleStyle, x + 10, y_ + 2, 550, 54, "text=\"Битва Morvane 0123\"");
    add("text", captionStyle, x + 10, y_ + 54, 550, 30,
        "height=\"18\" align=\"center\" text=\"" + std::string(caption) + "\"");
    ++column_;
    if (column_ == 3) endRow(rowHeight);
  }

  const pugi::xml_node theme_;
  std::string elements_;
  int y_ = 20, column_ = 0;
};

// Buttons are named by the state that they show, such as "hovered_round".
void showState(runtime::DisplayObject& element, runtime::Errors& errors) {
  if (element.name.starts_with("selected_")) gui::SetDisplayObjectSelectionState(element, true);
  auto* button = dynamic_cast<gui::Button*>(&element);
  if (button && element.name.starts_with("disabled_")) button->setEnabled(false);
  if (element.name.starts_with("hovered_")) {
    runtime::PointerEvent event{.kind = runtime::PointerEvent::over, .position = {}, .target = &element};
    element.pointer().dispatch(errors, event);
  }
}

}  // namespace

runtime::PicturePtr drawStyles(SampleLobby& lobby) {
  runtime::Application& application = lobby.gui.application;
  pugi::xml_document theme;
  theme.load_file(application.file("assets/layouts/theme.xml").c_str());
  const Sheet sheet(theme.document_element());

  // Views can only be made from the files of this folder.
  const std::string name = "styles_" + std::to_string(std::hash<std::string>()(sheet.text()));
  const std::filesystem::path file = application.file("assets/layouts/" + name + ".xml");
  std::ofstream(file) << sheet.text();
  const gui::Symbol styles(lobby.gui, name);
  std::filesystem::remove(file);
  for (const auto& child : styles.children()) showState(*child, application.errors);
  const auto picture = std::make_shared<runtime::Picture>(width, sheet.height(), 0xFF503C30);
  picture->draw(*application.draw(styles, width, sheet.height()), 0, 0);
  return picture;
}
