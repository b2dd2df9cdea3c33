// Starts of the whole lobby.
#include "lobby/dialogs/dialog_settings.h"
#include "platform/local_extension.h"
#include "runtime/picture.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;

struct StartTest : LobbyFixture {
  const std::string googlePlayer = "ga@g1";  // the id of Google's account
  // Answers of a phone on which the player is logged in to Google; for `startGame`.
  const Record googleLogin = {{"Login", networkSignature(googlePlayer)},
                              {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  // Answers of a phone on which Facebook accepts the login, but returns a profile that can't be read.
  const Record facebookWithoutProfile = {{"FB_login", "signature"}, {"FB_userloggedin", "?"}};

  // Lets the player change to another account. Returns whether the change has succeeded.
  bool switchAccount(Device& device, const UserAccountBundle& account) {
    std::optional<bool> hasChanged;
    device.client->launcher.switchAccount(account, [&](bool done) { hasChanged = done; });
    EXPECT_TRUE(waitUntil([&] { return hasChanged.has_value(); })) << "the change should end";
    return hasChanged.value();
  }
  // Returns the simulated system of the device, which the game asks for dialogs, logins and so on.
  static platform::LocalExtension& systemOf(const Device& device) {
    return dynamic_cast<platform::LocalExtension&>(device.client->extension());
  }
  // Returns the file at this address. Repeats the request until the file exists, for at most 30 s.
  std::string download(Device& device, const std::string& address) {
    std::string content;
    for (int attempt = 0; attempt < 60 && content.empty(); ++attempt) {
      const auto onAnswer = [&](const runtime::HttpAnswer& answer) {
        if (answer.status == 200) content = answer.body;
      };
      const runtime::HttpCall request = device.client->http.send({.url = address}, onAnswer);
      wait(500ms);
    }
    return content;
  }
  // Restarts the server with this file, which contains the secret for checking the logins of social networks.
  void restartServerWithSecrets(const std::filesystem::path& secrets) {
    stopServer();
    rules = std::make_unique<server::Rules>(applicationFolder() / "assets", secrets);
    startServer();
  }
  // Makes the server reject games older than version 2.0.0, such as those of the devices.
  void requireNewerGame() {
    restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  }
  // Makes logins return data that the game can't use, since the players' health in duels is missing.
  void breakLoginData() {
    restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  }
  void repairLoginData() { restartServerWith(); }
  // Whether the player is logged in with the phone's own account instead of one of a social network
  static bool usesPhonesOwnAccount(const Device& phone) { return phone.user().qvuid().starts_with("gp@"); }
};

// "Hit" is reported at each start. The stages of a player's way through the game ("Funnel_") are only
// reported the first time.
TEST_F(StartTest, restartFindsTheSamePlayerAndReportsOnlyNewEvents) {
  Device& anna = startAndLogIn("anna");
  const std::string player = anna.user().qvuid();
  EXPECT_THAT(reportedEvents("anna"),
              ElementsAre("Funnel_APPMAIN", "Funnel_INIT", "Hit", "Funnel_INIT_DONE", "Funnel_TUTFD_1"));

  Device& otto = startAndLogIn("otto");
  EXPECT_NE(otto.user().qvuid(), player) << "each device should have a player of its own";

  const std::string randomNumber = anna.client->session->encounter_roll_rng.toString();
  closeGame(anna);
  std::filesystem::remove(folder / "anna/reports");  // so that it only contains those of the next start
  Device& annaAfterRestart = startAndLogIn("anna");
  EXPECT_EQ(annaAfterRestart.user().qvuid(), player);
  EXPECT_NE(annaAfterRestart.client->session->encounter_roll_rng.toString(), randomNumber)
      << "a restart shouldn't repeat what the player finds on the world map";
  EXPECT_THAT(reportedEvents("anna"), ElementsAre("Hit"));
}

// Battles have a single switch for sounds and music.
TEST_F(StartTest, musicStaysOffUntilItIsSwitchedOnAgainInABattle) {
  restartServerForPlayersLike("rich");
  Device& anna = startAndLogIn("anna");
  EXPECT_TRUE(anna.client->options.music_on);
  anna.client->setSoundOn(false);  // as when the player taps the battle's switch
  closeGame(anna);

  Client& client = *startAndLogIn("anna").client;
  EXPECT_FALSE(client.options.music_on);
  client.setSoundOn(true);
  EXPECT_TRUE(client.options.music_on);
}

TEST_F(StartTest, soundsAndMusicStayOffAfterTheyWereSwitchedOffInTheSettings) {
  restartServerForPlayersLike("rich");
  Device& anna = startAndLogIn("anna");
  const Dialog_Settings& settings = anna.client->dialogs.get<Dialog_Settings>();
  anna.client->navigator.showSettings();
  wait(1s);
  tap(anna, settings.btn_sound_on);  // shows that sounds are on; a tap switches them off
  tap(anna, settings.btn_music_on);
  closeGame(anna);

  Client& client = *startAndLogIn("anna").client;
  EXPECT_FALSE(client.options.sound_on);
  EXPECT_FALSE(client.options.music_on);
  client.setSoundOn(true);  // as when the player taps the battle's switch
  EXPECT_FALSE(client.options.music_on) << "the player doesn't want music";
}

TEST_F(StartTest, onlyTheFirstLessonSwitchesTheMusicOn) {
  Device& anna = startAndLogIn("anna");
  EXPECT_EQ(anna.client->frame.tutorial, "tut_fd") << "the first duel";
  EXPECT_TRUE(anna.client->options.music_on);
  skipLesson(anna);

  anna.client->options.music_on = false;
  anna.client->navigator.tryToLaunchTutorial("tut_goldmine");
  EXPECT_EQ(anna.client->frame.tutorial, "tut_goldmine");
  EXPECT_FALSE(anna.client->options.music_on) << "the player has switched it off";
}

TEST_F(StartTest, startWaitsForTheServer) {
  stopServer();
  Device& anna = startGame("anna");
  const std::weak_ptr<runtime::Picture> loadingPicture = anna.client->gui.picture("loader_back")->picture();
  EXPECT_FALSE(waitForLogin(anna));
  EXPECT_TRUE(textIsShown(anna, "The server hasn't answered yet. The game keeps trying."));

  startServer();
  EXPECT_TRUE(waitForLogin(anna));
  runFrame();
  EXPECT_TRUE(loadingPicture.expired()) << "the loading screen's pictures should be released";
}

// At first the server doesn't answer.
TEST_F(StartTest, outdatedGameAsksForAnUpdateAndStops) {
  requireNewerGame();
  pauseServer();
  Device& anna = startGame("anna");
  const char* delayNotice = "The server hasn't answered yet. The game keeps trying.";
  EXPECT_TRUE(waitForText(anna, delayNotice));

  resumeServer();
  const char* requestForUpdate = "The game needs an update.";
  EXPECT_TRUE(waitForText(anna, requestForUpdate));
  EXPECT_FALSE(textIsShown(anna, delayNotice)) << "the server has answered";

  tap(anna, "OK");
  EXPECT_FALSE(waitForLogin(anna)) << "the game shouldn't start";
  EXPECT_TRUE(textIsShown(anna, requestForUpdate)) << "the request should be shown again";
}

TEST_F(StartTest, outdatedGameOpensTheStoreIfTheDeviceCantShowADialog) {
  requireNewerGame();
  Device& anna = startGame("anna");
  systemOf(anna).alert = nullptr;  // the function that shows dialogs
  wait(5s);
  const auto openedPages = std::ranges::count(anna.log, "simulated: the game's page in the store opens");
  EXPECT_EQ(openedPages, 1);
}

TEST_F(StartTest, runningGameAsksForAnUpdate) {
  Device& anna = startAndLogIn("anna");
  wait(1s);            // until the server has answered all requests of the login
  requireNewerGame();  // restarts the server, so the game has to connect again
  EXPECT_TRUE(waitForText(anna, "The game needs an update."));
}

// For a while, the server lacks the secret with which it checks the logins of social networks.
TEST_F(StartTest, temporarilyRejectedLoginIsShownAndRetried) {
  restartServerWithSecrets(/*secrets=*/{});
  Device& phone = startGame("phone", "Android", googleLogin);
  EXPECT_TRUE(waitForText(phone, "The server can't let you in right now. The game will ask again."));
  wait(3s);
  EXPECT_THAT(phone.log, ElementsAre("The server refuses the login: later"))
      << "the rejection should only be logged once";

  restartServerWithSecrets(homeRules);
  EXPECT_TRUE(waitForLogin(phone));
  EXPECT_EQ(phone.user().qvuid(), googlePlayer) << "no new account of the device should be created";
}

// While the player is logged in, the server gets another secret for checking the logins of social networks.
TEST_F(StartTest, rejectedReconnectionEndsTheSessionWithTheReason) {
  Device& phone = startAndLogIn("phone", "Android", googleLogin);
  const std::filesystem::path otherSecrets = folder / "other_secrets.json";
  std::ofstream(otherSecrets) << R"({"rules": {"network_secret": "another secret"}})";
  restartServerWithSecrets(otherSecrets);
  EXPECT_TRUE(waitForText(phone, "Please start the game again.\n\nError code: wrong_key"));
  checksNextLogin = false;  // the next login would be rejected, too
}

// Players start the game twice by a double click on its icon, on a phone and a tablet, or in a second window
// while the first one reconnects. One of both games ends, and the other one logs in.
TEST_F(StartTest, startingTwiceAtOnceShowsASessionConflict) {
  const auto hasEnded = [](const Device& device) { return textIsShown(device, "SESSION CONFLICT"); };
  for (const int framesBetweenStarts : {0, 1, 2, 3, 5, 8, 12, 200}) {
    SCOPED_TRACE(std::to_string(framesBetweenStarts) + " frames between both starts");
    Device& first = startGame("anna");
    wait(framesBetweenStarts * 10ms);
    if (first.isLoggedIn()) {  // makes it reconnect during the second start
      stopServer();
      wait(1s);
      startServer();
    }
    Device& second = startGame("anna");

    ASSERT_TRUE(waitUntil([&] { return hasEnded(first) || hasEnded(second); }));
    Device& remaining = hasEnded(first) ? second : first;
    EXPECT_TRUE(waitForLogin(remaining));
    wait(2s);
    EXPECT_FALSE(hasEnded(remaining));
    devices.clear();  // closes both games
  }
}

// Anna and Ben are friends on Facebook.
TEST_F(StartTest, friendsAreOnlyListedInTheGameIfTheyHavePlayedIt) {
  const auto logIn = [&](const std::string& name) -> const GameSession& {
    Device& device = startAndLogIn(name, "Android", answersOfDevice("facebook_" + name));
    wait(500ms);  // until the friends are loaded
    return *device.client->session;
  };
  EXPECT_THAT(logIn("anna").appfriends, testing::IsEmpty()) << "Anna's only friend has never played the game";

  logIn("ben");
  devices.clear();  // closes both games
  const std::string bensIdOnFacebook = answersOfDevice("facebook_ben")["FB_userloggedin"]["id"];
  EXPECT_THAT(logIn("anna").appfriends, ElementsAre(bensIdOnFacebook));
}

// Adverts that fail twice when the lobby is built
struct FailingAdverts : platform::IAdsManagerAPI {
  int remainingFaults = 2;
  void init(const std::string&, const std::string&, const std::optional<std::string>&) override {
    if (remainingFaults-- > 0) throw std::runtime_error("no adverts today");
  }
  bool rewardedVideoReady() const override { return false; }
  void startRewardedVideo(std::function<void(bool)>) override {}
  void mediaBanner(bool) override {}
  std::uint32_t adsCapabities() const override { return 0; }
};

// At first the lobby can't be built, because the adverts fail twice.
TEST_F(StartTest, lobbyIsRebuiltAfterAFault) {
  Device& anna = startGame("anna");
  anna.client->adverts = std::make_unique<FailingAdverts>();
  ASSERT_TRUE(waitForButton(anna, "TRY AGAIN"));
  tap(anna, "TRY AGAIN");
  ASSERT_TRUE(waitForButton(anna, "TRY AGAIN"));
  tap(anna, "TRY AGAIN");
  EXPECT_TRUE(waitUntil([&] { return !anna.client->preloader; })) << "the lobby should open";
  const auto isFaultOfAdverts = testing::HasSubstr("no adverts today");
  EXPECT_THAT(anna.log, ElementsAre(isFaultOfAdverts, isFaultOfAdverts)) << "two attempts should have failed";
}

// The lobby can't be built, because the adverts fail. The player closes the game instead of trying again.
TEST_F(StartTest, gameCanBeClosedAfterAFaultOfTheLobby) {
  Device& anna = startGame("anna");
  anna.client->adverts = std::make_unique<FailingAdverts>();
  ASSERT_TRUE(waitForButton(anna, "TRY AGAIN"));
  wait(100ms);
  EXPECT_THAT(anna.log, ElementsAre(testing::HasSubstr("no adverts today")));

  closeGame(anna);  // destroys the unfinished lobby, which shouldn't crash
  const Device& annaAfterRestart = startGame("anna");
  EXPECT_TRUE(waitUntil([&] { return !annaAfterRestart.client->preloader; })) << "the lobby should open";
}

TEST_F(StartTest, unreadableLoginDataCanBeRequestedAgain) {
  breakLoginData();
  Device& anna = startGame("anna");
  ASSERT_TRUE(waitForButton(anna, "TRY AGAIN"));
  EXPECT_FALSE(anna.isLoggedIn());

  repairLoginData();
  tap(anna, "TRY AGAIN");
  EXPECT_TRUE(waitForLogin(anna));
}

// The game uploads Anna's avatar from Steam to the game server, where the games of other players load it.
TEST_F(StartTest, steamAvatarsAreShownToOthers) {
  Device& anna = startAndLogIn("anna", "Linux", answersOfDevice("steam_anna"));
  const std::string address = anna.user().personalData().avatar_url;
  EXPECT_TRUE(address.starts_with(server->address() + "/images/")) << address;

  Device& otto = startAndLogIn("otto");
  const std::string picture = download(otto, address);
  ASSERT_NE(picture, "");
  EXPECT_GT(runtime::Picture::decode(picture, address)->width(), 0);
}

// The player is logged in to Google, but not to Facebook.
TEST_F(StartTest, accountChangesUnlessItsNetworkRejectsIt) {
  Device& phone = startAndLogIn("phone", "Android", googleLogin);
  const std::vector<UserAccountBundle>& accounts = phone.client->launcher.accounts();
  ASSERT_EQ(accounts.size(), 4u) << "the phone's own, Google, VKontakte and Facebook";
  const UserAccountBundle &phonesOwn = accounts.front(), &facebook = accounts.back();
  EXPECT_EQ(phone.user().qvuid(), googlePlayer) << "Google's account is preferred to the device's own";

  const std::weak_ptr<GameSession> googleSession = phone.client->session;
  const bool hasChangedToPhonesOwn = switchAccount(phone, phonesOwn);
  EXPECT_TRUE(hasChangedToPhonesOwn);
  EXPECT_TRUE(usesPhonesOwnAccount(phone));
  EXPECT_TRUE(googleSession.expired()) << "the session of the old account should be destroyed";

  const bool hasChangedToFacebook = switchAccount(phone, facebook);
  EXPECT_FALSE(hasChangedToFacebook);
  EXPECT_TRUE(usesPhonesOwnAccount(phone));
}

// The game starts with the phone's own account. Then the player tries to change to Facebook's.
TEST_F(StartTest, accountOfASocialNetworkIsntUsedWithoutItsProfile) {
  Device& phone = startAndLogIn("phone", "Android", facebookWithoutProfile);
  const std::string player = phone.user().qvuid();
  EXPECT_TRUE(usesPhonesOwnAccount(phone));
  EXPECT_THAT(phone.log, testing::Contains(testing::StartsWith("Facebook returned no player id")));

  bool hasLoggedOut = false;  // from Facebook
  systemOf(phone).onCall = [&](const std::string& function, const auto& /*arguments*/) {
    if (function == "FB_logout") hasLoggedOut = true;
  };

  const Launcher& launcher = phone.client->launcher;
  const UserAccountBundle &phonesOwn = launcher.accounts().front(), &facebook = launcher.accounts().back();
  const bool hasChanged = switchAccount(phone, facebook);
  EXPECT_FALSE(hasChanged);
  EXPECT_TRUE(hasLoggedOut) << "otherwise the next start would use this account";
  EXPECT_EQ(phone.user().qvuid(), player);
  EXPECT_EQ(launcher.currentAccount(), &phonesOwn);
}

// Google identifies the player, but returns no signature, so the server rejects this login. The game
// therefore starts with the phone's own account, and the player tries to change to Google's.
TEST_F(StartTest, accountIsKeptIfTheServerRejectsTheNewOne) {
  const std::string noSignature;
  const Record googleWithoutSignature{{"Login", noSignature},
                                      {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  Device& phone = startAndLogIn("phone", "Android", googleWithoutSignature);
  const std::string player = phone.user().qvuid();
  EXPECT_TRUE(usesPhonesOwnAccount(phone));

  const UserAccountBundle& google = phone.client->launcher.accounts()[1];  // after the phone's own account
  const bool hasChanged = switchAccount(phone, google);
  EXPECT_FALSE(hasChanged);
  EXPECT_EQ(phone.user().qvuid(), player);

  // Any request shows whether the server answers.
  bool isAnswered = false;
  const auto onAnswer = [&](const runtime::RecordPtr& answer) { isAnswered = answer != nullptr; };
  phone.client->requests.modalServerRequest("time.sync", /*params=*/Record::object(), onAnswer);
  EXPECT_TRUE(waitUntil([&] { return isAnswered; })) << "the game should be connected again";
}

// The player changes from Google's account to the phone's own.
TEST_F(StartTest, accountChangeFinishesAfterARetryOfUnreadableData) {
  Device& phone = startAndLogIn("phone", "Android", googleLogin);
  breakLoginData();
  bool hasChanged = false;
  Launcher& launcher = phone.client->launcher;
  const UserAccountBundle& phonesOwn = launcher.accounts().front();
  launcher.switchAccount(phonesOwn, [&](bool done) { hasChanged = done; });
  ASSERT_TRUE(waitForButton(phone, "TRY AGAIN"));

  repairLoginData();
  tap(phone, "TRY AGAIN");
  EXPECT_TRUE(waitUntil([&] { return hasChanged; }));
  EXPECT_TRUE(usesPhonesOwnAccount(phone));
}

// Errors are reported to the analytics and to the server, which logs them.
TEST_F(StartTest, onlyTwoUncaughtErrorsAreReportedButAllAreLogged) {
  Device& anna = startAndLogIn("anna");
  for (const char* fault : {"one", "two", "three"}) {
    anna.application->errors.guard([&] { throw std::runtime_error(fault); });
  }
  wait(500ms);
  const auto countLinesWith = [](const std::string& word, const std::vector<std::string>& lines) {
    int count = 0;
    for (const std::string& line : lines) {
      if (line.find(word) != std::string::npos) ++count;
    }
    return count;
  };
  EXPECT_EQ(countLinesWith("UncaughtError", reportedEvents("anna")), 2) << "in the analytics";
  EXPECT_EQ(countLinesWith("three", anna.log), 1) << "the game's own log should contain each error";
  EXPECT_EQ(countLinesWith("two", serverLog), 1);
  EXPECT_EQ(countLinesWith("three", serverLog), 0) << "the third error isn't reported to the server";
}

}  // namespace
}  // namespace lobby
