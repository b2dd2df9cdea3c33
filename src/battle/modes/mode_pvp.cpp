#include "battle/modes/mode_pvp.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/target_marks.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/mode_traits.h"
#include "battle/modes/battle_results.h"
#include "battle/user.h"
#include "runtime/lists.h"
#include "runtime/prng.h"

namespace battle {

ModePVP::ModePVP(Game& game)
    : ModeDuel(game),
      acknowledgement_(
          game, /*onReceived=*/[this] { StartCalcs(); }, /*onLost=*/[this] { EndForLostConnection(); }),
      waitingEvents_(game.application, *this, [this](const bridge::Event& event) { Handle(event); }) {}

// The beginning

// Called when the board is complete. The opponent's game may still be loading.
void ModePVP::Open() {
  const bool isLiveDuel = game.traits().has(ONLINE) && !game.inConnectEmulationMode;
  const bool isOpponentLoading = isLiveDuel && !opponentReady;  // Game::Start has asked the lobby
  if (isOpponentLoading) {
    WaitForOpponent();
  } else {
    ModeDuel::Open();  // tosses a coin
  }
}

// Shows a box with a button to leave. OpponentIsReady closes it.
void ModePVP::WaitForOpponent() {
  // Called when the player clicks the button.
  const auto leaveDuel = [&game = game] {
    game.ClearAll();
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
  };

  WindowPlask::Settings box;
  box.titleType = WindowPlask::TitleType::noHeader;
  box.descriptionText = game.Text(TextBank::OPPONENT_WAITING);
  box.isInfoPlask = true;        // one button instead of yes and no
  box.isExitButton = true;       // which leaves the duel
  box.buttonsBlockDelay = 4000;  // milliseconds before the button appears
  box.cancelCallback = leaveDuel;
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

// Called when the opponent's game has loaded.
void ModePVP::OpponentIsReady() {
  opponentReady = true;
  auto* box = game.gui.GetWindow<WindowPlask>();
  const bool isWaiting = box && box->settings.isExitButton;  // the box of WaitForOpponent
  if (!isWaiting) return;  // this game is still loading, or the duel has begun already
  game.gui.CloseWindow(box);
  ModeDuel::Open();  // tosses a coin
}

// Called after the coin toss.
void ModePVP::Start() {
  ModeDuel::Start();
  AnnounceTurn();
}

// Called at the teardown.
void ModePVP::Clear() {
  acknowledgement_.Clear();
  ModeDuel::Clear();
  waitingEvents_.Clear();
}

// Turns

// Plays the selected card if the player has tapped a place where it can go, and sends the move to the server.
void ModePVP::UseCard(Entity& tapped) {
  CardCell* cell = CheckCellAccessibility(&tapped);
  if (!cell) return;
  CardObject& card =
      *game.gui.myHub()->currentSelected();  // not null: CheckCellAccessibility has checked this
  bridge::LobbyConnection::Move report = PlaceFromHand(card, *cell);
  report.extra = DebugRecord();

  acknowledgement_.Expect();  // StartCalcs waits for it
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_MyMove, report, acknowledgement_.callback());
}

// The state of the game after a move, for the search for differences between both players' games.
runtime::RecordPtr ModePVP::DebugRecord() const {
  std::string cells;  // ids and positions, such as "0:-180,0;1:180,0;"
  for (const CardCell* cell : game.scene.cells) {
    const std::string id = std::to_string(cell->id);
    const std::string x = std::to_string(static_cast<int>(cell->x));
    const std::string y = std::to_string(static_cast<int>(cell->y));
    cells += id + ":" + x + "," + y + ";";
  }
  const UITurnTime* clock = game.gui.turnTime();
  const int elapsedSeconds = clock ? clock->turnTimer().currentCount() : 0;
  return runtime::share({{"cells", cells},
                         {"myHand", *game.user.hand()},
                         {"mySkills", game.user.skills()},
                         {"enemyHand", *game.enemy.hand()},
                         {"enemySkills", game.enemy.skills()},
                         {"prng", game.prng->toString()},
                         {"turnTime", elapsedSeconds},
                         {"turnPhase", phase}});
}

// Called when the player passes. The next turn begins when the server has answered.
void ModePVP::Pass() {
  if (isPassedOrSkipped_) return;
  isPassedOrSkipped_ = true;
  const CardInfo* replacement = RandomCardOfDeck();  // for the discarded card
  const bridge::LobbyConnection::PassedTurn report = DiscardAndSwitchSide(thenDraw(replacement));

  // Continues even after a failure, because the server may have received the message anyway.
  const auto onAnswer = [this](bool /*success*/) {
    if (isEnded) return;
    turnsForPass = 0;  // passing is allowed again after MAX_TURNS_FOR_PASS own turns
    NextTurn();
  };
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_PassMyTurn, report,
                        game.lobby.MakeCallback<bool>(onAnswer));
}

// Returns null if the player's deck is empty.
const CardInfo* ModePVP::RandomCardOfDeck() const {
  std::vector<const CardInfo*> deck;  // the cards of all kinds in one list
  for (const auto& cardsOfKind : game.user.deck()) {
    deck.insert(deck.end(), cardsOfKind.begin(), cardsOfKind.end());
  }
  if (deck.empty()) return nullptr;
  return deck[game.random.RandomIndex(deck.size())];
}

// Called when the player's time is up. The next turn begins when the server has answered.
void ModePVP::Skip() {
  if (isEnded) return;
  isPassedOrSkipped_ = true;
  ModeDuel::Skip();  // doesn't begin the other side's turn yet
  game.gui.myHub()->Block();

  // Continues even after a failure, because the server may have received the message anyway.
  const auto onAnswer = [this, skippedTurn = turn](bool /*success*/) {
    // If the server has skipped the turn first, EnemySkip has already begun the next one.
    const bool hasNextTurnBegun = turn != skippedTurn;
    if (isEnded || hasNextTurnBegun) return;
    SwitchActiveSide();
    NextTurn();  // announces the opponent's turn, or ends the battle
  };
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_SkipTurnOnTimeout,
                        game.lobby.MakeCallback<bool>(onAnswer));
}

// Called after each move, when the board is resolved.
void ModePVP::NextTurn() {
  ModeDuel::NextTurn();
  if (IsBattleEnded()) return EndByServersVerdict();
  AnnounceTurn();
}

// Called when the turn banner has disappeared. The next phase begins.
void ModePVP::ContinueBattle() {
  const bool hasPassedOrSkipped = std::exchange(isPassedOrSkipped_, false);
  if (!hasPassedOrSkipped) {  // the player's own pass or skip has no effects on the board
    // Tells the server that all effects of the last move are over on this board.
    const bool isBattleOpen =
        game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent);
    if (!isBattleOpen) return;  // the lobby has ended the battle
  }
  ModeDuel::ContinueBattle();
}

// The opponent's moves

// Called for each event of the lobby. The opponent's moves wait until the board is at rest. If the battle's
// end arrives while moves are waiting, it is handled after them.
void ModePVP::ServerNotify(const bridge::Event& event) {
  const bool isMove =
      std::holds_alternative<bridge::EnemyTurn>(event) || std::holds_alternative<bridge::EnemySkip>(event);
  const bool isEnd = std::holds_alternative<bridge::Endgame>(event);
  const bool mustWaitForBoard = isMove && !isAtRest();
  const bool mustWaitForMoves = (isMove || isEnd) && !waitingEvents_.isEmpty();
  if (mustWaitForBoard || mustWaitForMoves) {
    waitingEvents_.Add(event);
  } else {
    Handle(event);
  }
}

// Does what the event asks for.
void ModePVP::Handle(const bridge::Event& event) {
  if (const auto* move = std::get_if<bridge::EnemyTurn>(&event)) {
    if (!isEnded) EnemyMove(*move);
  } else if (const auto* skip = std::get_if<bridge::EnemySkip>(&event)) {
    if (!isEnded) EnemySkip(*skip);
  } else if (std::holds_alternative<bridge::OpponentBootstrapped>(event)) {
    OpponentIsReady();
  } else {
    ModeDuel::ServerNotify(event);
  }
}

// Checks the opponent's move by the rules for the player's own moves.
bool ModePVP::CanPlay(const bridge::EnemyTurn& move, const CardObject& card, CardCell* cell) const {
  if (!cell || !card.canBePlaced) return false;
  const CardInfo& info = *card.cardInfo;
  // A unit ends the turn unless extra phases are left. Other cards never do.
  const bool endsTurn = info.isUnit() && extraPhases == 0;
  if (endsTurn != move.enemyTurnIsOver) return false;

  CardObject* target = cell->childCard;
  if (!target) return battle::CheckCellAccessibility(card, cell);
  // `allowedTeam` is 0 for own cards, 1 for those of the other side, and -1 for both.
  const bool isOwnCard = target->team == card.team;
  const bool isRightSide = isOwnCard ? info.allowedTeam <= 0 : info.allowedTeam != 0;
  if (!isRightSide) return false;
  return battle::CheckCellAccessibility(card, target) != nullptr;
}

// Plays a move of the opponent that EnemyMove has checked.
void ModePVP::UseCard(const Placement& move) {
  PlaceFromHand(*move.enemyCard, *move.targetCell, thenDraw(move.addedCard));
}

// Plays the opponent's move. The server can't check moves, since it has no board. If the move is impossible
// here, this is reported to the server.
void ModePVP::EnemyMove(const bridge::EnemyTurn& move) {
  const int side = sideOfReceivedMove();
  const UICardsHub& hand = *game.gui.side(side).hub;
  const CardInfo* drawn = game.cards.find(move.fetched_card_id);  // null if the hand drew no card
  const bool canDraw = !drawn || isInDeck(*drawn, side);

  const bool isPass = move.card_id.empty() || move.card_id == "null";
  if (isPass) {
    CardObject* discarded = cardInHand(hand, move.passCardId, move.passCardIndex);
    const bool canDiscard = discarded || move.passCardId.empty();
    if (!canDiscard || !canDraw) return ReportImpossibleMove(move);
    PlayReceivedPass(move, discarded, drawn);
  } else {
    CardObject* card = cardInHand(hand, move.card_id, move.card_index);
    CardCell* cell = cellByID(move.cell_id);
    if (!card || !CanPlay(move, *card, cell) || !canDraw) return ReportImpossibleMove(move);
    UseCard(Placement{.targetCell = cell, .enemyCard = card, .addedCard = drawn});
  }
}

bool ModePVP::isInDeck(const CardInfo& card, int side) const {
  const std::vector<const CardInfo*>& cardsOfKind = game.side(side).deck()[card.kind];
  return runtime::holds(cardsOfKind, &card);
}

// Plays a pass that the lobby has sent. This is always the opponent's, except in ModeReferee, which receives
// the moves of both sides. `discarded` and `drawn` are null if the hand or the deck was empty.
void ModePVP::PlayReceivedPass(const bridge::EnemyTurn& move, CardObject* discarded, const CardInfo* drawn) {
  const int side = sideOfReceivedMove();
  UICardsHub& hand = *game.gui.side(side).hub;
  isMoveInProgress_ = true;
  game.gui.turnLog.AddPass(side);
  game.gui.StopTurnTime();
  hand.Block();

  isPlayerTurn = side != 0;  // the other side's turn begins
  turn = move.turnIndex;
  phase = 1;
  extraPhases = 0;
  if (discarded) DiscardCard(hand, *discarded, thenDraw(drawn));
  NextTurn();
}

// Called when the opponent's move can't be played here. Asks the server's referee to decide the duel.
void ModePVP::ReportImpossibleMove(const bridge::EnemyTurn& move) {
  game.application.log.write("The opponent's move can't be played: " + move.card_id + " to cell " +
                             std::to_string(move.cell_id));
  constexpr ReportedHealth impossibleMove{2, 2};  // no regular end leaves both sides 2 health
  AskForVerdict(impossibleMove);
}

// After a long absence, the server also reports the player's own skipped turns. Those that have already been
// skipped here are ignored. Skips that are read from a log have no turn number, and always count.
void ModePVP::EnemySkip(const bridge::EnemySkip& skip) {
  const bool isAlreadySkipped = skip.turnIndex != 0 && skip.turnIndex <= turn;
  if (isAlreadySkipped) return;

  const int side = isPlayerTurn ? 0 : 1;
  isMoveInProgress_ = true;
  game.gui.turnLog.AddSkippedTurn(side);
  game.gui.StopTurnTime();
  game.gui.side(side).hub->Block();
  if (isPlayerTurn && toolBar()) {
    toolBar()->BlockPass();
    TurnOffCellsGlow(game);
  }
  SwitchActiveSide();
  extraPhases = 0;
  NextTurn();
}

// Waiting until the server has acknowledged a move

// Called when a card has arrived on the board.
void ModePVP::StartCalcs() {
  if (acknowledgement_.isReceived()) {
    ModeDuel::StartCalcs();  // resolves the board
  } else {
    acknowledgement_.Wait();  // then calls this function again
  }
}

// Called when the server hasn't acknowledged the player's move in time.
void ModePVP::EndForLostConnection() {
  game.gui.CloseWindow<WindowCardDescription>();
  game.gui.CloseWindow<WindowCardLogDescription>();
  battleResult = bridge::result::LOST_CONNECTION;
  // Called when the player closes the result box or leaves the app.
  const auto complete = [this] { CompleteEndgame(); };
  AlsoCallWhenAppIsLeft(complete);
  OpenResultBox(game, battleResult, /*text=*/"", complete);
}

// The end of the battle

bool ModePVP::IsBattleEnded() const { return CountUnitCells(game).areFull() || isAnyoneBeaten(); }

// Reports how the battle has ended on this board. On a full board, the side with more units wins.
void ModePVP::EndByServersVerdict() {
  const UnitCells cells = CountUnitCells(game);
  const bool isBoardFull = cells.areFull();
  if (!isBoardFull) return AskForVerdict({playersHealth(), enemysHealth()});

  constexpr ReportedHealth victory{1, 0}, defeat{0, 1}, draw{1, 1};
  const auto [playersUnits, enemysUnits] = cells.taken;
  if (playersUnits > enemysUnits) return AskForVerdict(victory);
  if (playersUnits < enemysUnits) return AskForVerdict(defeat);
  AskForVerdict(draw);
}

// Reports the end of the battle to the server, which only compares the health of both sides. Ends for another
// reason are therefore reported as health, too. The lobby then sends the result as an Endgame event.
void ModePVP::AskForVerdict(ReportedHealth health) {
  isMoveInProgress_ = false;
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_CheckEndgameState,
                        static_cast<unsigned>(health.players), static_cast<unsigned>(health.enemys),
                        acknowledgement_.callback());
}

// Called after the teardown. The server already knows the result.
void ModePVP::CloseInLobby(bool, runtime::RecordPtr) {
  game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
}

}  // namespace battle
