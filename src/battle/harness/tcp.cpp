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

int number(const std::string& text) { return runtime::toInteger(std::string_view(text)); }

std::vector<std::string> ids(const std::string& text) {
  return text.empty() ? std::vector<std::string>() : split(text, ",");
}

Deal::Cards cards(const std::string& text) {
  const auto pieces = split(text, "|");
  if (pieces.size() != 2) throw std::runtime_error("deck and hand are needed");
  return {ids(pieces[0]), ids(pieces[1])};
}

}  // namespace

TCP::TCP(Game& game, std::uint16_t port, std::function<void(const Deal&)> dealt,
         std::function<void(const std::vector<std::string>&)> moved)
    : game_(game), client_(game.application, host, port), dealt_(std::move(dealt)), moved_(std::move(moved)) {
  runtime::Log& log = game.application.log;
  log.write("TCP: connecting to " + std::string(host) + ":" + std::to_string(port));
  client_.opened = [this, &log] {
    log.write("TCP: connected");
    Send("@подключился");
  };
  client_.received = [this](const std::string& bytes) { Arrived(bytes); };
  client_.closed = [&log](const std::string& reason) { log.write("TCP: " + reason); };
}

void TCP::Send(const std::string& text) {
  if (text.starts_with("null|")) return;
  if (Connected()) {
    client_.send(text + "\n");
  } else {
    game_.application.log.write("TCP: not connected, message dropped: " + text);
  }
}

// A relay may omit the line break. In this case a message ends when no more bytes arrive for 100 ms.
void TCP::Arrived(const std::string& bytes) {
  constexpr double silence = 100;
  partialMessage_ += bytes;
  for (std::size_t end; (end = partialMessage_.find('\n')) != std::string::npos && !game_.isDestroyed();) {
    const std::string message = partialMessage_.substr(0, end);
    partialMessage_.erase(0, end + 1);
    Recive(message);
  }
  messageTimeout_.cancel();
  if (partialMessage_.empty()) return;
  messageTimeout_ =
      runtime::DelayedCall(game_.timers, silence, [this] { Recive(std::exchange(partialMessage_, {})); });
}

void TCP::Recive(const std::string& message) {
  if (message.empty() || game_.isDestroyed()) return;
  try {
    if (message.find("COMMAND") == std::string::npos) {
      moved_(split(message, "|"));
    } else {
      Command(split(message, "*"));
    }
  } catch (const std::exception& error) {
    game_.application.log.write("TCP: " + std::string(error.what()) + ": " + message);
  }
}

void TCP::Command(const std::vector<std::string>& fields) {
  const std::string& kind = fields.at(1);
  if (kind == "T") {
    auto* toss = game_.gui.GetWindow<WindowTurnSelection>();
    if (toss) toss->SetTurnSide(number(fields.at(2)));
  } else if (kind == "DATA") {
    Deal deal;
    deal.cards = {cards(fields.at(2)), cards(fields.at(3))};
    deal.environment = fields.at(4);
    for (int i : {0, 1}) {
      deal.playerIDs[i] = static_cast<unsigned>(number(fields.at(5 + static_cast<std::size_t>(i))));
    }
    if (const auto dealt = std::exchange(dealt_, nullptr)) dealt(deal);
  } else if (kind == "DEBUGCARD") {
    DebugCard(fields);
  } else if (kind == "PREDEFINE") {
    PredefineCards(fields.at(3));
  }
}

// Called when the opponent's game has put a card into its hand. The fields are the card's id, the amount by
// which its corners are raised, whether it is skilled, and its index in the hand.
void TCP::DebugCard(const std::vector<std::string>& fields) {
  const CardInfo* info = game_.cards.find(fields.at(2));
  if (!info || !game_.gui.enemyHub) throw std::runtime_error("unknown card");
  UICardsHub& hand = *game_.gui.enemyHub;
  CardObject* old = hand.list.at(static_cast<std::size_t>(number(fields.at(5))));
  replaceCard(hand, *old, *info, number(fields.at(3)), fields.at(4) != "0");
}

// Called when the opponent's game has placed cards on the board. Each entry has id, cell, side and corners,
// from the opponent's point of view.
void TCP::PredefineCards(const std::string& entries) {
  for (const std::string& entry : split(entries, "@")) {
    const auto parts = split(entry, "&");
    const auto texts = split(parts.at(3), ",");
    Corners corners{};
    for (std::size_t i = 0; i < corners.size(); ++i) corners[i] = number(texts.at(i));
    PlacePredefined(game_, {parts[0], number(parts[1]), parts[2] == "0" ? 1 : 0, corners});
  }
}

}  // namespace battle
