// Goblins, the warlock and the secret chest, as a player meets them.
#include "core/cell.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/events/event_cards.h"
#include "lobby/events/goblins.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_warlock_event.h"
#include "runtime/text.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord;

struct EventsTest : LobbyFixture {
  Device* device = nullptr;
  Client& client() { return *device->client; }
  User& user() { return client().session->user; }

  void startEvent(const char* event, const std::function<void(Record& user)>& edit = {}) {
    restartServerWith([&](Record& settings) {
      Record& events = settings["rules"]["events"];
      events["order"] = {event};
      events["wait"] = 70;
      events["secret_chest"]["wait"] = 10;
      if (edit) edit(settings["players"]["new"]["user"]);
    });
    device = &startAndLogIn("anna");
    client().tutorial.skip();
    pass(1);
  }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 20; ++i) runFrame(50ms);
  }
  void click(const runtime::DisplayObject& control) { tap(*device, control); }
  void closeFailure() {
    Dialog_Process& failure = client().dialogs.get<Dialog_Process>();
    ASSERT_TRUE(waitUntil([&] { return failure.stage() && failure.btn_close.visible; }));
    click(failure.btn_close);
    pass(1);
  }
};

// Returns the explored cells around the castle, of which only one is empty.
std::vector<std::uint32_t> smallWorld(std::uint32_t cells) {
  const Cell found{.state = Cell::STATE_DISCOVERED, .content = Cell::CONTENT_CONSUMED_ENCOUNTER},
      empty{.state = Cell::STATE_DISCOVERED};
  std::vector<std::uint32_t> words;
  for (std::uint32_t i = 0; i < cells; ++i)
    words.push_back(CellWord::PackCellWithCoords(found.storageValue(), 30 + i % 5, 30 + i / 5));
  words.push_back(CellWord::PackCellWithCoords(empty.storageValue(), 30, 30));
  return words;
}

TEST_F(EventsTest, aGoblinAppearsOnAnEmptyCell) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  EXPECT_FALSE(goblins.chooseGoblin(smallWorld(24)));
  const auto goblin = goblins.chooseGoblin(smallWorld(25));
  ASSERT_TRUE(goblin);
  EXPECT_EQ(goblin->cell.col, 30);
  EXPECT_EQ(goblin->cell.row, 30);
  EXPECT_EQ(goblin->element, currentHour(*client().session) % 4);
  std::vector<std::uint32_t> full = smallWorld(25);
  full.pop_back();
  EXPECT_FALSE(goblins.chooseGoblin(full));
  user().resetWeeklyEventCooldown(client().loop.clock.now() + 60);
  EXPECT_FALSE(goblins.chooseGoblin(smallWorld(25)));
}

TEST_F(EventsTest, aGoblinOnlyRewardsTheRightAnswer) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  Dialog_Riddle& riddle = client().dialogs.get<Dialog_Riddle>();
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  int left = 0;
  const auto touch = [&] {
    const auto goblin = goblins.chooseGoblin(smallWorld(25));
    ASSERT_TRUE(goblin);
    goblins.requestRiddle(*goblin, [&] { ++left; });
    ASSERT_TRUE(waitUntil([&] { return client().frame.isOpen(riddle); }));
    pass(1);
  };
  // The file lists the right answer of each riddle first.
  const auto riddles = runtime::parse(device->application->readText("assets/data/riddles.json"))["en"];
  const auto answer = [&](bool right) {
    for (gui::Button* button : riddle.btn_answers) {
      const std::string text = button->text().substr(3);
      const bool isRight = std::ranges::any_of(riddles, [&](const Record& known) {
        return runtime::toUpper(std::string(known[1])) == text &&
               known[0] == riddle.textField("lbl_riddle").text();
      });
      if (isRight == right) return click(*button);
    }
    FAIL() << "the riddle has no such answer";
  };

  touch();
  EXPECT_EQ(left, 1);
  EXPECT_FALSE(goblins.chooseGoblin(smallWorld(25))) << "the attempt was used up";
  pass(27);
  pauseServer(3s);
  answer(true);
  pass(2.9);
  EXPECT_NE(riddle.btn_answers[0]->text(), "time is up...") << "the answer was in time";
  ASSERT_TRUE(waitUntil([&] { return riddle.displayObject("wg_tooltip").visible; }));
  expectSameAfterNewLogin(client());  // the server has already booked the prize, which isn't shown yet
  pass(2.6);
  EXPECT_TRUE(client().frame.isOpen(riddle)) << "the verdict is still shown";
  ASSERT_TRUE(waitUntil([&] { return client().frame.isOpen(reward); }));
  pass(1);
  EXPECT_EQ(reward.textField("lbl_shards").text(), "2/20");
  click(reward.btn_close);

  pass(72);
  touch();
  answer(false);
  pass(5);
  EXPECT_EQ(client().frame.modalDialog(), nullptr);

  pass(72);
  touch();
  pass(30);
  EXPECT_EQ(riddle.btn_answers[0]->text(), "time is up...");
  click(*riddle.btn_answers[0]);
  pass(4);
  EXPECT_TRUE(client().frame.isOpen(riddle));
  click(riddle.btn_close);
  pass(1);
  EXPECT_EQ(client().frame.modalDialog(), nullptr);
}

TEST_F(EventsTest, aGoblinDisappearsWhenTheEventEnds) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  int left = 0;
  stopServer();
  goblins.requestRiddle({}, [&] { ++left; });
  closeFailure();
  EXPECT_EQ(left, 0) << "the goblin can be asked again";
  client().loop.clock.setGametime(client().session->active_weeklyevent()->finish_time);
  goblins.requestRiddle({}, [&] { ++left; });
  closeFailure();
  EXPECT_EQ(left, 1);
}

TEST_F(EventsTest, brokenRiddlesAreSkipped) {
  std::vector<std::string> lines;
  runtime::Log log;
  log.sink = [&](const std::string& line) { lines.push_back(line); };
  const Record list = {{"Who?", "a", "b", "c", "d"}, {"Who?", "a", "b", "c"}, {"Who?", "a", "b", "c", 4}, 5};
  EXPECT_EQ(Goblins::readRiddles(list, log).size(), 1u);
  EXPECT_EQ(lines.size(), 3u);
}

TEST_F(EventsTest, theWarlocksGameCanBeWonLostAndRepeated) {
  startEvent("WARLOCK", [](Record& user) { user["catalysts"] = 300; });
  Screen_WarlockEvent& screen = client().screens.get<Screen_WarlockEvent>();
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  client().navigator.showWarlock();
  pass(1);
  bool won = false, lost = false;
  for (int i = 0; i < 40 && !(won && lost); ++i) {
    ASSERT_TRUE(screen.btn_gamble.visible);
    const std::uint32_t catalysts = user().catalysts();
    click(screen.btn_gamble);
    ASSERT_TRUE(waitUntil([&] { return screen.reveal_buttons[1]->visible; }));
    EXPECT_EQ(user().catalysts(), catalysts - 3);
    EXPECT_FALSE(screen.btn_back.enabled());
    click(*screen.reveal_buttons[1]);
    EXPECT_TRUE(device->application->stage.isInputBlocked());
    const bool underCup = screen.displayObject("wg_game.wg_statuette2").visible;
    pass(3);
    EXPECT_FALSE(device->application->stage.isInputBlocked());
    EXPECT_TRUE(screen.attemptBlocked());
    EXPECT_EQ(client().frame.isOpen(reward), underCup) << "the cup shows what the server has decided";
    (underCup ? won : lost) = true;
    if (underCup) {
      pass(1);
      click(reward.btn_close);
      pass(1);
    }
    pass(72);
  }
  EXPECT_TRUE(won && lost);

  stopServer();
  click(screen.btn_gamble);
  closeFailure();
  EXPECT_TRUE(screen.btn_gamble.visible) << "the lost answer can be requested again";
  client().loop.clock.setGametime(client().session->active_weeklyevent()->finish_time);
  user().resetWeeklyEventCooldown(0);
  client().navigator.showWarlock();
  pass(1);
  EXPECT_FALSE(screen.btn_gamble.visible || screen.attemptBlocked()) << "the next attempt isn't blocked";
}

TEST_F(EventsTest, theWarlocksGameContinuesAfterAVisitToTheBank) {
  startEvent("WARLOCK", [](Record& user) { user["catalysts"] = 300; });
  Screen_WarlockEvent& screen = client().screens.get<Screen_WarlockEvent>();
  client().navigator.showWarlock();
  pass(1);
  const std::string shards = "shrd_";
  bool won = false;
  for (int i = 0; i < 40 && !won; ++i) {
    const auto owned = [&] {
      std::uint32_t amount = 0;
      for (const auto& [id, item] : user().inventory()) amount += id.starts_with(shards) ? item->amount : 0;
      return amount;
    };
    const std::uint32_t before = owned();
    click(screen.btn_gamble);
    pass(0.2);
    client().navigator.showBank({}, {});
    won = owned() > before;
    expectSameAfterNewLogin(client());  // the server has already booked the prize
    client().frame.leaveScreen();
    ASSERT_TRUE(waitUntil([&] { return screen.reveal_buttons[1]->visible; }));
    click(*screen.reveal_buttons[1]);
    pass(4);
    Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
    EXPECT_EQ(client().frame.isOpen(reward), won);
    if (won) click(reward.btn_close);
    pass(72);
  }
  EXPECT_TRUE(won);
  click(screen.btn_gamble);
  pass(0.2);
  client().frame.forceCloseScreens();  // leaves the screen without BACK
  client().navigator.showWarlock();
  pass(1);
  EXPECT_TRUE(screen.btn_back.enabled());
  EXPECT_TRUE(screen.attemptBlocked());
}

TEST_F(EventsTest, collectingAllShardsUnlocksTheirCard) {
  checksNextLogin = false;  // the server doesn't know of these shards
  startEvent("WARLOCK");
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  gainAndShowShards(client(), "c_red_general", client().session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
  pass(1);
  EXPECT_TRUE(user().inventoryCard("c_red_general"));
  EXPECT_FALSE(reward.btn_info.visible);
  click(reward.displayObject("wg_frame"));
  pass(1);
  EXPECT_TRUE(client().frame.isOpen(client().dialogs.get<Dialog_CardInfo>()));
}

TEST_F(EventsTest, theSecretChestCanBeOpenedAfterItsWaitingTime) {
  startEvent("PAUSE");
  Dialog_SecretChest& chest = client().dialogs.get<Dialog_SecretChest>();
  client().navigator.showSecretChest();
  pass(1);
  EXPECT_FALSE(chest.btn_open.visible);
  pass(10);
  ASSERT_TRUE(chest.btn_open.visible);
  const std::uint32_t coins = user().softCurrency();
  click(chest.btn_open);
  ASSERT_TRUE(
      waitUntil([&] { return client().frame.isOpen(client().dialogs.get<Dialog_CollectedResources>()); }));
  EXPECT_EQ(user().softCurrency(), coins + 1500);
  EXPECT_FALSE(client().session->login->secret_chest_unlock_time);
}

}  // namespace
}  // namespace lobby
