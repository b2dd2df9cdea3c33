#include "device_owner.h"

#include <algorithm>
#include <cmath>

#include "lobby/battles/battle_host.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/preloader.h"
#include "lobby/screens/screen_deck.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "sight.h"

namespace lobby {

// Returns the record of a player who can fuse and sacrifice nearly every card.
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

// Parts of lines that the server may log without a fault. Any other line means that a client has made an
// invalid request.
static constexpr std::string_view serverMaySay[] = {"Duel ",
                                                    " asks for support: ",
                                                    "database is locked",
                                                    " begins a new database",
                                                    " than a bad connection explains",
                                                    "no such subscription"};  // if it was just bought
static constexpr std::string_view lobbyMaySay[] = {
    " doesn't answer; the login waits for it", "The server refuses the login: later",
    "simulated: the game's page in the store opens", "simulated: the store asks for a rating"};

static bool isSaid(std::span<const std::string_view> sayings, const std::string& line) {
  return std::ranges::any_of(sayings,
                             [&](std::string_view saying) { return line.find(saying) != line.npos; });
}

// On standby, a device's processor may stop. Then `milliseconds` stands still, and only `unixTime` advances.
class DeviceOwner::DeviceClock : public runtime::Clock {
 public:
  explicit DeviceClock(std::shared_ptr<const runtime::Clock> world) : world_(std::move(world)) {}
  double milliseconds() const override { return world_->milliseconds() - stood_; }
  double unixTime() const override { return world_->unixTime(); }
  double utcOffset(double unix_time) const override { return world_->utcOffset(unix_time); }

  double asleep_at = 0;
  void stand(double milliseconds) { stood_ += milliseconds; }

 private:
  const std::shared_ptr<const runtime::Clock> world_;
  double stood_ = 0;
};

DeviceOwner::DeviceOwner(Habits habits) : habits_(std::move(habits)), random_(habits_.seed) {
  checksNextLogin = false;
  hasAdverts = chance(0.3);
  sellsSubscriptions = chance(0.2);
  std::ifstream shortWar(projectFolder() / "tests/server/short_war.json");
  restartServerWith([&](Record& settings) {
    settings.merge_patch(Record::parse(shortWar));
    settings["players"]["master"] = masterOf(rules->items);
    settings["rules"]["events"]["secret_chest"]["wait"] = 60;
    settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0;  // makes videos available to all players
  });
  clock->startedAt += double(below(7 * 24)) * 3600e3;  // the test begins at a random hour of the week
}

static std::filesystem::path homeOf(const runtime::Application& device) {
  return device.userFile("").parent_path();
}

std::string DeviceOwner::deviceFolder() const { return homeOf(*device_->application).filename().string(); }

void DeviceOwner::createBen() {
  openServer();
  LobbyFixture::startGame("ben", "Android", answersOfDevice("facebook_ben"));
  if (!waitUntil([&] { return devices.back()->isLoggedIn(); })) throw Fault("Ben can't log in");
  devices.clear();
}

void DeviceOwner::note(const std::string& what) {
  steps_.push_back(what);
  if (steps_.size() > habits_.steps) steps_.pop_front();
}

// The server

void DeviceOwner::openServer() {
  stopServer();
  startServer();
  server->sessions.sendAnswer = [this](const server::HttpServer::ExchangePtr& exchange, std::string answer) {
    for (const auto& [command, heard] : {std::pair("turn", &receivedMoves_), {"skip_turn", &turnsRunOut_}}) {
      const std::string word = "\"command\":\"" + std::string(command) + "\"", &asked = exchange->body;
      for (std::size_t at = 0; (at = asked.find(word, at)) != asked.npos; ++at) ++*heard;
    }
    exchange->answer(std::move(answer));
  };
}

void DeviceOwner::restartServer() {
  note("--- the server restarts");
  stopServer();
  for (std::size_t i = below(200); i > 0; --i) runFrame(100ms);
  openServer();
}

void DeviceOwner::stallLine() {
  note("--- the server doesn't answer for " + std::to_string(static_cast<int>(habits_.silence)) + " s");
  pauseServer(habits_.silence * 1s);
  lineWasStalled_ = true;
}

void DeviceOwner::checkLogs() {
  for (const auto& device : devices) {
    for (const std::string& line : device->log) {
      if (!lineWasCut_ && !isSaid(lobbyMaySay, line)) throw Fault("the lobby has logged: " + line);
    }
    device->log.clear();
  }
  for (const std::string& line : serverLog) {
    // These lines are allowed if the player has two devices. After standby, a device may repeat a request
    // whose answer the server has already discarded, or report a raid that was replaced by one on the other
    // device.
    const bool isLate = line.ends_with(": the request has expired") || line.ends_with(": there is no raid");
    if (habits_.tablets > 0 && isLate) continue;
    // Clients with outdated data may request what isn't possible any more. That happens after a bad
    // connection, and after an expulsion from the clan.
    if (!lineWasStalled_ && !wasExpelled_ && !isSaid(serverMaySay, line)) {
      throw Fault("the server has logged: " + line);
    }
  }
  serverLog.clear();
}

// Logging in

void DeviceOwner::setPlayer(const std::string& kind, const std::string& system) {
  memory_.forgetAll();  // other players may have raided this one meanwhile
  kind_ = kind;
  system_ = system;
}

DeviceOwner::Device& DeviceOwner::startGame(const std::string& folder) {
  const std::string name = kind_ + "_" + system_;
  Record answers;
  if (system_ == "Android") {
    answers = answersOfDevice("facebook_anna");
    answers["FB_userloggedin"]["id"] = name;
    answers["FB_login"] = networkSignature("fb@" + name);
  }
  const auto own = std::make_shared<DeviceClock>(clock);
  deviceClock = own;
  Device& device = LobbyFixture::startGame(folder, system_, answers);
  clocks_[&device] = own;
  return device;
}

void DeviceOwner::take(Device& device) {
  device_ = &device;
  hands_.take(*device.client, habits_.swipes > 0);
}

void DeviceOwner::logIn(std::string home) {
  const std::string name = kind_ + "_" + system_;
  if (home.empty()) home = name;
  note("--- " + home + " starts the game");
  if (newPlayersAre != kind_ || !server) {
    newPlayersAre = kind_;
    openServer();
  }
  take(startGame(home));
  // A second game is only started if there is no third one. Of three games, the first could win, because it
  // reconnects if the server has ended its session before notifying it.
  if (devices.size() == 1 && chance(habits_.hurry)) {
    note("a second game starts right away");
    wait(below(15) * 10ms);
    startGame(home);
    keepOneOfTwo();
  }
  device_->application->random.seed(random_());
  if (habits_.watch) habits_.watch(*device_->application);
  if (!waitUntil([&] { return device_->isLoggedIn(); })) throw Fault("the player can't log in");
  settle();
  compareWithMemory();
}

void DeviceOwner::compareWithMemory() {
  const auto missing = [this] {
    GameSession& session = *client().session;
    const auto record =
        server->database.find(server::Database::Table::players, session.user.qvuid()).value_or(Record());
    return memory_.missing(session, record);
  };
  std::string lack = missing();
  for (int i = 0; i < 300 && !lack.empty(); ++i)
    wait(100ms), lack = missing();  // the device may still have to send stored reports
  if (!lack.empty()) throw Fault(lack);
  memory_.forgetAllButMap(playerId());
  const auto late = [this] {
    double now = 0;  // the player's time on the server, in milliseconds
    server->game().runTransaction([&] { now = server->game().player(playerId()).now; });
    return now / 1000 - client().loop.clock.now();
  };
  constexpr double unnoticed = 3;  // in seconds
  if (isLineGood() && !waitUntil([&] { return std::abs(late()) < unnoticed; }))
    throw Fault("the game's clock is late by " + std::to_string(late()) + " s");
}

void DeviceOwner::settle() {
  const runtime::Stage& stage = device_->application->stage;
  wait(50ms);
  for (int i = 0; i < 1000; ++i) {
    if (client().battles.running()) return;
    if (!stage.isInputBlocked() && !controlsOf(client(), 1).empty()) return;
    runFrame(i < 20 ? 10ms : 50ms);
  }
  if (server) throw Fault("no control responds any more: " + placeOf(client()));
}

// Leaving

// Lets the server answer again, and waits until the lobby knows the results of all requests. Some that seemed
// to have failed may have been carried out.
void DeviceOwner::catchUp() {
  note("--- the server answers again");
  resumeServer();
  wait(15s, /*frame=*/50ms);  // the lobby asks for missing purchases for 10 s
  client().requests.cancelUnanswered();
  const Dialog_Process& notice = client().dialogs.get<Dialog_Process>();
  const bool hears = waitUntil([&] {
    if (notice.stage() && notice.btn_close.visible) {
      LobbyFixture::tap(*device_, notice.btn_close);
      client().requests.cancelUnanswered();
    }
    return !client().frame.player_waits && !client().requests.waitForSync();
  });
  if (!hears) throw Fault("the server doesn't receive all reports");
}

void DeviceOwner::logOut() {
  hands_.letGo();
  wait(2s, /*frame=*/50ms);  // by then, the last answers have arrived
  const bool isPatient = habits_.stalls == 0 || chance(0.7);
  if (habits_.stalls > 0 && isPatient) catchUp();
  note("--- the player closes the game");
  const std::shared_ptr<GameSession> session = client().session;
  constexpr double day = 24 * 3600, soon = 120;  // in seconds; quests are paid when a day begins
  const double left = session->login->next_day_time - client().loop.clock.now();
  const bool changesDay = left < soon || left > day - soon;
  close(*device_);
  const bool isKnown = !lineWasCut_ && !wasExpelled_ && isPatient;
  isKnown ? memory_.rememberHoldings(*session, !changesDay) : memory_.forget(session->user.qvuid());
  lineWasCut_ = false;
  checkLogs();
  lineWasStalled_ = wasExpelled_ = false;
  while (!devices.empty()) drop(*devices.front());
}

// Closes the game while the server answers its last requests.
void DeviceOwner::close(Device& device) {
  const runtime::Listener serving = device.application->stage.frame.add([this](double) {
    if (server) server->turn(0);
  });
  device.client.reset();
}

// Ends the game as the system does to free memory. None of the game's code runs then, so what its destructor
// writes and sends is undone.
void DeviceOwner::kill(Device& device) {
  const std::filesystem::path home = homeOf(*device.application), kept = folder / "kept";
  std::filesystem::copy(home, kept, std::filesystem::copy_options::recursive);
  // The destructor saves nothing while the client has a preloader.
  device.client->preloader = std::make_shared<PreloaderScreen>(device.client->gui);
  device.client.reset();
  std::filesystem::remove_all(home);
  std::filesystem::rename(kept, home);
}

void DeviceOwner::drop(Device& device) {
  if (device.client) kill(device);
  if (asleep_ == &device) asleep_ = nullptr;
  if (device_ == &device) device_ = nullptr;
  clocks_.erase(&device);
  std::erase_if(devices, [&](const auto& other) { return other.get() == &device; });
}

void DeviceOwner::leaveSuddenly(bool isKnown) {
  const bool isKilled = chance(0.5);
  if (isKilled) {  // the system only ends games in the background
    device_->application->stage.setActive(false);
    for (std::size_t i = below(4); i > 0; --i) runFrame(10ms);
  }
  note(placeOf(client()) +
       (isKilled ? ": --- the system ends the game" : ": --- the player closes the game"));
  // The holdings aren't certain while a request is pending, since the server may have done more than the
  // client knows.
  isKnown &= isLineGood() && !client().frame.player_waits && client().requests.trySync();
  const std::shared_ptr<GameSession> session = client().session;
  const std::string left = deviceFolder();
  isKilled ? kill(*device_) : close(*device_);
  if (isKnown) memory_.rememberHoldings(*session, false);
  checkLogs();
  while (!devices.empty()) drop(*devices.front());
  lineWasCut_ = lineWasStalled_ = wasExpelled_ = false;
  logIn(left);  // on the same device, which then sends its stored reports
}

// Standby

void DeviceOwner::fallAsleep(Device& device) {
  device.application->stage.setActive(false);
  runFrame();
  device.isStopped = true;
  clocks_[&device]->asleep_at = clock->milliseconds();
}

void DeviceOwner::wake(Device& device) {
  DeviceClock& own = *clocks_[&device];
  if (chance(0.5)) own.stand(clock->milliseconds() - own.asleep_at);
  device.isStopped = false;
  device.application->stage.setActive(true);
}

void DeviceOwner::standBy(double seconds) {
  hands_.letGo();
  note(placeOf(client()) + ": --- the device is on standby for " + std::to_string(static_cast<int>(seconds)) +
       " s");
  fallAsleep(*device_);
  for (double left = seconds, step = 0; left > 0; left -= step) {
    step = std::min(left, left > 3600 ? 30 : left > 60 ? 5 : 0.1);
    runFrame(step * 1s);
  }
  wake(*device_);
}

// Two devices

bool DeviceOwner::hasSessionConflict(const Device& device) { return textIsShown(device, "SESSION CONFLICT"); }

// Waits until one of the last two games reports a session conflict, and closes it.
void DeviceOwner::keepOneOfTwo() {
  const auto first = devices.end() - 2;
  const auto over = [&] {
    return std::find_if(first, devices.end(), [](const auto& device) { return hasSessionConflict(*device); });
  };
  if (!waitUntil([&] { return over() != devices.end(); })) throw Fault("two games run for the same player");
  Device& lost = **over();
  close(lost);
  drop(lost);
  take(*devices.back());
}

// Starts the game twice for the same player. One of both games always ends: the first, unless it was just
// about to reconnect.
void DeviceOwner::openTwice() {
  note("--- the player starts the game a second time");
  Device& first = *device_;
  const std::string player = playerId();
  memory_.forgetAll();  // the current holdings aren't recorded, so older ones no longer apply
  logIn();
  checkLogs();
  playerId() == player ? keepOneOfTwo() : drop(first);
}

// Returns false while a reward may be pending, or the price of something that was just started.
bool DeviceOwner::holdingsAreSettled() {
  return isLineGood() && !client().frame.player_waits && !client().battles.running() &&
         client().requests.trySync();
}

void DeviceOwner::takeOtherDevice() {
  hands_.letGo();
  if (isLineGood())
    waitUntil([this] { return client().requests.trySync(); });  // otherwise reports would be sent much later
  note(placeOf(client()) + ": --- the player puts the device away and takes the other one");
  Device& first = *device_;
  const bool isKnown = holdingsAreSettled();
  fallAsleep(first);
  if (isKnown) memory_.rememberHoldings(*client().session, false);
  asleep_ = &first;
  const std::string own = kind_ + "_" + system_;
  const bool isTablet = homeOf(*first.application).filename() != own;
  note("--- the game starts there");
  take(startGame(isTablet ? own : own + "_tablet"));
  device_->application->random.seed(random_());
  if (!waitUntil([&] { return device_->isLoggedIn(); }))
    throw Fault("the player can't log in on the other device");
  settle();
  compareWithMemory();
}

void DeviceOwner::lookAtOldDevice() {
  hands_.letGo();
  Device &old = *std::exchange(asleep_, nullptr), &now = *device_;
  const auto isSame = [&] { return old.client->session->user.qvuid() == playerId(); };
  const bool fights = client().battles.running() && server->game().duels.fights(playerId());
  note(placeOf(client()) + ": --- the player looks at the other device again");
  wait(5s);  // changing the device takes some seconds
  if (!isSame()) return drop(old);
  // The holdings aren't certain if the old device still has to save the deck.
  const bool editsDeck = old.client->frame.isOpen(old.client->screens.get<Screen_Deck>());
  if (!fights && !editsDeck && holdingsAreSettled()) memory_.rememberHoldings(*client().session, false);
  wake(old);
  if (!waitUntil([&] { return hasSessionConflict(old) || hasSessionConflict(now) || !isSame(); }))
    throw Fault("the game runs on both devices");
  if (!isSame()) return drop(old);  // the old device was just changing its account
  if (fights && hasSessionConflict(now)) throw Fault("looking at the other device has ended the duel");
  Device& lost = hasSessionConflict(old) ? old : now;
  take(hasSessionConflict(old) ? now : old);
  close(lost);
  drop(lost);
  if (client().battles.running()) return;
  settle();
  compareWithMemory();
}

}  // namespace lobby
