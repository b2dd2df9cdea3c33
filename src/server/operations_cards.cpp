#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/data/card_rules.h"
#include "lobby/data/clan.h"
#include "lobby/data/enums.h"
#include "runtime/text.h"
#include "server/trophies.h"

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static Record saveDecks(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  for (const char* number : {"1", "2", "3"}) {
    const Record& text = request[("deck_preset" + std::string(number)).c_str()];
    if (text.is_null()) continue;
    lobby::DeckPreset deck(rules.items);
    deck.deserialize(toText(text));
    for (const auto& [id, copies] : deck.allIds()) {
      const auto* card = rules.items.find<lobby::InventoryCardSKU>(id);
      demand(card && player.ownsCard(id), "a card that you don't own");
      demand(card->tier <= player.league() + 1, "a card of a higher league");
      demand(copies <= card->limit + player.itemNumber(id, "M"), "too many copies of a card");
    }
    demand(deck.unit_cards_num() <= lobby::DeckPreset::MAX_UNIT_CARDS &&
               deck.total_base_cards_num() <= lobby::DeckPreset::MAX_BASE_CARDS &&
               deck.special_cards_num() <= lobby::DeckPreset::MAX_EXTRA_SPECIAL_CARDS,
           "too many cards");
    player.user()["deck" + std::string(number)] = deck.serialize();
  }
  if (const Record& current = request["curr_deck_preset"]; !current.is_null()) {
    demand(toUnsigned(current) < 3, "no such deck");
    player.user()["curr_deck_preset"] = toUnsigned(current);
  }
  return Record::object();
}

static constexpr OperationRow cardRows[] = {
    {"deck.save", saveDecks},
};
const std::span<const OperationRow> cardOperations = cardRows;

}  // namespace server
