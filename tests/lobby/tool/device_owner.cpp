#include "device_owner.h"

#include <algorithm>
#include <cmath>

#include "lobby/battles/battle_host.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/start/preloader.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "sight.h"

namespace lobby {

// Returns the record of a player who can fuse and sacrifice nearly every card.
static Record masterRecord(const AllItemsDatabase& items) {
  Record ownedItems;  // by id; "N" is the number of copies, and "L" the level
  for (std::size_t tier = 1; tier < items.cards_by_tier.size(); ++tier) {
    for (const std::string& id : items.cards_by_tier[tier].units) {
      const bool isFused = items.find<InventoryUnitCardSKU>(id)->fused;
      if (!isFused) ownedItems[id] = {{"N", 1}, {"L", 4}};
    }
  }
  // Each fusion takes a unit and a special card.
  for (const std::string& id : items.special_cards) ownedItems[id] = {{"N", 40}};

  const Record user = {{"free_soft_currency", 12000000},  // coins
                       {"honor", 90000},
                       {"fuse2_recipes", runtime::join(items.fuse2_cards, ";")},
                       {"inv_items", {{"items", ownedItems}}}};
  return {{"like", "rich"}, {"user", user}};  // has all other values of the sample player "rich"
}

// Parts of lines that the server may log without a fault. Any other line means that a client has made an
// invalid request.
static constexpr std::string_view allowedServerLines[] = {"Duel ",
                                                          " asks for support: ",
                                                          "database is locked",
                                                          " begins a new database",
                                                          " than a bad connection explains",
                                                          "no such subscription"};  // if it was just bought
static constexpr std::string_view allowedLobbyLines[] = {
    "; the login waits for it", "The server refuses the login: later",
    "simulated: the game's page in the store opens", "simulated: the store asks for a rating"};

// Whether the line contains one of these texts.
static bool containsAny(const std::string& line, std::span<const std::string_view> texts) {
  for (const std::string_view text : texts) {
    if (line.find(text) != std::string::npos) return true;
  }
  return false;
}

// On standby, a device's processor may stop. Then `milliseconds` stands still, and only `unixTime` advances.
class DeviceOwner::DeviceClock : public runtime::Clock {
 public:
  explicit DeviceClock(std::shared_ptr<const runtime::Clock> world) : world_(std::move(world)) {}
  double milliseconds() const override { return world_->milliseconds() - timeStopped_; }
  double unixTime() const override { return world_->unixTime(); }
  double utcOffset(double unixTime) const override { return world_->utcOffset(unixTime); }
  double timeOnStandby() const override { return timeStopped_; }

  double standbyBeganAt = 0;  // in milliseconds of the test's clock
  void subtract(double milliseconds) { timeStopped_ += milliseconds; }

 private:
  const std::shared_ptr<const runtime::Clock> world_;
  double timeStopped_ = 0;
};

DeviceOwner::DeviceOwner(Habits habits) : habits_(std::move(habits)), random_(habits_.seed) {
  checksNextLogin = false;  // `compareWithMemory` checks each login instead
  hasAdverts = chance(0.3);
  sellsSubscriptions = chance(0.2);

  std::ifstream shortWar(projectFolder() / "tests/server/short_war.json");
  const auto changeSettings = [&](Record& settings) {
    settings.merge_patch(Record::parse(shortWar));
    settings["players"]["master"] = masterRecord(rules->items);
    settings["rules"]["events"]["secret_chest"]["wait"] = 60;    // seconds until the chest opens
    settings["config"]["REWADS_INACTIVE_DAYS_FOR_DONATOR"] = 0;  // makes videos available to all players
  };
  restartServerWith(changeSettings);

  const std::size_t hourOfWeek = below(7 * 24);  // when the test begins
  clock->startedAt += double(hourOfWeek) * 3600e3;
}

// Returns the folder with the files that the game has stored on the device.
static std::filesystem::path filesOf(const runtime::Application& device) {
  return device.files.userPath("").parent_path();
}

std::string DeviceOwner::currentDeviceName() const {
  return filesOf(*device_->application).filename().string();
}

void DeviceOwner::createBen() {
  openServer();
  const Device& device = startGame("ben", "Android", answersOfDevice("facebook_ben"));
  if (!waitForLogin(device)) throw Fault("Ben can't log in");
  devices.clear();
}

void DeviceOwner::recordStep(const std::string& what) {
  steps_.push_back(what);
  if (steps_.size() > habits_.steps) steps_.pop_front();
}

// The server

// Returns how often a client's request contains this command. It may consist of several messages.
static int countCommand(const std::string& request, const std::string& command) {
  const std::string text = "\"command\":\"" + command + "\"";
  int count = 0;
  std::size_t place = request.find(text);
  while (place != std::string::npos) {
    ++count;
    place = request.find(text, place + 1);
  }
  return count;
}

void DeviceOwner::openServer() {
  stopServer();
  startServer();
  const auto countMovesAndAnswer = [this](const server::HttpServer::ExchangePtr& exchange,
                                          std::string answer) {
    receivedMoves_ += countCommand(exchange->body, "turn");
    turnsRunOut_ += countCommand(exchange->body, "skip_turn");
    exchange->answer(std::move(answer));
  };
  server->sessions().sendAnswer = countMovesAndAnswer;
}

void DeviceOwner::interruptServer() {
  recordStep("--- the server restarts");
  stopServer();
  wait(below(200) * 100ms, /*frame=*/100ms);
  openServer();
}

void DeviceOwner::stallServer() {
  const std::string seconds = std::to_string(static_cast<int>(habits_.silence));
  recordStep("--- the server doesn't answer for " + seconds + " s");
  pauseServer(habits_.silence * 1s);
  wasServerStalled_ = true;
}

void DeviceOwner::checkLogs() {
  for (const auto& device : devices) {
    for (const std::string& line : device->log) {
      const bool isAllowed = wasServerStopped_ || containsAny(line, allowedLobbyLines);
      if (!isAllowed) throw Fault("the lobby has logged: " + line);
    }
    device->log.clear();
  }
  for (const std::string& line : serverLog) {
    if (!mayServerLog(line)) throw Fault("the server has logged: " + line);
  }
  serverLog.clear();
}

bool DeviceOwner::mayServerLog(const std::string& line) const {
  // Clients with outdated data may request what isn't possible any more. That happens after a bad connection,
  // and after an expulsion from the clan.
  const bool mayDataBeOutdated = wasServerStalled_ || wasExpelled_;
  if (mayDataBeOutdated || containsAny(line, allowedServerLines)) return true;

  // After standby, one of a player's two devices may repeat a request whose answer the server has already
  // discarded, or report a raid that was replaced by one on the other device.
  const bool hasTwoDevices = habits_.tablets > 0;
  const bool isLate = line.ends_with(": the request has expired") || line.ends_with(": there is no raid");
  return hasTwoDevices && isLate;
}

// Logging in

void DeviceOwner::setPlayer(const std::string& sample, const std::string& system) {
  memory_.forgetAll();  // other players may have raided this one meanwhile
  sample_ = sample;
  system_ = system;
}

// Starts the game on one of the player's devices. On phones, the player logs in with a social network.
DeviceOwner::Device& DeviceOwner::startPlayersGame(const std::string& deviceName) {
  Record answers;  // of the social network
  if (system_ == "Android") {
    answers = answersOfDevice("facebook_anna");
    answers["FB_userloggedin"]["id"] = playerName();
    answers["FB_login"] = networkSignature("fb@" + playerName());
  }
  const auto ownClock = std::make_shared<DeviceClock>(clock);
  deviceClock = ownClock;  // for `startGame`
  Device& device = startGame(deviceName, system_, answers);
  clocks_[&device] = ownClock;
  return device;
}

// The player uses this device from now on.
void DeviceOwner::use(Device& device) {
  device_ = &device;
  hands_.use(*device.client, /*isClumsy=*/habits_.swipes > 0);
}

void DeviceOwner::logIn(std::string deviceName) {
  if (deviceName.empty()) deviceName = playerName();
  recordStep("--- " + deviceName + " starts the game");
  const bool createsSuchPlayers = server && newPlayersAre == sample_;
  if (!createsSuchPlayers) {
    newPlayersAre = sample_;  // applies to the next start of the server
    openServer();
  }
  use(startPlayersGame(deviceName));

  // A second game is only started if there is no third one. Of three games, the first could win, because it
  // reconnects if the server has ended its session before notifying it.
  const bool isOnlyGame = devices.size() == 1;
  if (isOnlyGame && chance(habits_.hurry)) {
    recordStep("a second game starts right away");
    wait(below(15) * 10ms);
    startPlayersGame(deviceName);
    keepOneOfTwo();
  }

  device_->application->random.seed(random_());
  if (habits_.watch) habits_.watch(*device_->application);
  if (!waitForLogin(*device_)) throw Fault("the player can't log in");
  waitForControls();
  compareWithMemory();
}

void DeviceOwner::compareWithMemory() {
  std::string loss = findLoss();
  for (int i = 0; i < 300 && !loss.empty(); ++i) {
    wait(100ms);  // the device may still have to send stored reports
    loss = findLoss();
  }
  if (!loss.empty()) throw Fault(loss);
  memory_.forgetAllButMap(playerId());

  if (!isUndisturbed()) return;
  constexpr double tolerance = 3;  // in seconds
  const auto isClockRight = [this] { return std::abs(secondsBehindServer()) < tolerance; };
  if (!waitUntil(isClockRight)) {
    throw Fault("the game's clock is late by " + std::to_string(secondsBehindServer()) + " s");
  }
}

// Returns what the session lacks of what was shown to the player before; "" if nothing.
std::string DeviceOwner::findLoss() {
  const auto saved = server->database().find(server::Database::Table::players, playerId());
  return memory_.findLoss(*client().session, saved.value_or(Record()));
}

// Compares the game's clock with the server's for this player. Both count from the player's registration.
double DeviceOwner::secondsBehindServer() {
  double timeOnServer = 0;  // in milliseconds
  server->game().runTransaction([&] { timeOnServer = server->game().player(playerId()).now; });
  return timeOnServer / 1000 - client().loop.clock.now();
}

void DeviceOwner::waitForControls() {
  const runtime::Stage& stage = device_->application->stage;
  wait(50ms);
  for (int i = 0; i < 1000; ++i) {
    if (client().battles.running()) return;
    const bool isResponding = !stage.isInputBlocked() && !controlsOf(client(), /*most=*/1).empty();
    if (isResponding) return;
    runFrame(i < 20 ? 10ms : 50ms);  // longer frames make a long wait faster
  }
  if (server) throw Fault("no control responds any more: " + openViews(client()));
}

// Leaving

// Lets the server answer again, and waits until the lobby knows the results of all requests. Some that seemed
// to have failed may have been carried out.
void DeviceOwner::catchUp() {
  recordStep("--- the server answers again");
  resumeServer();
  wait(15s, /*frame=*/50ms);  // the lobby asks for missing purchases for 10 s
  client().requests.cancelUnanswered();

  // Called until it returns true. Closes the notice of a failed request, and sends what is pending.
  const auto tryToSync = [&] {
    if (failureNoticeIsShown(*device_)) {
      tap(*device_, client().dialogs.get<Dialog_Process>().btn_close);
      client().requests.cancelUnanswered();
    }
    if (client().frame.player_waits) return false;
    const bool isSynced = client().requests.isSynced();
    if (!isSynced) client().requests.waitForSync();
    return isSynced;
  };
  if (!waitUntil(tryToSync)) throw Fault("the server doesn't receive all reports");
}

void DeviceOwner::logOut() {
  hands_.liftThumb();
  wait(2s, /*frame=*/50ms);  // by then, the last answers have arrived
  const bool mayRequestsBeLate = habits_.stalls > 0;
  const bool waitsForAnswers = !mayRequestsBeLate || chance(0.7);
  if (mayRequestsBeLate && waitsForAnswers) catchUp();

  recordStep("--- the player closes the game");
  const std::shared_ptr<GameSession> session = client().session;  // exists longer than the game
  // The reward for a video on the player's other device only arrives when the game is started there again.
  const bool isVideoUnrewarded = savedPlayer(*device_).contains("video");
  const bool areHoldingsFinal = !isDayChanging() && !isVideoUnrewarded;
  quitGame(*device_);
  const bool areHoldingsKnown = !wasServerStopped_ && !wasExpelled_ && waitsForAnswers;
  if (areHoldingsKnown) {
    memory_.rememberHoldings(*session, areHoldingsFinal);
  } else {
    memory_.forget(session->user.qvuid());
  }

  wasServerStopped_ = false;  // otherwise the lobby's log wouldn't be checked
  checkLogs();
  wasServerStalled_ = false;
  wasExpelled_ = false;
  removeAllDevices();
}

// Whether a new day has just begun or is about to begin. Quests are paid then.
bool DeviceOwner::isDayChanging() {
  constexpr double day = 24 * 3600, soon = 120;  // in seconds
  const double timeLeft = client().session->login->next_day_time - client().loop.clock.now();
  const bool isNearEnd = timeLeft < soon;
  const bool hasJustBegun = timeLeft > day - soon;
  return isNearEnd || hasJustBegun;
}

// Closes the game while the server answers its last requests.
void DeviceOwner::quitGame(Device& device) {
  const auto runServer = [this](double) {
    if (server) server->turn(0);
  };
  const runtime::Listener listener = device.application->stage.frame.add(runServer);
  device.client.reset();
}

// Ends the game as the system does to free memory. None of the game's code runs then, so what its destructor
// writes and sends is undone.
void DeviceOwner::killGame(Device& device) {
  const std::filesystem::path files = filesOf(*device.application);
  const std::filesystem::path copy = folder / "kept";
  std::filesystem::copy(files, copy, std::filesystem::copy_options::recursive);
  // The destructor saves nothing while the client has a preloader.
  device.client->preloader = std::make_shared<PreloaderScreen>(device.client->gui);
  device.client.reset();
  std::filesystem::remove_all(files);
  std::filesystem::rename(copy, files);
}

// Removes the device from the test. If its game still runs, the game is killed.
void DeviceOwner::removeDevice(Device& device) {
  if (device.client) killGame(device);
  if (deviceOnStandby_ == &device) deviceOnStandby_ = nullptr;
  if (device_ == &device) device_ = nullptr;
  clocks_.erase(&device);
  std::erase_if(devices, [&](const auto& other) { return other.get() == &device; });
}

void DeviceOwner::removeAllDevices() {
  while (!devices.empty()) removeDevice(*devices.front());
}

void DeviceOwner::leaveSuddenly(bool areHoldingsKnown) {
  const bool isKilled = chance(0.5);
  if (isKilled) {  // the system only ends games in the background
    device_->goToBackground();
    wait(below(4) * 10ms);
  }
  const std::string event = isKilled ? "the system ends the game" : "the player closes the game";
  recordStep(openViews(client()) + ": --- " + event);

  // The holdings aren't certain while a request is pending, since the server may have done more than the
  // client knows.
  const bool isAllAnswered = isUndisturbed() && !client().frame.player_waits && client().requests.trySync();
  const std::shared_ptr<GameSession> session = client().session;  // exists longer than the game
  const std::string lastDevice = currentDeviceName();
  if (isKilled) {
    killGame(*device_);
  } else {
    quitGame(*device_);
  }
  if (areHoldingsKnown && isAllAnswered) memory_.rememberHoldings(*session, /*isFinal=*/false);
  checkLogs();
  removeAllDevices();
  wasServerStopped_ = false;
  wasServerStalled_ = false;
  wasExpelled_ = false;
  logIn(lastDevice);  // where the game then sends its stored reports
}

// Standby

void DeviceOwner::startStandby(Device& device) {
  device.goToBackground();
  runFrame();
  device.isStopped = true;
  clocks_[&device]->standbyBeganAt = clock->milliseconds();
}

void DeviceOwner::endStandby(Device& device) {
  DeviceClock& ownClock = *clocks_[&device];
  const bool hasProcessorStopped = chance(0.5);
  if (hasProcessorStopped) {
    const double duration = clock->milliseconds() - ownClock.standbyBeganAt;
    ownClock.subtract(duration);
  }
  device.endStandby();
}

void DeviceOwner::standBy(double seconds) {
  hands_.liftThumb();
  const std::string duration = std::to_string(static_cast<int>(seconds)) + " s";
  recordStep(openViews(client()) + ": --- the device is on standby for " + duration);
  startStandby(*device_);
  double secondsLeft = seconds;
  while (secondsLeft > 0) {
    double frame = 0.1;
    if (secondsLeft > 60) frame = 5;  // longer frames make long times faster
    if (secondsLeft > 3600) frame = 30;
    frame = std::min(frame, secondsLeft);
    runFrame(frame * 1s);
    secondsLeft -= frame;
  }
  endStandby(*device_);
}

// Two devices

bool DeviceOwner::hasSessionConflict(const Device& device) { return textIsShown(device, "SESSION CONFLICT"); }

// Waits until one of the last two games reports a session conflict, and closes it. The player goes on with
// the other one.
void DeviceOwner::keepOneOfTwo() {
  Device& older = *devices.at(devices.size() - 2);
  Device& newer = *devices.back();
  const auto hasOneEnded = [&] { return hasSessionConflict(older) || hasSessionConflict(newer); };
  if (!waitUntil(hasOneEnded)) throw Fault("two games run for the same player");

  const bool hasOlderEnded = hasSessionConflict(older);
  Device& ended = hasOlderEnded ? older : newer;
  Device& kept = hasOlderEnded ? newer : older;
  quitGame(ended);
  removeDevice(ended);
  use(kept);
}

// Starts the game twice for the same player. One of both games always ends: the first, unless it was just
// about to reconnect.
void DeviceOwner::startSecondGame() {
  recordStep("--- the player starts the game a second time");
  Device& first = *device_;
  const std::string firstPlayer = playerId();
  memory_.forgetAll();  // the current holdings aren't recorded, so older ones no longer apply
  logIn();
  checkLogs();

  const bool isSamePlayer = playerId() == firstPlayer;  // false if the games use different accounts
  if (isSamePlayer) {
    keepOneOfTwo();
  } else {
    removeDevice(first);
  }
}

bool DeviceOwner::trySettlingHoldings() {
  const bool isBusy = client().frame.player_waits || client().battles.running();
  return isUndisturbed() && !isBusy && client().requests.trySync();
}

void DeviceOwner::takeOtherDevice() {
  hands_.liftThumb();
  if (isUndisturbed()) {
    // Otherwise reports would be sent much later.
    waitUntil([this] { return client().requests.trySync(); });
  }
  recordStep(openViews(client()) + ": --- the player puts the device away and takes the other one");
  Device& first = *device_;
  const bool areHoldingsKnown = trySettlingHoldings();
  startStandby(first);
  if (areHoldingsKnown) memory_.rememberHoldings(*client().session, /*isFinal=*/false);
  deviceOnStandby_ = &first;

  recordStep("--- the game starts there");
  const std::string phone = playerName();
  const std::string tablet = phone + "_tablet";
  const bool wasOnPhone = currentDeviceName() == phone;
  use(startPlayersGame(wasOnPhone ? tablet : phone));
  device_->application->random.seed(random_());
  if (!waitForLogin(*device_)) throw Fault("the player can't log in on the other device");
  waitForControls();
  compareWithMemory();
}

void DeviceOwner::returnToOldDevice() {
  hands_.liftThumb();
  Device& old = *deviceOnStandby_;
  Device& current = *device_;
  deviceOnStandby_ = nullptr;
  const auto haveSamePlayer = [&] { return old.user().qvuid() == current.user().qvuid(); };
  const bool isInDuel = client().battles.running() && server->game().runningDuels.fights(playerId());
  recordStep(openViews(client()) + ": --- the player looks at the other device again");
  wait(5s);  // changing the device takes some seconds
  if (!haveSamePlayer()) return removeDevice(old);

  // The holdings aren't certain if the old device still has to save the deck.
  const bool isDeckUnsaved = old.client->frame.isOpen(old.client->screens.get<Screen_Deck>());
  const bool areHoldingsKnown = !isInDuel && !isDeckUnsaved && trySettlingHoldings();
  if (areHoldingsKnown) memory_.rememberHoldings(*client().session, /*isFinal=*/false);
  endStandby(old);
  const auto isDecided = [&] {
    return hasSessionConflict(old) || hasSessionConflict(current) || !haveSamePlayer();
  };
  if (!waitUntil(isDecided)) throw Fault("the game runs on both devices");
  if (!haveSamePlayer()) return removeDevice(old);  // the old device was just changing its account

  const bool hasCurrentEnded = hasSessionConflict(current);
  if (isInDuel && hasCurrentEnded) throw Fault("looking at the other device has ended the duel");
  const bool hasOldEnded = hasSessionConflict(old);
  Device& ended = hasOldEnded ? old : current;
  Device& kept = hasOldEnded ? current : old;
  use(kept);
  quitGame(ended);
  removeDevice(ended);
  if (client().battles.running()) return;
  waitForControls();
  compareWithMemory();
}

}  // namespace lobby
