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

// Sends a message such as "enemy_turn|3|c_red_pirate|2|14|1|null|null|0|null|0".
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
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "enemy_turn",
              .turn = move.turn,
              .cardID = move.cardID,
              .cardIndex = move.cardIndex,
              .cellID = move.cellID,
              .turnIsOver = move.turnIsOver,
              .drawnCardID = move.drawnCardID});
}

void ServerEmulator::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "enemy_turn",
              .turn = pass.turn,
              .turnIsOver = pass.turnIsOver,
              .drawnCardID = pass.drawnCardID,
              .passedCardID = pass.cardID,
              .passedCardIndex = pass.cardIndex});
}

void ServerEmulator::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  // Calculated first, because the mode already starts the next turn when it gets the answer.
  const auto nextTurn = static_cast<unsigned>(game_.mode->turn + 1);
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "enemy_skip", .turn = nextTurn});
}

// Sends the result to both players' games, to each from its own point of view.
void ServerEmulator::MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                                             AnswerCallback answer) {
  std::string myResult = bridge::result::DRAW, enemyResult = bridge::result::DRAW;
  if (myHealth != enemyHealth) {
    const bool hasWon = myHealth > enemyHealth;
    myResult = hasWon ? bridge::result::VICTORY : bridge::result::DEFEAT;
    enemyResult = hasWon ? bridge::result::DEFEAT : bridge::result::VICTORY;
  }
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "endgame", .result = enemyResult});
  game_.inNextFrame([this, myResult] { events_(bridge::Endgame{myResult}); });
}

void ServerEmulator::MultiplayerPvPSession_Chat(int emote) { SendToPeer({.event = "chat", .emote = emote}); }

void ServerEmulator::MultiplayerPvPSession_Retreat() {
  SendToPeer({.event = "endgame", .result = bridge::result::VICTORY});
}

// Messages from the opponent's game

// Handles the fields of a message such as "chat|0|null|0|0|0|null|null|0|null|0|3", which shows emote 3.
void ServerEmulator::Send(const std::vector<std::string>& fields) {
  enum { EVENT, TURN, CARD, CARD_INDEX, CELL, IS_OVER, DRAWN_CARD, PASSED_CARD, PASSED_INDEX, RESULT };
  constexpr std::size_t EMOTE = 11;  // after an unused field, which the relay inserts
  const std::string& event = fields.at(EVENT);
  const auto text = [&](std::size_t field) { return fields.at(field) == "null" ? "" : fields[field]; };
  const auto number = [&](std::size_t field) {
    return runtime::toInteger(std::string_view(fields.at(field)));
  };
  if (event == "enemy_turn") {
    events_(bridge::EnemyTurn{.turn_index = number(TURN),
                              .card_id = text(CARD),
                              .card_index = number(CARD_INDEX),
                              .cell_id = number(CELL),
                              .enemy_turn_is_over = number(IS_OVER) > 0,
                              .fetched_card_id = text(DRAWN_CARD),
                              .pass_card_id = text(PASSED_CARD),
                              .pass_card_index = number(PASSED_INDEX)});
    if (!text(RESULT).empty()) events_(bridge::Endgame{text(RESULT)});
  } else if (event == "endgame") {
    events_(bridge::Endgame{text(RESULT)});
  } else if (event == "chat") {
    events_(bridge::Chat{number(EMOTE)});
  } else if (event == "enemy_skip") {
    events_(bridge::EnemySkip{number(TURN)});
  }
}

}  // namespace battle
