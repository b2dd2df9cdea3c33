#include "battle/harness/tcp.h"

#include <stdexcept>
#include <utility>

#include "battle/game.h"
#include "battle/harness/predefined_cards.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_debug_card_setter.h"
#include "battle/hud/window_turn_selection.h"
#include "runtime/text.h"

namespace battle {

namespace {

using runtime::split;
constexpr const char* host = "127.0.0.1";

int parseInteger(const std::string& text) { return runtime::toInteger(std::string_view(text)); }

// Splits a list of card ids, such as "c_red_pirate,d_red_flame".
std::vector<std::string> splitIds(const std::string& text) {
  if (text.empty()) return {};
  return split(text, ",");
}

// Reads the ids of deck and hand, such as "c_red_pirate,d_red_flame|c_blue_mermaid".
Deal::Cards readCards(const std::string& text) {
  const std::vector<std::string> lists = split(text, "|");
  if (lists.size() != 2) throw std::runtime_error("deck and hand are needed");
  return {.deck = splitIds(lists[0]), .hand = splitIds(lists[1])};
}

}  // namespace

TCP::TCP(Game& game, std::uint16_t port, std::function<void(const Deal&)> onDeal,
         std::function<void(const std::vector<std::string>&)> onMove)
    : game_(game),
      client_(game.application, host, port),
      onDeal_(std::move(onDeal)),
      onMove_(std::move(onMove)) {
  runtime::Log& log = game.application.log;
  log.write("TCP: connecting to " + std::string(host) + ":" + std::to_string(port));

  client_.opened = [this, &log] {
    log.write("TCP: connected");
    // "Connected" in Russian. The relay deals the cards when it has received this from both games.
    Send("@подключился");
  };
  client_.received = [this](const std::string& bytes) { Arrived(bytes); };
  client_.closed = [&log](const std::string& reason) { log.write("TCP: " + reason); };
}

void TCP::Send(const std::string& text) {
  const bool hasEvent = !text.starts_with("null|");
  if (!hasEvent) return;

  if (Connected()) {
    client_.send(text + "\n");
  } else {
    game_.application.log.write("TCP: not connected, message dropped: " + text);
  }
}

// Called when bytes have arrived. They may be a part of a message, or several messages at once.
void TCP::Arrived(const std::string& bytes) {
  partialMessage_ += bytes;
  std::size_t end = partialMessage_.find('\n');
  while (end != std::string::npos && !game_.isDestroyed()) {
    const std::string message = partialMessage_.substr(0, end);
    partialMessage_.erase(0, end + 1);  // also removes the line break
    Recive(message);
    end = partialMessage_.find('\n');
  }

  // A relay may omit the line break. In this case a message ends when no more bytes arrive for 100 ms.
  messageTimeout_.cancel();
  if (partialMessage_.empty()) return;
  constexpr double silence = 100;  // milliseconds
  const auto endMessage = [this] {
    const std::string message = std::exchange(partialMessage_, {});
    Recive(message);
  };
  messageTimeout_ = runtime::DelayedCall(game_.timers, silence, endMessage);
}

// Handles a complete message: a move of the opponent, or a command. Invalid ones are logged.
void TCP::Recive(const std::string& message) {
  if (message.empty() || game_.isDestroyed()) return;
  try {
    const bool isMove = message.find("COMMAND") == std::string::npos;
    if (isMove) {
      onMove_(split(message, "|"));
    } else {
      Command(split(message, "*"));
    }
  } catch (const std::exception& error) {
    game_.application.log.write("TCP: " + std::string(error.what()) + ": " + message);
  }
}

// Executes a command from the relay, such as "COMMAND*T*1". The fields from index 2 on depend on the kind.
void TCP::Command(const std::vector<std::string>& fields) {
  const std::string& kind = fields.at(1);
  if (kind == "T") {                                              // the side that has the first turn, 0 or 1
    auto* coinToss = game_.gui.GetWindow<WindowTurnSelection>();  // null if the coin toss is over
    if (coinToss) coinToss->SetTurnSide(parseInteger(fields.at(2)));
  } else if (kind == "DATA") {  // the decks and hands of both players
    TakeDeal(fields);
  } else if (kind == "DEBUGCARD") {  // a card that replaces one in the opponent's hand
    DebugCard(fields);
  } else if (kind == "PREDEFINE") {  // such as "COMMAND*PREDEFINE*1*c_red_pirate&4&0&3,5,2,4"
    PredefineCards(fields.at(3));    // field 2 is the receiver, which is this game
  }
}

// The fields are the player's cards, the opponent's cards, the board's surroundings and both players' ids.
void TCP::TakeDeal(const std::vector<std::string>& fields) {
  Deal deal;
  deal.cards[0] = readCards(fields.at(2));
  deal.cards[1] = readCards(fields.at(3));
  deal.environment = fields.at(4);
  deal.playerIDs[0] = static_cast<unsigned>(parseInteger(fields.at(5)));
  deal.playerIDs[1] = static_cast<unsigned>(parseInteger(fields.at(6)));

  const auto onDeal = std::exchange(onDeal_, nullptr);  // only the first deal starts the battle
  if (onDeal) onDeal(deal);
}

// Replaces a card in the opponent's hand. The fields are those of "COMMAND*DEBUGCARD*c_red_pirate*2*1*3".
void TCP::DebugCard(const std::vector<std::string>& fields) {
  enum { COMMAND, KIND, CARD, RAISE_OF_CORNERS, IS_SKILLED, HAND_INDEX };
  const CardInfo* newCard = game_.cards.find(fields.at(CARD));
  if (!newCard || !game_.gui.enemyHub) throw std::runtime_error("unknown card");
  const int raise = parseInteger(fields.at(RAISE_OF_CORNERS));
  const bool isSkilled = fields.at(IS_SKILLED) != "0";
  const auto index = static_cast<std::size_t>(parseInteger(fields.at(HAND_INDEX)));

  UICardsHub& hand = *game_.gui.enemyHub;
  CardObject* oldCard = hand.list.at(index);  // throws if there is no such card
  replaceCard(hand, *oldCard, *newCard, raise, isSkilled);
}

// Called when the opponent's game has placed cards on the board. The entries are described from the
// opponent's point of view, such as "c_red_pirate&4&0&3,5,2,4": id, cell, side and corners.
void TCP::PredefineCards(const std::string& entries) {
  for (const std::string& entry : split(entries, "@")) {
    const std::vector<std::string> parts = split(entry, "&");
    const std::vector<std::string> values = split(parts.at(3), ",");
    Corners corners{};
    for (std::size_t i = 0; i < corners.size(); ++i) corners[i] = parseInteger(values.at(i));

    const int cell = parseInteger(parts[1]);
    const int team = parts[2] == "0" ? 1 : 0;  // the opponent's side 0 is side 1 here
    PlacePredefined(game_, {.cardID = parts[0], .cell = cell, .team = team, .corners = corners});
  }
}

}  // namespace battle
