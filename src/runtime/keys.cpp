#include "runtime/keys.h"

#include <SDL.h>

#include <cctype>
#include <string_view>

#include "runtime/text.h"

namespace runtime {

std::string keyName(int code) {
  if (code == keyBack) return "BACK";
  std::string name;
  // SDL's names are written as one word, such as "PageDown".
  for (const char character : std::string_view(SDL_GetKeyName(code))) {
    const bool followsSmallLetter = !name.empty() && std::islower(name.back());
    const bool beginsWord = std::isupper(character) && followsSmallLetter;
    if (beginsWord) name += ' ';
    name += character;
  }
  return toUpper(name);
}

}  // namespace runtime
