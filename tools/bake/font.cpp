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

char32_t capital(char32_t code) {
  if ((code >= U'a' && code <= U'z') || (code >= U'а' && code <= U'я')) return code - 32;
  if (code >= U'ѐ' && code <= U'џ') return code - 80;
  return code;
}

struct Glyph {
  char32_t code = 0;
  unsigned index = 0;
  int width = 0, height = 0, left = 0, top = 0;  // `left` and `top` are relative to the pen on the baseline
  double advance = 0;
  std::vector<uint8_t> coverage;
  int x = 0, y = 0;  // position in the font's picture
};

// The typeface, scaled to the size and width of the font.
class Typeface {
 public:
  explicit Typeface(const std::filesystem::path& file) {
    if (FT_Init_FreeType(&library_) || FT_New_Face(library_, file.c_str(), 0, &face_))
      throw std::runtime_error(file.string() + ": can't be read");
    width_ = face_->style_flags & FT_STYLE_FLAG_BOLD ? BOLD_WIDTH : WIDTH;
    FT_Set_Pixel_Sizes(face_, 0, SIZE);
    FT_Matrix narrow{static_cast<FT_Fixed>(width_ * 0x10000), 0, 0, 0x10000};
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

  Glyph draw(char32_t code) {
    Glyph glyph;
    glyph.code = code;
    glyph.advance = shape(std::u32string(1, code), &glyph.index);
    if (glyph.index == 0 || FT_Load_Glyph(face_, glyph.index, FT_LOAD_RENDER | FT_LOAD_NO_HINTING)) {
      char name[16];
      std::snprintf(name, sizeof name, "U+%04X", static_cast<unsigned>(code));
      throw std::runtime_error(std::string("font_main: the typeface lacks ") + name);
    }
    const FT_GlyphSlot slot = face_->glyph;
    if (slot->bitmap.width == 0) return glyph;
    glyph.width = slot->bitmap.width + 2 * BORDER;
    glyph.height = slot->bitmap.rows + 2 * BORDER;
    glyph.left = slot->bitmap_left - BORDER;
    glyph.top = slot->bitmap_top + BORDER;
    glyph.coverage.resize(glyph.width * glyph.height);
    for (unsigned row = 0; row < slot->bitmap.rows; ++row)
      std::memcpy(&glyph.coverage[(row + BORDER) * glyph.width + BORDER],
                  slot->bitmap.buffer + row * slot->bitmap.pitch, slot->bitmap.width);
    return glyph;
  }

  // Blanks have no kerning, because words in capitals need the whole gap.
  double kerning(const Glyph& first, const Glyph& second) {
    if (first.width == 0 || second.width == 0) return 0;
    return shape(std::u32string{first.code, second.code}) - first.advance - second.advance;
  }

 private:
  // Returns the width of a text and stores its first glyph. The shaper doesn't know that the typeface is
  // narrowed, so the width is scaled afterwards. The features make all digits as high as capitals and equally
  // wide.
  double shape(std::u32string_view text, unsigned* firstGlyph = nullptr) {
    static const hb_feature_t features[] = {{HB_TAG('l', 'n', 'u', 'm'), 1, 0, ~0u},
                                            {HB_TAG('t', 'n', 'u', 'm'), 1, 0, ~0u},
                                            {HB_TAG('l', 'i', 'g', 'a'), 0, 0, ~0u},
                                            {HB_TAG('c', 'a', 'l', 't'), 0, 0, ~0u}};
    hb_buffer_clear_contents(buffer_);
    hb_buffer_add_utf32(buffer_, reinterpret_cast<const uint32_t*>(text.data()), text.size(), 0, text.size());
    hb_buffer_guess_segment_properties(buffer_);
    hb_shape(shaper_, buffer_, features, std::size(features));
    unsigned count = 0;
    if (firstGlyph) *firstGlyph = hb_buffer_get_glyph_infos(buffer_, &count)->codepoint;
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer_, &count);
    double width = 0;
    for (unsigned i = 0; i < count; ++i) width += positions[i].x_advance / 64.0;
    return width * width_;
  }

  double width_ = WIDTH;
  FT_Library library_ = nullptr;
  FT_Face face_ = nullptr;
  hb_font_t* shaper_ = nullptr;
  hb_buffer_t* buffer_ = nullptr;
};

// Lays the glyphs out in rows, tall ones first. Returns the height of the picture.
int arrange(std::vector<Glyph>& glyphs) {
  std::vector<Glyph*> order;
  for (Glyph& glyph : glyphs) order.push_back(&glyph);
  std::ranges::stable_sort(order, std::greater(), &Glyph::height);
  int x = GAP, y = GAP, rowHeight = 0;
  for (Glyph* glyph : order) {
    if (x + glyph->width + GAP > PICTURE_WIDTH) x = GAP, y += rowHeight + GAP, rowHeight = 0;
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
      for (int column = 0; column < glyph.width; ++column)  // white, with the glyph's coverage as alpha
        std::memset(pixels + (glyph.y + row) * stride + (glyph.x + column) * 4,
                    glyph.coverage[row * glyph.width + column], 4);
  cairo_surface_mark_dirty(picture.get());
  return picture;
}

}  // namespace

std::u32string fontCharacters(const std::string& texts) {
  std::set<char32_t> codes(std::begin(ALWAYS), std::end(ALWAYS) - 1);
  for (size_t i = 0; i < texts.size();) {  // decodes UTF-8
    const unsigned char lead = texts[i++];
    const int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : lead >= 0xC0 ? 1 : 0;
    char32_t code = more ? lead & (0x3F >> more) : lead;
    for (int k = 0; k < more && i < texts.size(); ++k) code = code << 6 | (texts[i++] & 0x3F);
    if (code >= U' ') codes.insert(capital(code));
  }
  return {codes.begin(), codes.end()};
}

BitmapFont makeFont(const std::filesystem::path& file, const std::u32string& characters) {
  Typeface typeface(file);
  Faults faults;
  std::vector<Glyph> glyphs;
  for (const char32_t code : characters) try {
      glyphs.push_back(typeface.draw(code));
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  faults.raise();
  const int height = arrange(glyphs);

  std::string xml;
  const auto line = [&](const char* format, auto... values) {
    char text[256];
    std::snprintf(text, sizeof text, format, values...);
    xml += text;
  };
  line("<font>\n  <info face=\"font_main\" size=\"%d\"/>\n", SIZE);
  line("  <common lineHeight=\"%d\" base=\"%d\" scaleW=\"%d\" scaleH=\"%d\" pages=\"1\"/>\n", LINE_HEIGHT,
       BASE, PICTURE_WIDTH, height);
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
    for (const Glyph& second : glyphs)
      if (const double amount = std::round(typeface.kerning(first, second)))
        line("    <kerning first=\"%u\" second=\"%u\" amount=\"%.0f\"/>\n", static_cast<unsigned>(first.code),
             static_cast<unsigned>(second.code), amount);
  xml += "  </kernings>\n</font>\n";
  return {drawPicture(glyphs, height), xml};
}
