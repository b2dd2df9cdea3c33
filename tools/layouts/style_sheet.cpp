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

// Returns the relative luminance of a colour, from 0 (black) to 1 (white). `color` is such as 0x4A3224.
double luminance(std::uint32_t color) {
  const std::uint32_t red = color >> 16 & 255;
  const std::uint32_t green = color >> 8 & 255;
  const std::uint32_t blue = color & 255;
  // Displays show a value of 0.5 much darker than half of the full light.
  const auto lightOf = [](std::uint32_t value) { return std::pow(value / 255.0, 2.2); };
  // The eye is most sensitive to green.
  return 0.2126 * lightOf(red) + 0.7152 * lightOf(green) + 0.0722 * lightOf(blue);
}

// Returns the contrast ratio: 1 for equal colours, 21 for black and white.
double contrast(std::uint32_t a, std::uint32_t b) {
  const double light = std::max(luminance(a), luminance(b));
  const double dark = std::min(luminance(a), luminance(b));
  constexpr double reflection = 0.05;  // light that even a black display reflects
  return (light + reflection) / (dark + reflection);
}

// Returns the attribute of a text style, or of the style that it is based on.
std::string inherited(const pugi::xml_node& theme, pugi::xml_node style, const char* attribute) {
  while (style && !style.attribute(attribute)) {
    const char* baseStyle = style.attribute("style").value();
    style = theme.find_child_by_attribute(style.name(), "name", baseStyle);
  }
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
    for (const pugi::xml_node& text : theme.children("text")) addText(text);
    for (const pugi::xml_node& input : theme.children("input")) addText(input);
  }

  int height() const { return y_ + rowHeight; }
  // Returns the layout, such as `<symbol size="1800 4000"><panel .../> ... </symbol>`.
  std::string text() const {
    const std::string size = std::to_string(width) + " " + std::to_string(height());
    return "<symbol size=\"" + size + "\">" + elements_ + "</symbol>";
  }

 private:
  static constexpr int panelHeight = 2 * rowHeight;

  // Adds an element such as `<text style="small" at="20 116" size="140 30" text="wood"/>`.
  void add(const std::string& kind, const std::string& style, int x, int y, int wide, int high,
           const std::string& otherAttributes) {
    const std::string place = std::to_string(x) + " " + std::to_string(y);
    const std::string size = std::to_string(wide) + " " + std::to_string(high);
    elements_ += "<" + kind + " style=\"" + style + "\"";
    elements_ += " at=\"" + place + "\" size=\"" + size + "\" ";
    elements_ += otherAttributes + "/>";
  }

  // Continues in the first column, below a row of this height.
  void endRow(int height) {
    column_ = 0;
    y_ += height;
  }

  // Adds the style's name, and beside it a small, a medium and a large panel.
  void addPanel(const std::string& style) {
    const int x = column_ == 0 ? 20 : 910;
    add("text", "small", x, y_, 140, 30, "text=\"" + style + "\"");
    add("panel", style, x + 140, y_, 90, 70, "");
    add("panel", style, x + 250, y_, 190, 130, "");
    add("panel", style, x + 460, y_, 390, 170, "");

    ++column_;
    const bool isRowComplete = column_ == 2;
    if (isRowComplete) endRow(panelHeight);
  }

  // Adds the style's name, and beside it a button for each state. `showState` then gives them these states.
  void addButton(const std::string& style) {
    add("text", "small", 20, y_, 200, 70, "text=\"" + style + "\"");
    const bool isRound = style == "round";  // too small for a text
    const int buttonWidth = isRound ? 72 : 320;
    int x = 220;
    for (const std::string state : {"normal", "hovered", "selected", "disabled"}) {
      const std::string name = state + "_" + style;
      const std::string text = isRound ? "" : state;
      add("button", style, x, y_, buttonWidth, 72, "name=\"" + name + "\" text=\"" + text + "\"");
      x += 380;
    }
    y_ += rowHeight;
  }

  // Adds a sample of a text style on a fitting background, with its height and contrast: "title 32, 6.5 : 1".
  void addText(const pugi::xml_node& style) {
    const std::string colorCode = inherited(theme_, style, "color");  // such as "F0E0C0"
    const auto color = static_cast<std::uint32_t>(std::stoul(colorCode, nullptr, /*base=*/16));
    const bool isDark = luminance(color) < 0.1;
    const std::uint32_t background = isDark ? parchment : wood;
    const int x = 20 + column_ * 590;
    addBackground(x, background);

    const std::string name = style.attribute("name").value();
    // Texts can't have the style of an input field, so its sample has the text style with the same colour.
    const bool isInputField = style.name() == std::string("input");
    const std::string sampleStyle = isInputField ? "hint" : name;
    add("text", sampleStyle, x + 10, y_ + 2, 550, 54, "text=\"Битва Morvane 0123\"");

    char caption[80];
    std::snprintf(caption, sizeof caption, "%s %s, %.1f : 1", name.c_str(),
                  inherited(theme_, style, "height").c_str(), contrast(color, background));
    const std::string captionStyle = isDark ? "hint" : "label";  // a dark and a light text style
    add("text", captionStyle, x + 10, y_ + 54, 550, 30,
        "height=\"18\" align=\"center\" text=\"" + std::string(caption) + "\"");

    ++column_;
    const bool isRowComplete = column_ == 3;
    if (isRowComplete) endRow(rowHeight);
  }

  // Adds the coloured box behind a sample of a text style.
  void addBackground(int x, std::uint32_t color) {
    char shape[80];
    std::snprintf(shape, sizeof shape, R"(<shape at="%d %d" size="570 86" color="%06X"/>)", x, y_, color);
    elements_ += shape;
  }

  const pugi::xml_node theme_;
  std::string elements_;
  int y_ = 20;      // upper edge of the current row
  int column_ = 0;  // the next free column of this row
};

// Gives a button the state in its name, such as "hovered_round". Ignores all other elements.
void showState(runtime::DisplayObject& element, runtime::Errors& errors) {
  if (element.name.starts_with("selected_")) {
    gui::SetDisplayObjectSelectionState(element, true);
  }
  if (element.name.starts_with("disabled_")) {
    auto* button = dynamic_cast<gui::Button*>(&element);
    if (button) button->setEnabled(false);
  }
  if (element.name.starts_with("hovered_")) {
    // As if the pointer had moved onto the button
    runtime::PointerEvent event{.kind = runtime::PointerEvent::over, .position = {}, .target = &element};
    element.pointer().dispatch(errors, event);
  }
}

}  // namespace

runtime::PicturePtr drawStyles(SampleLobby& lobby) {
  runtime::Application& application = lobby.gui.application;
  pugi::xml_document theme;
  theme.load_file(application.files.path("assets/layouts/theme.xml").c_str());
  const Sheet sheet(theme.document_element());

  // Views can only be created from files in the folder of layouts, so the sheet is stored there for a moment.
  // The hash makes the file's name unique.
  const std::string name = "styles_" + std::to_string(std::hash<std::string>()(sheet.text()));
  const std::filesystem::path file = application.files.path("assets/layouts/" + name + ".xml");
  std::ofstream(file) << sheet.text();
  const gui::Symbol styles(lobby.gui, name);
  std::filesystem::remove(file);

  for (const auto& child : styles.children()) showState(*child, application.errors);
  constexpr runtime::Picture::Pixel background = 0xFF503C30;
  const auto picture = std::make_shared<runtime::Picture>(width, sheet.height(), background);
  const runtime::PicturePtr drawnStyles = application.draw(styles, width, sheet.height());
  picture->draw(*drawnStyles, 0, 0);
  return picture;
}
