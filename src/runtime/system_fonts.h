// The fonts of the system.
#pragma once

#include <fontconfig/fontconfig.h>

#include <memory>
#include <unordered_map>
#include <vector>

#include "runtime/font_file.h"

namespace runtime {

// Finds fonts for the characters that the game's own font doesn't have. They are opened when they are needed.
class SystemFonts {
 public:
  explicit SystemFonts(std::shared_ptr<FT_LibraryRec_> freeType) : freeType_(std::move(freeType)) {}
  ~SystemFonts();
  SystemFonts(const SystemFonts&) = delete;

  FontFile* findWith(char32_t code);  // null if no font has the character

 private:
  FontFile* search(char32_t code);
  void list();
  FontFile* findOrOpen(FcPattern* font);

  const std::shared_ptr<FT_LibraryRec_> freeType_;
  FcConfig* fontconfig_ = nullptr;  // null until the first search
  FcFontSet* list_ = nullptr;       // the most similar to the game's own font first
  std::vector<std::unique_ptr<FontFile>> opened_;
  std::unordered_map<char32_t, FontFile*> found_;  // the results of `findWith`
};

}  // namespace runtime
