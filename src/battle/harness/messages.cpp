/*
 * Converts between the harness's text messages and the structs that the battle works with.
 * Outgoing events start as a full row of neutral fields, in which each messageFor overwrites just
 * the ones that its event uses. Incoming events are read by the same positions, except for the
 * emote, which the relay shifts. Missing fields throw, and Harness::Receive catches and logs that.
 */
#include "battle/harness/messages.h"

#include <stdexcept>

#include "runtime/record.h"
#include "runtime/text.h"

namespace battle {

namespace {

using Fields = std::vector<std::string>;

int toNumber(const std::string& text) { return runtime::toInteger(std::string_view(text)); }

// Splits a list of cards, such as "c_red_pirate,d_red_flame".
std::vector<std::string> splitCards(const std::string& text) {
  // An empty deck or hand gives an empty list instead of a card without an id.
  if (text.empty()) return {};
  return runtime::split(text, ",");
}

// Reads the cards of deck and hand, such as "c_red_pirate,d_red_flame|c_blue_mermaid".
Deal::Cards readDealtCards(const std::string& text) {
  const std::vector<std::string> lists = runtime::split(text, "|");
  // Must come before the accesses to lists[0] and lists[1], which aren't checked themselves.
  if (lists.size() != 2) throw std::runtime_error("deck and hand are needed");
  return {.deck = splitCards(lists[0]), .hand = splitCards(lists[1])};
}

// The fields of an event's message, such as "enemy_turn|3|c_red_pirate|2|14|1|null|null|0|null|0"
enum EventField {
  // The values count from 0 and must match the order in fieldsOf. The example above reads as turn
  // 3, card index 2, cell 14, and a turn that is over.
  EVENT,
  TURN,
  CARD,
  CARD_INDEX,
  CELL,
  IS_TURN_OVER,
  DRAWN_CARD,
  PASSED_CARD,
  PASSED_CARD_INDEX,
  RESULT,
  // Field 10 when sent, the last one that fieldsOf fills; with the relay's extra field it arrives
  // as field 11.
  EMOTE,
  RECEIVED_EMOTE  // where the emote arrives, because the relay inserts an unused field before it
};

// Returns the fields of an event without any details.
Fields fieldsOf(const std::string& event) {
  return {event, "0", "null", "0", "0", "0", "null", "null", "0", "null", "0"};
}

// Empty texts are "null" in messages.
std::string textOrNull(const std::string& text) { return text.empty() ? "null" : text; }
// Reverses textOrNull, so an empty id survives the round trip: "" is sent as "null" and read as ""
// again.
std::string textOf(const std::string& field) { return field == "null" ? "" : field; }

}  // namespace

// Here "|" separates deck from hand inside one field, since commands are split at "*" first. The
// cards are fields 2 and 3, the IDs fields 5 and 6.
Deal readDeal(const std::vector<std::string>& commandFields) {
  enum { COMMAND, KIND, PLAYERS_CARDS, OPPONENTS_CARDS, ENVIRONMENT, PLAYER_ID, OPPONENT_ID };
  const auto field = [&](std::size_t index) { return commandFields.at(index); };
  const auto playerID = [&](std::size_t index) { return static_cast<unsigned>(toNumber(field(index))); };
  return {.cards = {readDealtCards(field(PLAYERS_CARDS)), readDealtCards(field(OPPONENTS_CARDS))},
          .environment = field(ENVIRONMENT),
          .playerIDs = {playerID(PLAYER_ID), playerID(OPPONENT_ID)}};
}

// RESULT keeps its "null", so a turn written here is read back as a single event.
std::string messageFor(const bridge::EnemyTurn& turn) {
  Fields fields = fieldsOf("enemy_turn");
  fields[TURN] = std::to_string(turn.turnIndex);
  fields[CARD] = textOrNull(turn.card_id);
  fields[CARD_INDEX] = std::to_string(turn.card_index);
  fields[CELL] = std::to_string(turn.cell_id);
  fields[IS_TURN_OVER] = turn.enemyTurnIsOver ? "1" : "0";
  fields[DRAWN_CARD] = textOrNull(turn.fetched_card_id);
  fields[PASSED_CARD] = textOrNull(turn.passCardId);
  fields[PASSED_CARD_INDEX] = std::to_string(turn.passCardIndex);
  return runtime::join(fields, "|");
}

std::string messageFor(const bridge::EnemySkip& skip) {
  Fields fields = fieldsOf("enemy_skip");
  fields[TURN] = std::to_string(skip.turnIndex);
  return runtime::join(fields, "|");
}

std::string messageFor(const bridge::Endgame& end) {
  Fields fields = fieldsOf("endgame");
  fields[RESULT] = textOrNull(end.type);
  return runtime::join(fields, "|");
}

std::string messageFor(const bridge::Chat& chat) {
  Fields fields = fieldsOf("chat");
  fields[EMOTE] = std::to_string(chat.smileId);
  return runtime::join(fields, "|");
}

// The order of the result matters, because the harness passes the events on one by one: a turn
// comes before the end of the duel that it brings.
std::vector<bridge::Event> readEvents(const std::string& message) {
  const Fields fields = runtime::split(message, "|");
  const auto text = [&](EventField field) { return textOf(fields.at(field)); };
  const auto number = [&](EventField field) { return toNumber(fields.at(field)); };

  const std::string event = text(EVENT);
  if (event == "endgame") return {bridge::Endgame{text(RESULT)}};
  if (event == "chat") return {bridge::Chat{number(RECEIVED_EMOTE)}};
  if (event == "enemy_skip") return {bridge::EnemySkip{number(TURN)}};
  // Gives no events, so the harness ignores the message without logging an error.
  if (event != "enemy_turn") return {};  // an unknown event

  std::vector<bridge::Event> events{bridge::EnemyTurn{.turnIndex = number(TURN),
                                                      .card_id = text(CARD),
                                                      .card_index = number(CARD_INDEX),
                                                      .cell_id = number(CELL),
                                                      .enemyTurnIsOver = number(IS_TURN_OVER) > 0,
                                                      .fetched_card_id = text(DRAWN_CARD),
                                                      .passCardId = text(PASSED_CARD),
                                                      .passCardIndex = number(PASSED_CARD_INDEX)}};
  // The size is tested first because at() would throw for a turn that ends before field 9. Such a
  // turn is valid and has no result.
  const bool hasResult = fields.size() > RESULT && !text(RESULT).empty();
  if (hasResult) events.push_back(bridge::Endgame{text(RESULT)});
  return events;
}

}  // namespace battle
