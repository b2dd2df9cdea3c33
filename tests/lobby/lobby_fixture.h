// The whole game in one process: any number of simulated devices, each with a lobby, and the game server,
// which is already running. Devices and server share a clock that stands still until the test waits.
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <limits>
#include <nlohmann/json.hpp>
#include <regex>
#include <sstream>

#include "gui/button.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/lessons/tutorial.h"
#include "runtime/crypto.h"
#include "runtime/keys.h"
#include "runtime/text_field.h"
#include "server/game_server.h"
#include "server/operations.h"
#include "tests/folders.h"
#include "tests/host/random_taps.h"
#include "tests/lobby/connection.h"
#include "tests/port.h"
#include "tests/sent.h"
#include "tools/login/report.h"

namespace lobby {

using runtime::Record;
using namespace std::chrono_literals;

using Milliseconds = std::chrono::duration<double, std::milli>;

// A clock that runs like the server's, but shows a different time; for `deviceClock`
struct WrongClock : runtime::Clock {
  std::shared_ptr<runtime::Clock> right;
  double error = 0;  // in milliseconds
  double milliseconds() const override { return right->milliseconds(); }
  double unixTime() const override { return right->unixTime() + error; }
  double utcOffset(double time) const override { return right->utcOffset(time); }
  double timeOnStandby() const override { return right->timeOnStandby(); }
};

struct LobbyFixture : testing::Test {
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / ("morvane_start_" + std::to_string(getpid()));
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  std::shared_ptr<runtime::Clock> deviceClock;  // for later devices; null if they use the server's clock
  runtime::Log log;
  std::vector<std::string> serverLog;
  // The rules of the server that ./run starts. They also contain the secret that signs the logins of the
  // sample devices' social networks.
  const std::filesystem::path homeRules = applicationFolder() / "assets/data/home_server.json";
  std::unique_ptr<server::Rules> rules =
      std::make_unique<server::Rules>(applicationFolder() / "assets", homeRules);
  std::unique_ptr<server::GameServer> server;
  const Port port;
  std::unique_ptr<Connection> connection;  // null if the devices connect to the server directly
  // Which of the server's sample players new accounts resemble, such as "rich"; applies to servers that start
  // later.
  std::string newPlayersAre = "new";
  // Set this to false, and then call restartServerWith, if the dialog of the daily bonus would cover the
  // views under test.
  bool hasDailyBonus = true;
  std::string language = "en";  // for devices that start later
  double dotsPerInch = 0;       // of these devices' displays; 0: the usual resolution
  bool checksNextLogin = true;  // at the test's end, compares the sessions with what new logins return
  bool hasStore = true, hasAdverts = false, sellsSubscriptions = false;

  // A player's phone or computer, with the game that runs on it
  struct Device {
    std::unique_ptr<runtime::Application> application;
    std::unique_ptr<Client> client;
    std::vector<std::string> log;
    bool isStopped = false;  // the system runs none of the game's code, such as on standby
    bool isLoggedIn() const { return client->session != nullptr; }
    // The player, and what the player owns, as the client knows it
    User& user() const { return client->session->user; }
    std::uint32_t coins() const { return user().softCurrency(); }
    std::uint32_t emeralds() const { return user().hardCurrency(); }
    // The player changes to another app or window, and back. The game's code still runs meanwhile.
    void goToBackground() { application->stage.setActive(false); }
    void returnToForeground() { application->stage.setActive(true); }
    void startStandby() {
      application->stage.setActive(false);
      isStopped = true;
    }
    void endStandby() {
      isStopped = false;
      application->stage.setActive(true);
    }
  };
  std::vector<std::unique_ptr<Device>> devices;

  LobbyFixture() {
    // A killed run may have left its folder, whose players must not be used again.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    clock->startedAt = 1.7e12;
    log.sink = [this](const std::string& line) { serverLog.push_back(line); };
    startServer();
  }
  ~LobbyFixture() override {
    if (checksNextLogin && server) {
      wait(1s);  // by then, pending messages have arrived
      for (const auto& device : devices) {
        if (device->client && device->isLoggedIn()) expectSameAfterNewLogin(*device->client);
      }
    }
    for (auto& device : devices) device->client.reset();
    devices.clear();
    std::filesystem::remove_all(folder);
  }
  // Expects that a new login would show the same data as the running game.
  void expectSameAfterNewLogin(Client& client) {
    const std::string player = client.session->user.qvuid();
    const auto known = [](GameSession& session) {
      std::ostringstream text;
      report(session, text);
      text << "ITEMS\n";  // the report leaves out some, such as shards
      for (const auto& [id, item] : session.user.inventory()) text << id << ' ' << item->amount << '\n';
      // These differences are allowed: clients aren't notified when clan members join or leave, and a found
      // chest is only added by its dialog.
      static const std::regex unheard(" of [^\n]+ members |\n[^\n]* chest with [^\n]*");
      return std::regex_replace(text.str(), unheard, " ");
    };
    // Waits until the client has ended timers that are nearly over. The server ends them up to 2.5 s earlier,
    // because it tolerates clocks that are 1.5 s ahead, and the client's may be a second late.
    static const std::regex lastSeconds(" in (-|[12]sec)");
    for (int i = 0; i < 400 && std::regex_search(known(*client.session), lastSeconds); ++i) runFrame();
    GameSession next(client.loop.clock, client.language, client.items, news_, log, *clock);
    server->game().runTransaction([&] {
      next.init(server::findOperation("users.fetch_own_data")
                    ->run({server->game(), player, {{"given_up", Record::array()}}}));
    });
    EXPECT_EQ(known(*client.session), known(next)) << "the lobby of " << player << " and the next login";
  }

  // The server
  void startServer() {
    server = std::make_unique<server::GameServer>(
        *rules, *clock, log,
        server::GameServer::Options{.publicAddress = connection ? connection->address() : "",
                                    .port = port.number,
                                    .database = databaseFile(),
                                    .testStore = hasStore,
                                    .newPlayersModel = newPlayersAre});
  }
  // Closes all connections. The server's data are kept for the next start.
  void stopServer() { server.reset(); }
  void restartServer() {
    stopServer();
    startServer();
  }
  // Starts another server at the same address. Each has its own database, and `former` and `next` name them.
  void replaceServer(const char* former, const char* next) {
    stopServer();
    rename(databaseFile(), folder / former);
    if (exists(folder / next)) rename(folder / next, databaseFile());
    startServer();
  }
  // Restarts the server. Accounts that are created from now on resemble this sample player, such as "rich".
  // The dialog of the daily bonus won't cover the views under test. `change`: see restartServerWith
  void restartServerForPlayersLike(
      const std::string& sample, const std::function<void(Record& settings)>& change = [](Record&) {}) {
    newPlayersAre = sample;
    hasDailyBonus = false;
    restartServerWith(change);
  }
  // Restarts the server with other settings: `change` edits a copy of its files.
  void restartServerWith(const std::function<void(Record& settings)>& change = [](Record&) {}) {
    stopServer();
    const std::filesystem::path from = applicationFolder() / "assets/data", to = folder / "assets/data";
    std::filesystem::create_directories(to);
    std::filesystem::copy_file(from / "cards.json", to / "cards.json",
                               std::filesystem::copy_options::overwrite_existing);
    std::filesystem::copy(
        applicationFolder() / "assets/maps", folder / "assets/maps",
        std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
    std::ifstream stream(from / "server.json");
    Record settings = Record::parse(stream);
    if (!hasDailyBonus) settings["players"]["rich"]["session"].erase("dailybonus_slot");
    change(settings);
    std::ofstream(to / "server.json") << settings;
    rules = std::make_unique<server::Rules>(folder / "assets", homeRules);
    startServer();
  }
  // The server doesn't answer, but connections stay open. It carries out all requests when it resumes.
  void pauseServer(Milliseconds duration = Milliseconds(std::numeric_limits<double>::infinity())) {
    serverResumesAt_ = clock->milliseconds() + duration.count();
  }
  void resumeServer() { serverResumesAt_ = 0; }

  // Calls `act` while another program locks the server's database, so that the server can't save anything.
  void lockDatabaseWhile(const std::function<void()>& act) {
    server->database().setBusyTimeout(0);  // the server doesn't wait for the lock
    server::Database(databaseFile()).runTransaction(act);
  }
  std::string databaseFile() const { return (folder / "server.db").string(); }

  // What the server has saved

  // Returns the player's record in the server's database. Its fields "user" and "session" are sent to the
  // client at a login; all others are only for the server.
  Record savedPlayer(const Device& device) const {
    const std::string player = device.user().qvuid();
    return server->database().find(server::Database::Table::players, player).value();
  }
  // Free emeralds were won or received as gifts; the others were bought.
  std::uint32_t freeEmeraldsOnServer(const Device& device) const {
    return runtime::toUnsigned(savedPlayer(device)["user"]["free_hard_currency"]);
  }
  std::uint32_t emeraldsOnServer(const Device& device) const {
    const Record boughtEmeralds = savedPlayer(device)["user"]["paid_hard_currency"];
    return freeEmeraldsOnServer(device) + runtime::toUnsigned(boughtEmeralds);
  }
  // Returns the player's saved record of a card, a building or another item: "N" is the number of copies, "L"
  // the level, and "U" the end of an upgrade, in seconds of the player's game clock.
  Record savedItem(const Device& device, const std::string& id) const {
    return savedPlayer(device)["user"]["inv_items"]["items"][id];
  }
  // Changes a player on the server, without the client's knowledge.
  void editPlayerOnServer(const std::string& id, const std::function<void(server::Player& player)>& edit) {
    server->game().runTransaction([&] { edit(server->game().player(id)); });
  }
  // For `editPlayerOnServer`: the records of all items that the player owns, by their ids. See `savedItem`.
  static Record& itemsOf(server::Player& player) { return player.user()["inv_items"]["items"]; }
  // For `editPlayerOnServer`: an upgrade of this building ends in so many seconds.
  static void setUpgradeTimeLeft(server::Player& player, const std::string& building, double seconds) {
    itemsOf(player)[building]["U"] = player.now / 1000 + seconds;
  }

  // Devices

  // Returns the signature with which a social network confirms a player's login.
  std::string networkSignature(const std::string& player) const {
    return runtime::signature(player, runtime::toText(rules->value("rules.network_secret")));
  }
  // Returns what the social networks of a sample device answer, such as "facebook_anna"; for `startGame`.
  static Record answersOfDevice(const std::string& sample) {
    std::ifstream file(projectFolder() / "tests/lobby/devices" / (sample + ".json"));
    return Record::parse(file);
  }
  // Starts the game on the device of this name, which keeps its player and files between starts. `answers`:
  // what the device's social networks return.
  Device& startGame(const std::string& name, const std::string& system = "Linux",
                    const Record& answers = {}) {
    devices.push_back(std::make_unique<Device>());
    Device& device = *devices.back();
    const std::filesystem::path home = folder / name;
    std::filesystem::create_directories(home);
    if (!answers.is_null()) std::ofstream(home / "device.json") << answers;
    runtime::Device here;
    here.operatingSystem = system;
    here.language = language;
    here.dotsPerInch = dotsPerInch;
    device.application = std::make_unique<runtime::Application>(
        runtime::Application::Options{.clock = deviceClock ? deviceClock : clock,
                                      .device = here,
                                      .folder = applicationFolder(),
                                      .userFolder = home});
    device.application->log.sink = [&device](const std::string& line) { device.log.push_back(line); };
    device.client = std::make_unique<Client>(
        *device.application, Client::Options{.server = "http://127.0.0.1:" + std::to_string(port.number),
                                             .analytics = home / "reports",
                                             .test_adverts = hasAdverts,
                                             .test_subscriptions = sellsSubscriptions});
    return device;
  }
  Device& startAndLogIn(const std::string& name, const std::string& system = "Linux",
                        const Record& answers = {}) {
    Device& device = startGame(name, system, answers);
    EXPECT_TRUE(waitForLogin(device)) << name << " should log in";
    return device;
  }
  // Closes the game on this device. The device no longer exists then, but another start with its name finds
  // its files.
  void closeGame(Device& device) {
    device.client.reset();
    std::erase_if(devices, [&](const auto& each) { return each.get() == &device; });
  }
  // Closes the game while the server answers, so that it can save the last changes. See `closeGame`.
  void saveAndCloseGame(Device& device) {
    {
      // The game runs more frames until everything is saved.
      const runtime::Listener serving = device.application->stage.frame.add([&](double) { server->turn(0); });
      device.client.reset();
    }
    closeGame(device);
  }
  // New players begin with a lesson, which blocks most controls.
  static void skipLesson(Device& device) { device.client->tutorial.skip(); }
  // Returns where a tap continues the running lesson: where its arrow points, or on the tip that it shows
  // without an arrow.
  static runtime::Point whereLessonAsksToTap(const Device& device) {
    const Tutorial& lesson = device.client->tutorial;
    const std::optional<runtime::Rectangle> markedArea = lesson.spot();
    if (markedArea) return markedArea->center();
    const runtime::Point upperTip{640, 100}, lowerTip{640, 650};
    return lesson.speaksAbove() ? upperTip : lowerTip;
  }

  // Time

  // Advances the clock, then runs one frame of all games, and lets the server answer.
  void runFrame(Milliseconds duration = 10ms) {
    clock->advance(duration.count());
    for (const auto& device : devices) {
      if (!device->isStopped) device->application->turn();
    }
    if (connection) {
      awaitSentPackets();
      connection->forwardData(clock->milliseconds());
      awaitSentPackets();
    }
    if (server && clock->milliseconds() >= serverResumesAt_) server->turn(0);
    awaitSentPackets();
  }
  // Runs all games and the server for this time on the clock. Longer frames make long times faster.
  void wait(Milliseconds duration, Milliseconds frame = 10ms) {
    const long frames = std::lround(duration / frame);
    for (long i = 0; i < frames; ++i) runFrame(frame);
  }
  // This and the other functions whose names begin with `waitFor` wait for at most 30 s. They return whether
  // it has happened by then.
  bool waitUntil(const std::function<bool()>& condition) {
    for (int i = 0; i < 3000 && !condition(); ++i) runFrame();
    return condition();
  }
  bool waitForLogin(const Device& device) {
    return waitUntil([&] { return device.isLoggedIn(); });
  }
  bool waitForText(const Device& device, const std::string& text) {
    return waitUntil([&] { return textIsShown(device, text); });
  }
  bool waitForButton(const Device& device, const std::string& caption) {
    return waitUntil([&] { return buttonIsShown(device, caption); });
  }
  // The dialog is named by its class: waitForDialog<Dialog_DuelResults>(anna).
  template <class DialogClass>
  bool waitForDialog(const Device& device) {
    return waitUntil([&] { return dialogIsOpen<DialogClass>(device); });
  }
  template <class ScreenClass>
  bool waitForScreen(const Device& device) {
    return waitUntil([&] { return screenIsShown<ScreenClass>(device); });
  }
  bool waitForBattle(const Device& device) {
    return waitUntil([&] { return !lobbyIsShown(device); });
  }
  // Waits until the server has answered all reports of the game, and the game's data are up to date.
  bool waitForSync(const Device& device) {
    return waitUntil([&] { return device.client->requests.trySync(); });
  }

  // Returns the names of the analytics events that a device has reported, in order. Events with a category
  // are left out.
  std::vector<std::string> reportedEvents(const std::string& name) const {
    std::vector<std::string> names;
    std::ifstream stream(folder / name / "reports");
    for (std::string line; std::getline(stream, line);) {
      const Record report = runtime::parse(line);
      if (report[0] == "AnalyticsTrackEvent" && report[1].is_null()) names.push_back(report[2]);
    }
    return names;
  }

  // What players do

  // Taps the first button with this caption.
  void tap(Device& device, const std::string& caption) {
    gui::Button* button = findButton(device.application->stage, caption);
    ASSERT_TRUE(button) << caption;
    tap(device, *button);
  }
  void tap(Device& device, const runtime::DisplayObject& control) {
    tap(device, control.globalBounds().center());
  }
  void tap(Device& device, runtime::Point point) {
    // Taps right after a change of the view are ignored.
    while (device.client && device.client->gui.taps.ignores(point)) runFrame();
    device.application->stage.press(point);
    runFrame();
    device.application->stage.release(point);
    runFrame();
  }
  // Waits until the player is told that a request has failed, or that the server doesn't answer, and closes
  // this notice.
  void closeFailureNotice(Device& device) {
    ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown(device); }));
    tap(device, "GOT IT");
  }
  // Closes all dialogs without tapping their buttons.
  void closeDialogs(Device& device) {
    Frame& frame = device.client->frame;
    while (frame.modalDialog()) {
      frame.closeModalDialog(*frame.modalDialog());
      wait(1s);
    }
  }
  // Taps the close button of each open dialog.
  void tapCloseButtons(Device& device) {
    for (int i = 0; i < 20 && device.client->frame.modalDialog(); ++i) {
      tap(device, device.client->frame.modalDialog()->button("btn_close"));
      wait(1s);
    }
  }
  // In a battle, taps at random on the player's cards and the board. Each tap takes at least 0.12 s.
  void playAtRandom(Device& device, runtime::Random& random, int taps) {
    for (int i = 0; i < taps; ++i) {
      tap(device, host::randomTap(random, /*onlyCards=*/true));
      wait(100ms, /*frame=*/20ms);
    }
  }
  // Leaves the battle that is shown.
  void retreat(Device& device) {
    const runtime::TextField* yes = nullptr;
    for (int i = 0; i < 20 && !yes; ++i) {  // repeated, because the battle has to start first
      wait(1s);
      device.application->stage.pressKey(runtime::keyBack);
      wait(1s);
      yes = findText(device.application->stage, "YES");
    }
    ASSERT_TRUE(yes);
    tap(device, *yes);
    ASSERT_TRUE(waitUntil([&] { return lobbyIsShown(device); }));
  }

  // What is shown

  // Whether the lobby is shown instead of a battle
  static bool lobbyIsShown(const Device& device) {
    return device.client->gui.displayList.container().visible;
  }
  // Whether this dialog is open, even if another one covers it
  template <class DialogClass>
  static bool dialogIsOpen(const Device& device) {
    return device.client->frame.isOpen(device.client->dialogs.get<DialogClass>());
  }
  // Whether this is the top screen. Dialogs may cover it.
  template <class ScreenClass>
  static bool screenIsShown(const Device& device) {
    return device.client->frame.screen() == &device.client->screens.get<ScreenClass>();
  }
  // Whether the player is told that a request has failed, or that the server doesn't answer
  static bool failureNoticeIsShown(const Device& device) {
    const Dialog_Process& notice = device.client->dialogs.get<Dialog_Process>();
    return notice.stage() && notice.btn_close.visible;
  }
  static bool textIsShown(const Device& device, const std::string& text) {
    return findText(device.application->stage, text) != nullptr;
  }
  // Returns the result in a battle's last box: "VICTORY", "DEFEAT" or "DRAW"; "" while the battle runs.
  static std::string battleResult(const Device& device) {
    for (const char* result : {"VICTORY", "DEFEAT", "DRAW"}) {
      if (textIsShown(device, result)) return result;
    }
    return "";
  }
  static bool buttonIsShown(const Device& device, const std::string& caption) {
    return findButton(device.application->stage, caption) != nullptr;
  }
  // Also finds the captions of a battle's buttons, which aren't of type gui::Button.
  static const runtime::TextField* findText(const runtime::Container& in, const std::string& text) {
    for (const auto& child : in.children()) {
      const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
      if (field && field->text() == text) return field;
      if (const auto* inner = dynamic_cast<const runtime::Container*>(child.get())) {
        if (const runtime::TextField* found = findText(*inner, text)) return found;
      }
    }
    return nullptr;
  }
  static gui::Button* findButton(const runtime::Container& in, const std::string& caption) {
    for (const auto& child : in.children()) {
      auto* button = dynamic_cast<gui::Button*>(child.get());
      if (button && button->text() == caption) return button;
      if (auto* inner = dynamic_cast<runtime::Container*>(child.get())) {
        if (gui::Button* found = findButton(*inner, caption)) return found;
      }
    }
    return nullptr;
  }
  // Returns the files of all sounds and music that the device is playing.
  static std::vector<std::string> playingSounds(const Device& device) {
    std::vector<std::string> names;
    for (const auto& channel : device.application->mixer.playing()) names.push_back(channel->sound().name());
    return names;
  }

 private:
  PlayerNews news_;
  double serverResumesAt_ = 0;  // in milliseconds on the clock
};

}  // namespace lobby
