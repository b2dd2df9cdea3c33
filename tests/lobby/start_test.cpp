// Starts of the whole lobby.
#include "platform/local_extension.h"
#include "runtime/picture.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;
using StartTest = LobbyFixture;

TEST_F(StartTest, restartFindsTheSamePlayerAndReportsOnlyNewEvents) {
  startAndLogIn("anna");
  const std::string player = devices[0]->client->session->user.qvuid();
  EXPECT_THAT(reportedEvents("anna"),
              ElementsAre("Funnel_APPMAIN", "Funnel_INIT", "Hit", "Funnel_INIT_DONE", "Funnel_TUTFD_1"));
  Device& otto = startAndLogIn("otto");
  EXPECT_NE(otto.user().qvuid(), player);

  devices[0]->client.reset();
  devices.erase(devices.begin());
  std::filesystem::remove(folder / "anna/reports");
  startAndLogIn("anna");
  EXPECT_EQ(devices.back()->user().qvuid(), player);
  EXPECT_THAT(reportedEvents("anna"), ElementsAre("Hit"));
}

TEST_F(StartTest, startWaitsForTheServer) {
  stopServer();
  Device& anna = startGame("anna");
  const std::weak_ptr<runtime::Picture> first = anna.client->gui.picture("loader_back")->picture();
  EXPECT_FALSE(waitUntil([&] { return anna.isLoggedIn(); }));
  EXPECT_TRUE(textIsShown(anna, "The server can't be reached. The game keeps trying."));
  startServer();
  EXPECT_TRUE(waitUntil([&] { return anna.isLoggedIn(); }));
  runFrame();
  EXPECT_TRUE(first.expired()) << "the preloader's pictures are released";
}

TEST_F(StartTest, outdatedGameAsksForAnUpdateAndStops) {
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  Device& anna = startGame("anna");
  pauseServer(9s);
  const char* delay = "The server can't be reached. The game keeps trying.";
  EXPECT_TRUE(waitForText(anna, delay));
  EXPECT_TRUE(waitForButton(anna, "OK"));
  EXPECT_FALSE(textIsShown(anna, delay)) << "the server has answered";
  tap(anna, "OK");
  EXPECT_FALSE(waitUntil([&] { return anna.isLoggedIn(); }));
  EXPECT_TRUE(buttonIsShown(anna, "OK"));
}

TEST_F(StartTest, outdatedGameOpensTheStoreIfTheDeviceCantShowADialog) {
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  Device& anna = startGame("anna");
  dynamic_cast<platform::LocalExtension&>(anna.client->extension()).alert = nullptr;
  wait(5s);
  EXPECT_EQ(std::ranges::count(anna.log, "simulated: the game's page in the store opens"), 1);
}

TEST_F(StartTest, runningGameAsksForAnUpdate) {
  Device& anna = startAndLogIn("anna");
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  EXPECT_TRUE(waitForText(anna, "The game needs an update."));
  checksNextLogin = false;  // reports may be pending
}

TEST_F(StartTest, temporarilyRejectedLoginIsShownAndRetried) {
  const Record google = {{"Login", networkSignature("ga@g1")},
                         {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  const auto restartWith = [&](const std::filesystem::path& secrets) {
    stopServer();
    rules = std::make_unique<server::Rules>(applicationFolder() / "assets", secrets);
    startServer();
  };
  restartWith({});
  Device& phone = startGame("phone", "Android", google);
  EXPECT_TRUE(waitForText(phone, "The server can't let you in right now. The game will ask again."));
  wait(3s);
  EXPECT_THAT(phone.log, ElementsAre("The server refuses the login: later"));
  restartWith(networkSecrets);
  EXPECT_TRUE(waitUntil([&] { return phone.isLoggedIn(); }));
  EXPECT_EQ(phone.user().qvuid(), "ga@g1") << "no new account of the device was created";
}

// Players start the game twice by a double click on its icon, on a phone and a tablet, or in a second window
// while the first one reconnects.
TEST_F(StartTest, startingTwiceAtOnceShowsASessionConflict) {
  const auto isTold = [](const Device& device) { return textIsShown(device, "SESSION CONFLICT"); };
  for (const int turns : {0, 1, 2, 3, 5, 8, 12, 200}) {
    Device& first = startGame("anna");
    wait(turns * 10ms);
    if (first.isLoggedIn()) {
      stopServer();
      wait(1s);
      startServer();
    }
    Device& second = startGame("anna");
    ASSERT_TRUE(waitUntil([&] { return isTold(first) || isTold(second); })) << turns;
    Device& other = isTold(first) ? second : first;
    EXPECT_TRUE(waitUntil([&] { return other.isLoggedIn(); })) << turns;
    wait(2s);
    EXPECT_FALSE(isTold(other)) << turns;
    devices.clear();
  }
}

TEST_F(StartTest, friendsAreOnlyListedInTheGameIfTheyHavePlayedIt) {
  const auto logIn = [&](const std::string& name) -> const GameSession& {
    Device& device = startAndLogIn(name, "Android", answersOfDevice("facebook_" + name));
    wait(500ms);
    return *device.client->session;
  };
  EXPECT_THAT(logIn("anna").appfriends, testing::IsEmpty())
      << "Ben's network lists him, but he has never played";
  logIn("ben");
  devices.clear();
  EXPECT_THAT(logIn("anna").appfriends, ElementsAre("1002"));
}

TEST_F(StartTest, lobbyIsRebuiltAfterAFault) {
  struct Adverts : platform::IAdsManagerAPI {
    int faults = 2;
    void init(const std::string&, const std::string&, const std::optional<std::string>&) override {
      if (faults-- > 0) throw std::runtime_error("no adverts today");
    }
    bool rewardedVideoReady() const override { return false; }
    void startRewardedVideo(std::function<void(bool)>) override {}
    void mediaBanner(bool) override {}
    std::uint32_t adsCapabities() const override { return 0; }
  };
  for (const bool tries : {false, true}) {
    Device& anna = startGame("anna");
    anna.client->adverts = std::make_unique<Adverts>();
    const auto asks = [&] { return buttonIsShown(anna, "TRY AGAIN"); };
    ASSERT_TRUE(waitUntil(asks));
    wait(100ms);
    if (tries) {
      tap(anna, "TRY AGAIN");
      ASSERT_TRUE(waitUntil(asks));
      tap(anna, "TRY AGAIN");
      EXPECT_TRUE(waitUntil([&] { return anna.application->isReady; }));
    }
    EXPECT_THAT(anna.log, testing::Each(testing::HasSubstr("no adverts today")));
    devices.clear();  // the player may also close the game instead of trying again
  }
}

TEST_F(StartTest, unreadableLoginDataCanBeRequestedAgain) {
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  Device& anna = startGame("anna");
  ASSERT_TRUE(waitForButton(anna, "TRY AGAIN"));
  EXPECT_FALSE(anna.isLoggedIn());
  restartServerWith([](Record&) {});
  tap(anna, "TRY AGAIN");
  EXPECT_TRUE(waitUntil([&] { return anna.isLoggedIn(); }));
}

TEST_F(StartTest, steamAvatarsAreShownToOthers) {
  Device& device = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  const std::string face = device.user().personalData().avatar_url;
  EXPECT_TRUE(face.starts_with(server->address() + "/images/")) << face;
  std::string picture;
  runtime::HttpCall call;
  bool asks = false;
  EXPECT_TRUE(waitUntil([&] {
    if (!std::exchange(asks, true)) {
      call = device.client->http.send({.url = face}, [&](const runtime::HttpAnswer& answer) {
        asks = false;
        if (answer.status == 200) picture = answer.body;
      });
    }
    return !picture.empty();
  }));
  EXPECT_GT(runtime::Picture::decode(picture, face)->width(), 0);
}

TEST_F(StartTest, accountChangesUnlessItsNetworkRejectsIt) {
  Device& phone = startAndLogIn(
      "phone", "Android",
      {{"Login", networkSignature("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  Launcher& launcher = phone.client->launcher;
  ASSERT_EQ(launcher.accounts().size(), 4u);
  EXPECT_EQ(phone.user().qvuid(), "ga@g1") << "Google's account is preferred to the device's own";
  const std::weak_ptr<GameSession> first = phone.client->session;

  std::optional<bool> changed;
  launcher.switchAccount(launcher.accounts().front(), [&](bool done) { changed = done; });
  ASSERT_TRUE(waitUntil([&] { return changed.has_value(); }));
  EXPECT_TRUE(*changed);
  EXPECT_TRUE(phone.user().qvuid().starts_with("gp@"));
  EXPECT_TRUE(first.expired());

  changed.reset();
  // Facebook rejects this login.
  launcher.switchAccount(launcher.accounts().back(), [&](bool done) { changed = done; });
  ASSERT_TRUE(waitUntil([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_TRUE(phone.user().qvuid().starts_with("gp@"));
}

TEST_F(StartTest, startContinuesWithoutASocialNetworkThatDoesntAnswer) {
  Device& phone = startAndLogIn("phone", "Android", {{"FB_login", ""}, {"FB_userloggedin", "?"}});
  const std::string player = phone.user().qvuid();
  EXPECT_TRUE(player.starts_with("gp@"));
  EXPECT_THAT(phone.log, testing::Contains(testing::StartsWith("Facebook returned no player id")));

  std::optional<bool> changed;
  Launcher& launcher = phone.client->launcher;
  bool isForgotten = false;
  dynamic_cast<platform::LocalExtension&>(phone.client->extension()).onCall = [&](const std::string& name,
                                                                                  const auto&) {
    if (name == "FB_logout") isForgotten = true;
  };
  launcher.switchAccount(launcher.accounts().back(), [&](bool done) { changed = done; });
  ASSERT_TRUE(waitUntil([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_TRUE(isForgotten) << "otherwise the next start would use this account";
  EXPECT_EQ(phone.user().qvuid(), player);
  EXPECT_EQ(launcher.currentAccount(), &launcher.accounts().front());
}

TEST_F(StartTest, accountIsKeptIfTheServerRejectsTheNewOne) {
  Device& phone =  // Google identifies the player, but returns no signature, so the server rejects the login.
      startGame("phone", "Android", {{"Login", ""}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  ASSERT_TRUE(waitUntil([&] { return phone.isLoggedIn(); }));
  const std::string own = phone.user().qvuid();
  EXPECT_TRUE(own.starts_with("gp@"));
  std::optional<bool> changed;
  Launcher& launcher = phone.client->launcher;
  launcher.switchAccount(launcher.accounts()[1], [&](bool done) { changed = done; });
  ASSERT_TRUE(waitUntil([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_EQ(phone.user().qvuid(), own);
  bool answers = false;
  phone.client->requests.modalServerRequest("time.sync", Record::object(),
                                            [&](const auto& answer) { answers = answer != nullptr; });
  EXPECT_TRUE(waitUntil([&] { return answers; }));
}

TEST_F(StartTest, accountChangeFinishesAfterARetryOfUnreadableData) {
  Device& phone = startAndLogIn(
      "phone", "Android",
      {{"Login", networkSignature("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  bool changed = false;
  Launcher& launcher = phone.client->launcher;
  launcher.switchAccount(launcher.accounts().front(), [&](bool done) { changed = done; });
  ASSERT_TRUE(waitForButton(phone, "TRY AGAIN"));
  restartServerWith([](Record&) {});
  tap(phone, "TRY AGAIN");
  EXPECT_TRUE(waitUntil([&] { return changed; }));
  EXPECT_TRUE(phone.user().qvuid().starts_with("gp@"));
}

TEST_F(StartTest, onlyTwoUncaughtErrorsAreReportedButAllAreLogged) {
  Device& anna = startAndLogIn("anna");
  for (const char* fault : {"one", "two", "three"}) {
    anna.application->errors.guard([&] { throw std::runtime_error(fault); });
  }
  wait(500ms);
  const auto times = [](const std::vector<std::string>& lines, const std::string& word) {
    return std::ranges::count_if(lines,
                                 [&](const auto& line) { return line.find(word) != std::string::npos; });
  };
  EXPECT_EQ(times(reportedEvents("anna"), "UncaughtError"), 2);
  EXPECT_EQ(times(anna.log, "three"), 1);
  EXPECT_EQ(times(serverLog, "two"), 1);
  EXPECT_EQ(times(serverLog, "three"), 0);
}

}  // namespace
}  // namespace lobby
