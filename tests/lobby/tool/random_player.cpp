#include "random_player.h"

#include <algorithm>
#include <cmath>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/data/fuse_recipe.h"
#include "lobby/data/login_data.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/start/device_alert.h"
#include "server/clan.h"
#include "server/clan_membership.h"
#include "tests/host/random_taps.h"

namespace lobby {

using runtime::Point;

std::string RandomPlayer::play() {
  try {
    createBen();
    while (pressed_ < habits_.presses) playWithRandomAccount();
    return "";
  } catch (const std::exception& fault) {
    return describe(fault.what());
  }
}

// Returns the fault with all that is needed to repeat it, and the last steps.
std::string RandomPlayer::describe(const std::string& fault) const {
  const std::string player = sample_ + " on " + system_;
  const std::string seed = std::to_string(habits_.seed);
  std::string text = fault + "\n  " + player + ", seed " + seed + ", press " + std::to_string(pressed_) + ":";
  for (const std::string& step : steps_) text += "\n  " + step;
  return text;
}

// Chooses a player, and plays from a login to the end of the game. Then logs in once more, which compares the
// session with what was shown before.
void RandomPlayer::playWithRandomAccount() {
  // The server's sample players, and the "master" whom DeviceOwner adds
  static constexpr const char* samples[] = {"new", "rich", "founder", "keeper", "member", "master"};
  const bool hasPhone = chance(0.5);
  const char* sample = samples[below(std::size(samples))];
  setPlayer(sample, hasPhone ? "Android" : "Linux");
  logIn();

  const int end = pressed_ + 50 + static_cast<int>(below(900));
  while (pressed_ < end && pressed_ < habits_.presses) {
    doNextAction();
    if (chance(0.02)) returnHome();
  }
  if (chance(0.5)) returnHome();
  logOut();

  logIn();
  logOut();
}

// Taps once in the lobby, or does something that takes longer, such as a battle.
void RandomPlayer::doNextAction() {
  // What was remembered of an account no longer applies once it is played. This is repeated, because the
  // player may have changed the account.
  memory_.forgetAllButMap(playerId());
  maybeCauseFailures();
  const bool isInBattle = client().battles.running();

  // The game is only opened twice if the server wasn't restarted. Otherwise the first game could reconnect
  // after the second one, which would then end.
  const bool canStartSecondGame = isUndisturbed() && !hasOtherDevice();
  if (canStartSecondGame && chance(0.002)) {
    waitForControls();  // waits for a change of the account that may be running
    if (!client().battles.running()) startSecondGame();
    return;
  }

  if (!isInBattle) {
    if (chance(habits_.sleeps)) return sleepAtHome();
    if (chance(habits_.naps)) standBy(randomPause());
    maybeChangeDevice();
  }
  if (isInBattle) {
    fight();
  } else {
    playInLobby();
  }
}

void RandomPlayer::maybeCauseFailures() {
  if (chance(habits_.outages)) stopServerForAWhile();
  if (chance(habits_.stalls)) stallServer();
  if (chance(habits_.locks)) lockDatabase();
  if (chance(habits_.expulsions)) expelFromClan();
}

// Sometimes lets the player go on with another device, or return to the old one.
void RandomPlayer::maybeChangeDevice() {
  const bool hasPhone = system_ == "Android";
  const bool canChange = hasPhone && isUndisturbed() && !client().frame.tutorialRuns();
  if (!canChange) return;

  if (hasOtherDevice()) {
    if (chance(0.05)) returnToOldDevice();
  } else {
    if (chance(habits_.tablets)) takeOtherDevice();
  }
}

void RandomPlayer::returnHome() {
  recordStep("--- the player returns to the home screen");
  hands_.liftThumb();
  const Screen& home = client().screens.get<Screen_Lobby>();
  for (int i = 0; i < 100; ++i) {
    if (client().battles.running()) endBattle();
    waitForControls();
    const bool isHome = client().frame.isIdle() && client().frame.screen() == &home;
    if (isHome) return;

    const std::optional<Control> wayBack = findWayBack();
    if (wayBack) {
      tap(*wayBack);
    } else {
      runFrame(100ms);
    }
  }
  throw Fault("the home screen can't be reached: " + openViews(client()));
}

// Returns a control that closes the top view or leads back; not set if there is none.
std::optional<Control> RandomPlayer::findWayBack() {
  std::vector<const char*> names;  // the first ones are preferred
  if (client().frame.tutorialRuns()) {
    names = {"btn_skip", "btn_yes"};  // these skip the lesson, and confirm that
  }
  for (const char* name : {"btn_close", "btn_no", "btn_back", "btn_cancel", "btn_take", "btn_reveal"}) {
    names.push_back(name);
  }

  const std::vector<Control> controls = controlsOf(client());
  for (const char* name : names) {
    for (const Control& control : controls) {
      if (control.name.starts_with(name)) return control;
    }
  }
  return std::nullopt;
}

// In the lobby

void RandomPlayer::playInLobby() {
  if (chance(closingChance())) return leaveSuddenly(/*areHoldingsKnown=*/true);
  moveMouse();
  if (chance(habits_.swipes)) swipe();
  tapOrType();
  std::optional<Places> explored = exploredOnMap(client());
  if (explored) memory_.rememberMap(playerId(), std::move(*explored));

  if (chance(closingChance())) {
    // Closes the game after a random time, which may be during an animation, while loading or during a
    // request.
    wait(below(60) * 10ms);
    const bool hasBattleBegun = client().battles.running();
    return leaveSuddenly(/*areHoldingsKnown=*/!hasBattleBegun);
  }
  moveMouse();
  const bool isPatient = !chance(habits_.hurry);
  if (isPatient) waitForControls();
  checkLogs();
}

// Does one thing, mostly a tap.
void RandomPlayer::tapOrType() {
  ++pressed_;
  const Frame& frame = client().frame;
  if (client().tutorial.stepRuns() && chance(0.8)) return tapWhereLessonPoints();
  if (frame.tutorialRuns() && !frame.modalDialog() && chance(0.1)) {
    recordStep("the player skips the lesson");
    return client().tutorial.skip();
  }
  if (system_ == "Android" && chance(0.05)) return pressBackKey();
  if (chance(0.02)) return resizeWindow();
  if (chance(0.002)) {
    recordStep("--- the player is away for some minutes");
    return wait(below(1200) * 250ms, /*frame=*/250ms);
  }

  runtime::Stage& stage = device_->application->stage;
  if (chance(0.05)) stage.type(chance(0.5) ? "Wolves of the north" : "x");
  const bool isOnMap = !client().screens.get<Panel_LobbyTop>().visible;  // maps leave no room for this panel
  const double chanceOfAnyPlace = isOnMap ? 0.8 : 0.1;                   // a map's cells aren't controls
  if (chance(chanceOfAnyPlace)) return tap({randomPlace(), "somewhere", "somewhere"});

  const bool isIdle = frame.isIdle() && !DeviceAlert::isOpen(stage);
  const bool canOpenViews = isIdle && !frame.tutorialRuns() && !isOnMap;
  if (canOpenViews) {
    if (isUndisturbed() && chance(habits_.boards / 20)) return seekBattle();
    const double chanceOfView = sample_ == "master" ? 0.2 : 0.05;
    if (chance(chanceOfView)) return openAnyView();
  }
  tapAnyControl();
}

void RandomPlayer::tapWhereLessonPoints() {
  constexpr Point text{640, 650};  // a tap on the lesson's text continues steps without an arrow
  const std::optional<runtime::Rectangle> spot = client().tutorial.spot();
  tap({spot ? spot->center() : text, "the lesson's arrow", "a lesson"});
}

void RandomPlayer::pressBackKey() {
  recordStep(openViews(client()) + ": the back key");
  runtime::Stage& stage = device_->application->stage;
  stage.pressKey(runtime::keyBack);
  stage.releaseKey(runtime::keyBack);
}

void RandomPlayer::resizeWindow() {
  struct Size {
    int width, height;
  };
  static constexpr Size sizes[] = {{1280, 720}, {1024, 768}, {2400, 1080}, {3840, 2160}};
  const Size size = sizes[below(std::size(sizes))];
  recordStep("the window becomes " + std::to_string(size.width) + " wide");
  device_->application->stage.resize(size.width, size.height);
}

// Taps a random control. Those that were rarely tapped are preferred.
void RandomPlayer::tapAnyControl() {
  const std::vector<Control> controls = controlsOf(client());
  if (controls.empty()) return;
  std::vector<double> weights;
  for (const Control& control : controls) {
    const double weight = std::pow(1.0 + tapCounts_[control.key], -1.5);
    weights.push_back(weight);
  }
  std::discrete_distribution<std::size_t> weightedIndex(weights.begin(), weights.end());
  tap(controls[weightedIndex(random_)]);
}

void RandomPlayer::tap(const Control& control) {
  recordStep(openViews(client()) + ": " + control.name);
  ++tapCounts_[control.key];
  // The expelled clan member may be a different account of the same player.
  if (control.name.starts_with("btn_clan_kick")) memory_.forgetAll();
  hands_.tap(control.middle);

  const bool isHasty = chance(habits_.hurry);
  if (!isHasty) return;
  recordStep("and again");
  runFrame(below(400) * 1ms);
  hands_.tapAgain();
}

void RandomPlayer::moveMouse() {
  const bool hasMouse = system_ != "Android";
  if (!hasMouse || chance(0.7)) return;
  device_->application->stage.move(randomPlace());
  runFrame();
}

Point RandomPlayer::randomPlace() {
  const runtime::Stage& stage = device_->application->stage;
  const std::size_t x = below(std::size_t(stage.stageWidth()));
  const std::size_t y = below(std::size_t(stage.stageHeight()));
  return {double(x), double(y)};
}

// Swipes over the display, which must not trigger anything.
void RandomPlayer::swipe() {
  if (system_ != "Android") return;
  waitForControls();
  const bool isInBattle = client().battles.running();
  if (isInBattle || !client().requests.trySync()) return;  // the results of pending requests could open boxes

  if (chance(0.2)) {
    if (hands_.isThumbResting()) {
      hands_.liftThumb();
      recordStep("the thumb is lifted");
    } else {
      hands_.restThumb();
      recordStep("a thumb is put on the edge");
    }
    return;
  }

  Control start{{}, "somewhere", ""};
  const std::vector<Control> controls = controlsOf(client());
  const bool isOnControl = !controls.empty() && chance(0.8);
  if (isOnControl) {
    start = controls[below(controls.size())];
  } else {
    start.middle = randomPlace();
  }

  const std::string viewsBefore = openViews(client());
  const bool wasIdle = client().frame.isIdle();
  // False if the view may change by itself, because a battle's result may appear, or an outdated view close.
  const bool isSettled = client().requests.trySync() && isUndisturbed();
  recordStep(viewsBefore + ": swipes from " + start.name);
  hands_.swipe(start.middle);
  waitForControls();

  if (wasIdle && client().battles.running()) throw Fault("a swipe has begun a battle");
  const std::string views = openViews(client());
  const bool isNewDay = views.ends_with("asset_dlg_daily_bonus");  // this dialog opens by itself
  if (isSettled && !isNewDay && views != viewsBefore) {
    throw Fault("a swipe leads from " + viewsBefore + " to " + views);
  }
}

// Views

// Opens one of the views to which cards, notices and mail lead, from any screen.
void RandomPlayer::openAnyView() {
  Navigator& navigator = client().navigator;
  const User& user = client().session->user;
  struct View {
    const char* name;
    std::function<void()> open;
  };
  const View views[] = {
      {"an owned card", [&] { showOwnedCard(); }},
      {"the deck", [&] { navigator.showDeck(DeckCategory(below(5)), /*on_close=*/{}); }},
      {"the library", [&] { showLibrary(); }},
      {"the shop", [&] { navigator.showShop(ShopItemType(below(6)), /*on_close=*/{}); }},
      {"a recipe", [&] { showRecipe(); }},
      {"the altar", [&] { showAltar(); }},
      {"the treasury", [&] { navigator.showClanTreasury(/*on_close=*/{}); }},
      {"the clan's shop", [&] { navigator.showClanShop(ClanShopItemType(below(4)), /*on_close=*/{}); }},
      {"the player's clan", [&] { navigator.showClanManagement(); }},
      {"the wars",
       [&] {
         if (client().session->user_clan()) navigator.showClanWarsList();
       }},
      {"the battlefield of the war",
       [&] {
         if (user.activeClanWar) navigator.showClanWar(*user.activeClanWar);
       }},
      {"a war", [&] { showWar(); }}};
  const View& view = views[below(std::size(views))];
  recordStep(openViews(client()) + ": opens " + view.name);
  view.open();
}

void RandomPlayer::showOwnedCard() {
  const auto& cards = client().session->user.cards();  // by id
  const auto index = static_cast<std::ptrdiff_t>(below(cards.size()));
  const InventoryCard& card = *std::next(cards.begin(), index)->second;
  client().navigator.showCardInfo({.sku = &card.sku(), .item = &card});
}

void RandomPlayer::showLibrary() {
  const InventoryBuilding* library = client().session->user.inventoryBuilding(BuildingType::LIBRARY);
  const bool canBeEntered = library && !library->upgrading();
  if (canBeEntered) client().navigator.showLibrary();
}

// Shows the recipe of a random card, unless the player owns this card.
void RandomPlayer::showRecipe() {
  const User& user = client().session->user;
  const ItemIds& foundRecipes = user.knownFuse2Recipes();
  const bool isKnownToAll = foundRecipes.empty() || chance(0.5);
  const InventoryUnitCardSKU& card = anyOf(isKnownToAll ? client().items.fuse1_cards : foundRecipes);
  const bool isOwned = user.inventoryCard(card.id) != nullptr;
  if (!isOwned && fuseRecipe(user, client().session->server_vars, card))
    client().navigator.showRecipe(card, /*on_card_fused=*/{});
}

// Shows the clan's altar for a random card, if the player owns it.
void RandomPlayer::showAltar() {
  const std::size_t tier = 1 + below(5);
  const InventoryUnitCardSKU& kind = anyOf(client().items.cards_by_tier.at(tier).units);
  const InventoryCard* owned = client().session->user.inventoryCard(kind.id);
  const auto* unit = dynamic_cast<const InventoryUnitCard*>(owned);
  if (unit) client().navigator.showClanAltar(*unit, /*on_close=*/{});
}

// Shows the newest war of the player's clan, if there is one.
void RandomPlayer::showWar() {
  const Clan* clan = client().session->user_clan();
  const std::string wars = clan ? clan->active_wars.value_or("") : "";  // ids, separated by semicolons
  if (wars.empty()) return;
  const std::string newest = wars.substr(0, wars.find(';'));
  client().navigator.fetchAndShowClanWarInfo(newest, EnterButton::shown);
}

// Returns a random one of these unit cards.
const InventoryUnitCardSKU& RandomPlayer::anyOf(const ItemIds& cards) {
  const std::string& id = cards.at(below(cards.size()));
  return *client().items.find<InventoryUnitCardSKU>(id);
}

// In battles

void RandomPlayer::seekBattle() {
  static constexpr const char* kinds[] = {"a duel", "raids", "the world map", "practice"};
  const std::size_t kind = below(std::size(kinds));
  returnHome();  // leaving the deck's screen saves the deck
  if (client().frame.tutorialRuns()) return;
  recordStep(std::string("--- the player looks for ") + kinds[kind]);
  if (kind == 0) seekDuel();
  if (kind == 1) client().navigator.searchRaid();
  if (kind == 2) client().navigator.showWorldMap();
  if (kind == 3) client().local_battles.launchPractice();
}

void RandomPlayer::seekDuel() {
  client().matchmaking.search();
  waitForControls();
  for (const Control& control : controlsOf(client())) {
    if (control.name.starts_with("btn_no")) tap(control);  // starts without golden cards
  }
  waitUntil([this] { return client().battles.running(); });
}

void RandomPlayer::fight() {
  if (chance(habits_.boards)) return playBoard();
  if (chance(closingChance())) {
    wait(below(60) * 100ms, /*frame=*/100ms);
    if (chance(0.5)) endBattle();
    return leaveSuddenly(/*areHoldingsKnown=*/false);
  }
  endBattle();
  waitForControls();
}

// What is known of a battle that the player plays to its end
struct RandomPlayer::Board {
  int formerWidth, formerHeight;  // of the display before the battle
  bool isDuel = false;
  bool wasServerInterrupted = false;
  std::string result = {};  // "" until a box shows it
};

// Taps at random on the player's cards and the board until a box shows the result.
void RandomPlayer::playBoard() {
  recordStep("--- the player fights");
  runtime::Stage& stage = device_->application->stage;
  Board board{.formerWidth = stage.stageWidth(), .formerHeight = stage.stageHeight()};
  stage.resize(1280, 720);  // `randomTap` returns places on a display of this size
  runtime::Random tapRandom;
  tapRandom.seed(random_());

  constexpr int mostTaps = 6000;
  for (int taps = 0; taps < mostTaps; ++taps) {
    const bool isOver = !board.result.empty() || !client().battles.running();
    if (isOver) break;
    if (server->game().runningDuels.fights(playerId())) board.isDuel = true;
    hands_.tap(host::randomTap(tapRandom, /*onlyCards=*/true));
    wait(100ms, /*frame=*/20ms);

    if (chance(habits_.naps)) standBy(randomPause());
    if (chance(habits_.restarts)) {
      interruptServer();
      board.wasServerInterrupted = true;
    }
    if (system_ == "Android" && chance(habits_.swipes / 20)) swipeOverBoard();
    if (chance(habits_.closings / 20)) return leaveSuddenly(/*areHoldingsKnown=*/false);
    board.result = resultOnBoard(client());
  }

  const bool isResultShown = !board.result.empty() && client().battles.running();
  if (isResultShown) return leaveBoard(board);
  if (client().battles.running()) endBattle();
  if (board.wasServerInterrupted) catchUp();  // otherwise this duel would still be running in the next battle
  waitForControls();
}

// Called when a box shows the result. Waits until the lobby is shown again.
void RandomPlayer::leaveBoard(Board board) {
  recordStep("--- the board shows " + board.result);
  if (isUndisturbed() && !client().frame.tutorialRuns()) {
    const bool isWon = board.result == "victory";
    memory_.rememberResult(*client().session, board.isDuel, isWon);
  }

  wait(below(80) * 100ms, /*frame=*/100ms);  // the box closes by itself after a while
  if (chance(habits_.restarts * 100)) {
    interruptServer();
    board.wasServerInterrupted = true;
  }
  if (chance(0.3)) return leaveSuddenly(/*areHoldingsKnown=*/false);
  if (chance(0.3)) standBy(randomPause());
  const auto isLobbyBack = [this] { return !client().battles.running(); };
  if (!waitUntil(isLobbyBack)) throw Fault("the battle doesn't end");

  if (board.wasServerInterrupted) catchUp();
  device_->application->stage.resize(board.formerWidth, board.formerHeight);
  waitForControls();
  compareWithMemory();
}

// Swipes over the board in the player's turn, which must not play a card. A bot thinks for at most a third of
// a turn, so if it makes no move for longer, it is the player's turn. The board then sends nothing until the
// player moves or the time runs out.
void RandomPlayer::swipeOverBoard() {
  const int movesBefore = receivedMoves();
  const int turnsRunOutBefore = turnsRunOut();
  wait(20s, /*frame=*/100ms);
  const bool isPlayersTurn = receivedMoves() == movesBefore && turnsRunOut() == turnsRunOutBefore;
  if (!isPlayersTurn || !isUndisturbed()) return;

  recordStep("--- the player swipes over the board");
  const std::size_t swipes = 1 + below(5);
  for (std::size_t i = 0; i < swipes; ++i) hands_.swipe(randomPlace());
  wait(1s, /*frame=*/100ms);
  const bool hasMoved = receivedMoves() != movesBefore;
  const bool hasTimeRunOut = turnsRunOut() != turnsRunOutBefore;  // the next turn may have begun then
  if (hasMoved && !hasTimeRunOut) throw Fault("a swipe has played a card or passed the turn");
}

// Ends the battle with a random result, as if it had been played.
void RandomPlayer::endBattle() {
  for (int i = 0; i < 64 && client().battles.running(); ++i) {
    runFrame(250ms);  // waits, because the server rejects battles that are too short
  }
  if (!client().battles.running()) return;

  BattleEnd end{.has_loaded = true};
  end.retreat = chance(0.2);
  end.victory = chance(0.7);
  Record extra;
  extra["boss_defeated"] = chance(0.5);  // this and the next two are read after a run through the dungeon
  extra["mobs_killed"] = 3;
  extra["chest_found"] = chance(0.5);
  extra["progress"] = below(20);  // read after a battle for the portal
  end.extra = runtime::share(extra);

  const std::string victoryOrDefeat = end.victory ? "won" : "lost";
  recordStep("--- a battle: " + (end.retreat ? "left" : victoryOrDefeat));
  wait(20s, /*frame=*/1s);  // the server rejects faster victories
  if (client().battles.running()) client().battles.end(end);
}

// Interruptions

// Returns how likely it is that the game is closed now.
double RandomPlayer::closingChance() {
  const bool isInBattleOrLesson = client().battles.running() || client().frame.tutorialRuns();
  return isInBattleOrLesson ? habits_.closings * 20 : habits_.closings;
}

// Returns a random duration of standby, in seconds: up to a minute, half an hour or 20 hours.
double RandomPlayer::randomPause() {
  const double seconds = 1 + double(below(60));
  const double minutes = 1 + double(below(30));
  const double hours = 1 + double(below(20));
  const double pauses[] = {seconds, minutes * 60, hours * 3600};
  return pauses[below(std::size(pauses))];
}

// Puts the device on standby on the home screen. Afterwards it must show the same as after a new login.
void RandomPlayer::sleepAtHome() {
  returnHome();
  const bool isShort = chance(0.5);
  const std::size_t minutes = isShort ? 1 + below(10) : 60 + below(20 * 60);
  standBy(60. * double(minutes));

  const auto waitForNews = [this] {  // because clients request a new day's data after a random delay
    wait(70s, /*frame=*/100ms);
  };
  waitForNews();
  const std::string textAfterStandby = homeText(client());
  const bool isComparable = isUndisturbed() && willHomeStaySame();
  const int width = device_->application->stage.stageWidth();
  const int height = device_->application->stage.stageHeight();
  const std::string device = currentDeviceName();
  logOut();

  logIn(device);
  device_->application->stage.resize(width, height);
  waitForNews();
  if (!isComparable || client().frame.tutorialRuns()) return;
  const std::string textAfterLogin = homeText(client());
  if (textAfterLogin != textAfterStandby) {
    throw Fault("after standby the home screen shows\n" + textAfterStandby + "and after a login it shows\n" +
                textAfterLogin);
  }
}

// Returns whether the home screen will be the same after a new login: no day, event or upgrade may be about
// to end, and no lesson may run, since it would have its own icons.
bool RandomPlayer::willHomeStaySame() const {
  if (client().frame.tutorialRuns()) return false;

  // Events begin at midnight. The game asks about them after a random delay.
  constexpr double day = 24 * 3600;  // in seconds
  const double timeOfDay = std::fmod(clock->unixTime() / 1000, day);
  const bool isBeforeMidnight = timeOfDay >= day - 120;
  const bool isAfterMidnight = timeOfDay < 240;
  if (isBeforeMidnight || isAfterMidnight) return false;

  const double soon = client().loop.clock.now() + 120;
  const GameSession& session = *client().session;
  const bool isDayEnding = session.login->next_day_time <= soon;
  if (isDayEnding || session.login->waitsForNextDay()) return false;

  for (const auto& [id, item] : session.user.inventory()) {
    const auto* building = dynamic_cast<const InventoryBuilding*>(item.get());
    const bool isUpgradeEnding = building && building->upgrade_end_time && *building->upgrade_end_time < soon;
    if (isUpgradeEnding) return false;
  }
  return true;
}

// The player continues to tap while the server is stopped.
void RandomPlayer::stopServerForAWhile() {
  chance(0.5);  // has no effect any more, but keeps the random numbers that each seed had before
  recordStep("--- the server stops");
  wasServerStopped_ = true;
  stopServer();
  const std::size_t taps = below(6);
  for (std::size_t i = 0; i < taps; ++i) {
    tapOrType();
    waitForControls();
  }
  recordStep("--- the server is back");
  openServer();
}

// The player continues to tap while the server can't save anything.
void RandomPlayer::lockDatabase() {
  recordStep("--- another program locks the database");
  wasServerStalled_ = true;
  const auto continuePlaying = [this] {
    const std::size_t taps = below(4);
    for (std::size_t i = 0; i < taps; ++i) {
      tapOrType();
      wait(2s);  // the database must be unlocked before a change of the account can end
    }
  };
  lockDatabaseWhile(continuePlaying);
  recordStep("--- the database is unlocked");
}

// Expels the player from the clan while the connection is interrupted for a moment. Leaders can't be
// expelled.
void RandomPlayer::expelFromClan() {
  const std::string id = playerId();
  const auto isExpellable = [&](server::Player& player) {
    const server::Clan* clan = player.clan();
    return clan && clan->leader() != id;
  };
  editPlayerOnServer(id, [&](server::Player& player) {
    if (isExpellable(player)) wasExpelled_ = true;
  });
  if (!wasExpelled_) return;  // after an earlier expulsion, the server is still restarted

  recordStep("--- the player is expelled from the clan");
  openServer();
  const auto expel = [&](server::Player& player) {
    if (isExpellable(player)) server::leaveClan(server->game(), player, "MEMBER_KICK");
  };
  try {
    editPlayerOnServer(id, expel);
  } catch (const server::Refusal&) {
    recordStep("but stays, because of its war");
  }
}

}  // namespace lobby
