#include "battle/cards/action.h"

#include "runtime/text.h"

namespace battle {

bool Action::Equal(const std::string& cardID, const std::string& word) {
  const auto partsOfID = runtime::split(cardID, "_");
  const bool hasThirdPart = partsOfID.size() > 2;
  return hasThirdPart && partsOfID[2] == word;
}

}  // namespace battle
