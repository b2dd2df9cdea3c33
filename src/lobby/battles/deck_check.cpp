#include "lobby/battles/deck_check.h"

#include "lobby/client.h"

namespace lobby {

// Tells the player that the current deck only has `count` of the required cards, such as "20 unit cards", and
// asks whether to open the deck editor. `open_editor` then opens it; if that is empty, it is opened here.
static void offerEditor(Client& client, std::uint32_t count, const std::string& required_cards,
                        std::function<void()> open_editor) {
  const auto on_answer = [&client, open_editor = std::move(open_editor)](bool yes) {
    if (!yes) return;
    if (open_editor) {
      open_editor();
    } else {
      client.navigator.showDeck(DeckCategory::UNIT, /*on_close=*/{});
    }
  };
  const core::Language& language = client.language;
  const std::uint32_t deck_number = client.session->user.currentDeckIndex() + 1;
  const std::string question =
      language.tr("В колоде №%1 пока %2 из %3, нужных для боя. Открыть редактор колоды?",
                  "Deck %1 has only %2 of the %3 that a battle takes. Open the Deck Editor?",
                  {deck_number, count, required_cards});
  client.messages.showConfirmationBox(language.tr("КОЛОДА", "DECK"), question, on_answer);
}

bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor) {
  const DeckPreset& deck = client.session->user.currentDeck();
  if (deck.complete()) return true;
  const bool lacks_room_for_units = deck.support_cards_num() > DeckPreset::MAX_SUPPORT_CARDS;
  if (lacks_room_for_units) return requireAllUnits(client, std::move(open_editor));

  const std::string required_cards = client.language.tr("%1 карт", "%1 cards", {DeckPreset::MAX_BASE_CARDS});
  offerEditor(client, deck.total_base_cards_num(), required_cards, std::move(open_editor));
  return false;
}

bool requireAllUnits(Client& client, std::function<void()> open_editor) {
  const std::uint32_t units = client.session->user.currentDeck().unit_cards_num();
  if (units == DeckPreset::MAX_UNIT_CARDS) return true;

  const std::string required_units =
      client.language.tr("%1 бойцов", "%1 unit cards", {DeckPreset::MAX_UNIT_CARDS});
  offerEditor(client, units, required_units, std::move(open_editor));
  return false;
}

}  // namespace lobby
