// Creates symbols from the files in assets/layouts/; the README there describes their format.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "runtime/texture.h"

namespace gui {

class Gui;
class Symbol;
struct LayoutFile;

class Layouts {
 public:
  explicit Layouts(Gui& gui);
  ~Layouts();

  // Adds the layout's children to the symbol. An error in the file throws std::runtime_error with file and
  // line. If there is no layout file, but a picture of that name, the symbol contains only this picture.
  void build(Symbol& symbol, const std::string& layout);
  // An attribute of the layout's root element, or "" if it isn't set
  std::string attribute(const std::string& layout, const char* name);

 private:
  friend class LayoutBuilder;
  const LayoutFile& file(const std::string& name);
  runtime::TexturePtr pictureInstead(const std::string& name) const;

  Gui& gui_;
  std::map<std::string, std::unique_ptr<LayoutFile>> files_;
};

}  // namespace gui
