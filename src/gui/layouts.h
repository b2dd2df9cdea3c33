// Makes symbols from the files in assets/layouts/; the README there tells their form.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "runtime/texture.h"

namespace gui {

class Gui;
class Symbol;

class Layouts {
 public:
  explicit Layouts(Gui& gui);
  ~Layouts();

  // Everything that is wrong in a file throws std::runtime_error, which names file and line. A name that has
  // a picture but no file makes a symbol that is nothing but this picture.
  void build(Symbol& symbol, const std::string& layout);
  std::string attribute(const std::string& layout, const char* name);  // of the whole symbol; "" without it

 private:
  friend class Element;
  friend class Builder;
  struct File;
  const File& file(const std::string& name);
  runtime::TexturePtr pictureInstead(const std::string& name) const;

  Gui& gui_;
  std::map<std::string, std::unique_ptr<File>> files_;
};

}  // namespace gui
