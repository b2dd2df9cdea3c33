#include "random_player.h"

#include <algorithm>
#include <cmath>

#include "lobby/battles/battle_host.h"
#include "lobby/data/login_data.h"
#include "lobby/device_alert.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/preloader.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/clan.h"

namespace lobby {

using gui::Symbol;
using runtime::Container, runtime::DisplayObject, runtime::Point;

static constexpr const char* kinds[] = {"new", "rich", "founder", "keeper", "member", "master"};

// Who can fuse and sacrifice nearly every card
static Record masterOf(const AllItemsDatabase& items) {
  Record owned;
  for (std::size_t tier = 1; tier < items.cards_by_tier.size(); ++tier) {
    for (const std::string& id : items.cards_by_tier[tier].units) {
      if (!items.find<InventoryUnitCardSKU>(id)->fused) owned[id] = {{"N", 1}, {"L", 4}};
    }
  }
  for (const std::string& id : items.special_cards) owned[id] = {{"N", 40}};
  return {{"like", "rich"},
          {"user",
           {{"free_soft_currency", 12000000},
            {"honor", 90000},
            {"fuse2_recipes", runtime::join(items.fuse2_cards, ";")},
            {"inv_items", {{"items", owned}}}}}};
}

// What the server may say of its own accord. Everything else says that a client has asked what it can't have.
static constexpr std::string_view serverMaySay[] = {"Duel ", " asks for help: ", "database is locked",
                                                    " begins a new database"};
static constexpr std::string_view lobbyMaySay[] = {
    " doesn't answer; the login waits for it", "The server refuses the login: later",
    "the game's page in the store would open now", "the store would ask now how the player likes the game"};

static bool isSaid(std::span<const std::string_view> sayings, const std::string& line) {
  return std::ranges::any_of(sayings,
                             [&](std::string_view saying) { return line.find(saying) != line.npos; });
}

// All that only changes by what the player does
static Record holdingsOf(GameSession& session) {
  User& user = session.user;
  Record all = {{"coins", user.softCurrency()},
                {"emeralds", user.hardCurrency()},
                {"catalysts", user.catalysts()},
                {"tomes", user.tomes()},
                {"scrolls", user.scrolls()},
                {"runes", user.runes()},
                {"honor", user.honor()},
                {"miners", user.miners()},
                {"chestkeys", user.chestkeys()},
                {"tickets", user.lotteryTickets()},
                {"rating", user.rating()},
                {"league", user.league()},
                {"clan", user.clanTag.value_or("")},
                {"deck", user.currentDeckIndex()},
                {"cards in it", user.currentDeck().serialize()}};
  for (const auto& [id, card] : user.cards()) {
    all[id] = {{"amount", card->amount}, {"level", card->level}, {"limit", card->limit_bonus}};
  }
  for (const auto& [id, item] : user.inventory()) all[id] = item->amount;
  // Whoever has the card doesn't count its shards any more.
  for (const auto& [id, card] : user.cards()) all.erase(AllItemsDatabase::ExtractShardId(id));
  return all;
}

// What he has paid for may come after the game was closed, but nothing goes.
static bool holdsAll(const Record& now, const Record& before) {
  if (before.is_number()) return now.is_number() && now >= before;
  if (!before.is_object()) return now == before;
  return std::ranges::all_of(before.items(), [&](const auto& item) {
    return holdsAll(runtime::member(now, item.key().c_str()), item.value());
  });
}

// It is saved when he leaves it.
static void forgetDeck(Record& holdings) {
  for (const char* key : {"deck", "cards in it"}) holdings.erase(key);
}

RandomPlayer::RandomPlayer(Options options) : options_(options), random_(options.seed) {
  loginsAgree = false;
  hasAdverts = chance(0.3);
  sellsSubscriptions = chance(0.2);
  std::ifstream shortWar(projectFolder() / "tests/server/short_war.json");
  restartServerWith([&](Record& settings) {
    settings.merge_patch(Record::parse(shortWar));
    settings["players"]["master"] = masterOf(rules->items);
    settings["rules"]["events"]["secret_chest"]["wait"] = 60;
    settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0;  // videos for everybody
  });
  clock->startedAt += double(below(7 * 24)) * 3600e3;  // another day of the calendar
}

// The friend of them all, who has to have been here once
void RandomPlayer::meetBen() {
  start("ben", "Android", deviceOf("facebook_ben"));
  if (!until([&] { return devices.back()->isIn(); })) throw Fault("Ben doesn't come in");
  devices.clear();
}

Record RandomPlayer::deviceOf(const std::string& owner) {
  std::ifstream file(projectFolder() / "tests/lobby/devices" / (owner + ".json"));
  return Record::parse(file);
}

std::string RandomPlayer::play() {
  try {
    meetBen();
    while (pressed_ < options_.presses) visit();
    return "";
  } catch (const std::exception& fault) {
    std::string report = std::string(fault.what()) + "\n  " + player_ + " on " + system_ + ", seed " +
                         std::to_string(options_.seed) + ", press " + std::to_string(pressed_) + ":";
    for (const std::string& step : steps_) report += "\n  " + step;
    return report;
  }
}

void RandomPlayer::note(const std::string& what) {
  steps_.push_back(what);
  if (steps_.size() > options_.steps) steps_.pop_front();
}

// A login

void RandomPlayer::visit() {
  holdings_.clear();  // others may have raided him
  player_ = kinds[below(std::size(kinds))];
  system_ = chance(0.5) ? "Android" : "Linux";
  logIn();
  const int until = pressed_ + 50 + static_cast<int>(below(900));
  while (pressed_ < std::min(until, options_.presses)) {
    playOn();
    if (chance(0.02)) goHome();
  }
  if (chance(0.5)) goHome();
  logOut();
  logIn();  // with what the server knows
  logOut();
}

void RandomPlayer::logIn() {
  const std::string name = player_ + "_" + system_;
  note("--- " + name + " starts the game");
  if (newPlayersAre != player_ || !server) {
    newPlayersAre = player_;
    server.reset();
    startServer();
  }
  Record answers;
  if (system_ == "Android") {
    answers = deviceOf("facebook_anna");
    answers["FB_userloggedin"]["id"] = name;
    answers["FB_login"] = proofOf("fb@" + name);
  }
  device_ = &start(name, system_, answers);
  // Of three games the first may win: it comes back if the server has ended it before it heard of that.
  if (devices.size() == 1 && chance(options_.hurry)) {
    note("and a second time at once");
    wait(static_cast<int>(below(15)));
    start(name, system_, answers);
    keepOneOfTwo();
  }
  device_->application->random.seed(random_());
  if (options_.watch) options_.watch(*device_->application);
  if (!until([&] { return device_->isIn(); })) throw Fault("he doesn't come in");
  settle();
  GameSession& session = *device_->client->session;
  const auto known = holdings_.find(session.user.qvuid());
  if (known == holdings_.end() || known->second.is_null()) return;
  Record now;
  const auto agrees = [&] {
    now = holdingsOf(session);
    if (!known->second.contains("deck")) forgetDeck(now);
    return wasClosed_ ? holdsAll(now, known->second) : now == known->second;
  };
  if (!agrees() && !until(agrees)) {  // what the device has kept is told now
    throw Fault("the server remembers otherwise: " + Record::diff(known->second, now).dump() + ", before " +
                Record::diff(now, known->second).dump());
  }
}

// Of the last two games one is told that it is over.
void RandomPlayer::keepOneOfTwo() {
  const auto isOver = [](const auto& device) {
    return findText(device->application->stage, "SESSION CONFLICT") != nullptr;
  };
  const auto first = devices.end() - 2;
  if (!until([&] { return std::any_of(first, devices.end(), isOver); })) throw Fault("two games run");
  const auto over = std::find_if(first, devices.end(), isOver);
  close(**over);
  devices.erase(over);
  device_ = devices.back().get();
}

void RandomPlayer::logOut() {
  for (int i = 0; i < 40; ++i) turn(50);  // an answer may still be on its way
  const bool isPatient = options_.stalls == 0 || chance(0.7);
  if (options_.stalls > 0 && isPatient) catchUp();
  note("--- he closes the game");
  const std::shared_ptr<GameSession> session = device_->client->session;
  close(*device_);
  const bool isKnown = !lineWasCut_ && !wasExpelled_ && isPatient;
  holdings_[session->user.qvuid()] = isKnown ? holdingsOf(*session) : Record();
  lineWasCut_ = false;
  checkLogs();
  lineWasStalled_ = wasExpelled_ = false;
  devices.clear();
  device_ = nullptr;
}

// What he was told has failed may have been done. Whoever plays on hears of it, and so does he here.
void RandomPlayer::catchUp() {
  note("--- the line is good again");
  serverIsSilentUntil = 0;
  for (int i = 0; i < 300; ++i) turn(50);  // so long the lobby asks for what was bought
  Client& client = *device_->client;
  client.requests.giveUp();
  const Dialog_Process& notice = client.dialogs.get<Dialog_Process>();
  const bool hears = until([&] {
    if (notice.stage() && notice.btn_close.visible) {
      LobbyFixture::press(*device_, notice.btn_close.getBounds(nullptr).center());
      client.requests.giveUp();
    }
    return !client.frame.locked && !client.requests.catchUp();
  });
  if (!hears) throw Fault("the server never hears of all that has happened");
}

// While the server answers what the game still has to tell it
void RandomPlayer::close(Device& device) {
  const runtime::Listener serving = device.application->stage.frame.add([this](double) {
    if (server) server->turn(0);
  });
  device.client.reset();
}

bool RandomPlayer::closes() {
  const Client& client = *device_->client;
  const bool isAtWork = client.battles.running() || client.frame.tutorialRuns();
  return chance(options_.closings * (isAtWork ? 20 : 1));
}

// While something moves, loads or is asked. A phone that needs the room leaves a game no time to save.
void RandomPlayer::closeSuddenly(bool isKnown) {
  for (std::size_t i = below(60); i > 0; --i) turn(device_->client->battles.running() ? 100 : 10);
  Client& client = *device_->client;
  const bool isKilled = chance(0.5);
  if (isKilled) {  // in the background
    device_->application->stage.setActive(false);
    for (int i = 0; i < 3; ++i) turn(10);
  }
  note(whereHeIs() + (isKilled ? ": --- the device ends the game" : ": --- he closes the game"));
  if (isKilled) client.preloader = std::make_shared<PreloaderScreen>(client.gui);
  // While he waits for an answer he may have been told less than was done.
  isKnown &= !lineWasCut_ && !lineWasStalled_ && !wasExpelled_ && !client.frame.locked;
  const std::shared_ptr<GameSession> session = client.session;
  close(*device_);
  holdings_.clear();
  if (isKnown) {
    Record& known = holdings_[session->user.qvuid()] = holdingsOf(*session);
    if (!session->user.serializeDeckPresetsDelta().is_null()) forgetDeck(known);
  }
  checkLogs();
  devices.clear();
  device_ = nullptr;
  lineWasCut_ = lineWasStalled_ = wasExpelled_ = false;
  wasClosed_ = true;
  logIn();
  wasClosed_ = false;
}

// What he sees when he comes back is what a fresh login shows.
void RandomPlayer::sleep() {
  goHome();
  const std::size_t minutes = chance(0.5) ? 1 + below(10) : 60 + below(20 * 60);
  note("--- the device sleeps for " + std::to_string(minutes) + " minutes");
  runtime::Stage& stage = device_->application->stage;
  stage.setActive(false);
  turn();
  for (std::size_t i = 0; i < minutes; ++i) {
    clock->advance(60e3);
    server->turn(0);
  }
  stage.setActive(true);
  const auto lookOn = [this] {  // not all players ask at once what the new day brings
    for (int i = 0; i < 700; ++i) turn(100);
  };
  lookOn();
  const int width = stage.stageWidth(), height = stage.stageHeight();
  const std::string said = homeSays();
  const bool isSure = !lineWasCut_ && !lineWasStalled_ && !wasExpelled_ && homeStays();
  logOut();
  logIn();
  device_->application->stage.resize(width, height);
  lookOn();
  if (!isSure || device_->client->frame.tutorialRuns()) return;
  if (const std::string says = homeSays(); says != said) {
    throw Fault("after its sleep the game says\n" + said + "and after a login\n" + says);
  }
}

// No day or upgrade ends before a fresh login shows it, and no lesson runs, which has icons of its own.
bool RandomPlayer::homeStays() const {
  const Client& client = *device_->client;
  const double soon = client.loop.clock.now() + 120, day_end = client.session->login->next_day_time;
  const auto ends = [&](const auto& item) {
    const auto* building = dynamic_cast<const InventoryBuilding*>(item.second.get());
    return building && building->upgrade_end_time && *building->upgrade_end_time < soon;
  };
  return !client.frame.tutorialRuns() && day_end > soon && std::isfinite(day_end) &&
         std::ranges::none_of(client.session->user.inventory(), ends);
}

// But how long something still takes, and what sparing the wait costs
std::string RandomPlayer::homeSays() const {
  std::string all;
  const std::function<void(const Container&)> read = [&](const Container& in) {
    for (const auto& child : in.children()) {
      if (!child->visible || child->name == "lbl_price" || child->name.ends_with("_timer")) continue;
      const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
      if (child->handCursor) all += child->name + "\n";
      if (field && field->text().find(':') == std::string::npos)
        all += child->name + " " + field->text() + "\n";
      if (const auto* inner = dynamic_cast<const Container*>(child.get())) read(*inner);
    }
  };
  read(device_->client->screens.get<Panel_LobbyTop>());
  read(device_->client->screens.get<Screen_Lobby>());
  return all;
}

void RandomPlayer::checkLogs() {
  for (const auto& device : devices) {
    for (const std::string& line : device->log) {
      if (!lineWasCut_ && !isSaid(lobbyMaySay, line)) throw Fault("the lobby says: " + line);
    }
    device->log.clear();
  }
  for (const std::string& line : serverLog) {
    // Behind a bad line he may want what he can't have any more, and so may who was expelled.
    if (!lineWasStalled_ && !wasExpelled_ && !isSaid(serverMaySay, line)) {
      throw Fault("the server says: " + line);
    }
  }
  serverLog.clear();
}

// Playing

void RandomPlayer::playOn() {
  if (chance(options_.cuts)) cutLine();
  if (chance(options_.stalls)) {
    note("--- the server is silent for " + std::to_string(static_cast<int>(options_.silence)) + " s");
    serverIsSilentUntil = clock->milliseconds() + options_.silence * 1000;
    lineWasStalled_ = true;
  }
  if (chance(options_.locks)) lockDatabase();
  if (chance(options_.expulsions)) expel();
  // After a restart of the server, too, the first game may come back after the second, which is over then.
  if (!lineWasCut_ && !lineWasStalled_ && !wasExpelled_ && chance(0.002)) openAgain();
  const bool fights = device_->client->battles.running();
  if (!fights && chance(options_.sleeps)) return sleep();
  if (closes()) {
    if (fights && chance(0.5)) endBattle();
    return closeSuddenly(!fights);
  }
  if (fights) return leaveBattle();
  moveMouse();
  act();
  if (closes()) return closeSuddenly();
  moveMouse();
  if (!chance(options_.hurry)) settle();
  checkLogs();
}

void RandomPlayer::act() {
  Client& client = *device_->client;
  runtime::Stage& stage = device_->application->stage;
  ++pressed_;
  if (client.tutorial.stepRuns() && chance(0.8)) {
    const auto spot = client.tutorial.spot();
    return press({spot ? spot->center() : Point{640, 650}, "the lesson's arrow", "a lesson"});
  }
  if (client.frame.tutorialRuns() && !client.frame.modalDialog() && chance(0.1)) {
    note("skips the lesson");
    return client.tutorial.skip();
  }
  if (system_ == "Android" && chance(0.05)) {
    note(whereHeIs() + ": the back key");
    stage.key(runtime::keyBack, true);
    return stage.key(runtime::keyBack, false);
  }
  if (chance(0.02)) {
    static constexpr std::pair<int, int> sizes[] = {{1280, 720}, {1024, 768}, {2400, 1080}, {3840, 2160}};
    const auto [width, height] = sizes[below(std::size(sizes))];
    note("the window becomes " + std::to_string(width) + " wide");
    return stage.resize(width, height);
  }
  if (chance(0.002)) {
    note("--- he does something else for some minutes");
    for (std::size_t seconds = below(300); seconds > 0; --seconds) turn(1000);
    return;
  }
  if (chance(0.05)) stage.type(chance(0.5) ? "Wolves of the north" : "x");
  const bool isOnMap = !client.screens.get<Panel_LobbyTop>().visible;
  if (chance(isOnMap ? 0.8 : 0.1)) {
    const Point anywhere{double(below(std::size_t(stage.stageWidth()))),
                         double(below(std::size_t(stage.stageHeight())))};
    return press({anywhere, "somewhere", "somewhere"});
  }
  const double led = player_ == "master" ? 0.2 : 0.05;
  const bool isFree = client.frame.rests() && !DeviceAlert::isOpen(stage);
  if (chance(led) && isFree && !client.frame.tutorialRuns() && !isOnMap) {
    return openAnything();
  }
  const std::vector<Control> all = controls();
  if (all.empty()) return;
  std::vector<double> weights;  // he is curious
  for (const Control& control : all) weights.push_back(std::pow(1.0 + known_[control.place], -1.5));
  press(all[std::discrete_distribution<std::size_t>(weights.begin(), weights.end())(random_)]);
}

// What cards, notices and letters lead to, wherever he is
void RandomPlayer::openAnything() {
  Client& client = *device_->client;
  Navigator& go = client.navigator;
  const User& user = client.session->user;
  const auto card = [&]() -> const InventoryCard& {
    return *std::next(user.cards().begin(), std::ptrdiff_t(below(user.cards().size())))->second;
  };
  const auto cardOf = [&](const ItemIds& ids) {
    return client.items.find<InventoryUnitCardSKU>(ids.at(below(ids.size())));
  };
  const std::pair<const char*, std::function<void()>> views[] = {
      {"a card of his",
       [&] {
         const InventoryCard& his = card();
         go.showCardInfo({.sku = &his.sku(), .item = &his});
       }},
      {"the deck", [&] { go.showDeck(DeckCategory(below(5)), {}); }},
      {"the library",
       [&] {
         if (user.inventoryBuilding(BuildingType::LIBRARY)) go.showLibrary();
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
      {"his clan", [&] { go.showClanManagement(); }},
      {"the wars",
       [&] {
         if (client.session->user_clan()) go.showClanWarsList();
       }},
      {"the war's field",
       [&] {
         if (user.activeClanWar) go.showClanWar(*user.activeClanWar);
       }},
      {"a war", [&] {
         const Clan* clan = client.session->user_clan();
         const std::string wars = clan ? clan->active_wars.value_or("") : "";
         if (!wars.empty()) go.fetchAndShowClanWarInfo(wars.substr(0, wars.find(';')), true);
       }}};
  const auto& [name, open] = views[below(std::size(views))];
  note(whereHeIs() + ": he is led to " + name);
  open();
}

void RandomPlayer::moveMouse() {
  if (system_ == "Android" || chance(0.7)) return;
  runtime::Stage& stage = device_->application->stage;
  stage.move(
      {double(below(std::size_t(stage.stageWidth()))), double(below(std::size_t(stage.stageHeight())))});
  turn();
}

void RandomPlayer::press(const Control& control) {
  note(whereHeIs() + ": " + control.name);
  ++known_[control.place];
  LobbyFixture::press(*device_, control.middle);
  if (!chance(options_.hurry)) return;
  note("and once more");
  turn(double(below(400)));
  device_->application->stage.press(control.middle);
  turn();
  device_->application->stage.release(control.middle);
  turn();
}

std::vector<RandomPlayer::Control> RandomPlayer::controls(std::size_t most) const {
  runtime::Stage& stage = device_->application->stage;
  const runtime::Container& panel = device_->client->screens.get<Panel_LobbyTop>();
  std::vector<Control> found;
  const std::function<void(const Container&)> collect = [&](const Container& in) {
    if (!in.touchableChildren) return;
    for (const auto& child : in.children()) {
      if (found.size() >= most) return;
      if (!child->visible || !child->touchable) continue;
      const auto* inner = dynamic_cast<const Container*>(child.get());
      if (!child->handCursor) {
        if (inner) collect(*inner);
        continue;
      }
      const Point middle = child->getBounds(nullptr).center();
      const DisplayObject* met = stage.hit(middle);
      if (!met || (met != child.get() && !(inner && inner->contains(*met)))) continue;
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      const std::string name = child->name + (button ? " " + button->text() : "");
      std::string place = (panel.contains(*child) ? "" : whereHeIs() + ": ") + name;
      std::erase_if(place, [](char letter) { return letter >= '0' && letter <= '9'; });
      found.push_back({middle, name, place});
    }
  };
  // While an answer is awaited, or its failure told, nothing else answers.
  const Symbol& waiting = device_->client->dialogs.get<Dialog_Process>();
  device_->client->gui.displayList.has(waiting) ? collect(waiting) : collect(stage);
  std::erase_if(found, [](const Control& control) { return control.name.starts_with("btn_goto_community"); });
  return found;
}

std::string RandomPlayer::whereHeIs() const {
  const Frame& frame = device_->client->frame;
  const Symbol* dialog = frame.modalDialog();
  const Screen* screen = frame.screen();
  std::string place = screen ? screen->name : "nowhere";
  if (dialog) place += " > " + dialog->name;
  if (device_->client->gui.displayList.has(device_->client->dialogs.get<Dialog_Process>()))
    place += " > waiting";
  return place;
}

// Until he can press again
void RandomPlayer::settle() {
  const runtime::Stage& stage = device_->application->stage;
  for (int i = 0; i < 5; ++i) turn();
  for (int i = 0; i < 1000; ++i) {
    if (device_->client->battles.running()) return;
    if (!stage.isInputBlocked() && !controls(1).empty()) return;
    turn(i < 20 ? 10 : 50);
  }
  if (server) throw Fault("nothing answers any more: " + whereHeIs());
}

void RandomPlayer::goHome() {
  note("--- he wants to go home");
  Client& client = *device_->client;
  const Screen& home = client.screens.get<Screen_Lobby>();
  for (int i = 0; i < 100; ++i) {
    if (client.battles.running()) leaveBattle();
    settle();
    if (client.frame.rests() && client.frame.screen() == &home) return;
    const std::vector<Control> all = controls();
    const auto wayBack = [&](const char* name) {
      return std::ranges::find_if(all,
                                  [&](const Control& control) { return control.name.starts_with(name); });
    };
    auto way = client.frame.tutorialRuns() ? wayBack("btn_skip") : all.end();
    if (client.frame.tutorialRuns() && way == all.end()) way = wayBack("btn_yes");
    for (const char* name : {"btn_close", "btn_no", "btn_back", "btn_cancel", "btn_take", "btn_reveal"}) {
      if (way == all.end()) way = wayBack(name);
    }
    if (way == all.end()) {
      turn(100);
      continue;
    }
    press(*way);
  }
  throw Fault("there is no way home: " + whereHeIs());
}

// Battles have tests of their own. Here only what follows them counts.
void RandomPlayer::leaveBattle() {
  endBattle();
  settle();
}

void RandomPlayer::endBattle() {
  for (int i = 0; i < 64 && device_->client->battles.running(); ++i)
    turn(250);  // the server knows that it takes time
  if (!device_->client->battles.running()) return;
  const BattleEnd end{.retreat = chance(0.2),
                      .victory = chance(0.7),
                      .extra = runtime::share(Record{{"boss_defeated", chance(0.5)},
                                                     {"mobs_killed", 3},
                                                     {"chest_found", chance(0.5)},
                                                     {"progress", below(20)}}),
                      .was_seen = true};
  note(std::string("--- a battle: ") + (end.retreat ? "left" : end.victory ? "won" : "lost"));
  clock->advance(20e3);  // nobody wins faster
  device_->client->battles.end(end);
}

// Whatever he is doing, a second window of the same player ends it.
void RandomPlayer::openAgain() {
  settle();  // he may be changing his account
  if (device_->client->battles.running()) return;
  note("--- he opens the game a second time");
  Client& first = *device_->client;
  const std::string player = first.session->user.qvuid();
  holdings_.clear();  // nobody has asked what he owns by now
  logIn();
  const bool isSame = device_->client->session->user.qvuid() == player;
  const auto isOver = [&] { return first.frame.isOpen(first.dialogs.get<Dialog_FatalMsgBox>()); };
  if (isSame && !until(isOver)) throw Fault("his first window plays on");
  close(*devices.front());
  checkLogs();
  devices.erase(devices.begin());
}

void RandomPlayer::cutLine() {
  const bool comesBack = chance(0.5);
  note(comesBack ? "--- the server is away for a moment" : "--- the server is away");
  lineWasCut_ = true;
  server.reset();
  for (std::size_t i = below(6); i > 0; --i) {
    act();
    settle();
  }
  note("--- the server is back");
  startServer();
}

void RandomPlayer::lockDatabase() {
  note("--- another program holds the database");
  lineWasStalled_ = true;
  server->database.setPatience(0);
  server::Database other((folder / "server.db").string());
  other.change([this] {
    for (std::size_t i = below(4); i > 0; --i) {
      act();
      wait(200);  // whoever changes his account isn't let in before it lets go
    }
  });
  note("--- it lets go");
}

// It happens while he is away for a moment.
void RandomPlayer::expel() {
  const std::string player = device_->client->session->user.qvuid();
  const auto change = [&](const std::function<void(server::Player&, const server::Clan&)>& call) {
    server->game().change([&] {
      server::Player& he = server->game().player(player);
      if (const server::Clan* clan = he.clan(); clan && clan->leader() != player) call(he, *clan);
    });
  };
  change([&](auto&, auto&) { wasExpelled_ = true; });
  if (!wasExpelled_) return;
  note("--- he is expelled from his clan");
  server.reset();
  startServer();
  try {
    change([&](auto& he, auto&) { server::leaveClan(server->game(), he, "MEMBER_KICK"); });
  } catch (const server::Refusal&) {
    note("but he fights in its war");
  }
}

}  // namespace lobby
