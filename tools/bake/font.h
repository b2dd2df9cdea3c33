// Draws the battle's font.
#pragma once

#include <filesystem>
#include <string>

#include "drawing.h"

// The battle's bitmap font: a picture of all characters and its description.
struct BitmapFont {
  Surface picture;
  std::string description;  // XML
};

// The characters that texts of the battle can need: capitals of both languages, digits, punctuation, and
// those of `texts` in capitals.
std::u32string fontCharacters(const std::string& texts);

// Draws the characters with a typeface, which is a font file. Throws if the typeface lacks one of them.
BitmapFont makeFont(const std::filesystem::path& typeface, const std::u32string& characters);
