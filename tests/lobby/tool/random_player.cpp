#include "random_player.h"

#include <algorithm>
#include <cmath>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/data/login_data.h"
#include "lobby/device_alert.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "server/clan.h"
#include "tests/host/random_taps.h"

namespace lobby {

using runtime::Point;

static constexpr const char* kinds[] = {"new", "rich", "founder", "keeper", "member", "master"};

std::string RandomPlayer::play() {
  try {
    createBen();
    while (pressed_ < habits_.presses) visit();
    return "";
  } catch (const std::exception& fault) {
    std::string report = std::string(fault.what()) + "\n  " + kind_ + " on " + system_ + ", seed " +
                         std::to_string(habits_.seed) + ", press " + std::to_string(pressed_) + ":";
    for (const std::string& step : steps_) report += "\n  " + step;
    return report;
  }
}

void RandomPlayer::visit() {
  setPlayer(kinds[below(std::size(kinds))], chance(0.5) ? "Android" : "Linux");
  logIn();
  const int until = pressed_ + 50 + static_cast<int>(below(900));
  while (pressed_ < std::min(until, habits_.presses)) {
    playOn();
    if (chance(0.02)) goHome();
  }
  if (chance(0.5)) goHome();
  logOut();
  logIn();  // logging in compares the session with what was shown before
  logOut();
}

void RandomPlayer::playOn() {
  // What was remembered of an account no longer applies once it is played. This is repeated, because the
  // player may have changed the account.
  memory_.forgetAllButMap(playerId());
  if (chance(habits_.outages)) cutLine();
  if (chance(habits_.stalls)) stallLine();
  if (chance(habits_.locks)) lockDatabase();
  if (chance(habits_.expulsions)) expel();
  const bool fights = client().battles.running();
  // The game is only opened twice if the server wasn't restarted. Otherwise the first game could reconnect
  // after the second one, which would then end.
  if (isLineGood() && !hasOtherDevice() && chance(0.002)) {
    settle();  // waits for a change of the account that may be running
    if (!client().battles.running()) openTwice();
    return;
  }
  if (!fights && chance(habits_.sleeps)) return sleepAtHome();
  if (!fights && chance(habits_.naps)) standBy(randomPause());
  if (system_ == "Android" && !fights && isLineGood() && !client().frame.tutorialRuns()) {
    if (chance(hasOtherDevice() ? 0.05 : habits_.tablets))
      hasOtherDevice() ? lookAtOldDevice() : takeOtherDevice();
  }
  if (fights) return fight();
  if (randomlyCloses()) return leaveSuddenly(true);
  moveMouse();
  if (chance(habits_.swipes)) swipe();
  act();
  if (auto places = exploredOnMap(client())) memory_.sawMap(playerId(), std::move(*places));
  if (randomlyCloses()) {
    // Closes the game after a random time, which may be during an animation, while loading or during a
    // request.
    for (std::size_t i = below(60); i > 0; --i) runFrame(10ms);
    return leaveSuddenly(!client().battles.running());
  }
  moveMouse();
  if (!chance(habits_.hurry)) settle();
  checkLogs();
}

void RandomPlayer::goHome() {
  note("--- the player returns to the home screen");
  hands_.letGo();
  const Screen& home = client().screens.get<Screen_Lobby>();
  for (int i = 0; i < 100; ++i) {
    if (client().battles.running()) endBattle();
    settle();
    if (client().frame.isIdle() && client().frame.screen() == &home) return;
    const std::vector<Control> all = controlsOf(client());
    const auto wayBack = [&](const char* name) {
      return std::ranges::find_if(all,
                                  [&](const Control& control) { return control.name.starts_with(name); });
    };
    auto way = client().frame.tutorialRuns() ? wayBack("btn_skip") : all.end();
    if (client().frame.tutorialRuns() && way == all.end()) way = wayBack("btn_yes");
    for (const char* name : {"btn_close", "btn_no", "btn_back", "btn_cancel", "btn_take", "btn_reveal"}) {
      if (way == all.end()) way = wayBack(name);
    }
    if (way == all.end()) {
      runFrame(100ms);
      continue;
    }
    press(*way);
  }
  throw Fault("the home screen can't be reached: " + placeOf(client()));
}

// In the lobby

Point RandomPlayer::anywhere() {
  const runtime::Stage& stage = device_->application->stage;
  return {double(below(std::size_t(stage.stageWidth()))), double(below(std::size_t(stage.stageHeight())))};
}

void RandomPlayer::act() {
  runtime::Stage& stage = device_->application->stage;
  ++pressed_;
  if (client().tutorial.stepRuns() && chance(0.8)) {
    const auto spot = client().tutorial.spot();
    return press({spot ? spot->center() : Point{640, 650}, "the lesson's arrow", "a lesson"});
  }
  if (client().frame.tutorialRuns() && !client().frame.modalDialog() && chance(0.1)) {
    note("the player skips the lesson");
    return client().tutorial.skip();
  }
  if (system_ == "Android" && chance(0.05)) {
    note(placeOf(client()) + ": the back key");
    stage.pressKey(runtime::keyBack);
    return stage.releaseKey(runtime::keyBack);
  }
  if (chance(0.02)) {
    static constexpr std::pair<int, int> sizes[] = {{1280, 720}, {1024, 768}, {2400, 1080}, {3840, 2160}};
    const auto [width, height] = sizes[below(std::size(sizes))];
    note("the window becomes " + std::to_string(width) + " wide");
    return stage.resize(width, height);
  }
  if (chance(0.002)) {
    note("--- the player is away for some minutes");
    for (std::size_t quarters = below(1200); quarters > 0; --quarters) runFrame(250ms);
    return;
  }
  if (chance(0.05)) stage.type(chance(0.5) ? "Wolves of the north" : "x");
  const bool isOnMap = !client().screens.get<Panel_LobbyTop>().visible;
  if (chance(isOnMap ? 0.8 : 0.1)) return press({anywhere(), "somewhere", "somewhere"});
  const double led = kind_ == "master" ? 0.2 : 0.05;
  const bool isFree = client().frame.isIdle() && !DeviceAlert::isOpen(stage);
  const bool isLed = isFree && !client().frame.tutorialRuns() && !isOnMap;
  if (isLed && isLineGood() && chance(habits_.boards / 20)) return seekBattle();
  if (isLed && chance(led)) return openAnything();
  const std::vector<Control> all = controlsOf(client());
  if (all.empty()) return;
  std::vector<double> weights;  // prefers controls that were rarely tapped
  for (const Control& control : all) weights.push_back(std::pow(1.0 + tapCounts_[control.place], -1.5));
  press(all[std::discrete_distribution<std::size_t>(weights.begin(), weights.end())(random_)]);
}

void RandomPlayer::press(const Control& control) {
  note(placeOf(client()) + ": " + control.name);
  ++tapCounts_[control.place];
  // The expelled clan member may be a different account of the same player.
  if (control.name.starts_with("btn_clan_kick")) memory_.forgetAll();
  hands_.tap(control.middle);
  if (!chance(habits_.hurry)) return;
  note("and again");
  runFrame(below(400) * 1ms);
  hands_.tapAgain();
}

void RandomPlayer::moveMouse() {
  if (system_ == "Android" || chance(0.7)) return;
  device_->application->stage.move(anywhere());
  runFrame();
}

// Swipes over the display, which must not trigger anything.
void RandomPlayer::swipe() {
  if (system_ != "Android") return;
  settle();
  if (client().battles.running() || !client().requests.trySync())
    return;  // the results of pending requests could open boxes
  if (chance(0.2)) {
    note(hands_.restThumb() ? "a thumb is put on the edge" : "the thumb is lifted");
    return;
  }
  const std::vector<Control> all = controlsOf(client());
  const bool isOnControl = !all.empty() && chance(0.8);
  const Control from = isOnControl ? all[below(all.size())] : Control{anywhere(), "somewhere", ""};
  const std::string place = placeOf(client());
  const bool rested = client().frame.isIdle();
  // False if the view may change by itself, because a battle's result may appear, or an outdated view close.
  const bool isSettled = client().requests.trySync() && isLineGood();
  note(place + ": swipes from " + from.name);
  hands_.swipe(from.middle);
  settle();
  if (rested && client().battles.running()) throw Fault("a swipe has begun a battle");
  const bool isGreeted = placeOf(client()).ends_with("asset_dlg_daily_bonus");  // opens itself on a new day
  if (isSettled && !isGreeted && place != placeOf(client())) {
    throw Fault("a swipe leads from " + place + " to " + placeOf(client()));
  }
}

// Opens one of the views to which cards, notices and mail lead, from any screen.
void RandomPlayer::openAnything() {
  Client& client = this->client();
  Navigator& go = client.navigator;
  const User& user = client.session->user;
  const auto card = [&]() -> const InventoryCard& {
    return *std::next(user.cards().begin(), std::ptrdiff_t(below(user.cards().size())))->second;
  };
  const auto cardOf = [&](const ItemIds& ids) {
    return client.items.find<InventoryUnitCardSKU>(ids.at(below(ids.size())));
  };
  const std::pair<const char*, std::function<void()>> views[] = {
      {"an owned card",
       [&] {
         const InventoryCard& his = card();
         go.showCardInfo({.sku = &his.sku(), .item = &his});
       }},
      {"the deck", [&] { go.showDeck(DeckCategory(below(5)), {}); }},
      {"the library",
       [&] {
         const InventoryBuilding* library = user.inventoryBuilding(BuildingType::LIBRARY);
         if (library && !library->upgrading()) go.showLibrary();
       }},
      {"the shop", [&] { go.showShop(ShopItemType(below(6)), {}); }},
      {"a recipe",
       [&] {
         const ItemIds& found = user.knownFuse2Recipes();
         const auto* fused = cardOf(found.empty() || chance(0.5) ? client.items.fuse1_cards : found);
         if (!user.inventoryCard(fused->id) && user.fuseRecipe(*fused)) go.showRecipe(*fused, {});
       }},
      {"the altar",
       [&] {
         const auto* kind = cardOf(client.items.cards_by_tier.at(1 + below(5)).units);
         const auto* his = dynamic_cast<const InventoryUnitCard*>(user.inventoryCard(kind->id));
         if (his) go.showClanAltar(*his, {});
       }},
      {"the treasury", [&] { go.showClanTreasury({}); }},
      {"the clan's shop", [&] { go.showClanShop(ClanShopItemType(below(4)), {}); }},
      {"the player's clan", [&] { go.showClanManagement(); }},
      {"the wars",
       [&] {
         if (client.session->user_clan()) go.showClanWarsList();
       }},
      {"the battlefield of the war",
       [&] {
         if (user.activeClanWar) go.showClanWar(*user.activeClanWar);
       }},
      {"a war", [&] {
         const Clan* clan = client.session->user_clan();
         const std::string wars = clan ? clan->active_wars.value_or("") : "";
         if (!wars.empty())
           go.fetchAndShowClanWarInfo(wars.substr(0, wars.find(';')), lobby::EnterButton::shown);
       }}};
  const auto& [name, open] = views[below(std::size(views))];
  note(placeOf(client) + ": opens " + name);
  open();
}

// In battles

static constexpr std::string_view bestResult = "victory";

void RandomPlayer::seekBattle() {
  static constexpr const char* ways[] = {"a duel", "raids", "the world map", "practice"};
  const std::size_t way = below(std::size(ways));
  goHome();  // leaving the deck's screen saves the deck
  if (client().frame.tutorialRuns()) return;
  note(std::string("--- the player looks for ") + ways[way]);
  if (way == 0) {
    client().matchmaking.search();
    settle();
    for (const Control& control : controlsOf(client())) {
      if (control.name.starts_with("btn_no")) press(control);  // starts without golden cards
    }
    waitUntil([this] { return client().battles.running(); });
  }
  if (way == 1) client().navigator.searchRaid();
  if (way == 2) client().navigator.showWorldMap();
  if (way == 3) client().local_battles.launchPractice();
}

void RandomPlayer::fight() {
  if (chance(habits_.boards)) return playBoard();
  if (randomlyCloses()) {
    for (std::size_t i = below(60); i > 0; --i) runFrame(100ms);
    if (chance(0.5)) endBattle();
    return leaveSuddenly(false);
  }
  endBattle();
  settle();
}

// Taps at random on the player's cards and the board until a box shows the result.
void RandomPlayer::playBoard() {
  note("--- the player fights");
  constexpr int longest = 6000;  // number of taps
  runtime::Stage& stage = device_->application->stage;
  const auto [width, height] = std::pair(stage.stageWidth(), stage.stageHeight());
  runtime::Random chances;
  chances.seed(random_());
  bool was_duel = false, was_restarted = false;
  stage.resize(1280, 720);
  std::string result;
  for (int tap = 0; tap < longest && result.empty() && client().battles.running(); ++tap) {
    was_duel |= server->game().duels.fights(playerId());
    hands_.tap(host::randomTap(chances, true));
    wait(100ms, /*frame=*/20ms);
    if (chance(habits_.naps)) standBy(randomPause());
    if (chance(habits_.restarts)) restartServer(), was_restarted = true;
    if (system_ == "Android" && chance(habits_.swipes / 20)) swipeOverBoard();
    if (chance(habits_.closings / 20)) return leaveSuddenly(false);
    result = resultOnBoard(client());
  }
  if (client().battles.running() && result.empty()) endBattle();
  if (result.empty() || !client().battles.running()) {
    if (was_restarted) catchUp();  // otherwise this duel would still be running in the next battle
    return settle();
  }
  note("--- the board shows " + result);
  if (isLineGood() && !client().frame.tutorialRuns())
    memory_.sawResult(*client().session, was_duel, result == bestResult);
  for (std::size_t i = below(80); i > 0; --i) runFrame(100ms);  // the box closes by itself after a while
  if (chance(habits_.restarts * 100)) restartServer(), was_restarted = true;
  if (chance(0.3)) return leaveSuddenly(false);
  if (chance(0.3)) standBy(randomPause());
  if (!waitUntil([&] { return !client().battles.running(); })) throw Fault("the battle doesn't end");
  if (was_restarted) catchUp();
  stage.resize(width, height);
  settle();
  compareWithMemory();
}

// Swipes over the board in the player's turn, which must not play a card. A bot thinks for at most a third of
// a turn, so if it makes no move for longer, it is the player's turn. The board then sends nothing until the
// player moves or the time runs out.
void RandomPlayer::swipeOverBoard() {
  const int heard = receivedMoves(), run_out = turnsRunOut();
  wait(20s, /*frame=*/100ms);
  if (heard != receivedMoves() || run_out != turnsRunOut() || !isLineGood()) return;
  note("--- the player swipes over the board");
  for (std::size_t i = 1 + below(5); i > 0; --i) hands_.swipe(anywhere());
  wait(1s, /*frame=*/100ms);
  if (heard != receivedMoves() && run_out == turnsRunOut())
    throw Fault("a swipe has played a card or passed the turn");
}

void RandomPlayer::endBattle() {
  for (int i = 0; i < 64 && client().battles.running(); ++i)
    runFrame(250ms);  // waits, because the server rejects battles that are too short
  if (!client().battles.running()) return;
  const BattleEnd end{.retreat = chance(0.2),
                      .victory = chance(0.7),
                      .extra = runtime::share(Record{{"boss_defeated", chance(0.5)},
                                                     {"mobs_killed", 3},
                                                     {"chest_found", chance(0.5)},
                                                     {"progress", below(20)}}),
                      .has_loaded = true};
  note(std::string("--- a battle: ") + (end.retreat ? "left" : end.victory ? "won" : "lost"));
  wait(20s, /*frame=*/1s);  // the server rejects faster victories
  if (!client().battles.running()) return;
  client().battles.end(end);
}

// Interruptions

bool RandomPlayer::randomlyCloses() {
  const bool isAtWork = client().battles.running() || client().frame.tutorialRuns();
  return chance(habits_.closings * (isAtWork ? 20 : 1));
}

double RandomPlayer::randomPause() {
  const double kinds[] = {1 + double(below(60)), 60 * (1 + double(below(30))),
                          3600 * (1 + double(below(20)))};
  return kinds[below(std::size(kinds))];
}

// Puts the device on standby on the home screen. Afterwards it must show the same as after a new login.
void RandomPlayer::sleepAtHome() {
  goHome();
  standBy(60. * double(chance(0.5) ? 1 + below(10) : 60 + below(20 * 60)));
  runtime::Stage& stage = device_->application->stage;
  const auto lookOn = [this] {  // waits, because clients request a new day's data after a random delay
    wait(70s, /*frame=*/100ms);
  };
  lookOn();
  const int width = stage.stageWidth(), height = stage.stageHeight();
  const std::string said = homeText(client());
  const bool isSure = isLineGood() && homeStays();
  const std::string device = deviceFolder();
  logOut();
  logIn(device);
  device_->application->stage.resize(width, height);
  lookOn();
  if (!isSure || client().frame.tutorialRuns()) return;
  if (const std::string says = homeText(client()); says != said) {
    throw Fault("after standby the home screen shows\n" + said + "and after a login it shows\n" + says);
  }
}

// Returns whether the home screen will be the same after a new login: no day, event or upgrade may be about
// to end, and no lesson may run, since it would have its own icons.
bool RandomPlayer::homeStays() const {
  const Client& client = this->client();
  const double soon = client.loop.clock.now() + 120, day_end = client.session->login->next_day_time;
  // Events begin at midnight. The game asks about them after a random delay.
  constexpr double before = 120, after = 240;
  const bool isMidnight = std::fmod(clock->unixTime() / 1000 + before, 24 * 3600) < before + after;
  const auto ends = [&](const auto& item) {
    const auto* building = dynamic_cast<const InventoryBuilding*>(item.second.get());
    return building && building->upgrade_end_time && *building->upgrade_end_time < soon;
  };
  return !client.frame.tutorialRuns() && !isMidnight && day_end > soon && std::isfinite(day_end) &&
         std::ranges::none_of(client.session->user.inventory(), ends);
}

void RandomPlayer::cutLine() {
  const bool comesBack = chance(0.5);
  note(comesBack ? "--- the server stops for a moment" : "--- the server stops");
  lineWasCut_ = true;
  stopServer();
  for (std::size_t i = below(6); i > 0; --i) {
    act();
    settle();
  }
  note("--- the server is back");
  openServer();
}

void RandomPlayer::lockDatabase() {
  note("--- another program locks the database");
  lineWasStalled_ = true;
  server->database.setBusyTimeout(0);
  server::Database other((folder / "server.db").string());
  other.runTransaction([this] {
    for (std::size_t i = below(4); i > 0; --i) {
      act();
      wait(2s);  // the database must be unlocked before a change of the account can end
    }
  });
  note("--- the database is unlocked");
}

// Expels the player from the clan while the connection is interrupted for a moment.
void RandomPlayer::expel() {
  const std::string player = playerId();
  const auto change = [&](const std::function<void(server::Player&, const server::Clan&)>& call) {
    server->game().runTransaction([&] {
      server::Player& he = server->game().player(player);
      if (const server::Clan* clan = he.clan(); clan && clan->leader() != player) call(he, *clan);
    });
  };
  change([&](auto&, auto&) { wasExpelled_ = true; });
  if (!wasExpelled_) return;
  note("--- the player is expelled from the clan");
  openServer();
  try {
    change([&](auto& he, auto&) { server::leaveClan(server->game(), he, "MEMBER_KICK"); });
  } catch (const server::Refusal&) {
    note("but stays, because of its war");
  }
}

}  // namespace lobby
