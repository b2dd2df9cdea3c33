/*
 * Turns the relay's DATA command, already split at "*", into a Deal. Within a field, "|" separates
 * deck from hand and "," separates the ids.
 */
#include "battle/harness/deal.h"

#include <stdexcept>

#include "runtime/record.h"
#include "runtime/text.h"

namespace battle {

// Splits a list of card ids, such as "c_red_pirate,d_red_flame".
static std::vector<std::string> splitIds(const std::string& text) {
  // An empty text means no cards, not one card with an empty id.
  if (text.empty()) return {};
  return runtime::split(text, ",");
}

// Reads the ids of deck and hand, such as "c_red_pirate,d_red_flame|c_blue_mermaid".
static Deal::Cards readDealtCards(const std::string& text) {
  const std::vector<std::string> lists = runtime::split(text, "|");
  if (lists.size() != 2) throw std::runtime_error("deck and hand are needed");
  return {.deck = splitIds(lists[0]), .hand = splitIds(lists[1])};
}

static unsigned readPlayerID(const std::string& text) {
  return static_cast<unsigned>(runtime::toInteger(std::string_view(text)));
}

// The enumerators are positions in the message: the player's cards are field 2, the opponent's ID
// is field 6. at() throws if the message is shorter.
Deal readDeal(const std::vector<std::string>& fields) {
  enum { COMMAND, KIND, PLAYERS_CARDS, OPPONENTS_CARDS, ENVIRONMENT, PLAYER_ID, OPPONENT_ID };
  return {.cards = {readDealtCards(fields.at(PLAYERS_CARDS)), readDealtCards(fields.at(OPPONENTS_CARDS))},
          .environment = fields.at(ENVIRONMENT),
          .playerIDs = {readPlayerID(fields.at(PLAYER_ID)), readPlayerID(fields.at(OPPONENT_ID))}};
}

}  // namespace battle
