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

static constexpr int unitsPerEm = 1000;
static constexpr int precision = 64;  // HarfBuzz returns integers, in fractions of a unit
// Of a line. They centre capitals in it.
static constexpr double heightAboveBaseline = 937.5, heightBelowBaseline = 265.5;
static constexpr double narrowing = 0.95;      // makes this typeface narrower, but not the system's fonts
static constexpr double boldNarrowing = 0.88;  // as `narrowing`, for its bold weight, which is wider

// Pixels per em at which glyphs are drawn. They are shown at 0.65 to 0.92 times that size, which keeps them
// sharp even at positions between two pixels of the screen.
static constexpr std::array drawnSizes{23, 32, 45, 64, 91, 128, 181, 256};
static constexpr double largestShownScale = 0.92;

struct Typeface::Shape {
  Shape(const Face& face, unsigned index) : face(face), index(index) {}

  const Face& face;
  const unsigned index;
  mutable std::array<Image, drawnSizes.size()> cachedImages{};  // by index in `drawnSizes`
  mutable std::array<bool, drawnSizes.size()> isCached{};
};

// By how much a font is made narrower.
static double widthFactorOf(FT_Face face, bool isGameFont) {
  if (!isGameFont) return 1;
  const bool isBold = face->style_flags & FT_STYLE_FLAG_BOLD;
  return isBold ? boldNarrowing : narrowing;
}

// A font file, opened in FreeType and in HarfBuzz.
struct Typeface::Face {
  Face(FT_Library library, const std::string& file, int index, bool isGameFont)
      : file(file), index(index), isGameFont(isGameFont) {
    const FT_Error error = FT_New_Face(library, file.c_str(), index, &face);
    if (error) throw std::runtime_error(file + ": not a font");

    hb_blob_t* const blob = hb_blob_create_from_file(file.c_str());
    const int indexInFile = index & 0xFFFF;  // the other bits select a variant of a variable font
    hb_face_t* const harfbuzzFace = hb_face_create(blob, static_cast<unsigned>(indexInFile));
    font = hb_font_create(harfbuzzFace);
    hb_face_destroy(harfbuzzFace);  // `font` still uses both
    hb_blob_destroy(blob);

    const double widthFactor = widthFactorOf(face, isGameFont);
    constexpr int scale = unitsPerEm * precision;  // HarfBuzz counts in fractions of a unit
    hb_font_set_scale(font, static_cast<int>(scale * widthFactor), scale);
    constexpr FT_Fixed one = 0x10000;  // FreeType's number for the factor 1
    FT_Matrix matrix{.xx = static_cast<FT_Fixed>(widthFactor * one), .xy = 0, .yx = 0, .yy = one};
    FT_Set_Transform(face, &matrix, /*delta=*/nullptr);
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
  const bool isGameFont;  // true for the game's typeface, false for the system's fonts
  FT_Face face = nullptr;
  hb_font_t* font = nullptr;
  mutable std::unordered_map<unsigned, Shape> shapes;
};

// Draws a glyph with `size` pixels per em. Returns an empty image if it has no visible pixels.
Font::Image Typeface::Face::draw(unsigned index, int size) const {
  FT_Set_Pixel_Sizes(face, /*width=*/0, static_cast<unsigned>(size));  // 0: the same as the height
  const FT_Error error = FT_Load_Glyph(face, index, FT_LOAD_RENDER | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP);
  if (error) return {};
  const FT_Bitmap& bitmap = face->glyph->bitmap;
  const int width = static_cast<int>(bitmap.width);
  const int height = static_cast<int>(bitmap.rows);
  if (width == 0 || height == 0 || bitmap.pixel_mode != FT_PIXEL_MODE_GRAY) return {};

  // A transparent border keeps the edges smooth at positions between two pixels of the screen.
  constexpr int margin = 1;
  const int fullWidth = width + 2 * margin;
  const int fullHeight = height + 2 * margin;
  const auto picture = std::make_shared<Picture>(fullWidth, fullHeight, /*fill=*/0x00FFFFFF);
  // The picture is white. Its alpha says how much of each pixel the glyph covers.
  for (int y = 0; y < height; ++y) {
    const unsigned char* alphas = bitmap.buffer + y * bitmap.pitch;
    Picture::Pixel* pixels = picture->pixels() + (y + margin) * fullWidth + margin;
    for (int x = 0; x < width; ++x) pixels[x] |= Picture::Pixel{alphas[x]} << 24;
  }

  const double unitsPerPixel = static_cast<double>(unitsPerEm) / size;
  const double pixelsPerUnit = 1 / unitsPerPixel;
  // FreeType measures the glyph's top from the baseline upwards.
  return {.texture = std::make_shared<Texture>(picture, /*scale=*/pixelsPerUnit),
          .x = (face->glyph->bitmap_left - margin) * unitsPerPixel,
          .y = -(face->glyph->bitmap_top + margin) * unitsPerPixel};
}

// The typeface itself, followed by those fonts of the system that have been needed.
struct Typeface::Faces {
  explicit Faces(const std::filesystem::path& file) {
    const FT_Error error = FT_Init_FreeType(&library);
    if (error) throw std::runtime_error("FreeType can't be initialized");
    faces.push_back(std::make_unique<Face>(library, file.c_str(), /*index=*/0, /*isGameFont=*/true));
  }
  ~Faces() {
    hb_buffer_destroy(buffer);
    faces.clear();  // before the library, which they still use
    if (systemFonts) FcFontSetDestroy(systemFonts);
    if (fontconfig) FcConfigDestroy(fontconfig);
    FT_Done_FreeType(library);
  }

  const Face* findFaceWith(char32_t code);  // null if no font has the character
  const Face* findSystemFaceWith(char32_t code);
  void listSystemFonts();
  const Face* findOrOpen(FcPattern* systemFont);  // null if the font's file can't be read
  struct ShownText {
    std::u32string characters;
    std::vector<const Face*> faces;  // the font of each character
  };
  ShownText chooseFaces(std::u32string_view text);
  void shapeText(std::u32string_view text, std::size_t start, std::size_t end, const Face& face,
                 bool isRightToLeft);
  void addRun(std::u32string_view text, std::size_t start, std::size_t end, const Face& face, int level,
              Line& line);

  FT_Library library = nullptr;
  std::vector<std::unique_ptr<Face>> faces;
  // Fonts for characters that the typeface lacks; null: no font has them.
  std::unordered_map<char32_t, const Face*> facesOfMissing;
  FcConfig* fontconfig = nullptr;
  FcFontSet* systemFonts = nullptr;  // the most similar first
  hb_buffer_t* buffer = hb_buffer_create();
};

const Typeface::Face* Typeface::Faces::findFaceWith(char32_t code) {
  const Face* const typeface = faces.front().get();
  if (typeface->has(code)) return typeface;

  const auto [entry, isNew] = facesOfMissing.try_emplace(code);
  if (isNew) entry->second = findSystemFaceWith(code);  // slow, so the result is cached
  return entry->second;
}

// Lists the system's fonts in the order in which they are tried for missing characters.
void Typeface::Faces::listSystemFonts() {
  fontconfig = FcInitLoadConfigAndFonts();
  FcPattern* wantedFont =
      FcPatternBuild(/*pattern=*/nullptr, FC_FAMILY, FcTypeString, "sans-serif", FC_WEIGHT, FcTypeInteger,
                     FC_WEIGHT_DEMIBOLD, FC_OUTLINE, FcTypeBool, FcTrue, /*end=*/nullptr);
  FcConfigSubstitute(fontconfig, wantedFont, FcMatchPattern);
  FcDefaultSubstitute(wantedFont);
  FcResult result;
  systemFonts = FcFontSort(fontconfig, wantedFont, /*trim=*/FcTrue, /*characters=*/nullptr, &result);
  FcPatternDestroy(wantedFont);
}

// Whether the font has this character, and draws it in any size.
static bool canDraw(FcPattern* systemFont, char32_t code) {
  FcCharSet* characters = nullptr;
  if (FcPatternGetCharSet(systemFont, FC_CHARSET, 0, &characters) != FcResultMatch) return false;
  if (!FcCharSetHasChar(characters, code)) return false;
  FcBool hasOutlines = FcFalse;
  if (FcPatternGetBool(systemFont, FC_OUTLINE, 0, &hasOutlines) != FcResultMatch) return false;
  return hasOutlines;
}

// Opens the first of the system's fonts that has the character. Returns null if there is none.
const Typeface::Face* Typeface::Faces::findSystemFaceWith(char32_t code) {
  if (!fontconfig) listSystemFonts();
  if (!systemFonts) return nullptr;
  for (int i = 0; i < systemFonts->nfont; ++i) {
    FcPattern* const systemFont = systemFonts->fonts[i];
    if (!canDraw(systemFont, code)) continue;
    const Face* const face = findOrOpen(systemFont);
    if (face) return face;
  }
  return nullptr;
}

const Typeface::Face* Typeface::Faces::findOrOpen(FcPattern* systemFont) {
  FcChar8* file = nullptr;
  int index = 0;  // of the font in its file
  if (FcPatternGetString(systemFont, FC_FILE, 0, &file) != FcResultMatch) return nullptr;
  if (FcPatternGetInteger(systemFont, FC_INDEX, 0, &index) != FcResultMatch) return nullptr;

  const std::string path = reinterpret_cast<const char*>(file);
  for (const auto& face : faces) {
    if (face->file == path && face->index == index) return face.get();
  }
  try {
    faces.push_back(std::make_unique<Face>(library, path, index, /*isGameFont=*/false));
    return faces.back().get();
  } catch (const std::runtime_error&) {  // FreeType can't read the file
    return nullptr;
  }
}

// Lets HarfBuzz arrange characters of the same font, script and direction. The result is in `buffer`.
void Typeface::Faces::shapeText(std::u32string_view text, std::size_t start, std::size_t end,
                                const Face& face, bool isRightToLeft) {
  constexpr unsigned on = 1, off = 0;
  constexpr unsigned first = HB_FEATURE_GLOBAL_START, last = HB_FEATURE_GLOBAL_END;  // the whole text
  static const hb_feature_t features[] = {
      {HB_TAG('l', 'n', 'u', 'm'), on, first, last},    // digits as high as capitals
      {HB_TAG('t', 'n', 'u', 'm'), on, first, last},    // digits of equal width
      {HB_TAG('l', 'i', 'g', 'a'), off, first, last},   // no ligatures
      {HB_TAG('c', 'a', 'l', 't'), off, first, last}};  // no shapes that depend on the neighbours
  hb_buffer_clear_contents(buffer);
  hb_buffer_add_utf32(buffer, reinterpret_cast<const std::uint32_t*>(text.data()),
                      static_cast<int>(text.size()), static_cast<unsigned>(start),
                      static_cast<int>(end - start));
  hb_buffer_set_direction(buffer, isRightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  hb_buffer_guess_segment_properties(buffer);                                 // recognises the script
  const std::size_t numFeatures = face.isGameFont ? std::size(features) : 0;  // the system's keep theirs
  hb_shape(face.font, buffer, features, numFeatures);
}

// Adds characters of the same font, script and direction to the line. `level` is their embedding level.
void Typeface::Faces::addRun(std::u32string_view text, std::size_t start, std::size_t end, const Face& face,
                             int level, Line& line) {
  const bool isRightToLeft = level % 2 == 1;
  shapeText(text, start, end, face, isRightToLeft);
  const auto inUnits = [](hb_position_t length) { return length / double{precision}; };

  unsigned numGlyphs = 0;
  const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &numGlyphs);
  const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &numGlyphs);
  const auto numClustersBefore = static_cast<std::ptrdiff_t>(line.clusters.size());
  for (unsigned i = 0; i < numGlyphs; ++i) {
    const bool beginsCluster = i == 0 || infos[i].cluster != infos[i - 1].cluster;
    if (beginsCluster) {
      line.clusters.push_back({.character = infos[i].cluster,
                               .advance = 0,
                               .level = level,
                               .firstGlyph = line.glyphs.size(),
                               .numGlyphs = 0});
    }
    Cluster& cluster = line.clusters.back();

    const unsigned index = infos[i].codepoint;  // despite its name, the number of a glyph in the font
    const auto [entry, isNew] = face.shapes.try_emplace(index, face, index);  // keeps an existing shape
    const Shape& shape = entry->second;
    // Relative to the cluster's left end and the line's top. HarfBuzz measures y from the baseline upwards.
    const double x = cluster.advance + inUnits(positions[i].x_offset);
    const double y = heightAboveBaseline - inUnits(positions[i].y_offset);
    line.glyphs.push_back({.shape = &shape, .x = x, .y = y});
    cluster.advance += inUnits(positions[i].x_advance);
    ++cluster.numGlyphs;
  }
  // HarfBuzz returns them from left to right, but a line needs them in the order of the text.
  if (isRightToLeft) std::reverse(line.clusters.begin() + numClustersBefore, line.clusters.end());
}

Typeface::Typeface(const std::filesystem::path& file) : faces_(std::make_unique<Faces>(file)) {
  size_ = unitsPerEm;
  lineHeight_ = heightAboveBaseline + heightBelowBaseline;
}

Typeface::~Typeface() = default;

// The embedding level of each character of bidirectional text. A text with any left-to-right letter is laid
// out from left to right, even if it begins with a Hebrew or Arabic name.
static std::vector<FriBidiLevel> levelsOf(std::u32string_view text) {
  std::vector<FriBidiLevel> levels(text.size());
  constexpr char32_t firstRightToLeft = 0x590;  // the first Hebrew character
  const auto isLeftToRight = [](char32_t code) { return code < firstRightToLeft; };
  if (std::ranges::all_of(text, isLeftToRight)) return levels;  // all of them are 0

  const auto* characters = reinterpret_cast<const FriBidiChar*>(text.data());
  const auto size = static_cast<FriBidiStrIndex>(text.size());
  std::vector<FriBidiCharType> types(text.size());
  std::vector<FriBidiBracketType> brackets(text.size());
  fribidi_get_bidi_types(characters, size, types.data());
  fribidi_get_bracket_types(characters, size, types.data(), brackets.data());

  FriBidiParType direction = FRIBIDI_PAR_ON;  // lets the library choose it
  const bool hasLeftToRightLetter = holds(types, FRIBIDI_TYPE_LTR);
  if (hasLeftToRightLetter) direction = FRIBIDI_PAR_LTR;
  const int numLevels =
      fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), size, &direction, levels.data());
  const bool hasFailed = numLevels == 0;  // most probably because memory is short
  if (hasFailed) throw std::bad_alloc();
  return levels;
}

static bool isEmoji(char32_t code) {
  return (code >= 0x1F000 && code < 0x1FB00) || (code >= 0x2600 && code < 0x27C0);
}

// Whether this character is a later part of an emoji. Families, skin colours and flags have several parts.
static bool continuesEmoji(std::u32string_view text, std::size_t index) {
  if (index == 0) return false;
  constexpr char32_t joiner = 0x200D;
  const bool isJoined = text[index - 1] == joiner;
  const bool isSkinColor = text[index] >= 0x1F3FB && text[index] <= 0x1F3FF;
  if (isJoined || isSkinColor) return true;

  // A flag consists of two letters. If several flags follow each other, this may be the first or second one.
  const auto isFlagLetter = [&](std::size_t i) { return text[i] >= 0x1F1E6 && text[i] <= 0x1F1FF; };
  if (!isFlagLetter(index)) return false;
  std::size_t firstLetter = index;
  while (firstLetter > 0 && isFlagLetter(firstLetter - 1)) --firstLetter;
  const std::size_t numLettersBefore = index - firstLetter;
  return numLettersBefore % 2 == 1;
}

static hb_script_t scriptOf(char32_t code) { return hb_unicode_script(hb_unicode_funcs_get_default(), code); }

// Returns the text as it is shown, with the font of each character. Characters that no font has are replaced:
// emojis by a smiley, others by a question mark. An emoji may have several parts, such as a man, a woman and
// a girl for a family. If a smiley replaces the first part, the others are hidden.
Typeface::Faces::ShownText Typeface::Faces::chooseFaces(std::u32string_view text) {
  ShownText shown{.characters = std::u32string(text), .faces = {}};
  std::ranges::replace(shown.characters, U'\t', U' ');
  constexpr char32_t smiley = 0x263A;
  constexpr char32_t invisible = 0x200B;
  bool isEmojiReplaced = false;  // whether the latest emoji is shown as a smiley
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Accents and similar marks stay with their letter.
    const bool isMark = i > 0 && scriptOf(text[i]) == HB_SCRIPT_INHERITED;
    const Face* const face = isMark ? shown.faces.back() : findFaceWith(shown.characters[i]);
    const bool isLaterPart = isEmoji(text[i]) && continuesEmoji(text, i);  // such as the woman
    const bool mustHide = isLaterPart && isEmojiReplaced;
    if (face && !mustHide) {
      shown.faces.push_back(face);
      if (!isMark) isEmojiReplaced = false;  // marks belong to the emoji before them
      continue;
    }

    const Face* const smileyFace = isEmoji(text[i]) ? findFaceWith(smiley) : nullptr;
    isEmojiReplaced = smileyFace != nullptr;
    if (isEmojiReplaced) {
      shown.characters[i] = isLaterPart ? invisible : smiley;
      shown.faces.push_back(smileyFace);
    } else {
      shown.characters[i] = U'?';
      shown.faces.push_back(faces.front().get());  // the game's own font
    }
  }
  return shown;
}

// Divides the text into runs: successive characters with the same font, script and direction. HarfBuzz can
// only arrange one script at a time, which it recognises by itself.
Font::Line Typeface::layOut(std::u32string_view text) const {
  if (text.empty()) return {};
  const auto [shownText, faces] = faces_->chooseFaces(text);
  const std::vector<FriBidiLevel> levels = levelsOf(text);

  Line line;
  std::size_t runStart = 0;
  hb_script_t runScript = HB_SCRIPT_COMMON;  // until the first character that belongs to a script
  for (std::size_t i = 0; i < text.size(); ++i) {
    hb_script_t script = scriptOf(text[i]);
    const bool hasOwnScript = script != HB_SCRIPT_COMMON && script != HB_SCRIPT_INHERITED;
    if (!hasOwnScript) script = runScript;  // for example a blank or an accent
    const bool isScriptNew = script != runScript && runScript != HB_SCRIPT_COMMON;
    const bool endsRun = faces[i] != faces[runStart] || levels[i] != levels[runStart] || isScriptNew;
    if (endsRun) {
      faces_->addRun(shownText, runStart, i, *faces[runStart], levels[runStart], line);
      runStart = i;
    }
    runScript = script;
  }
  faces_->addRun(shownText, runStart, shownText.size(), *faces[runStart], levels[runStart], line);
  return line;
}

Rectangle Typeface::bounds(const Glyph& glyph) const {
  const auto& shape = *static_cast<const Shape*>(glyph.shape);
  hb_glyph_extents_t box{};
  hb_font_get_glyph_extents(shape.face.font, shape.index, &box);
  // HarfBuzz's y axis points up: `y_bearing` is the height of the upper edge, and `height` is negative.
  return {.x = box.x_bearing / double{precision},
          .y = -box.y_bearing / double{precision},
          .width = box.width / double{precision},
          .height = -box.height / double{precision}};
}

// Returns a picture of the glyph, which is drawn when it is first needed in this size.
const Font::Image& Typeface::image(const Glyph& glyph, double pixelsPerUnit) const {
  const auto& shape = *static_cast<const Shape*>(glyph.shape);
  const double pixelsPerEm = pixelsPerUnit * unitsPerEm;
  // Chooses the smallest size that looks sharp when it is shown, otherwise the largest one.
  constexpr std::size_t largest = drawnSizes.size() - 1;
  std::size_t i = 0;
  while (i < largest && pixelsPerEm > largestShownScale * drawnSizes[i]) ++i;

  if (!shape.isCached[i]) {
    shape.isCached[i] = true;
    shape.cachedImages[i] = shape.face.draw(shape.index, drawnSizes[i]);
  }
  return shape.cachedImages[i];
}

}  // namespace runtime
