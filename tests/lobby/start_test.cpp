// Starts of the whole lobby.
#include "platform/local_extension.h"
#include "runtime/file.h"
#include "runtime/picture.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;
using StartTest = LobbyFixture;

TEST_F(StartTest, restartFindsTheSamePlayerAndReportsOnlyNewEvents) {
  ASSERT_TRUE(until([&, &anna = start("anna")] { return anna.isIn(); }));
  const std::string player = devices[0]->client->session->user.qvuid();
  EXPECT_THAT(reports("anna"),
              ElementsAre("Funnel_APPMAIN", "Funnel_INIT", "Hit", "Funnel_INIT_DONE", "Funnel_TUTFD_1"));
  Device& otto = start("otto");
  ASSERT_TRUE(until([&] { return otto.isIn(); }));
  EXPECT_NE(otto.client->session->user.qvuid(), player);

  devices[0]->client.reset();
  devices.erase(devices.begin());
  std::filesystem::remove(folder / "anna/reports");
  ASSERT_TRUE(until([&, &anna = start("anna")] { return anna.isIn(); }));
  EXPECT_EQ(devices.back()->client->session->user.qvuid(), player);
  EXPECT_THAT(reports("anna"), ElementsAre("Hit"));
}

TEST_F(StartTest, startWaitsForTheServer) {
  server.reset();
  Device& anna = start("anna");
  const std::weak_ptr<runtime::Picture> first = anna.client->gui.picture("loader_back")->picture();
  EXPECT_FALSE(until([&] { return anna.isIn(); }));
  EXPECT_TRUE(findText(anna.application->stage, "The server can't be reached. The game keeps trying."));
  startServer();
  EXPECT_TRUE(until([&] { return anna.isIn(); }));
  turn();
  EXPECT_TRUE(first.expired()) << "the preloader's pictures are released";
}

TEST_F(StartTest, outdatedGameAsksForAnUpdateAndStops) {
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  Device& anna = start("anna");
  serverIsSilentUntil = clock->milliseconds() + 9000;
  const char* delay = "The server can't be reached. The game keeps trying.";
  EXPECT_TRUE(until([&] { return findText(anna.application->stage, delay) != nullptr; }));
  EXPECT_TRUE(until([&] { return findButton(anna.application->stage, "OK") != nullptr; }));
  EXPECT_FALSE(findText(anna.application->stage, delay)) << "the server has answered";
  press(anna, "OK");
  EXPECT_FALSE(until([&] { return anna.isIn(); }));
  EXPECT_TRUE(findButton(anna.application->stage, "OK"));
}

TEST_F(StartTest, outdatedGameOpensTheStoreIfTheDeviceCantShowADialog) {
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  Device& anna = start("anna");
  dynamic_cast<platform::LocalExtension&>(anna.client->extension()).alert = nullptr;
  wait(500);
  EXPECT_EQ(std::ranges::count(anna.log, "simulated: the game's page in the store opens"), 1);
}

TEST_F(StartTest, runningGameAsksForAnUpdate) {
  Device& anna = start("anna");
  ASSERT_TRUE(until([&] { return anna.isIn(); }));
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  EXPECT_TRUE(until([&] { return findText(anna.application->stage, "The game needs an update."); }));
  checksNextLogin = false;  // reports may be pending
}

TEST_F(StartTest, temporarilyRejectedLoginIsShownAndRetried) {
  const Record google = {{"Login", proofOf("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  const auto restartWith = [&](const std::filesystem::path& secrets) {
    server.reset();
    rules = std::make_unique<server::Rules>(applicationFolder() / "assets", secrets);
    startServer();
  };
  restartWith({});
  Device& phone = start("phone", "Android", google);
  EXPECT_TRUE(until([&] {
    return findText(phone.application->stage,
                    "The server can't let you in right now. The game will ask again.") != nullptr;
  }));
  wait(300);
  EXPECT_THAT(phone.log, ElementsAre("The server refuses the login: later"));
  restartWith(networkSecrets);
  EXPECT_TRUE(until([&] { return phone.isIn(); }));
  EXPECT_EQ(phone.client->session->user.qvuid(), "ga@g1") << "no new account of the device was created";
}

// Players start the game twice by a double click on its icon, on a phone and a tablet, or in a second window
// while the first one reconnects.
TEST_F(StartTest, startingTwiceAtOnceShowsASessionConflict) {
  const auto isTold = [](const Device& device) {
    return findText(device.application->stage, "SESSION CONFLICT") != nullptr;
  };
  for (const int turns : {0, 1, 2, 3, 5, 8, 12, 200}) {
    Device& first = start("anna");
    wait(turns);
    if (first.isIn()) {
      server.reset();
      wait(100);
      startServer();
    }
    Device& second = start("anna");
    ASSERT_TRUE(until([&] { return isTold(first) || isTold(second); })) << turns;
    Device& other = isTold(first) ? second : first;
    EXPECT_TRUE(until([&] { return other.isIn(); })) << turns;
    wait(200);
    EXPECT_FALSE(isTold(other)) << turns;
    devices.clear();
  }
}

TEST_F(StartTest, friendsAreOnlyListedInTheGameIfTheyHavePlayedIt) {
  const auto enter = [&](const std::string& name) -> const GameSession& {
    const std::string sample = "tests/lobby/devices/facebook_" + name + ".json";
    Device& device = start(name, "Android", runtime::parse(runtime::readFile(projectFolder() / sample)));
    EXPECT_TRUE(until([&] { return device.isIn(); }));
    wait(50);
    return *device.client->session;
  };
  EXPECT_THAT(enter("anna").appfriends, testing::IsEmpty())
      << "Ben's network lists him, but he has never played";
  enter("ben");
  devices.clear();
  EXPECT_THAT(enter("anna").appfriends, ElementsAre("1002"));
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
    Device& anna = start("anna");
    anna.client->adverts = std::make_unique<Adverts>();
    const auto asks = [&] { return findButton(anna.application->stage, "TRY AGAIN") != nullptr; };
    ASSERT_TRUE(until(asks));
    wait(10);
    if (tries) {
      press(anna, "TRY AGAIN");
      ASSERT_TRUE(until(asks));
      press(anna, "TRY AGAIN");
      EXPECT_TRUE(until([&] { return anna.application->isReady; }));
    }
    EXPECT_THAT(anna.log, testing::Each(testing::HasSubstr("no adverts today")));
    devices.clear();  // the player may also close the game instead of trying again
  }
}

TEST_F(StartTest, unreadableLoginDataCanBeRequestedAgain) {
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  Device& anna = start("anna");
  ASSERT_TRUE(until([&] { return findButton(anna.application->stage, "TRY AGAIN") != nullptr; }));
  EXPECT_FALSE(anna.isIn());
  restartServerWith([](Record&) {});
  press(anna, "TRY AGAIN");
  EXPECT_TRUE(until([&] { return anna.isIn(); }));
}

TEST_F(StartTest, steamAvatarsAreShownToOthers) {
  const std::filesystem::path sample = projectFolder() / "tests/lobby/devices/steam_anna.json";
  Device& device = start("anna", "Linux", runtime::parse(runtime::readFile(sample)));
  ASSERT_TRUE(until([&] { return device.isIn(); }));
  const std::string face = device.client->session->user.personalData().avatar_url;
  EXPECT_TRUE(face.starts_with(server->address() + "/images/")) << face;
  std::string picture;
  runtime::HttpCall call;
  bool asks = false;
  EXPECT_TRUE(until([&] {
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
  Device& phone = start("phone", "Android",
                        {{"Login", proofOf("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  Launcher& launcher = phone.client->launcher;
  ASSERT_EQ(launcher.accounts().size(), 4u);
  EXPECT_EQ(phone.client->session->user.qvuid(), "ga@g1")
      << "Google's account is preferred to the device's own";
  const std::weak_ptr<GameSession> first = phone.client->session;

  std::optional<bool> changed;
  launcher.switchAccount(launcher.accounts().front(), [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_TRUE(*changed);
  EXPECT_TRUE(phone.client->session->user.qvuid().starts_with("gp@"));
  EXPECT_TRUE(first.expired());

  changed.reset();
  // Facebook rejects this login.
  launcher.switchAccount(launcher.accounts().back(), [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_TRUE(phone.client->session->user.qvuid().starts_with("gp@"));
}

TEST_F(StartTest, startContinuesWithoutASocialNetworkThatDoesntAnswer) {
  Device& phone = start("phone", "Android", {{"FB_login", ""}, {"FB_userloggedin", "?"}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  const std::string player = phone.client->session->user.qvuid();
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
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_TRUE(isForgotten) << "otherwise the next start would use this account";
  EXPECT_EQ(phone.client->session->user.qvuid(), player);
  EXPECT_EQ(launcher.currentAccount(), &launcher.accounts().front());
}

TEST_F(StartTest, accountIsKeptIfTheServerRejectsTheNewOne) {
  Device& phone =  // Google identifies the player, but returns no signature, so the server rejects the login.
      start("phone", "Android", {{"Login", ""}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  const std::string own = phone.client->session->user.qvuid();
  EXPECT_TRUE(own.starts_with("gp@"));
  std::optional<bool> changed;
  Launcher& launcher = phone.client->launcher;
  launcher.switchAccount(launcher.accounts()[1], [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_EQ(phone.client->session->user.qvuid(), own);
  bool answers = false;
  phone.client->requests.modalServerRequest("time.sync", Record::object(),
                                            [&](const auto& answer) { answers = answer != nullptr; });
  EXPECT_TRUE(until([&] { return answers; }));
}

TEST_F(StartTest, accountChangeFinishesAfterARetryOfUnreadableData) {
  Device& phone = start("phone", "Android",
                        {{"Login", proofOf("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  bool changed = false;
  Launcher& launcher = phone.client->launcher;
  launcher.switchAccount(launcher.accounts().front(), [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return findButton(phone.application->stage, "TRY AGAIN") != nullptr; }));
  restartServerWith([](Record&) {});
  press(phone, "TRY AGAIN");
  EXPECT_TRUE(until([&] { return changed; }));
  EXPECT_TRUE(phone.client->session->user.qvuid().starts_with("gp@"));
}

TEST_F(StartTest, onlyTwoUncaughtErrorsAreReportedButAllAreLogged) {
  Device& anna = start("anna");
  ASSERT_TRUE(until([&] { return anna.isIn(); }));
  for (const char* fault : {"one", "two", "three"}) {
    anna.application->errors.guard([&] { throw std::runtime_error(fault); });
  }
  for (int i = 0; i < 50; ++i) turn();
  const auto times = [](const std::vector<std::string>& lines, const std::string& word) {
    return std::ranges::count_if(lines,
                                 [&](const auto& line) { return line.find(word) != std::string::npos; });
  };
  EXPECT_EQ(times(reports("anna"), "UncaughtError"), 2);
  EXPECT_EQ(times(anna.log, "three"), 1);
  EXPECT_EQ(times(serverLog, "two"), 1);
  EXPECT_EQ(times(serverLog, "three"), 0);
}

}  // namespace
}  // namespace lobby
