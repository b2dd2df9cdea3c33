// A font file, drawn at the size that is needed. Missing characters are taken from the system's fonts.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "runtime/font.h"

namespace runtime {

class FontFile;
class SystemFonts;

// Supports all scripts, in both directions. Glyphs are drawn when they are first needed, and only in a few
// sizes: a text that grows or shrinks mostly reuses the same pictures.
class Typeface : public Font {
 public:
  explicit Typeface(const std::filesystem::path& file);  // throws std::runtime_error naming the file
  ~Typeface() override;

  Line layOut(std::u32string_view text) const override;

 private:
  struct ShownText {
    std::u32string characters;
    std::vector<FontFile*> fonts;  // of each character
  };
  struct ShownCharacter {
    char32_t code;
    FontFile* font;
  };
  ShownText chooseFonts(std::u32string_view text) const;
  ShownCharacter replacementFor(char32_t missing) const;
  FontFile* fontWith(char32_t code) const;

  std::unique_ptr<FontFile> gameFont_;
  std::unique_ptr<SystemFonts> systemFonts_;  // for the characters that it doesn't have
};

}  // namespace runtime
