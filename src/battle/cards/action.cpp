#include "battle/cards/action.h"

#include "runtime/text.h"

namespace battle {

bool Action::Equal(const std::string& cardID, const std::string& word) {
  const auto pieces = runtime::split(cardID, "_");
  return pieces.size() > 2 && pieces[2] == word;
}

}  // namespace battle
