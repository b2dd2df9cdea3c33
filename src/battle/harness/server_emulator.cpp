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
  const auto textOrNull = [](const std::string& text) { return text.empty() ? "null" : text; };
  const std::vector<std::string> fields{
      textOrNull(message.event),
      std::to_string(message.turn),
      textOrNull(message.cardID),
      std::to_string(message.cardIndex),
      std::to_string(message.cellID),
      message.turnIsOver ? "1" : "0",
      textOrNull(message.drawnCardID),
      textOrNull(message.passedCardID),
      std::to_string(message.passedCardIndex),
      textOrNull(message.result),
      std::to_string(message.emote),
  };
  game_.sendToPeer(runtime::join(fields, "|"));
}

// Called when this game is ready. `events` is the battle's function for events of the opponent.
void ServerEmulator::LoadingProcess_OnFinish(EventCallback events) {
  events_ = events;
  host_.LoadingProcess_OnFinish(std::move(events));
}

// Called when the player has played a card.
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

// Called when the player passes, which replaces a card of the hand.
void ServerEmulator::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "enemy_turn",
              .turn = pass.turn,
              .turnIsOver = pass.turnIsOver,
              .drawnCardID = pass.drawnCardID,
              .passedCardID = pass.cardID,
              .passedCardIndex = pass.cardIndex});
}

// Called when the player's time is over.
void ServerEmulator::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  // Calculated first, because the mode already starts the next turn when it gets the answer.
  const auto nextTurn = static_cast<unsigned>(game_.mode->turn + 1);
  answer(/*isAccepted=*/true);
  SendToPeer({.event = "enemy_skip", .turn = nextTurn});
}

// Called when this game has calculated that the duel is over. Sends the result to both players' games, to
// each from its own point of view.
void ServerEmulator::MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                                             AnswerCallback answer) {
  std::string myResult = bridge::result::DRAW;
  std::string enemyResult = bridge::result::DRAW;
  if (myHealth > enemyHealth) {
    myResult = bridge::result::VICTORY;
    enemyResult = bridge::result::DEFEAT;
  } else if (myHealth < enemyHealth) {
    myResult = bridge::result::DEFEAT;
    enemyResult = bridge::result::VICTORY;
  }

  answer(/*isAccepted=*/true);
  SendToPeer({.event = "endgame", .result = enemyResult});
  // Like a message of the server, the result arrives after this call.
  game_.inNextFrame([this, myResult] { events_(bridge::Endgame{myResult}); });
}

void ServerEmulator::MultiplayerPvPSession_Chat(int emote) { SendToPeer({.event = "chat", .emote = emote}); }

// Called when the player gives up.
void ServerEmulator::MultiplayerPvPSession_Retreat() {
  SendToPeer({.event = "endgame", .result = bridge::result::VICTORY});
}

// Messages from the opponent's game

// Indices of the fields of a message
enum MessageField {
  EVENT,
  TURN,
  CARD,
  CARD_INDEX,
  CELL,
  IS_OVER,
  DRAWN_CARD,
  PASSED_CARD,
  PASSED_INDEX,
  RESULT,
  EMOTE = 11  // after an unused field, which the relay inserts
};

// Returns the text of a field, which is "null" in messages if it is empty.
static std::string textOf(const std::vector<std::string>& fields, MessageField field) {
  const std::string& text = fields.at(field);
  return text == "null" ? "" : text;
}

static int numberOf(const std::vector<std::string>& fields, MessageField field) {
  const std::string_view text = fields.at(field);
  return runtime::toInteger(text);
}

// Handles the fields of a message such as "chat|0|null|0|0|0|null|null|0|null|0|3", which shows emote 3.
void ServerEmulator::Send(const std::vector<std::string>& fields) {
  const std::string& event = fields.at(EVENT);
  if (event == "enemy_turn") {
    HandleEnemyTurn(fields);
  } else if (event == "endgame") {
    events_(bridge::Endgame{textOf(fields, RESULT)});
  } else if (event == "chat") {
    events_(bridge::Chat{numberOf(fields, EMOTE)});
  } else if (event == "enemy_skip") {
    events_(bridge::EnemySkip{numberOf(fields, TURN)});
  }
}

// Lets the battle show the opponent's turn. If the message also contains a result, ends the battle.
void ServerEmulator::HandleEnemyTurn(const std::vector<std::string>& fields) {
  const bridge::EnemyTurn turn{.turnIndex = numberOf(fields, TURN),
                               .card_id = textOf(fields, CARD),
                               .card_index = numberOf(fields, CARD_INDEX),
                               .cell_id = numberOf(fields, CELL),
                               .enemyTurnIsOver = numberOf(fields, IS_OVER) > 0,
                               .fetched_card_id = textOf(fields, DRAWN_CARD),
                               .passCardId = textOf(fields, PASSED_CARD),
                               .passCardIndex = numberOf(fields, PASSED_INDEX)};
  events_(turn);
  const std::string result = textOf(fields, RESULT);
  if (!result.empty()) events_(bridge::Endgame{result});
}

}  // namespace battle
