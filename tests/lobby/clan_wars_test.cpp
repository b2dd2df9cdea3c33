// Clan wars with one player on each side, on the devices of these players and of a spectator.
#include "core/formats.h"
#include "lobby/clans/clan_records.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "lobby/worldmap/viewport.h"
#include "lobby_fixture.h"
#include "server/clan.h"
#include "server/database.h"
#include "view_words.h"

namespace lobby {
namespace {

using core::OffsetCoord;
using runtime::Point;

struct ClanWarsPlay : LobbyFixture {
  static constexpr int turnSeconds = 60;
  static constexpr int turnsOfAWar = 8;  // as in short_war.json
  static constexpr int mapSize = 6;      // rows and columns
  static constexpr int honorPerAction = 2;

  // Starts a server with short wars. New accounts resemble this sample player: "rich" is in a clan, "founder"
  // isn't.
  void startServer(const std::string& players, int teamSize = 1) {
    restartServerForPlayersLike(players, [teamSize](Record& settings) {
      settings.merge_patch(Record::parse(std::ifstream(projectFolder() / "tests/server/short_war.json")));
      settings["rules"]["clanwar"]["turn_seconds"] = turnSeconds;
      settings["session"]["clanwar_team_size"] = teamSize;
    });
  }
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name);
    wait(2s);
    return device;
  }
  void tapAndWait(Device& device, const std::string& button) {
    LobbyFixture::tap(device, button);
    wait(1500ms);
  }
  void tap(Device& device, const runtime::DisplayObject& control) {
    LobbyFixture::tap(device, control);
    wait(1s);
  }

  // The way into a war

  // Requests a war for the player's clan, with this player as its only fighter.
  void requestWar(Device& device) {
    device.client->navigator.showClanWarsList();
    wait(200ms);
    tapAndWait(device, "REQUEST");
    tapAndWait(device, "YES");
  }
  // Waits until the server has found an enemy, which takes five seconds. Returns the war's id.
  std::string waitForWar(Device& device) {
    wait(6s, /*frame=*/1s);
    const std::optional<std::string>& id = device.user().activeClanWar;
    EXPECT_TRUE(waitUntil([&] { return id.has_value(); }));
    return id.value_or("");
  }
  // Requests a war, and enters its battlefield as soon as it has begun. The server plays the only enemy.
  // Returns the war's id.
  std::string startWar(Device& device) {
    requestWar(device);
    const std::string id = waitForWar(device);
    tapAndWait(device, "PLAY...");
    EXPECT_TRUE(battlefieldIsShown(device));
    return id;
  }
  void enterBattlefield(Device& device, const std::string& war) {
    device.client->navigator.showClanWar(war);
    wait(1s);
  }
  void leaveBattlefield(Device& device) {
    tap(device, battlefield(device).btn_back);
    EXPECT_TRUE(device.client->screens.get<Panel_LobbyTop>().visible);
    EXPECT_FALSE(device.client->frame.isOpen("asset_dlg_loading_worldmap"))
        << "the loading screen below the battlefield should be closed, too";
  }

  // The battlefield. It shows the turns that are over first, and after them the current turn with its
  // actions.

  static Screen_WorldMap_ClanWar& battlefield(const Device& device) {
    return device.client->screens.get<Screen_WorldMap_ClanWar>();
  }
  static bool battlefieldIsShown(const Device& device) {
    return screenIsShown<Screen_WorldMap_ClanWar>(device);
  }
  // `action`: the caption of its button, such as "MOVE"
  static bool actionIsPossible(const Device& device, const std::string& action) {
    return findButton(battlefield(device), action)->enabled();
  }
  static std::string hint(const Device& device) { return battlefield(device).lbl_hint.text(); }
  // Taps a cell of the battlefield, which is shown slightly smaller than a world map. The difference is less
  // than half a cell.
  void tapCell(Device& device, OffsetCoord cell) {
    const runtime::Stage& stage = device.application->stage;
    const Point middleOfStage{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    const OffsetCoord middleCell{mapSize / 2, mapSize / 2};
    const Point wayFromMiddle = centerOf(cell) - centerOf(middleCell);
    LobbyFixture::tap(device, middleOfStage + wayFromMiddle * Viewport(*device.application).scale());
    wait(1s);
  }
  // Taps one cell after the other, until the chosen action was possible on one of them. A dialog then shows
  // its reward.
  void tapCellsUntilOneIsAccepted(Device& device) {
    for (int row = 0; row < mapSize; ++row) {
      for (int column = 0; column < mapSize; ++column) {
        if (device.client->frame.modalDialog()) return;
        tapCell(device, {column, row});
      }
    }
  }
  // Waits as long as a turn takes. Meanwhile, the current turn ends, and the next one begins.
  void waitForNextTurn() {
    wait(turnSeconds * 1s + 200ms, /*frame=*/200ms);  // spectators poll the server meanwhile
    wait(1s);
  }
  void waitForTurns(int turns) {
    for (int i = 0; i < turns; ++i) waitForNextTurn();
  }
  // Returns how many seconds are left of the turn, according to the battlefield's timer. The timer also shows
  // minutes, which are 0, since a turn takes 60 s.
  static double secondsOnTimer(const Device& device) {
    const std::string timer = battlefield(device).textField("wg_actions.wg_timer_block.lbl_timer").text();
    return std::stod(timer.substr(timer.rfind(':') + 1));
  }
  // Closes the dialog that shows the honor for an action.
  void closeReward(Device& device) { tapAndWait(device, "OK"); }
  // Whether the battlefield lets the player give orders, instead of only showing the war
  static bool actionsAreShown(const Device& device) {
    return battlefield(device).displayObject("wg_actions").visible;
  }
  // Whether the battlefield shows how much damage Anna's clan has done
  static bool damageByAnnasClanIsShown(const Device& device) {
    return battlefield(device).displayObject("wg_clan1.wg_damage").visible;
  }
  // The battlefield shows the past turns first. Players who take part can go on to the current one.
  void skipPastTurns(Device& device) { tapAndWait(device, "YOUR TURN"); }
  // Stays on the battlefield until the last turn is over, and then lets the game show the war's result.
  void waitForResult(Device& device) {
    waitForTurns(turnsOfAWar);
    EXPECT_TRUE(waitUntil([&] { return !device.user().activeClanWar; }));
    skipPastTurns(device);
    EXPECT_TRUE(waitForText(device, "YES"))
        << "the game should ask whether the player wants to see the result";
    tapAndWait(device, "YES");
  }

  // The war's record

  // Returns the war as the server shows it to this player.
  std::unique_ptr<ClanWar> fetchWar(Device& device, const std::string& id) {
    std::unique_ptr<ClanWar> war;
    const auto onAnswer = [&](const runtime::RecordPtr& answer) {
      war = std::make_unique<ClanWar>(runtime::parse((*answer)["clanwar"].get<std::string>()));
    };
    device.client->server.Command("clanwar", "fetch", {{"id", id}, {"full", true}}, onAnswer);
    EXPECT_TRUE(waitUntil([&] { return war != nullptr; }));
    return war;
  }
  // Returns how many seconds are left until this turn ends. The war's first turn is number 1.
  double secondsToEndOfTurn(Device& device, const std::string& id, int turn) {
    const double startOfFirstTurn = fetchWar(device, id)->reg_date;  // Unix time in milliseconds
    const double secondsSinceStart = (device.client->session->serverTime() - startOfFirstTurn) / 1000;
    return turn * turnSeconds - secondsSinceStart;
  }
  // Waits until a second before the end of the war's first turn.
  void waitUntilFirstTurnIsNearlyOver(Device& device, const std::string& id) {
    const double secondsLeft = secondsToEndOfTurn(device, id, /*turn=*/1);
    wait((secondsLeft - 1) * 1s, /*frame=*/100ms);
  }
  // Lets the first turn end while the server is paused, so that the next turn begins late.
  void delaySecondTurn(Device& device, const std::string& id, Milliseconds pause) {
    waitUntilFirstTurnIsNearlyOver(device, id);
    pauseServer(pause);
    EXPECT_TRUE(waitUntil([&] { return hint(device).starts_with("This turn is over"); }));
  }
  static OffsetCoord cellOf(const ClanWarPlayer& fighter) {
    const ClanWarPlayerState state = fighter.state();
    return {static_cast<int>(state.x), static_cast<int>(state.y)};
  }
  // Returns where the only fighter of the second clan stands.
  static OffsetCoord enemyCell(const ClanWar& war) { return cellOf(war.players[1]); }
};

// A clan gets a war when enough of its members have requested one. Here, one member is enough.
TEST_F(ClanWarsPlay, OpenListOfWarsOffersARequestedWarWhenItBegins) {
  startServer("rich");
  Device& anna = logIn("anna");
  requestWar(anna);
  EXPECT_TRUE(textIsShown(anna, "REQUESTS 1/1")) << "Anna's request is the only one that is needed";

  waitForWar(anna);
  tapAndWait(anna, "PLAY...");
  ASSERT_TRUE(battlefieldIsShown(anna));
  EXPECT_FALSE(anna.client->screens.get<Panel_LobbyTop>().visible)
      << "maps should be shown without the lobby's top bar";
}

// In each turn, players can move, weaken an enemy and strengthen an ally once. Here, Anna is the only fighter
// of her clan, and the server plays the only enemy.
TEST_F(ClanWarsPlay, EachActionIsPossibleOnceInATurnAndBringsHonor) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  const OffsetCoord enemy = enemyCell(*fetchWar(anna, id));
  const std::uint32_t honor = anna.user().honor();
  tapCell(anna, enemy);
  EXPECT_EQ(anna.user().honor(), honor) << "no action is selected yet";
  EXPECT_THAT(describe(battlefield(anna)), testing::HasSubstr("WEAKEN <icon_honor> +2]"));
  EXPECT_FALSE(actionIsPossible(anna, "STRENGTHEN")) << "there is no ally to strengthen";

  tapAndWait(anna, "WEAKEN");
  tapAndWait(anna, "WEAKEN");
  tapCell(anna, enemy);
  EXPECT_EQ(anna.user().honor(), honor) << "the second tap on the button has cancelled the action";

  tapAndWait(anna, "WEAKEN");
  tapCell(anna, enemy);
  EXPECT_EQ(anna.user().honor(), honor + honorPerAction);
  closeReward(anna);
  EXPECT_FALSE(actionIsPossible(anna, "WEAKEN")) << "each action is possible once in a turn";

  tapAndWait(anna, "MOVE");
  tapCell(anna, enemy);
  EXPECT_EQ(anna.user().honor(), honor + honorPerAction) << "the enemy's cell is too far away";
  tapCellsUntilOneIsAccepted(anna);
  EXPECT_EQ(anna.user().honor(), honor + 2 * honorPerAction);
  closeReward(anna);
  EXPECT_TRUE(hint(anna).starts_with("Your orders are given"));

  waitForNextTurn();
  tap(anna, battlefield(anna).btn_next);  // skips the past turn
  EXPECT_TRUE(actionIsPossible(anna, "MOVE")) << "she should be able to move again";
}

// In each clan, two players fight. Anna's ally is a bot.
TEST_F(ClanWarsPlay, PlayersCanStrengthenAnAlly) {
  startServer("rich", /*teamSize=*/2);
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  constexpr std::size_t ally = 1;  // in the war's list of players
  tapAndWait(anna, "STRENGTHEN");
  tapCell(anna, cellOf(fetchWar(anna, id)->players[ally]));
  closeReward(anna);
  EXPECT_GT(fetchWar(anna, id)->players[ally].buff(), 0u);
  EXPECT_FALSE(actionIsPossible(anna, "STRENGTHEN")) << "each action is possible once in a turn";
}

// In each clan, two players fight. Anna gives no orders, so the server plays for her, too.
TEST_F(ClanWarsPlay, BannersShowTheDamageAndHealthOfAllFighters) {
  startServer("rich", /*teamSize=*/2);
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  const runtime::TextField& shownHealth = battlefield(anna).textField("wg_clan1.lbl_power");
  const std::string fullHealth = shownHealth.text();
  waitForNextTurn();
  EXPECT_EQ(shownHealth.text(), fullHealth) << "the past turn should be shown from its start";

  skipPastTurns(anna);
  const std::unique_ptr<ClanWar> war = fetchWar(anna, id);
  const std::uint32_t annasDamage = war->players[0].damage_done();
  const std::uint32_t allysDamage = war->players[1].damage_done();
  EXPECT_GT(annasDamage, 0u);
  EXPECT_GT(allysDamage, 0u);
  const runtime::TextField& shownDamage = battlefield(anna).textField("wg_clan1.wg_damage.lbl_damage");
  EXPECT_EQ(shownDamage.text(), std::to_string(annasDamage + allysDamage));
  const std::uint32_t healthLeft = war->players[0].hp() + war->players[1].hp();
  EXPECT_EQ(shownHealth.text(), core::FormatPrice(healthLeft));
}

// The server only handles Anna's order when the turn is over.
TEST_F(ClanWarsPlay, OrdersAfterTheEndOfTheTurnAreRejected) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  const OffsetCoord enemy = enemyCell(*fetchWar(anna, id));
  const std::uint32_t honor = anna.user().honor();
  tapAndWait(anna, "WEAKEN");
  waitUntilFirstTurnIsNearlyOver(anna, id);
  pauseServer(2s);
  tapCell(anna, enemy);
  wait(4s);  // until the server has answered
  EXPECT_TRUE(textIsShown(anna, "This turn is over."));
  EXPECT_EQ(anna.user().honor(), honor);

  tapAndWait(anna, "OK");
  EXPECT_TRUE(waitForText(anna, "0/1")) << "the next turn should begin";
}

// Returns the war's music if the device plays it, otherwise null.
const runtime::Sound* playingWarMusic(const LobbyFixture::Device& device) {
  for (const auto& channel : device.application->mixer.playing()) {
    if (channel->sound().name().ends_with("clanwar.mp3")) return &channel->sound();
  }
  return nullptr;
}

TEST_F(ClanWarsPlay, OpenBattlefieldContinuesWithTheNextTurn) {
  startServer("rich");
  Device& anna = logIn("anna");
  startWar(anna);
  const runtime::Sound* musicBefore = playingWarMusic(anna);
  EXPECT_NE(musicBefore, nullptr);

  waitForNextTurn();
  EXPECT_TRUE(waitForText(anna, "0/1")) << "the past turn should be shown from its start";
  EXPECT_EQ(playingWarMusic(anna), musicBefore) << "the music should continue instead of starting again";
  EXPECT_EQ(std::ranges::count(reportedEvents("anna"), "VisitClanwar"), 1)
      << "a new turn isn't another visit";

  tap(anna, battlefield(anna).btn_next);
  EXPECT_EQ(battlefield(anna).state(), Screen_WorldMap_ClanWar::CLANWAR_STATE_NONE)
      << "past turns shouldn't be shown any more";
  EXPECT_TRUE(actionIsPossible(anna, "MOVE")) << "actions should be possible in the new turn";

  waitForNextTurn();
  EXPECT_TRUE(waitForText(anna, "1/2")) << "she has already watched the first turn";
}

// At the end of a turn, the server is late with the next one. Anna leaves, and returns after it has begun.
TEST_F(ClanWarsPlay, BattlefieldCanBeLeftWhileTheNextTurnIsLate) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  delaySecondTurn(anna, id, /*pause=*/2s);

  leaveBattlefield(anna);
  wait(3s);
  enterBattlefield(anna, id);
  EXPECT_TRUE(battlefieldIsShown(anna));
}

// A purchase that was credited late has led Anna from the battlefield to another screen. From there, she
// opens the same war again, as a letter offers it.
TEST_F(ClanWarsPlay, OpeningAWarClosesTheBattlefieldBelow) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  anna.client->navigator.showPlayerInfoScreen(anna.user());
  wait(1s);

  anna.client->navigator.fetchAndShowClanWarInfo(id, EnterButton::shown);
  wait(1s);
  tap(anna, anna.client->screens.get<Screen_ClanWarInfo>().btn_action);
  ASSERT_TRUE(battlefieldIsShown(anna));
  leaveBattlefield(anna);
  EXPECT_FALSE(anna.client->frame.isOpen(battlefield(anna))) << "the first one should be closed, too";
}

// A purchase that was credited late leads Anna to another screen while her game asks for the next turn.
TEST_F(ClanWarsPlay, NextTurnWaitsWhileAnotherScreenCoversTheBattlefield) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  delaySecondTurn(anna, id, /*pause=*/3s);

  anna.client->navigator.showPlayerInfoScreen(anna.user());
  const Screen* otherScreen = anna.client->frame.screen();
  wait(5s);  // until the server has answered
  EXPECT_EQ(anna.client->frame.screen(), otherScreen);

  anna.client->frame.leaveScreen();
  EXPECT_TRUE(waitForText(anna, "0/1")) << "the next turn should begin";
}

TEST_F(ClanWarsPlay, OpenBattlefieldLeadsToTheResultWhenTheWarIsOver) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  waitForResult(anna);
  EXPECT_TRUE(screenIsShown<Screen_ClanWarInfo>(anna));
  const std::string annasClan = "WOLVES", enemyClan = fetchWar(anna, id)->clan2_tag;
  EXPECT_TRUE(textIsShown(anna, annasClan + " VICTORY!") || textIsShown(anna, enemyClan + " VICTORY!"));
  EXPECT_FALSE(findButton(*anna.client->frame.screen(), "WATCH")->visible)
      << "nothing should lead back to the battlefield that the player has just left";
  EXPECT_FALSE(anna.user().activeClanWarRegistration) << "otherwise she couldn't request the next war";
}

// The clan's log lists the wars that are over.
TEST_F(ClanWarsPlay, FinishedWarCanBeReplayedFromTheClansLogAndFromALetter) {
  startServer("rich");
  Device& anna = logIn("anna");
  startWar(anna);
  waitForResult(anna);
  tapAndWait(anna, "BACK");

  anna.client->navigator.showClanHall();
  wait(1s);
  tap(anna, anna.client->screens.get<Panel_LobbyTop>().btn_clanlog);
  wait(500ms);
  tapAndWait(anna, "WATCH");  // shows the result
  tapAndWait(anna, "WATCH");  // starts the replay
  ASSERT_TRUE(battlefieldIsShown(anna));
  EXPECT_FALSE(actionsAreShown(anna)) << "the war is over";
  EXPECT_FALSE(battlefield(anna).btn_prev.enabled()) << "there is no turn before the first one";
  tap(anna, battlefield(anna).btn_latest);
  EXPECT_FALSE(battlefield(anna).btn_latest.enabled()) << "the last turn is already shown";
  leaveBattlefield(anna);

  // The letter about the war's result leads to the same replay.
  anna.client->navigator.showMailbox();
  wait(1s);
  tapAndWait(anna, "OPEN");
  tapAndWait(anna, "ACCEPT");
  EXPECT_TRUE(textIsShown(anna, "Do you want to watch this clan war replay?"));
  tapAndWait(anna, "YES");
  tapAndWait(anna, "WATCH");
  ASSERT_TRUE(battlefieldIsShown(anna));
  tap(anna, battlefield(anna).btn_next);
  EXPECT_TRUE(damageByAnnasClanIsShown(anna));
  tap(anna, battlefield(anna).btn_prev);
  EXPECT_FALSE(damageByAnnasClanIsShown(anna)) << "it should show the beginning of the war again";
}

// The device is suspended for 130 s, during which two turns of 60 s end.
TEST_F(ClanWarsPlay, ResumedDeviceShowsTheCurrentTurn) {
  startServer("rich");
  Device& anna = logIn("anna");
  const std::string id = startWar(anna);
  anna.isStopped = true;
  wait(130s, /*frame=*/100ms);
  anna.isStopped = false;
  wait(5s);

  // The battlefield first shows the two past turns, and the third one after them.
  tap(anna, battlefield(anna).btn_next);
  tap(anna, battlefield(anna).btn_next);
  EXPECT_TRUE(actionIsPossible(anna, "MOVE")) << "actions should be possible in the current turn";
  EXPECT_NEAR(secondsOnTimer(anna), secondsToEndOfTurn(anna, id, /*turn=*/3), 2);
}

// One war doesn't exist, and another one has an unreadable record in the server's database.
TEST_F(ClanWarsPlay, AWarThatCannotBeLoadedLeavesTheLobbyUnchanged) {
  startServer("rich");
  Device& anna = logIn("anna");
  requestWar(anna);
  const std::string unreadable = waitForWar(anna);
  Record war = server->database().find(server::Database::Table::wars, unreadable).value();
  war["snapshot"]["history"] = "[[1]]";  // not the state of a player
  server->database().save(server::Database::Table::wars, unreadable, war);

  const Screen* screenBefore = anna.client->frame.screen();
  const std::pair<std::string, const char*> messages[] = {
      {"unknown id", "The replay of this war is no longer kept."},
      {unreadable, "The clan war could not be loaded. Please try again later."}};
  for (const auto& [id, message] : messages) {
    enterBattlefield(anna, id);
    EXPECT_TRUE(textIsShown(anna, message)) << id;
    tapAndWait(anna, "OK");
    EXPECT_EQ(anna.client->frame.screen(), screenBefore);
    EXPECT_TRUE(anna.client->screens.get<Panel_LobbyTop>().visible);
  }
}

// Anna fights for the Night Owls, and Otto for the Day Larks. Vera is in Anna's clan, but doesn't fight.
struct TwoClansPlay : ClanWarsPlay {
  Device *anna, *otto, *vera;

  TwoClansPlay() {
    startServer("founder");
    anna = &logIn("anna");
    otto = &logIn("otto");
    vera = &logIn("vera");
    createClan(*anna, "Night Owls");
    createClan(*otto, "Day Larks");
    sendClanCommand(*vera, "join", {{"tag", "Night Owls"}});
    openClanHall(*anna, "Night Owls");
    openClanHall(*otto, "Day Larks");
    openClanHall(*vera, "Night Owls");
  }
  void sendClanCommand(Device& device, const char* name, Record data) {
    bool isDone = false;
    const auto onAnswer = [&](const runtime::RecordPtr& answer) { isDone = answer != nullptr; };
    device.client->server.Command("clan", name, std::move(data), onAnswer);
    EXPECT_TRUE(waitUntil([&] { return isDone; }));
  }
  // Creates a clan with gates, since only such clans can request wars.
  void createClan(Device& leader, const std::string& tag) {
    sendClanCommand(leader, "create", {{"tag", tag}, {"insignia", 67}, {"faction", 0}});
    const Record gates{{"N", 1}, {"L", 0}};  // one building, not upgraded
    const std::string key = server::Clan::keyOf(tag);
    Record clan = server->database().find(server::Database::Table::clans, key).value();
    clan["snapshot"]["inv_items"]["items"]["bld_clangates"] = gates;
    server->database().save(server::Database::Table::clans, key, clan);
  }
  void openClanHall(Device& device, const std::string& clan) {
    device.user().clanTag = clan;  // the game doesn't know it yet, because the test has sent the commands
    device.client->navigator.showClanHall();
    wait(500ms);
  }
  // Begins a war of both clans, and returns its id.
  std::string startWar() {
    requestWar(*anna);
    requestWar(*otto);
    tapAndWait(*otto, "OK");  // closes the notice that the war has begun
    return otto->user().activeClanWar.value();
  }
  // Sends any request. Its answer also updates the player's clan.
  void updateClan(Device& device) {
    device.client->server.Request("time.sync", Record::object(), [](const auto&) {});
    wait(500ms);
  }
  // Returns by how much Otto is weakened, as far as this player may know it.
  std::uint32_t knownWeakeningOfOtto(Device& player, const std::string& war) {
    constexpr std::size_t ottosIndex = 1;  // in the war's list of players
    return fetchWar(player, war)->players[ottosIndex].debuff();
  }
};

// Anna and Otto lead the two clans. Vera is in Anna's clan, but doesn't fight. Her device shows the clan's
// hall.
TEST_F(TwoClansPlay, WarBeginsAsSoonAsTheSecondClanRequestsIt) {
  requestWar(*anna);
  requestWar(*otto);
  EXPECT_TRUE(textIsShown(*otto, "The war has just begun!")) << "the other clan was already waiting";
  tapAndWait(*otto, "OK");
  tapAndWait(*otto, "PLAY...");
  ASSERT_TRUE(battlefieldIsShown(*otto));

  EXPECT_EQ(anna->user().activeClanWar, otto->user().activeClanWar.value());
  EXPECT_FALSE(vera->user().activeClanWar) << "she doesn't fight";
  tapAndWait(*vera, "WARS");
  EXPECT_TRUE(textIsShown(*vera, "WATCH...")) << "the open hall should have learned of the new war";
}

// Anna and Otto fight for two clans. Vera is in Anna's clan, but only watches.
TEST_F(TwoClansPlay, OtherPlayersSeeActionsAfterTheTurn) {
  const std::string id = startWar();
  enterBattlefield(*anna, id);
  tapAndWait(*anna, "WEAKEN");
  tapCell(*anna, enemyCell(*fetchWar(*anna, id)));
  closeReward(*anna);
  EXPECT_GT(knownWeakeningOfOtto(*anna, id), 0u);
  EXPECT_EQ(knownWeakeningOfOtto(*otto, id), 0u) << "opponents shouldn't see the action before the turn ends";

  enterBattlefield(*otto, id);
  waitForNextTurn();
  EXPECT_TRUE(waitForText(*otto, "0/1")) << "his open battlefield should show the past turn from its start";
  leaveBattlefield(*otto);

  // After the turn, Otto and Vera see what has happened in it: the damage appears when they go from its start
  // to its end.
  for (Device* device : {otto, vera}) {
    enterBattlefield(*device, id);
    EXPECT_TRUE(textIsShown(*device, "0/1")) << "the past turn should be shown from its start";
    EXPECT_FALSE(damageByAnnasClanIsShown(*device));
    tap(*device, battlefield(*device).btn_next);
    EXPECT_TRUE(damageByAnnasClanIsShown(*device));
  }
  EXPECT_TRUE(actionsAreShown(*otto)) << "he can act in the new turn";
  EXPECT_FALSE(actionsAreShown(*vera)) << "she only watches";
}

// Otto takes part in the war, and keeps the list of wars open. Vera only watches the battlefield.
TEST_F(TwoClansPlay, OpenViewsFollowTheWarUntilItEnds) {
  const std::string id = startWar();
  waitForNextTurn();
  enterBattlefield(*vera, id);
  tap(*vera, battlefield(*vera).btn_next);  // to the end of the first turn
  otto->client->navigator.showClanWarsList();
  wait(500ms);
  EXPECT_TRUE(textIsShown(*otto, "PLAY...")) << "the war's entry should lead to the battlefield";

  waitForNextTurn();
  EXPECT_TRUE(waitForText(*vera, "1/2"))
      << "she should still see the end of the first turn, but two turns are over now";

  waitForTurns(turnsOfAWar - 2);  // two are already over
  EXPECT_TRUE(waitForText(*otto, "REQUEST"))
      << "when the war is over, the open list should offer to request one";

  // The war has changed the treasury of Vera's clan. Her game learns of it with the next answer from the
  // server, and is then compared with a new login.
  updateClan(*vera);
}

}  // namespace
}  // namespace lobby
