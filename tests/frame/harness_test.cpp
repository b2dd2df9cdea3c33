// Two copies of the game play a duel over the relay server that developers use.
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/harness/predefined_cards.h"
#include "battle/harness/tcp.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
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
  bool canPlayCards() const { return hasStarted() && !game().gui.myHub->isBlocked; }
};

struct HarnessTest : testing::Test {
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

TEST_F(HarnessTest, twoPlayersCanPlayADuelFromTheCoinTossToARetreat) {
  ASSERT_TRUE(runUntilCardsAreDealt());
  EXPECT_EQ(*one.game().user.hand, *two.game().enemy.hand) << "both games should show the same hand";
  EXPECT_EQ(one.game().environmentID, session.map_setting);

  EXPECT_FALSE(runUntil([&] { return one.hasStarted() || two.hasStarted(); }))
      << "the coin should spin until a player chooses the side to start";
  letPlayerOneStart();
  ASSERT_TRUE(runUntil([&] { return one.canPlayCards() && two.hasStarted(); }));
  EXPECT_TRUE(one.game().mode->isPlayerTurn);
  EXPECT_FALSE(two.game().mode->isPlayerTurn);

  // Player one plays a card, which appears in the game of player two.
  constexpr int cellIndex = 3, opponent = 1;
  CardObject* card = one.game().gui.myHub->list[0];
  one.game().gui.myHub->SelectCard(card);
  one.game().mode->UseCard(one.game().scene.unitCells[cellIndex]);
  const CardCell& sameCell = *two.game().scene.unitCells[cellIndex];
  ASSERT_TRUE(runUntil([&] { return sameCell.childCard; }));
  const CardObject& sameCard = *sameCell.childCard;
  EXPECT_EQ(sameCard.name, card->name);
  EXPECT_EQ(sameCard.team, opponent);
  EXPECT_EQ(sameCard.rank, card->rank);

  one.game().lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
  ASSERT_TRUE(runUntil([&] { return two.game().mode->isEnded; }));
  EXPECT_EQ(two.game().mode->battleResult, "victory") << "player one has retreated";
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

// Developers can put cards on the board and into a hand, which both games then show. This still works after
// invalid messages.
TEST_F(HarnessTest, invalidMessagesOfTheRelayAreIgnored) {
  constexpr int player = 0, opponent = 1;
  ASSERT_TRUE(runUntilCardsAreDealt());
  for (const char* invalidMessage :
       {"COMMAND", "COMMAND*T", "COMMAND*T*x*y", "COMMAND*DEBUGCARD*c_red_pirate*0*0*0*99",
        "COMMAND*PREDEFINE**c_red_pirate&-1&0&1,2,3,4", "COMMAND*PREDEFINE**c_red_pirate&1&0&1,2",
        "COMMAND*DATA*a*b*c*d*e"}) {
    one.game().sendToPeer(invalidMessage);
  }

  const PredefinedCard pirate{.cardID = "c_red_pirate", .cell = 2, .team = player, .corners = {{1, 2, 3, 4}}};
  const PredefinedCard flame{.cardID = "d_red_flame", .cell = 1, .team = opponent};
  PredefineCardsOnFieldForDebugger(one.game(), {pirate, flame}, one.game().user.playerID);
  // Replaces a card of the player's hand by a new one at the end. The fields are the new card, the side (0:
  // the player), the raise of its corners, whether it has a skill (1: yes), and the index of the replaced
  // card.
  one.game().sendToPeer("COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3");
  constexpr int raise = 2;

  const auto& cells = two.game().scene.unitCells;
  const auto& handOfOne = two.game().gui.enemyHub->list;  // as player two sees it
  ASSERT_TRUE(runUntil([&] { return cells[2]->childCard && handOfOne.back()->isSkilled; }));
  const CardObject& pirateOnBoard = *cells[2]->childCard;
  EXPECT_EQ(pirateOnBoard.team, opponent) << "the player's pirate is the opponent's for player two";
  EXPECT_EQ(pirateOnBoard.params, (Corners{1, 2, 3, 4}));
  const CardObject& flameOnBoard = *cells[1]->childCard;
  EXPECT_EQ(flameOnBoard.team, player);

  EXPECT_EQ(handOfOne.size(), 6u) << "a replaced card shouldn't change the number of cards";
  const CardObject& newCard = *handOfOne.back();
  EXPECT_EQ(newCard.params, (Corners{5 + raise, 1 + raise, 0, 1 + raise}))
      << "a pirate has the corners 5, 1, 0 and 1, and a corner of 0 isn't raised";
}

}  // namespace
}  // namespace battle
