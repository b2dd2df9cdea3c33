#include "runtime/system_fonts.h"

#include <stdexcept>

namespace runtime {

SystemFonts::~SystemFonts() {
  if (list_) FcFontSetDestroy(list_);
  if (fontconfig_) FcConfigDestroy(fontconfig_);
}

FontFile* SystemFonts::findWith(char32_t code) {
  const auto [entry, isNew] = found_.try_emplace(code);
  if (isNew) entry->second = search(code);  // slow, so the result is cached
  return entry->second;
}

// Lists the system's fonts in the order in which they are tried for missing characters.
void SystemFonts::list() {
  fontconfig_ = FcInitLoadConfigAndFonts();
  FcPattern* wantedFont =
      FcPatternBuild(/*pattern=*/nullptr, FC_FAMILY, FcTypeString, "sans-serif", FC_WEIGHT, FcTypeInteger,
                     FC_WEIGHT_DEMIBOLD, FC_OUTLINE, FcTypeBool, FcTrue, /*end=*/nullptr);
  FcConfigSubstitute(fontconfig_, wantedFont, FcMatchPattern);
  FcDefaultSubstitute(wantedFont);
  FcResult result;
  list_ = FcFontSort(fontconfig_, wantedFont, /*trim=*/FcTrue, /*characters=*/nullptr, &result);
  FcPatternDestroy(wantedFont);
}

// Whether the font has this character, and draws it in any size.
static bool canDraw(FcPattern* font, char32_t code) {
  FcCharSet* characters = nullptr;
  if (FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) != FcResultMatch) return false;
  if (!FcCharSetHasChar(characters, code)) return false;
  FcBool hasOutlines = FcFalse;
  if (FcPatternGetBool(font, FC_OUTLINE, 0, &hasOutlines) != FcResultMatch) return false;
  return hasOutlines;
}

// Opens the first font that has the character. Returns null if there is none.
FontFile* SystemFonts::search(char32_t code) {
  if (!fontconfig_) list();
  if (!list_) return nullptr;
  for (int i = 0; i < list_->nfont; ++i) {
    FcPattern* const font = list_->fonts[i];
    if (!canDraw(font, code)) continue;
    FontFile* const file = findOrOpen(font);
    if (file) return file;
  }
  return nullptr;
}

// Returns null if the font's file can't be read.
FontFile* SystemFonts::findOrOpen(FcPattern* font) {
  FcChar8* file = nullptr;
  int index = 0;  // of the font in its file
  if (FcPatternGetString(font, FC_FILE, 0, &file) != FcResultMatch) return nullptr;
  if (FcPatternGetInteger(font, FC_INDEX, 0, &index) != FcResultMatch) return nullptr;

  const std::string path = reinterpret_cast<const char*>(file);
  for (const auto& openedFont : opened_) {
    if (openedFont->path() == path && openedFont->index() == index) return openedFont.get();
  }
  try {
    opened_.push_back(std::make_unique<FontFile>(freeType_, path, index, /*isGameFont=*/false));
    return opened_.back().get();
  } catch (const std::runtime_error&) {  // FreeType can't read the file
    return nullptr;
  }
}

}  // namespace runtime
