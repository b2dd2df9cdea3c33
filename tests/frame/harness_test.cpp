// Two copies of the game play a duel over the relay server that developers use.
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/harness/predefined_cards.h"
#include "battle/harness/tcp.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "battle_fixture.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "relay.h"
#include "tests/folders.h"

namespace battle {
namespace {

// One player's game, with a clock and a lobby of its own.
struct Player {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::Session session;
  host::WillingLobby lobby{application};
  std::vector<std::string> commands;  // names of the commands that the lobby has received
  std::vector<std::string> log;
  bridge::BattleAssets assets;
  std::unique_ptr<Main> main;

  Player(bridge::Session given, std::uint16_t port) : session(std::move(given)) {
    session.harnessPort = port;
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
    lobby.commandReceived = [this](const std::string& command, const runtime::Record&) {
      commands.push_back(command);
    };
    lobby.onClosed = [this] { main.reset(); };
    main = std::make_unique<Main>(application, application.stage, lobby, session, assets);
  }
  Game& game() const { return main->game(); }
  bool hasCards() const { return main && game().mode; }  // the relay has dealt them
  // True after the coin toss, which waits until a developer presses 1 or 2 to choose the side that starts.
  bool hasStarted() const { return hasCards() && game().mode->isStarted; }
  bool canPlayCards() const { return hasStarted() && !game().gui.myHub()->isBlocked(); }
};

struct HarnessTest : testing::Test {
  static constexpr int player = 0, opponent = 1;  // the sides, as each game sees them

  runtime::Application application{{.folder = applicationFolder()}};
  host::Sessions sessions{application};
  bridge::Session session = sessions.make("pvp");
  Relay relay{/*port=*/0, [this] { return session; }};
  Player one{session, relay.port()}, two{session, relay.port()};

  // Runs both games until the condition holds, but for no more than a minute. Returns whether it holds.
  bool runUntil(const std::function<bool()>& condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) {
      for (Player* player : {&one, &two}) {
        player->clock->advance(20);
        player->application.turn();
        relay.turn(/*milliseconds=*/0);
      }
    }
    return condition();
  }
  bool runUntilCardsAreDealt() {
    return runUntil([&] { return one.hasCards() && two.hasCards(); });
  }
  // During the coin toss, a developer can choose the side that starts.
  void letPlayerOneStart() { one.application.stage.pressKey('1'); }
};

TEST_F(HarnessTest, bothGamesShowTheDealtCardsAndSurroundings) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  EXPECT_EQ(*one.game().user.hand(), *two.game().enemy.hand()) << "both games should show the same hand";
  for (const Player* player : {&one, &two}) {
    const std::string& surroundings = player->game().environmentID;  // of the board, such as "fire"
    EXPECT_EQ(surroundings, session.map_setting);
  }
}

TEST_F(HarnessTest, coinSpinsUntilAPlayerChoosesTheSideThatStarts) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  EXPECT_FALSE(runUntil([&] { return one.hasStarted() || two.hasStarted(); }));

  letPlayerOneStart();
  ASSERT_TRUE(runUntil([&] { return one.canPlayCards() && two.hasStarted(); }));
  EXPECT_TRUE(one.game().mode->isPlayerTurn);
  EXPECT_FALSE(two.game().mode->isPlayerTurn);
}

TEST_F(HarnessTest, playedCardAppearsInTheGameOfTheOpponent) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  letPlayerOneStart();
  ASSERT_TRUE(runUntil([&] { return one.canPlayCards() && two.hasStarted(); }));

  constexpr int cellIndex = 3;
  CardObject& card = *one.game().gui.myHub()->list()[0];
  one.game().gui.myHub()->SelectCard(&card);
  one.game().mode->UseCard(*one.game().scene.unitCells[cellIndex]);

  const CardCell& sameCell = *two.game().scene.unitCells[cellIndex];
  ASSERT_TRUE(runUntil([&] { return sameCell.childCard; }));
  const CardObject& sameCard = *sameCell.childCard;
  EXPECT_EQ(sameCard.name, card.name);
  EXPECT_EQ(sameCard.rank, card.rank);
  EXPECT_EQ(sameCard.team, opponent);
}

TEST_F(HarnessTest, opponentWinsIfAPlayerRetreats) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  letPlayerOneStart();
  ASSERT_TRUE(runUntil([&] { return one.hasStarted() && two.hasStarted(); }));

  one.game().gui.GetWindow<WindowTools>()->Retreat();
  ASSERT_TRUE(runUntil([&] { return two.game().mode->isEnded; }));
  EXPECT_EQ(two.game().mode->battleResult, "victory");
}

TEST_F(HarnessTest, turnSkippedByOnePlayerIsSkippedInBothGames) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  letPlayerOneStart();
  for (int turn = 0; turn < 3; ++turn) {
    const bool isTurnOfOne = turn % 2 == 0;
    Player& mover = isTurnOfOne ? one : two;
    Player& other = isTurnOfOne ? two : one;
    ASSERT_TRUE(runUntil([&] { return mover.canPlayCards() && other.hasStarted(); })) << turn;

    mover.game().mode->Skip();

    ASSERT_TRUE(runUntil([&] { return other.game().mode->isPlayerTurn; })) << turn;
    EXPECT_EQ(other.game().mode->turn, turn + 1) << "the other game should count the skipped turn, too";
  }
}

TEST_F(HarnessTest, bothPlayersReceiveTheResultOfTheDuel) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  letPlayerOneStart();
  ASSERT_TRUE(runUntil([&] { return one.hasStarted() && two.hasStarted(); }));

  // At the end of a duel, a game reports the health of both players.
  constexpr unsigned healthOfOne = 3, healthOfTwo = 0;
  const Lobby::Commands::AnswerCallback noAnswer;
  ASSERT_TRUE(one.game().lobby.Send(&Lobby::Commands::MultiplayerPvPSession_CheckEndgameState, healthOfOne,
                                    healthOfTwo, noAnswer));

  ASSERT_TRUE(runUntil([&] { return one.game().mode->isEnded && two.game().mode->isEnded; }));
  EXPECT_EQ(one.game().mode->battleResult, "victory");
  EXPECT_EQ(two.game().mode->battleResult, "defeat");
}

// Games send their messages to each other over the relay.
TEST_F(HarnessTest, invalidMessagesOfTheOtherGameAreIgnored) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  for (const char* invalidMessage : {
           "COMMAND",                                       // without a kind
           "COMMAND*T",                                     // without the side that starts
           "COMMAND*T*x*y",                                 // there is no side x
           "COMMAND*DEBUGCARD*c_red_pirate*0*0*0*99",       // the hand has no card 99
           "COMMAND*PREDEFINE**c_red_pirate&-1&0&1,2,3,4",  // there is no cell -1
           "COMMAND*PREDEFINE**c_red_pirate&1&0&1,2",       // two corners are missing
           "COMMAND*DATA*a*b*c*d*e",                        // the decks and hands aren't lists of cards
       }) {
    one.game().sendToPeer(invalidMessage);
  }
  one.game().sendToPeer("COMMAND*PREDEFINE**c_red_pirate&2&0&1,2,3,4");  // puts a pirate on cell 2

  const CardCell& cell = *two.game().scene.unitCells[2];
  EXPECT_TRUE(runUntil([&] { return cell.childCard; })) << "valid messages should still be received";
  EXPECT_FALSE(two.game().scene.unitCells[1]->childCard)
      << "the pirate without all corners should be ignored";
  EXPECT_EQ(two.game().gui.enemyHub()->list().size(), 6u) << "the hand should still have its six cards";
}

TEST_F(HarnessTest, cardsThatADeveloperPutsOnTheBoardAppearInBothGames) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  // Developers can put all cards on unit cells, even spells.
  const PredefinedCard ownPirate{
      .cardID = "c_red_pirate", .cell = 2, .team = player, .corners = {{1, 2, 3, 4}}};
  const PredefinedCard opponentsFlame{.cardID = "d_red_flame", .cell = 1, .team = opponent};
  PredefineCardsOnFieldForDebugger(one.game(), {ownPirate, opponentsFlame},
                                   /*instigatorID=*/one.game().user.playerID());
  EXPECT_EQ(one.game().scene.unitCells[2]->childCard->team, player);

  const auto& cellsOfTwo = two.game().scene.unitCells;
  ASSERT_TRUE(runUntil([&] { return cellsOfTwo[2]->childCard; }));
  const CardObject& pirate = *cellsOfTwo[2]->childCard;
  const CardObject& flame = *cellsOfTwo[1]->childCard;
  EXPECT_EQ(pirate.params, (Corners{1, 2, 3, 4}));
  EXPECT_EQ(pirate.team, opponent) << "for player two, it belongs to the opponent";
  EXPECT_EQ(flame.team, player) << "for player two, it is an own card";
}

// The new card is added at the end of the hand.
TEST_F(HarnessTest, cardThatADeveloperReplacesInAHandChangesInTheOtherGame) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  constexpr int raise = 2;  // of the new card's corners
  const std::string ownHand = "0", hasSkill = "1", indexOfOldCard = "3";
  one.game().sendToPeer("COMMAND*DEBUGCARD*c_red_pirate*" + ownHand + "*" + std::to_string(raise) + "*" +
                        hasSkill + "*" + indexOfOldCard);

  const auto& handOfOne = two.game().gui.enemyHub()->list();  // as player two sees it
  ASSERT_TRUE(runUntil([&] { return handOfOne.back()->isSkilled; })) << "the new card should appear";
  EXPECT_EQ(handOfOne.size(), 6u) << "the number of cards should stay the same";
  EXPECT_EQ(handOfOne.back()->params, (Corners{5 + raise, 1 + raise, 0, 1 + raise}))
      << "a pirate has the corners 5, 1, 0 and 1, and a corner of 0 isn't raised";
}

}  // namespace
}  // namespace battle
