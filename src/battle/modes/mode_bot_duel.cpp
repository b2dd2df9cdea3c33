#include "battle/modes/mode_bot_duel.h"

#include "battle/ai/ai.h"

namespace battle {

namespace {

// Null, since duels against bots don't wait for the lobby's answer.
const Lobby::Commands::AnswerCallback noAnswer;
// The bot may exceed the time limit of a turn by this many milliseconds.
constexpr double timerControllerDelay = 3000;

}  // namespace

ModeBotDuel::ModeBotDuel(Game& game)
    : ModePVE(game),
      aiTurnTimerController_(game.timers, game.session.turn_timeout * 1000.0 + timerControllerDelay,
                             /*repeatCount=*/1, [this] { AiTimeOver(); }) {
  game.ai.isFakePlayer = true;
}

// Called at the teardown.
void ModeBotDuel::Clear() {
  aiTurnTimerController_.reset();
  ModePVE::Clear();
}

// Called when the turn banner has disappeared.
void ModeBotDuel::ContinueBattle() {
  ModePVE::ContinueBattle();                          // lets the player or the bot play a card
  if (!isPlayerTurn) aiTurnTimerController_.start();  // until the bot has moved, which it never does at once
}

// Called when the bot hasn't moved in time.
void ModeBotDuel::AiTimeOver() { Endgame(bridge::result::ENEMY_RETREAT, ResultRecord("boss_retreat")); }

// Called when the player has sent an emote.
void ModeBotDuel::EmoteSent(int emote) { game.ai.AnswerToEmote(emote); }

// Reports

// Called when either side has played a card.
void ModeBotDuel::ReportMove(const bridge::LobbyConnection::Move& move) {
  aiTurnTimerController_.reset();  // if this was the bot's move, it has been in time
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_MyMove, move, noAnswer);
}

bool ModeBotDuel::ReportPass(const bridge::LobbyConnection::PassedTurn& turn) {
  return game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_PassMyTurn, turn, noAnswer);
}

bool ModeBotDuel::ReportSkippedTurn() {
  return game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_SkipTurnOnTimeout, noAnswer);
}

}  // namespace battle
