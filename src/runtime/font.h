// Bitmap fonts: one texture and a description of its characters.
#pragma once

#include <map>
#include <memory>
#include <pugixml.hpp>
#include <unordered_map>

#include "runtime/texture.h"

namespace runtime {

class Font {
 public:
  struct Character {
    TexturePtr texture;  // none for a blank
    double offsetX, offsetY, advance;
  };

  Font(TexturePtr texture, const pugi::xml_document& description);
  static std::shared_ptr<const Font> standIn();  // shows a box for every character

  double size() const { return size_; }  // at which the numbers below hold
  double lineHeight() const { return lineHeight_; }
  const Character* character(char32_t code) const;  // none for an unknown one
  double kerning(char32_t first, char32_t second) const;

 private:
  double size_ = 1, lineHeight_ = 1;
  std::unordered_map<char32_t, Character> characters_;
  std::unordered_map<std::uint64_t, double> kernings_;
};
using FontPtr = std::shared_ptr<const Font>;

// The fonts of the application by name.
class Fonts {
 public:
  void add(const std::string& name, FontPtr font) { fonts_[name] = std::move(font); }
  void remove(const std::string& name) { fonts_.erase(name); }
  FontPtr get(const std::string& name) const;  // none for an unknown name: a text field then shows boxes

 private:
  std::map<std::string, FontPtr> fonts_;
};

}  // namespace runtime
