// Reads the XML elements of layouts. Attributes may come from an element's style, and may contain parameters.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <pugixml.hpp>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/color.h"
#include "runtime/geometry.h"

namespace gui {

struct LayoutFile {
  std::string path, text;
  pugi::xml_document document;

  pugi::xml_node root() const { return document.document_element(); }
  // Throws an error that names the line. `offset` is the place in `text`, or -1 if it is unknown.
  [[noreturn]] void fail(std::ptrdiff_t offset, const std::string& message) const;
};

// An XML element of a layout. Attributes that it lacks are taken from its style. To find misspelled ones, it
// notes the names of those that were read.
class LayoutElement {
 public:
  // The attributes of a `use` element, by name. They replace each $name in the symbol that it uses.
  struct Parameters {
    std::map<std::string, std::string> values;
    // The names for which a value was looked up; shared by all copies of these parameters
    std::shared_ptr<std::set<std::string>> usedNames = std::make_shared<std::set<std::string>>();
  };

  // `theme` contains the styles. It, the file and the parameters have to outlive the element.
  LayoutElement(const LayoutFile& theme, const LayoutFile& file, pugi::xml_node node,
                const Parameters& parameters);

  std::string_view kind() const { return node().name(); }
  auto children() const { return node().children(); }
  const LayoutFile& file() const { return *sources_[0].file; }
  const Parameters& parameters() const { return parameters_; }

  // Returns the attribute's value, or otherwise that of its style. Not set if neither has the attribute.
  std::optional<std::string> find(const char* name) const;

  // These return the attribute's value, or otherwise the second argument. They fail if the value is invalid.
  std::string text(const char* name) const { return find(name).value_or(""); }
  double number(const char* name, double otherwise) const;
  runtime::Point point(const char* name, runtime::Point otherwise) const;  // a single number sets both
  runtime::Rgb color(const char* name, runtime::Rgb otherwise) const;
  bool flag(const char* name, bool otherwise) const {
    return choice<bool>(name, {{"true", true}, {"false", false}}, otherwise);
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

  // Makes `checkAllWereRead` accept an attribute that is handled elsewhere.
  void markRead(const char* name) const { find(name); }
  // Reads all attributes of the element itself, except those with these names.
  std::map<std::string, std::string> readAllExcept(std::span<const std::string_view> names) const;
  // Fails if the element or its styles have an attribute that nothing has read, such as a misspelled one.
  void checkAllWereRead() const;

  [[noreturn]] void fail(const std::string& message) const { file().fail(node().offset_debug(), message); }

 private:
  struct Source {
    const LayoutFile* file;
    pugi::xml_node node;
  };
  pugi::xml_node node() const { return sources_[0].node; }
  void addStyles(const LayoutFile& theme);
  bool isNameOfStyle(const Source& source, std::string_view attribute) const;
  std::optional<std::string> withParameters(std::string value) const;
  std::vector<double> numbers(const char* name, const std::string& value, std::size_t most) const;

  const Parameters& parameters_;
  std::vector<Source> sources_;  // the element, its style, the style of that style, and so on
  mutable std::vector<std::string_view> readAttributes_{"style"};  // names; for `checkAllWereRead`
};

}  // namespace gui
