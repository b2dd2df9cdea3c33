#include "runtime/typeface.h"

#include <fribidi.h>

#include <algorithm>
#include <new>
#include <stdexcept>
#include <vector>

#include "runtime/lists.h"
#include "runtime/system_fonts.h"

namespace runtime {

static std::shared_ptr<FT_LibraryRec_> startFreeType() {
  FT_Library library = nullptr;
  const FT_Error error = FT_Init_FreeType(&library);
  if (error) throw std::runtime_error("FreeType can't be initialized");
  return {library, FT_Done_FreeType};
}

Typeface::Typeface(const std::filesystem::path& file) {
  const auto freeType = startFreeType();
  gameFont_ = std::make_unique<FontFile>(freeType, file, /*index=*/0, /*isGameFont=*/true);
  systemFonts_ = std::make_unique<SystemFonts>(freeType);
  size_ = FontFile::unitsPerEm;
  constexpr double heightBelowBaseline = 265.5;
  lineHeight_ = FontFile::heightAboveBaseline + heightBelowBaseline;
}

Typeface::~Typeface() = default;

// Returns null if no font has the character.
const FontFile* Typeface::fontWith(char32_t code) const {
  return gameFont_->has(code) ? gameFont_.get() : systemFonts_->findWith(code);
}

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
Typeface::ShownText Typeface::chooseFonts(std::u32string_view text) const {
  ShownText shown{.characters = std::u32string(text), .fonts = {}};
  std::ranges::replace(shown.characters, U'\t', U' ');
  constexpr char32_t smiley = 0x263A;
  constexpr char32_t invisible = 0x200B;
  bool isEmojiReplaced = false;  // whether the latest emoji is shown as a smiley
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Accents and similar marks stay with their letter.
    const bool isMark = i > 0 && scriptOf(text[i]) == HB_SCRIPT_INHERITED;
    const FontFile* const font = isMark ? shown.fonts.back() : fontWith(shown.characters[i]);
    const bool isLaterPart = isEmoji(text[i]) && continuesEmoji(text, i);  // such as the woman
    const bool mustHide = isLaterPart && isEmojiReplaced;
    if (font && !mustHide) {
      shown.fonts.push_back(font);
      if (!isMark) isEmojiReplaced = false;  // marks belong to the emoji before them
      continue;
    }

    const FontFile* const smileyFont = isEmoji(text[i]) ? fontWith(smiley) : nullptr;
    isEmojiReplaced = smileyFont != nullptr;
    if (isEmojiReplaced) {
      shown.characters[i] = isLaterPart ? invisible : smiley;
      shown.fonts.push_back(smileyFont);
    } else {
      shown.characters[i] = U'?';
      shown.fonts.push_back(gameFont_.get());
    }
  }
  return shown;
}

// Divides the text into runs: successive characters with the same font, script and direction. HarfBuzz can
// only arrange one script at a time, which it recognises by itself.
Font::Line Typeface::layOut(std::u32string_view text) const {
  if (text.empty()) return {};
  const auto [shownText, fonts] = chooseFonts(text);
  const std::vector<FriBidiLevel> levels = levelsOf(text);

  Line line;
  std::size_t runStart = 0;
  hb_script_t runScript = HB_SCRIPT_COMMON;  // until the first character that belongs to a script
  for (std::size_t i = 0; i < text.size(); ++i) {
    hb_script_t script = scriptOf(text[i]);
    const bool hasOwnScript = script != HB_SCRIPT_COMMON && script != HB_SCRIPT_INHERITED;
    if (!hasOwnScript) script = runScript;  // for example a blank or an accent
    const bool isScriptNew = script != runScript && runScript != HB_SCRIPT_COMMON;
    const bool endsRun = fonts[i] != fonts[runStart] || levels[i] != levels[runStart] || isScriptNew;
    if (endsRun) {
      fonts[runStart]->addRun(shownText, runStart, i, levels[runStart], line);
      runStart = i;
    }
    runScript = script;
  }
  fonts[runStart]->addRun(shownText, runStart, shownText.size(), levels[runStart], line);
  return line;
}

Rectangle Typeface::bounds(const Glyph& glyph) const { return FontFile::bounds(glyph); }

const Font::Image& Typeface::image(const Glyph& glyph, double pixelsPerUnit) const {
  return FontFile::image(glyph, pixelsPerUnit);
}

}  // namespace runtime
