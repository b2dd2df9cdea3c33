#include "font.h"

#include <ft2build.h>
#include <hb-ft.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <set>
#include <vector>

#include "faults.h"
#include FT_FREETYPE_H

namespace {

constexpr int SIZE = 128;            // pixels per em, for 4K screens
constexpr double WIDTH = 0.95;       // horizontal scale: letters are slightly narrower than in the typeface
constexpr double BOLD_WIDTH = 0.88;  // horizontal scale of a bold typeface; as wide as a semi-bold one
constexpr int LINE_HEIGHT = 154;     // leaves room above "Й" and below "Щ"
constexpr int BASE = 120;            // from the line's top to the baseline; centres capitals in the line
constexpr int BORDER = 4, GAP = 8;   // empty pixels that separate glyphs when the texture is scaled down
constexpr int PICTURE_WIDTH = 2048;

constexpr char32_t ALWAYS[] =
    U" !\"#$%&'()*+,-./0123456789:;<=>?@[\\]_|~«»„“”‘’–—…№×•\u00A0"
    U"ABCDEFGHIJKLMNOPQRSTUVWXYZАБВГДЕЁЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯ";

// Returns the capital of a Latin or Cyrillic letter, and other characters unchanged.
char32_t capital(char32_t code) {
  if (code >= U'a' && code <= U'z') return code - U'a' + U'A';
  if (code >= U'а' && code <= U'я') return code - U'а' + U'А';
  if (code >= U'ѐ' && code <= U'џ') return code - U'ѐ' + U'Ѐ';
  return code;
}

std::u32string decodeUtf8(const std::string& text) {
  std::u32string codes;
  for (size_t i = 0; i < text.size();) {
    const unsigned char lead = text[i++];
    int followingBytes = 0;
    if (lead >= 0xF0)
      followingBytes = 3;
    else if (lead >= 0xE0)
      followingBytes = 2;
    else if (lead >= 0xC0)
      followingBytes = 1;
    char32_t code = followingBytes > 0 ? lead & (0x3F >> followingBytes) : lead;
    for (; followingBytes > 0 && i < text.size(); --followingBytes) code = code << 6 | (text[i++] & 0x3F);
    codes += code;
  }
  return codes;
}

struct Glyph {
  char32_t code = 0;
  unsigned index = 0;
  int width = 0, height = 0, left = 0, top = 0;  // `left` and `top` are relative to the pen on the baseline
  double advance = 0;
  std::vector<uint8_t> coverage;  // opacity of each pixel
  int x = 0, y = 0;               // position in the font's picture
};

// The typeface, scaled to the size and width of the font.
class Typeface {
 public:
  explicit Typeface(const std::filesystem::path& file) {
    if (FT_Init_FreeType(&library_) || FT_New_Face(library_, file.c_str(), 0, &face_))
      throw std::runtime_error(file.string() + ": can't be read");
    const bool isBold = face_->style_flags & FT_STYLE_FLAG_BOLD;
    horizontalScale_ = isBold ? BOLD_WIDTH : WIDTH;
    FT_Set_Pixel_Sizes(face_, 0, SIZE);
    constexpr int ONE = 0x10000;  // in FreeType's fixed-point numbers
    FT_Matrix narrow{static_cast<FT_Fixed>(horizontalScale_ * ONE), 0, 0, ONE};
    FT_Set_Transform(face_, &narrow, nullptr);
    shaper_ = hb_ft_font_create_referenced(face_);
    hb_ft_font_set_load_flags(shaper_, FT_LOAD_NO_HINTING);
    buffer_ = hb_buffer_create();
  }
  Typeface(const Typeface&) = delete;
  ~Typeface() {
    hb_buffer_destroy(buffer_);
    hb_font_destroy(shaper_);
    FT_Done_Face(face_);
    FT_Done_FreeType(library_);
  }

  // Throws if the typeface lacks the character.
  Glyph draw(char32_t code) {
    Glyph glyph;
    glyph.code = code;
    glyph.advance = measure(std::u32string(1, code), &glyph.index);
    const bool isMissing = glyph.index == 0;
    if (isMissing || FT_Load_Glyph(face_, glyph.index, FT_LOAD_RENDER | FT_LOAD_NO_HINTING) != FT_Err_Ok) {
      char name[16];
      std::snprintf(name, sizeof name, "U+%04X", static_cast<unsigned>(code));
      throw std::runtime_error(std::string("font_main: the typeface lacks ") + name);
    }
    const FT_Bitmap& bitmap = face_->glyph->bitmap;
    const bool isBlank = bitmap.width == 0;
    if (isBlank) return glyph;

    glyph.width = bitmap.width + 2 * BORDER;
    glyph.height = bitmap.rows + 2 * BORDER;
    glyph.left = face_->glyph->bitmap_left - BORDER;
    glyph.top = face_->glyph->bitmap_top + BORDER;
    glyph.coverage.resize(glyph.width * glyph.height);
    for (unsigned row = 0; row < bitmap.rows; ++row)
      std::memcpy(&glyph.coverage[(row + BORDER) * glyph.width + BORDER], bitmap.buffer + row * bitmap.pitch,
                  bitmap.width);
    return glyph;
  }

  // Returns the pixels by which the gap between two characters differs from the usual one. Blanks have no
  // kerning, because words in capitals need the whole gap.
  double kerning(const Glyph& first, const Glyph& second) {
    if (first.width == 0 || second.width == 0) return 0;
    return measure(std::u32string{first.code, second.code}) - first.advance - second.advance;
  }

 private:
  // Returns the width of a text in pixels, and stores the index of its first glyph.
  double measure(std::u32string_view text, unsigned* firstGlyph = nullptr) {
    constexpr unsigned END = HB_FEATURE_GLOBAL_END;
    static const hb_feature_t features[] = {
        {HB_TAG('l', 'n', 'u', 'm'), 1, 0, END},   // digits as high as capitals
        {HB_TAG('t', 'n', 'u', 'm'), 1, 0, END},   // equally wide digits
        {HB_TAG('l', 'i', 'g', 'a'), 0, 0, END},   // no ligatures
        {HB_TAG('c', 'a', 'l', 't'), 0, 0, END}};  // no contextual forms
    hb_buffer_clear_contents(buffer_);
    hb_buffer_add_utf32(buffer_, reinterpret_cast<const uint32_t*>(text.data()), text.size(), 0, text.size());
    hb_buffer_guess_segment_properties(buffer_);
    hb_shape(shaper_, buffer_, features, std::size(features));
    unsigned count = 0;
    if (firstGlyph) *firstGlyph = hb_buffer_get_glyph_infos(buffer_, &count)->codepoint;
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer_, &count);
    double width = 0;
    for (unsigned i = 0; i < count; ++i) width += positions[i].x_advance / 64.0;
    return width * horizontalScale_;  // the shaper doesn't know that the typeface is narrowed
  }

  double horizontalScale_ = WIDTH;
  FT_Library library_ = nullptr;
  FT_Face face_ = nullptr;
  hb_font_t* shaper_ = nullptr;
  hb_buffer_t* buffer_ = nullptr;
};

// Lays the glyphs out in rows, tall ones first. Returns the height of the picture.
int layOut(std::vector<Glyph>& glyphs) {
  std::vector<Glyph*> byHeight;
  for (Glyph& glyph : glyphs) byHeight.push_back(&glyph);
  std::ranges::stable_sort(byHeight, std::greater(), &Glyph::height);
  int x = GAP, y = GAP, rowHeight = 0;
  for (Glyph* glyph : byHeight) {
    const bool isRowFull = x + glyph->width + GAP > PICTURE_WIDTH;
    if (isRowFull) {
      x = GAP;
      y += rowHeight + GAP;
      rowHeight = 0;
    }
    glyph->x = x;
    glyph->y = y;
    x += glyph->width + GAP;
    rowHeight = std::max(rowHeight, glyph->height);
  }
  return y + rowHeight + GAP;
}

Surface drawPicture(const std::vector<Glyph>& glyphs, int height) {
  Surface picture = newSurface(PICTURE_WIDTH, height);
  cairo_surface_flush(picture.get());
  unsigned char* pixels = cairo_image_surface_get_data(picture.get());
  const int stride = cairo_image_surface_get_stride(picture.get());
  for (const Glyph& glyph : glyphs)
    for (int row = 0; row < glyph.height; ++row)
      for (int column = 0; column < glyph.width; ++column) {
        unsigned char* pixel = pixels + (glyph.y + row) * stride + (glyph.x + column) * 4;
        // All four channels are equal: white, premultiplied by alpha.
        std::memset(pixel, glyph.coverage[row * glyph.width + column], 4);
      }
  cairo_surface_mark_dirty(picture.get());
  return picture;
}

// Returns the font's description: where each character is in the picture, and the kerning of all pairs.
std::string describe(const std::vector<Glyph>& glyphs, int pictureHeight, Typeface& typeface) {
  std::string xml;
  const auto line = [&](const char* format, auto... values) {
    char text[256];
    std::snprintf(text, sizeof text, format, values...);
    xml += text;
  };
  line("<font>\n  <info face=\"font_main\" size=\"%d\"/>\n", SIZE);
  line("  <common lineHeight=\"%d\" base=\"%d\" scaleW=\"%d\" scaleH=\"%d\" pages=\"1\"/>\n", LINE_HEIGHT,
       BASE, PICTURE_WIDTH, pictureHeight);
  line("  <pages>\n    <page id=\"0\" file=\"font_main.png\"/>\n  </pages>\n  <chars count=\"%zu\">\n",
       glyphs.size());
  for (const Glyph& glyph : glyphs)
    line(
        "    <char id=\"%u\" x=\"%d\" y=\"%d\" width=\"%d\" height=\"%d\" xoffset=\"%d\" yoffset=\"%d\" "
        "xadvance=\"%.0f\" page=\"0\"/>\n",
        static_cast<unsigned>(glyph.code), glyph.x, glyph.y, glyph.width, glyph.height, glyph.left,
        BASE - glyph.top, glyph.advance);
  xml += "  </chars>\n  <kernings>\n";
  for (const Glyph& first : glyphs)
    for (const Glyph& second : glyphs) {
      const double amount = std::round(typeface.kerning(first, second));
      if (amount == 0) continue;
      line("    <kerning first=\"%u\" second=\"%u\" amount=\"%.0f\"/>\n", static_cast<unsigned>(first.code),
           static_cast<unsigned>(second.code), amount);
    }
  xml += "  </kernings>\n</font>\n";
  return xml;
}

}  // namespace

std::u32string fontCharacters(const std::string& texts) {
  std::set<char32_t> codes(std::begin(ALWAYS), std::end(ALWAYS) - 1);  // without the final zero
  for (const char32_t code : decodeUtf8(texts))
    if (code >= U' ') codes.insert(capital(code));
  return {codes.begin(), codes.end()};
}

BitmapFont makeFont(const std::filesystem::path& file, const std::u32string& characters) {
  Typeface typeface(file);
  Faults faults;
  std::vector<Glyph> glyphs;
  for (const char32_t code : characters) {
    try {
      glyphs.push_back(typeface.draw(code));
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  }
  faults.throwIfAny();
  const int height = layOut(glyphs);
  return {drawPicture(glyphs, height), describe(glyphs, height, typeface)};
}
