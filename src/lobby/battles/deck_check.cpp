#include "lobby/battles/deck_check.h"

#include "lobby/client.h"

namespace lobby {

bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor) {
  const DeckPreset& deck = client.session->user.currentDeck();
  if (deck.complete()) return true;
  const core::Language& language = client.language;
  client.requests.showConfirmationBox(
      language.tr("КОЛОДА", "DECK"),
      language.tr("Для боя в колоде нужно %1, а у вас пока %2. Открыть редактор колоды?",
                  "You need a deck of %1 to fight, and have only %2. Open the Deck Editor?",
                  {language.trCount(DeckPreset::MAX_BASE_CARDS, {"карту", "карты", "карт"},
                                    {"card", "cards", "cards"}),
                   deck.total_base_cards_num()}),
      [&client, open_editor = std::move(open_editor)](bool yes) {
        if (!yes) return;
        if (open_editor) return open_editor();
        client.navigator.showDeck(DeckCategory::UNIT, /*on_close=*/{});
      });
  return false;
}

}  // namespace lobby
