// A font file, drawn at the size that is needed. Characters that it lacks come from the system's fonts.
#pragma once

#include <filesystem>

#include "runtime/font.h"

namespace runtime {

// For any script, in either direction. Its glyphs are drawn when they are first seen, in a few sizes only: a
// text that grows or shrinks is the same picture for most of its way.
class Typeface : public Font {
 public:
  explicit Typeface(const std::filesystem::path& file);  // throws std::runtime_error naming it
  ~Typeface() override;

  Line layOut(std::u32string_view text) const override;
  Rectangle bounds(const Glyph& glyph) const override;
  const Image& image(const Glyph& glyph, double pixels) const override;

 private:
  struct Face;
  struct Shape;
  struct Faces;
  std::unique_ptr<Faces> faces_;
};

}  // namespace runtime
