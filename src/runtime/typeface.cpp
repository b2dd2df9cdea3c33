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
  lineHeight_ = FontFile::heightAboveBaseline + FontFile::heightBelowBaseline;
}

Typeface::~Typeface() = default;

// Returns null if no font has the character.
FontFile* Typeface::fontWith(char32_t code) const {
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

static constexpr char32_t smiley = 0x263A;

// Returns what is shown for a character that no font has: a smiley for emojis, a question mark for others.
Typeface::ShownCharacter Typeface::replacementFor(char32_t missing) const {
  FontFile* const smileyFont = isEmoji(missing) ? fontWith(smiley) : nullptr;
  if (smileyFont) return {.code = smiley, .font = smileyFont};
  return {.code = U'?', .font = gameFont_.get()};
}

// Returns the text as it is shown, with the font of each character. An emoji may have several parts, such as
// a man, a woman and a girl for a family. If a smiley replaces one of them, the parts after it are hidden.
Typeface::ShownText Typeface::chooseFonts(std::u32string_view text) const {
  ShownText shown;
  bool isEmojiReplaced = false;  // whether the latest emoji is shown as a smiley
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool isMark = i > 0 && scriptOf(text[i]) == HB_SCRIPT_INHERITED;
    if (isMark) {  // accents and similar marks stay with the character before them
      shown.characters.push_back(text[i]);
      shown.fonts.push_back(shown.fonts.back());
      continue;
    }

    const bool isLaterPart = isEmoji(text[i]) && continuesEmoji(text, i);  // such as the woman
    const bool isHidden = isLaterPart && isEmojiReplaced;
    const char32_t code = text[i] == U'\t' ? U' ' : text[i];
    ShownCharacter character{.code = code, .font = fontWith(code)};
    const bool isReplaced = isHidden || !character.font;
    if (isReplaced) character = replacementFor(code);
    isEmojiReplaced = isReplaced && character.code == smiley;
    constexpr char32_t invisible = 0x200B;
    if (isLaterPart && isEmojiReplaced) character.code = invisible;  // one smiley is enough
    shown.characters.push_back(character.code);
    shown.fonts.push_back(character.font);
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

}  // namespace runtime
