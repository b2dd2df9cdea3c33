// A font file, drawn at the size that is needed. Missing characters are taken from the system's fonts.
#pragma once

#include <filesystem>

#include "runtime/font.h"

namespace runtime {

// Supports all scripts, in both directions. Glyphs are drawn when they are first needed, and only in a few
// sizes: a text that grows or shrinks mostly reuses the same pictures.
class Typeface : public Font {
 public:
  explicit Typeface(const std::filesystem::path& file);  // throws std::runtime_error naming the file
  ~Typeface() override;

  Line layOut(std::u32string_view text) const override;
  Rectangle bounds(const Glyph& glyph) const override;
  const Image& image(const Glyph& glyph, double pixelsPerUnit) const override;

 private:
  struct Face;
  struct Shape;
  struct Faces;
  std::unique_ptr<Faces> faces_;
};

}  // namespace runtime
