#include "runtime/typeface.h"

#include <fontconfig/fontconfig.h>
#include <fribidi.h>
#include <ft2build.h>
#include <hb-ot.h>

#include <algorithm>
#include <array>
#include <new>
#include <stdexcept>
#include <unordered_map>
#include <utility>
#include <vector>
#include FT_FREETYPE_H

#include "runtime/lists.h"

namespace runtime {

static constexpr int unitsPerEm = 1000, precision = 64;
static constexpr double lineTop = 937.5,
                        lineBottom = 265.5;  // distances from the baseline; they centre capitals in the line
static constexpr double narrowing = 0.95;    // makes this typeface narrower, but not the system's fonts
static constexpr double boldNarrowing = 0.88;  // as `narrowing`, for its bold weight, which is wider

// Pixels per em at which glyphs are drawn. They are shown at 0.65 to 0.92 times that size, which keeps them
// sharp even at positions between two pixels of the screen.
static constexpr std::array drawnSizes{23, 32, 45, 64, 91, 128, 181, 256};
static constexpr double largestShare = 0.92;

struct Typeface::Shape {
  Shape(const Face& face, unsigned index) : face(face), index(index) {}

  const Face& face;
  const unsigned index;
  mutable std::array<Image, drawnSizes.size()> images{};
  mutable std::array<bool, drawnSizes.size()> isDrawn{};
};

// A font file, opened in FreeType and in HarfBuzz.
struct Typeface::Face {
  Face(FT_Library library, const std::string& file, int index, bool own)
      : file(file), index(index), isOwn(own) {
    if (FT_New_Face(library, file.c_str(), index, &face)) throw std::runtime_error(file + ": not a font");
    const auto blob = hb_blob_create_from_file(file.c_str());
    const auto shapes = hb_face_create(blob, static_cast<unsigned>(index & 0xFFFF));
    font = hb_font_create(shapes);
    hb_face_destroy(shapes);
    hb_blob_destroy(blob);
    const double width = !own ? 1 : face->style_flags & FT_STYLE_FLAG_BOLD ? boldNarrowing : narrowing;
    hb_font_set_scale(font, static_cast<int>(unitsPerEm * precision * width), unitsPerEm * precision);
    FT_Matrix matrix{static_cast<FT_Fixed>(width * 0x10000), 0, 0, 0x10000};
    FT_Set_Transform(face, &matrix, nullptr);
  }
  Face(const Face&) = delete;
  ~Face() {
    hb_font_destroy(font);
    FT_Done_Face(face);
  }

  bool has(char32_t code) const { return FT_Get_Char_Index(face, code) != 0; }
  Image draw(unsigned index, int size) const;

  const std::string file;
  const int index;
  const bool isOwn;
  FT_Face face = nullptr;
  hb_font_t* font = nullptr;
  mutable std::unordered_map<unsigned, Shape> shapes;
};

Font::Image Typeface::Face::draw(unsigned index, int size) const {
  FT_Set_Pixel_Sizes(face, 0, static_cast<unsigned>(size));
  if (FT_Load_Glyph(face, index, FT_LOAD_RENDER | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP)) return {};
  const FT_Bitmap& bitmap = face->glyph->bitmap;
  if (bitmap.width == 0 || bitmap.rows == 0 || bitmap.pixel_mode != FT_PIXEL_MODE_GRAY) return {};
  // A transparent border keeps the edges smooth at positions between two pixels of the screen.
  const int width = static_cast<int>(bitmap.width) + 2, height = static_cast<int>(bitmap.rows) + 2;
  const auto picture = std::make_shared<Picture>(width, height, 0x00FFFFFF);
  for (int y = 0; y < height - 2; ++y) {
    const unsigned char* coverage = bitmap.buffer + y * bitmap.pitch;
    Picture::Pixel* pixels = picture->pixels() + (y + 1) * width + 1;
    for (int x = 0; x < width - 2; ++x) pixels[x] |= Picture::Pixel{coverage[x]} << 24;
  }
  const double unit = static_cast<double>(unitsPerEm) / size;
  return {std::make_shared<Texture>(picture, 1 / unit), (face->glyph->bitmap_left - 1) * unit,
          -(face->glyph->bitmap_top + 1) * unit};
}

// The typeface itself, followed by those fonts of the system that have been needed.
struct Typeface::Faces {
  explicit Faces(const std::filesystem::path& file) {
    if (FT_Init_FreeType(&library)) throw std::runtime_error("FreeType can't be initialized");
    faces.push_back(std::make_unique<Face>(library, file.c_str(), 0, true));
  }
  ~Faces() {
    hb_buffer_destroy(buffer);
    faces.clear();
    if (others) FcFontSetDestroy(others);
    if (system) FcConfigDestroy(system);
    FT_Done_FreeType(library);
  }

  const Face* find(char32_t code);
  const Face* findElsewhere(char32_t code);
  void layOut(std::u32string_view text, std::size_t start, std::size_t end, const Face& face, int level,
              Line& line);

  FT_Library library = nullptr;
  std::vector<std::unique_ptr<Face>> faces;
  // Fonts for characters that the typeface lacks; null: no font has them.
  std::unordered_map<char32_t, const Face*> elsewhere;
  FcConfig* system = nullptr;
  FcFontSet* others = nullptr;  // the system's fonts, the most similar first
  hb_buffer_t* buffer = hb_buffer_create();
};

const Typeface::Face* Typeface::Faces::find(char32_t code) {
  if (faces.front()->has(code)) return faces.front().get();
  const auto [entry, isNew] = elsewhere.try_emplace(code);
  if (isNew) entry->second = findElsewhere(code);
  return entry->second;
}

const Typeface::Face* Typeface::Faces::findElsewhere(char32_t code) {
  if (!system) {
    system = FcInitLoadConfigAndFonts();
    FcPattern* pattern =
        FcPatternBuild(nullptr, FC_FAMILY, FcTypeString, "sans-serif", FC_WEIGHT, FcTypeInteger,
                       FC_WEIGHT_DEMIBOLD, FC_OUTLINE, FcTypeBool, FcTrue, nullptr);
    FcConfigSubstitute(system, pattern, FcMatchPattern);
    FcDefaultSubstitute(pattern);
    FcResult result;
    others = FcFontSort(system, pattern, FcTrue, nullptr, &result);
    FcPatternDestroy(pattern);
  }
  for (int i = 0; others && i < others->nfont; ++i) {
    FcPattern* font = others->fonts[i];
    FcCharSet* characters = nullptr;
    FcBool outline = FcFalse;
    FcChar8* file = nullptr;
    int index = 0;
    if (FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) || !FcCharSetHasChar(characters, code) ||
        FcPatternGetBool(font, FC_OUTLINE, 0, &outline) || !outline ||
        FcPatternGetString(font, FC_FILE, 0, &file) || FcPatternGetInteger(font, FC_INDEX, 0, &index)) {
      continue;
    }
    const std::string path = reinterpret_cast<const char*>(file);
    for (const auto& face : faces) {
      if (face->file == path && face->index == index) return face.get();
    }
    try {
      return faces.emplace_back(std::make_unique<Face>(library, path, index, false)).get();
    } catch (const std::runtime_error&) {  // tries the next font
    }
  }
  return nullptr;
}

// Shapes characters of the same font, script and direction.
void Typeface::Faces::layOut(std::u32string_view text, std::size_t start, std::size_t end, const Face& face,
                             int level, Line& line) {
  static const hb_feature_t features[] = {
      {HB_TAG('l', 'n', 'u', 'm'), 1, 0, ~0u},  // digits as high as capitals
      {HB_TAG('t', 'n', 'u', 'm'), 1, 0, ~0u},  // digits of equal width
      {HB_TAG('l', 'i', 'g', 'a'), 0, 0, ~0u},
      {HB_TAG('c', 'a', 'l', 't'), 0, 0, ~0u}};
  hb_buffer_clear_contents(buffer);
  hb_buffer_add_utf32(buffer, reinterpret_cast<const std::uint32_t*>(text.data()),
                      static_cast<int>(text.size()), static_cast<unsigned>(start),
                      static_cast<int>(end - start));
  hb_buffer_set_direction(buffer, level % 2 ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  hb_buffer_guess_segment_properties(buffer);
  hb_shape(face.font, buffer, features, face.isOwn ? std::size(features) : 0);

  unsigned count = 0;
  const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
  const std::size_t before = line.clusters.size();
  for (unsigned i = 0; i < count; ++i) {
    if (i == 0 || infos[i].cluster != infos[i - 1].cluster) {
      line.clusters.push_back({infos[i].cluster, 0, level, line.glyphs.size(), 0});
    }
    Cluster& cluster = line.clusters.back();
    const unsigned index = infos[i].codepoint;
    const Shape& shape = face.shapes.try_emplace(index, face, index).first->second;
    line.glyphs.push_back({&shape, cluster.advance + positions[i].x_offset / double{precision},
                           lineTop - positions[i].y_offset / double{precision}});
    cluster.advance += positions[i].x_advance / double{precision};
    ++cluster.numGlyphs;
  }
  if (level % 2)
    std::reverse(line.clusters.begin() + static_cast<std::ptrdiff_t>(before), line.clusters.end());
}

Typeface::Typeface(const std::filesystem::path& file) : faces_(std::make_unique<Faces>(file)) {
  size_ = unitsPerEm;
  lineHeight_ = lineTop + lineBottom;
}

Typeface::~Typeface() = default;

// The embedding level of each character of bidirectional text. A text with any left-to-right letter is laid
// out from left to right, even if it begins with a Hebrew or Arabic name.
static std::vector<FriBidiLevel> levelsOf(std::u32string_view text) {
  std::vector<FriBidiLevel> levels(text.size());
  constexpr char32_t firstBackwards = 0x590;
  if (std::ranges::all_of(text, [](char32_t code) { return code < firstBackwards; })) return levels;
  const auto* characters = reinterpret_cast<const FriBidiChar*>(text.data());
  const auto size = static_cast<FriBidiStrIndex>(text.size());
  std::vector<FriBidiCharType> types(text.size());
  std::vector<FriBidiBracketType> brackets(text.size());
  fribidi_get_bidi_types(characters, size, types.data());
  fribidi_get_bracket_types(characters, size, types.data(), brackets.data());
  FriBidiParType direction = holds(types, FRIBIDI_TYPE_LTR) ? FRIBIDI_PAR_LTR : FRIBIDI_PAR_ON;
  if (!fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), size, &direction, levels.data())) {
    throw std::bad_alloc();
  }
  return levels;
}

static bool isEmoji(char32_t code) {
  return (code >= 0x1F000 && code < 0x1FB00) || (code >= 0x2600 && code < 0x27C0);
}

// Whether this character belongs to the emoji before it. Families, skin colours and flags are several
// characters that are shown as one.
static bool continuesEmoji(std::u32string_view text, std::size_t at) {
  constexpr char32_t joiner = 0x200D;
  const auto isFlagLetter = [&](std::size_t i) { return text[i] >= 0x1F1E6 && text[i] <= 0x1F1FF; };
  std::size_t letters = 0;
  while (letters < at && isFlagLetter(at - 1 - letters)) ++letters;
  return at > 0 && (text[at - 1] == joiner || (text[at] >= 0x1F3FB && text[at] <= 0x1F3FF) ||
                    (isFlagLetter(at) && letters % 2 == 1));
}

Font::Line Typeface::layOut(std::u32string_view text) const {
  Line line;
  std::u32string shown(text);
  const std::vector<FriBidiLevel> levels = levelsOf(text);
  hb_unicode_funcs_t* const unicode = hb_unicode_funcs_get_default();
  std::size_t start = 0;
  const Face* face = nullptr;
  // Whether the latest emoji was replaced by a smiley. The rest of the emoji's characters are then hidden.
  bool smiles = false;
  hb_script_t script = HB_SCRIPT_COMMON;
  for (std::size_t i = 0; i < shown.size(); ++i) {
    if (shown[i] == '\t') shown[i] = ' ';
    // Accents and similar marks stay with their letter.
    hb_script_t itsScript = hb_unicode_script(unicode, shown[i]);
    const bool joins = face && itsScript == HB_SCRIPT_INHERITED;
    const Face* itsFace = joins ? face : faces_->find(shown[i]);
    const bool goesOn = isEmoji(text[i]) && continuesEmoji(text, i);
    if (!itsFace || (goesOn && smiles)) {
      constexpr char32_t smile = 0x263A, nothing = 0x200B;
      const Face* smiling = isEmoji(text[i]) ? faces_->find(smile) : nullptr;
      shown[i] = !smiling ? U'?' : goesOn ? nothing : smile;
      itsFace = smiling ? smiling : faces_->faces.front().get();
      smiles = smiling;
    } else if (!joins) {
      smiles = false;
    }
    if (itsScript == HB_SCRIPT_COMMON || itsScript == HB_SCRIPT_INHERITED) itsScript = script;
    if (i > start && (itsFace != face || levels[i] != levels[start] ||
                      (itsScript != script && script != HB_SCRIPT_COMMON))) {
      faces_->layOut(shown, start, i, *face, levels[start], line);
      start = i;
    }
    face = itsFace;
    script = itsScript;
  }
  if (face) faces_->layOut(shown, start, shown.size(), *face, levels[start], line);
  return line;
}

Rectangle Typeface::bounds(const Glyph& glyph) const {
  const auto& shape = *static_cast<const Shape*>(glyph.shape);
  hb_glyph_extents_t box{};
  hb_font_get_glyph_extents(shape.face.font, shape.index, &box);
  return {box.x_bearing / double{precision}, -box.y_bearing / double{precision},
          box.width / double{precision}, -box.height / double{precision}};
}

const Font::Image& Typeface::image(const Glyph& glyph, double pixels) const {
  const auto& shape = *static_cast<const Shape*>(glyph.shape);
  std::size_t step = 0;
  while (step + 1 < drawnSizes.size() && pixels * unitsPerEm > largestShare * drawnSizes[step]) ++step;
  if (!std::exchange(shape.isDrawn[step], true))
    shape.images[step] = shape.face.draw(shape.index, drawnSizes[step]);
  return shape.images[step];
}

}  // namespace runtime
