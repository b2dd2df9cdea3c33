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
// Empty pixels around each character and between their pictures, which separate them when the texture is
// scaled down
constexpr int BORDER = 4;
constexpr int GAP = 8;
constexpr int PICTURE_WIDTH = 2048;

constexpr char32_t ALWAYS[] =
    U" !\"#$%&'()*+,-./0123456789:;<=>?@[\\]_|~«»„“”‘’–—…№×•\u00A0"
    U"ABCDEFGHIJKLMNOPQRSTUVWXYZАБВГДЕЁЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯ";

// Returns the capital of a Latin or Cyrillic letter, and other characters unchanged.
char32_t capital(char32_t code) {
  if (code >= U'a' && code <= U'z') return code - U'a' + U'A';
  if (code >= U'а' && code <= U'я') return code - U'а' + U'А';
  if (code >= U'ѐ' && code <= U'џ') return code - U'ѐ' + U'Ѐ';  // such as "ё"
  return code;
}

// Returns how many more bytes belong to a character that begins with this one.
int followingBytes(unsigned char firstByte) {
  if (firstByte >= 0xF0) return 3;
  if (firstByte >= 0xE0) return 2;
  if (firstByte >= 0xC0) return 1;
  return 0;
}

// Returns the characters of a text that is encoded in UTF-8.
std::u32string decodeUtf8(const std::string& text) {
  std::u32string codes;
  size_t position = 0;
  while (position < text.size()) {
    const unsigned char firstByte = text[position++];
    const int rest = followingBytes(firstByte);
    // The upper bits of the first byte only say how many bytes follow.
    char32_t code = rest > 0 ? firstByte & (0x3F >> rest) : firstByte;
    for (int i = 0; i < rest && position < text.size(); ++i) {
      const int sixBits = text[position++] & 0x3F;
      code = code << 6 | sixBits;
    }
    codes += code;
  }
  return codes;
}

// The picture of a character. Blanks have none, and a width of 0. Sizes are in pixels.
struct Glyph {
  char32_t code = 0;
  unsigned index = 0;                            // in the typeface; 0: the typeface lacks the character
  int width = 0, height = 0, left = 0, top = 0;  // `left` and `top` are relative to the pen on the baseline
  double advance = 0;                            // from the start of this character to that of the next one
  std::vector<uint8_t> coverage;                 // opacity of each pixel
  int x = 0, y = 0;                              // position in the font's picture
};

// The typeface, scaled to the size and width of the font.
class Typeface {
 public:
  // Loads a font file. Its characters are drawn narrower than they are in the file.
  explicit Typeface(const std::filesystem::path& file) {
    if (FT_Init_FreeType(&library_) || FT_New_Face(library_, file.c_str(), 0, &face_))
      throw std::runtime_error(file.string() + ": can't be read");
    const bool isBold = face_->style_flags & FT_STYLE_FLAG_BOLD;
    horizontalScale_ = isBold ? BOLD_WIDTH : WIDTH;
    FT_Set_Pixel_Sizes(face_, /*width=*/0, SIZE);  // 0: the same as the height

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
    shape(std::u32string(1, code));
    glyph.index = firstGlyphOfText();
    glyph.advance = widthOfText();
    const bool isMissing = glyph.index == 0;
    if (isMissing || FT_Load_Glyph(face_, glyph.index, FT_LOAD_RENDER | FT_LOAD_NO_HINTING) != FT_Err_Ok) {
      char name[16];
      std::snprintf(name, sizeof name, "U+%04X", static_cast<unsigned>(code));
      throw std::runtime_error(std::string("font_main: the typeface lacks ") + name);
    }
    const FT_GlyphSlot loaded = face_->glyph;
    const FT_Bitmap& bitmap = loaded->bitmap;
    const bool isBlank = bitmap.width == 0;
    if (isBlank) return glyph;

    glyph.width = bitmap.width + 2 * BORDER;
    glyph.height = bitmap.rows + 2 * BORDER;
    glyph.left = loaded->bitmap_left - BORDER;
    glyph.top = loaded->bitmap_top + BORDER;
    glyph.coverage.resize(glyph.width * glyph.height);
    for (unsigned row = 0; row < bitmap.rows; ++row) {
      const unsigned char* source = bitmap.buffer + row * bitmap.pitch;
      std::uint8_t* target = &glyph.coverage[(row + BORDER) * glyph.width + BORDER];
      std::memcpy(target, source, bitmap.width);
    }
    return glyph;
  }

  // Returns the pixels by which the gap between two characters differs from the usual one. Blanks have no
  // kerning, because words in capitals need the whole gap.
  double kerning(const Glyph& first, const Glyph& second) {
    const bool isFirstBlank = first.width == 0;
    const bool isSecondBlank = second.width == 0;
    if (isFirstBlank || isSecondBlank) return 0;
    shape(std::u32string{first.code, second.code});
    return widthOfText() - first.advance - second.advance;
  }

 private:
  // Determines the glyphs of a text and their places, and stores them in the buffer.
  void shape(std::u32string_view text) {
    constexpr unsigned END = HB_FEATURE_GLOBAL_END;  // the features apply from 0 to the end of the text
    static const hb_feature_t features[] = {
        {HB_TAG('l', 'n', 'u', 'm'), 1, 0, END},   // digits as high as capitals
        {HB_TAG('t', 'n', 'u', 'm'), 1, 0, END},   // equally wide digits
        {HB_TAG('l', 'i', 'g', 'a'), 0, 0, END},   // no ligatures
        {HB_TAG('c', 'a', 'l', 't'), 0, 0, END}};  // no contextual forms
    hb_buffer_clear_contents(buffer_);
    const auto* codes = reinterpret_cast<const uint32_t*>(text.data());
    hb_buffer_add_utf32(buffer_, codes, text.size(), 0, text.size());
    hb_buffer_guess_segment_properties(buffer_);  // such as its script
    hb_shape(shaper_, buffer_, features, std::size(features));
  }

  // Returns the index of the first glyph in the buffer.
  unsigned firstGlyphOfText() {
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer_, &count);
    return glyphs[0].codepoint;  // after shaping, this is the index of the glyph
  }

  // Returns the width of the text in the buffer, in pixels.
  double widthOfText() {
    unsigned count = 0;
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer_, &count);
    double width = 0;
    for (unsigned i = 0; i < count; ++i) width += positions[i].x_advance / 64.0;  // in 64ths of a pixel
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

  int x = GAP;
  int y = GAP;
  int rowHeight = 0;
  for (Glyph* glyph : byHeight) {
    const int right = x + glyph->width + GAP;
    const bool isRowFull = right > PICTURE_WIDTH;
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

// Draws all glyphs in white.
Surface drawPicture(const std::vector<Glyph>& glyphs, int height) {
  Surface picture = newSurface(PICTURE_WIDTH, height);
  cairo_surface_flush(picture.get());
  unsigned char* pixels = cairo_image_surface_get_data(picture.get());
  const int bytesPerRow = cairo_image_surface_get_stride(picture.get());
  for (const Glyph& glyph : glyphs) {
    for (int row = 0; row < glyph.height; ++row) {
      for (int column = 0; column < glyph.width; ++column) {
        const std::uint8_t opacity = glyph.coverage[row * glyph.width + column];
        const int x = glyph.x + column;
        const int y = glyph.y + row;
        unsigned char* pixel = pixels + y * bytesPerRow + x * 4;
        std::memset(pixel, opacity, 4);  // all four channels are equal: white, premultiplied by alpha
      }
    }
  }
  cairo_surface_mark_dirty(picture.get());  // informs cairo about the new pixels
  return picture;
}

// Returns the font's description: where each character is in the picture, and the kerning of all pairs.
std::string describe(const std::vector<Glyph>& glyphs, int pictureHeight, Typeface& typeface) {
  std::string xml;
  const auto addLine = [&](const char* format, auto... values) {  // with the arguments of std::printf
    char text[256];
    std::snprintf(text, sizeof text, format, values...);
    xml += text;
    xml += "\n";
  };
  addLine("<font>");
  addLine("  <info face=\"font_main\" size=\"%d\"/>", SIZE);
  addLine("  <common lineHeight=\"%d\" base=\"%d\" scaleW=\"%d\" scaleH=\"%d\" pages=\"1\"/>", LINE_HEIGHT,
          BASE, PICTURE_WIDTH, pictureHeight);
  addLine("  <pages>");
  addLine("    <page id=\"0\" file=\"font_main.png\"/>");
  addLine("  </pages>");

  addLine("  <chars count=\"%zu\">", glyphs.size());
  for (const Glyph& glyph : glyphs) {
    const auto code = static_cast<unsigned>(glyph.code);
    const int fromTopOfLine = BASE - glyph.top;
    addLine(
        "    <char id=\"%u\" x=\"%d\" y=\"%d\" width=\"%d\" height=\"%d\" xoffset=\"%d\" yoffset=\"%d\" "
        "xadvance=\"%.0f\" page=\"0\"/>",
        code, glyph.x, glyph.y, glyph.width, glyph.height, glyph.left, fromTopOfLine, glyph.advance);
  }
  addLine("  </chars>");

  addLine("  <kernings>");
  for (const Glyph& first : glyphs) {
    for (const Glyph& second : glyphs) {
      const double amount = std::round(typeface.kerning(first, second));
      if (amount == 0) continue;
      addLine("    <kerning first=\"%u\" second=\"%u\" amount=\"%.0f\"/>", static_cast<unsigned>(first.code),
              static_cast<unsigned>(second.code), amount);
    }
  }
  addLine("  </kernings>");
  addLine("</font>");
  return xml;
}

}  // namespace

std::u32string fontCharacters(const std::string& texts) {
  std::set<char32_t> codes(std::begin(ALWAYS), std::end(ALWAYS) - 1);  // without the final zero
  for (const char32_t code : decodeUtf8(texts)) {
    const bool isControlCharacter = code < U' ';  // such as a line feed
    if (!isControlCharacter) codes.insert(capital(code));
  }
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
