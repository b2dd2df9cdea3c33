#include "battle/harness/tcp.h"

#include <utility>

#include "battle/game.h"
#include "battle/harness/predefined_cards.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_debug_card_setter.h"
#include "battle/hud/window_turn_selection.h"
#include "runtime/text.h"

namespace battle {

static constexpr const char* host = "127.0.0.1";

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
      onMove_(runtime::split(message, "|"));
    } else {
      Command(runtime::split(message, "*"));
    }
  } catch (const std::exception& error) {
    game_.application.log.write("TCP: " + std::string(error.what()) + ": " + message);
  }
}

// Executes a command, such as "COMMAND*T*1". The fields from index 2 on depend on the kind.
void TCP::Command(const std::vector<std::string>& fields) {
  const std::string& kind = fields.at(1);
  if (kind == "T") {                                              // the side that has the first turn, 0 or 1
    auto* coinToss = game_.gui.GetWindow<WindowTurnSelection>();  // null if the coin toss is over
    if (coinToss) coinToss->SetTurnSide(runtime::toInteger(std::string_view(fields.at(2))));
  } else if (kind == "DATA") {  // the decks and hands of both players
    const Deal deal = readDeal(fields);
    const auto onDeal = std::exchange(onDeal_, nullptr);  // only the first deal starts the battle
    if (onDeal) onDeal(deal);
  } else if (kind == "DEBUGCARD") {
    ReplaceCardOfOpponent(game_, fields);
  } else if (kind == "PREDEFINE") {
    PlaceCardsOfOpponent(game_,
                         /*descriptions=*/fields.at(3));  // field 2 is the receiver, which is this game
  }
}

}  // namespace battle
