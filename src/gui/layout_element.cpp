#include "gui/layout_element.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

#include "runtime/lists.h"

namespace gui {

using runtime::Point;

void LayoutFile::fail(std::ptrdiff_t offset, const std::string& message) const {
  const auto place = text.begin() + std::max<std::ptrdiff_t>(0, offset);
  const auto line = 1 + std::count(text.begin(), place, '\n');
  throw std::runtime_error(path + ":" + std::to_string(line) + ": " + message);
}

LayoutElement::LayoutElement(const LayoutFile& theme, const LayoutFile& file, pugi::xml_node node,
                             const Parameters& parameters)
    : parameters_(parameters), sources_{{&file, node}} {
  // Attributes are looked up in all sources: first in the element, then in its styles, which are in the
  // theme.
  addStyles(theme);
}

// Adds the element's style to its sources, then the style of that style, and so on.
void LayoutElement::addStyles(const LayoutFile& theme) {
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
bool LayoutElement::isNameOfStyle(const Source& source, std::string_view attribute) const {
  const bool isStyle = &source != &sources_[0];
  return isStyle && attribute == "name";
}

std::optional<std::string> LayoutElement::find(const char* name) const {
  runtime::addOnce(readAttributes_, std::string_view(name));
  for (const Source& source : sources_) {
    if (isNameOfStyle(source, name)) continue;  // names the style, not the element
    const pugi::xml_attribute attribute = source.node.attribute(name);
    if (attribute) return withParameters(attribute.value());
  }
  return std::nullopt;
}

// Returns the lower-case letters and underscores from this place on.
static std::string parameterNameAt(const std::string& text, std::size_t start) {
  const std::size_t end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz_", start);
  if (end == text.npos) return text.substr(start);
  return text.substr(start, end - start);
}

// Replaces $names by their values. If the whole value is one $name that wasn't passed, the attribute counts
// as not set.
std::optional<std::string> LayoutElement::withParameters(std::string value) const {
  const std::size_t originalSize = value.size();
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
    const bool isWholeValue = lengthWithDollar == originalSize;
    if (!isPassed && isWholeValue) return std::nullopt;

    const std::string replacement = isPassed ? parameter->second : "";
    value.replace(dollar, lengthWithDollar, replacement);
    dollar = value.find('$', dollar + replacement.size());  // the replacement itself isn't changed
  }
  return value;
}

// Parses numbers that are separated by single blanks, such as "12 -0.5".
std::vector<double> LayoutElement::numbers(const char* name, const std::string& value,
                                           std::size_t most) const {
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

double LayoutElement::number(const char* name, double otherwise) const {
  const auto value = find(name);
  if (!value) return otherwise;
  return numbers(name, *value, /*most=*/1).front();
}

Point LayoutElement::point(const char* name, Point otherwise) const {
  const auto value = find(name);
  if (!value) return otherwise;
  const std::vector<double> coordinates = numbers(name, *value, /*most=*/2);
  return {coordinates.front(), coordinates.back()};
}

runtime::Rgb LayoutElement::color(const char* name, runtime::Rgb otherwise) const {
  const auto value = find(name);
  if (!value) return otherwise;
  runtime::Rgb color = 0;
  const char* const end = value->data() + value->size();
  const char* const parsedEnd = std::from_chars(value->data(), end, color, /*base=*/16).ptr;
  const bool isHexadecimal = parsedEnd == end;
  if (value->size() != 6 || !isHexadecimal) fail(std::string(name) + " isn't a colour like FFCC00");
  return color;
}

std::map<std::string, std::string> LayoutElement::readAllExcept(
    std::span<const std::string_view> names) const {
  std::map<std::string, std::string> values;
  for (const pugi::xml_attribute attribute : node().attributes()) {
    const char* const name = attribute.name();
    if (runtime::holds(names, name)) continue;
    const auto value = find(name);
    if (value) values[name] = *value;
  }
  return values;
}

void LayoutElement::checkAllWereRead() const {
  for (const Source& source : sources_) {
    for (const pugi::xml_attribute attribute : source.node.attributes()) {
      const std::string name = attribute.name();
      const bool wasRead = runtime::holds(readAttributes_, name);
      if (wasRead || isNameOfStyle(source, name)) continue;
      source.file->fail(source.node.offset_debug(), "a " + std::string(kind()) + " has no '" + name + "'");
    }
  }
}

}  // namespace gui
