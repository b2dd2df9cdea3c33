#include "battle/harness/server_emulator.h"

#include "battle/game.h"
#include "battle/harness/messages.h"
#include "battle/mode.h"

namespace battle {

ServerEmulator::ServerEmulator(Game& game, bridge::LobbyConnection& host) : game_(game), host_(host) {}

void ServerEmulator::Send(const bridge::Event& event) { events_(event); }

// Called when this game has loaded.
void ServerEmulator::LoadingProcess_OnFinish(EventCallback events) {
  events_ = events;
  host_.LoadingProcess_OnFinish(std::move(events));
}

// The player's moves

// Called when the player has played a card.
void ServerEmulator::MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) {
  answer(/*isAccepted=*/true);
  bridge::EnemyTurn turn;  // as the opponent's game sees the move
  turn.turnIndex = static_cast<int>(move.turn);
  turn.card_id = move.cardID;
  turn.card_index = static_cast<int>(move.cardIndex);
  turn.cell_id = move.cellID;
  turn.enemyTurnIsOver = move.turnIsOver;
  turn.fetched_card_id = move.drawnCardID;
  game_.sendToPeer(messageFor(turn));
}

// Called when the player passes, which replaces a card of the hand.
void ServerEmulator::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  answer(/*isAccepted=*/true);
  bridge::EnemyTurn turn;  // as the opponent's game sees the pass
  turn.turnIndex = static_cast<int>(pass.turn);
  turn.enemyTurnIsOver = pass.turnIsOver;
  turn.fetched_card_id = pass.drawnCardID;
  turn.passCardId = pass.cardID;
  turn.passCardIndex = static_cast<int>(pass.cardIndex);
  game_.sendToPeer(messageFor(turn));
}

// Called when the player's time is over.
void ServerEmulator::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  // Calculated first, because the mode already starts the next turn when it gets the answer.
  const int nextTurn = game_.mode->turn + 1;
  answer(/*isAccepted=*/true);
  game_.sendToPeer(messageFor(bridge::EnemySkip{nextTurn}));
}

void ServerEmulator::MultiplayerPvPSession_Chat(int emote) {
  game_.sendToPeer(messageFor(bridge::Chat{emote}));
}

// The end of the duel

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
  game_.sendToPeer(messageFor(bridge::Endgame{enemyResult}));
  // Like a message of the server, the result arrives after this call.
  game_.inNextFrame([this, myResult] { Send(bridge::Endgame{myResult}); });
}

// Called when the player gives up.
void ServerEmulator::MultiplayerPvPSession_Retreat() {
  game_.sendToPeer(messageFor(bridge::Endgame{bridge::result::VICTORY}));
}

}  // namespace battle
