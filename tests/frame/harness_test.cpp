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

struct Player {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock, .folder = applicationFolder()}};
  bridge::Session session;
  host::WillingLobby lobby{application};
  std::vector<std::string> said, log;
  bridge::BattleAssets assets;
  std::unique_ptr<Main> main;

  Player(bridge::Session given, std::uint16_t port) : session(std::move(given)) {
    session.harnessPort = port;
    application.log.sink = [this](const std::string& line) { log.push_back(line); };
    lobby.commandReceived = [this](const std::string& command, const runtime::Record&) {
      said.push_back(command);
    };
    lobby.onClosed = [this] { main.reset(); };
    main = std::make_unique<Main>(application, application.stage, lobby, session, assets);
  }
  Game& game() const { return main->game(); }
  bool plays() const { return main && game().mode && game().mode->isStarted; }
};

struct HarnessTest : testing::Test {
  runtime::Application application{{.folder = applicationFolder()}};
  host::Sessions sessions{application};
  bridge::Session session = sessions.make("pvp");
  Relay relay{0, [this] { return session; }};
  Player one{session, relay.port()}, two{session, relay.port()};

  bool runUntil(const std::function<bool()>& reached) {
    for (int i = 0; i < 3000 && !reached(); ++i) {
      for (Player* player : {&one, &two}) {
        player->clock->advance(20);
        player->application.turn();
        relay.turn(0);
      }
    }
    return reached();
  }
};

TEST_F(HarnessTest, twoPlayersCanPlayADuelFromTheCoinTossToARetreat) {
  const auto dealt = [](const Player& player) { return player.main && player.game().mode; };
  ASSERT_TRUE(runUntil([&] { return dealt(one) && dealt(two); }));
  EXPECT_EQ(*one.game().user.hand, *two.game().enemy.hand);
  EXPECT_EQ(one.game().environmentID, session.map_setting);

  EXPECT_FALSE(runUntil([&] { return one.plays() || two.plays(); }))
      << "the coin should spin until a player chooses the side to start";
  one.application.stage.pressKey('1');
  ASSERT_TRUE(runUntil([&] { return one.plays() && two.plays() && !one.game().gui.myHub->isBlocked; }));
  EXPECT_TRUE(one.game().mode->isPlayerTurn);
  EXPECT_FALSE(two.game().mode->isPlayerTurn);

  CardObject* card = one.game().gui.myHub->list[0];
  one.game().gui.myHub->SelectCard(card);
  one.game().mode->UseCard(one.game().scene.unitCells[3]);
  const auto& cell = *two.game().scene.unitCells[3];
  ASSERT_TRUE(runUntil([&] { return cell.childCard; }));
  EXPECT_EQ(cell.childCard->name, card->name);
  EXPECT_EQ(cell.childCard->team, 1);
  EXPECT_EQ(cell.childCard->rank, card->rank);

  one.game().lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
  ASSERT_TRUE(runUntil([&] { return two.game().mode->isEnded; }));
  EXPECT_EQ(two.game().mode->battleResult, bridge::result::VICTORY);
}

TEST_F(HarnessTest, turnSkippedByOnePlayerIsSkippedInBothGames) {
  ASSERT_TRUE(runUntil([&] { return one.main && one.game().mode && two.main && two.game().mode; }));
  one.application.stage.pressKey('1');
  for (int turn = 0; turn < 3; ++turn) {
    Player &mover = turn % 2 ? two : one, &other = turn % 2 ? one : two;
    ASSERT_TRUE(runUntil([&] {
      return mover.plays() && other.plays() && !mover.game().gui.myHub->isBlocked;
    })) << turn;
    mover.game().mode->Skip();
    ASSERT_TRUE(runUntil([&] { return other.game().mode->isPlayerTurn; })) << turn;
    EXPECT_EQ(other.game().mode->turn, turn + 1);
  }
}

TEST_F(HarnessTest, bothPlayersReceiveTheResultOfTheDuel) {
  ASSERT_TRUE(runUntil([&] { return one.main && one.game().mode && two.main && two.game().mode; }));
  one.application.stage.pressKey('1');
  ASSERT_TRUE(runUntil([&] { return one.plays() && two.plays(); }));
  ASSERT_TRUE(one.game().lobby.Send(&Lobby::Commands::MultiplayerPvPSession_CheckEndgameState, 3U, 0U,
                                    Lobby::Commands::AnswerCallback()));
  ASSERT_TRUE(runUntil([&] { return one.game().mode->isEnded && two.game().mode->isEnded; }));
  EXPECT_EQ(one.game().mode->battleResult, bridge::result::VICTORY);
  EXPECT_EQ(two.game().mode->battleResult, bridge::result::DEFEAT);
}

TEST_F(HarnessTest, invalidMessagesOfTheRelayAreIgnored) {
  const auto dealt = [](const Player& player) { return player.main && player.game().mode; };
  ASSERT_TRUE(runUntil([&] { return dealt(one) && dealt(two); }));
  for (const char* text : {"COMMAND", "COMMAND*T", "COMMAND*T*x*y", "COMMAND*DEBUGCARD*c_red_pirate*0*0*0*99",
                           "COMMAND*PREDEFINE**c_red_pirate&-1&0&1,2,3,4",
                           "COMMAND*PREDEFINE**c_red_pirate&1&0&1,2", "COMMAND*DATA*a*b*c*d*e"}) {
    one.game().sendToPeer(text);
  }
  PredefineCardsOnFieldForDebugger(one.game(),
                                   {{"c_red_pirate", 2, 0, Corners{1, 2, 3, 4}}, {"d_red_flame", 1, 1}},
                                   one.game().user.playerID);
  one.game().sendToPeer("COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3");
  const auto& cells = two.game().scene.unitCells;
  ASSERT_TRUE(
      runUntil([&] { return cells[2]->childCard && two.game().gui.enemyHub->list.back()->isSkilled; }));
  EXPECT_EQ(cells[2]->childCard->team, 1);
  EXPECT_EQ(cells[2]->childCard->params, (Corners{1, 2, 3, 4}));
  EXPECT_EQ(cells[1]->childCard->team, 0);
  EXPECT_EQ(two.game().gui.enemyHub->list.size(), 6u);
  EXPECT_EQ(two.game().gui.enemyHub->list.back()->params, (Corners{7, 3, 0, 3}));
}

}  // namespace
}  // namespace battle
