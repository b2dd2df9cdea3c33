#include "lobby/battles/deck_check.h"

#include "lobby/client.h"

namespace lobby {

// Asks whether to open the deck editor. `open_editor` then opens it; if that is empty, it is opened here.
static void offerEditor(Client& client, const std::string& question, std::function<void()> open_editor) {
  const auto on_answer = [&client, open_editor = std::move(open_editor)](bool yes) {
    if (!yes) return;
    if (open_editor) {
      open_editor();
    } else {
      client.navigator.showDeck(DeckCategory::UNIT, /*on_close=*/{});
    }
  };
  client.messages.showConfirmationBox(client.language.tr("КОЛОДА", "DECK"), question, on_answer);
}

bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor) {
  const DeckPreset& deck = client.session->user.currentDeck();
  if (deck.complete()) return true;
  const bool is_full = deck.total_base_cards_num() == DeckPreset::MAX_BASE_CARDS;
  if (is_full) return requireAllUnits(client, std::move(open_editor));  // other cards have taken their places

  const core::Language& language = client.language;
  const std::string required_cards = language.trCount(DeckPreset::MAX_BASE_CARDS, {"карту", "карты", "карт"},
                                                      {"card", "cards", "cards"});  // "32 cards"
  const std::string question =
      language.tr("Для боя в колоде нужно %1, а у вас пока %2. Открыть редактор колоды?",
                  "You need a deck of %1 to fight, and have only %2. Open the Deck Editor?",
                  {required_cards, deck.total_base_cards_num()});
  offerEditor(client, question, std::move(open_editor));
  return false;
}

bool requireAllUnits(Client& client, std::function<void()> open_editor) {
  const std::uint32_t units = client.session->user.currentDeck().unit_cards_num();
  if (units == DeckPreset::MAX_UNIT_CARDS) return true;

  const core::Language& language = client.language;
  const std::string required_units =
      language.trCount(DeckPreset::MAX_UNIT_CARDS, {"карту", "карты", "карт"},
                       {"unit card", "unit cards", "unit cards"});  // such as "20 unit cards"
  const std::string question = language.tr(
      "Для боя в колоде нужно %1 бойцов, а у вас пока %2. Открыть редактор колоды?",
      "You need a deck of %1 to fight, and have only %2. Open the Deck Editor?", {required_units, units});
  offerEditor(client, question, std::move(open_editor));
  return false;
}

}  // namespace lobby
