#include "battle/harness/server_emulator.h"

#include "battle/game.h"
#include "battle/mode.h"
#include "runtime/text.h"

namespace battle {

// The fields of a message, in the order in which they are sent
struct ServerEmulator::Message {
  std::string event{};
  unsigned turn = 0;
  std::string cardID{};
  unsigned cardIndex = 0;
  int cellID = 0;
  bool turnIsOver = false;
  std::string drawnCardID{}, passedCardID{};
  unsigned passedCardIndex = 0;
  std::string result{};
  int emote = 0;
};

ServerEmulator::ServerEmulator(Game& game, bridge::LobbyConnection& host) : game_(game), host_(host) {}

// Messages to the opponent's game

void ServerEmulator::SendToPeer(const Message& message) {
  const auto text = [](const std::string& value) { return value.empty() ? "null" : value; };
  const auto number = [](auto value) { return std::to_string(value); };
  game_.sendToPeer(
      runtime::join({text(message.event), number(message.turn), text(message.cardID),
                     number(message.cardIndex), number(message.cellID), message.turnIsOver ? "1" : "0",
                     text(message.drawnCardID), text(message.passedCardID), number(message.passedCardIndex),
                     text(message.result), number(message.emote)},
                    "|"));
}

void ServerEmulator::LoadingProcess_OnFinish(EventCallback events) {
  events_ = events;
  host_.LoadingProcess_OnFinish(std::move(events));
}

void ServerEmulator::MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) {
  answer(true);
  SendToPeer({.event = "enemy_turn",
              .turn = move.turn,
              .cardID = move.cardID,
              .cardIndex = move.cardIndex,
              .cellID = move.cellID,
              .turnIsOver = move.turnIsOver,
              .drawnCardID = move.drawnCardID});
}

void ServerEmulator::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  answer(true);
  SendToPeer({.event = "enemy_turn",
              .turn = pass.turn,
              .turnIsOver = pass.turnIsOver,
              .drawnCardID = pass.drawnCardID,
              .passedCardID = pass.cardID,
              .passedCardIndex = pass.cardIndex});
}

void ServerEmulator::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  const auto next = static_cast<unsigned>(game_.mode->turn + 1);
  answer(true);  // the mode starts the next turn in this call
  SendToPeer({.event = "enemy_skip", .turn = next});
}

// Sends the result to both players' games, to each from its own point of view.
void ServerEmulator::MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                                             AnswerCallback answer) {
  const auto resultOf = [](unsigned mine, unsigned theirs) {
    return mine == theirs  ? bridge::result::DRAW
           : mine > theirs ? bridge::result::VICTORY
                           : bridge::result::DEFEAT;
  };
  answer(true);
  SendToPeer({.event = "endgame", .result = resultOf(enemyHealth, myHealth)});
  game_.inNextFrame([this, result = resultOf(myHealth, enemyHealth)] { events_(bridge::Endgame{result}); });
}

void ServerEmulator::MultiplayerPvPSession_Chat(int emote) { SendToPeer({.event = "chat", .emote = emote}); }

void ServerEmulator::MultiplayerPvPSession_Retreat() {
  SendToPeer({.event = "endgame", .result = bridge::result::VICTORY});
}

// Messages from the opponent's game. The number of an emote is read from one field later than SendToPeer
// writes it.

void ServerEmulator::Send(const std::vector<std::string>& fields) {
  const std::string& kind = fields.at(0);
  const auto text = [&](std::size_t i) { return fields.at(i) == "null" ? "" : fields[i]; };
  const auto number = [&](std::size_t i) { return runtime::toInteger(std::string_view(fields.at(i))); };
  if (kind == "enemy_turn") {
    events_(bridge::EnemyTurn{.turn_index = number(1),
                              .card_id = text(2),
                              .card_index = number(3),
                              .cell_id = number(4),
                              .enemy_turn_is_over = number(5) > 0,
                              .fetched_card_id = text(6),
                              .pass_card_id = text(7),
                              .pass_card_index = number(8)});
    if (!text(9).empty()) events_(bridge::Endgame{text(9)});
  } else if (kind == "endgame") {
    events_(bridge::Endgame{text(9)});
  } else if (kind == "chat") {
    events_(bridge::Chat{number(11)});
  } else if (kind == "enemy_skip") {
    events_(bridge::EnemySkip{number(1)});
  }
}

}  // namespace battle
