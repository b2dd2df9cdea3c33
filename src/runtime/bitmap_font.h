// A bitmap font: one texture that shows all characters, and a description of where each of them is.
#pragma once

#include <map>
#include <pugixml.hpp>
#include <unordered_map>

#include "runtime/font.h"

namespace runtime {

// Missing lowercase letters are shown as uppercase, all other missing characters as a question mark.
class BitmapFont : public Font {
 public:
  class Character : public Shape {
   public:
    Character(Image image, double advance) : advance(advance), image_(std::move(image)) {}
    Rectangle bounds() const override;
    const Image& image(double /*pixelsPerUnit*/) const override { return image_; }  // the same for all sizes

    double advance;

   private:
    Image image_;
  };

  BitmapFont(const TexturePtr& texture, const pugi::xml_document& description);
  // A font without kerning. `boxes` says where each character is in the picture.
  BitmapFont(const PicturePtr& picture, const std::map<char32_t, Rectangle>& boxes, double size,
             double lineHeight);
  static FontPtr placeholder();  // for a missing font: shows a box for every character

  const Character* character(char32_t code) const;        // null if the font doesn't have it
  double kerning(char32_t first, char32_t second) const;  // added to their distance, such as -2 for "AV"

  Line layOut(std::u32string_view text) const override;

 private:
  char32_t replacementFor(char32_t code) const;

  std::unordered_map<char32_t, Character> characters_;
  std::unordered_map<std::uint64_t, double> kernings_;  // by pair of characters
};

}  // namespace runtime
