// Starts of the whole lobby.
#include "runtime/file.h"
#include "runtime/picture.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;
using StartTest = LobbyFixture;

TEST_F(StartTest, findsTheSamePlayerAgainAndReportsOnlyWhatIsNew) {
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

TEST_F(StartTest, waitsForTheServer) {
  server.reset();
  Device& anna = start("anna");
  const std::weak_ptr<runtime::Picture> first = anna.client->gui.picture("loader_back")->picture();
  EXPECT_FALSE(until([&] { return anna.isIn(); }));
  startServer();
  EXPECT_TRUE(until([&] { return anna.isIn(); }));
  turn();
  EXPECT_TRUE(first.expired()) << "nobody sees the preloader's pictures any more";
}

TEST_F(StartTest, asksForTheNewVersionAndGoesNoFurther) {
  restartServerWith([](Record& settings) { settings["rules"]["oldest_version"] = "2.0.0"; });
  Device& anna = start("anna");
  EXPECT_TRUE(until([&] { return findButton(anna.application->stage, "OK") != nullptr; }));
  press(anna, "OK");
  EXPECT_FALSE(until([&] { return anna.isIn(); }));
}

TEST_F(StartTest, asksAgainForDataThatItCantRead) {
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  Device& anna = start("anna");
  ASSERT_TRUE(until([&] { return findButton(anna.application->stage, "TRY AGAIN") != nullptr; }));
  EXPECT_FALSE(anna.isIn());
  restartServerWith([](Record&) {});
  press(anna, "TRY AGAIN");
  EXPECT_TRUE(until([&] { return anna.isIn(); }));
}

TEST_F(StartTest, showsSteamsFacesToOthers) {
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

TEST_F(StartTest, changesTheAccountAndComesBack) {
  Device& phone = start("phone", "Android",
                        {{"Login", proofOf("ga@g1")}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  Launcher& launcher = phone.client->launcher;
  ASSERT_EQ(launcher.accounts().size(), 4u);
  EXPECT_EQ(phone.client->session->user.qvuid(), "ga@g1") << "Google comes before the device itself";
  const std::weak_ptr<GameSession> first = phone.client->session;

  std::optional<bool> changed;
  launcher.switchAccount(launcher.accounts().front(), [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_TRUE(*changed);
  EXPECT_TRUE(phone.client->session->user.qvuid().starts_with("gp@"));
  EXPECT_TRUE(first.expired());

  changed.reset();
  launcher.switchAccount(launcher.accounts().back(), [&](bool done) { changed = done; });  // Facebook refuses
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_TRUE(phone.client->session->user.qvuid().starts_with("gp@"));
}

TEST_F(StartTest, goesOnWithoutANetworkThatDoesntAnswer) {
  Device& phone = start("phone", "Android", {{"FB_login", ""}, {"FB_userloggedin", "?"}});
  ASSERT_TRUE(until([&] { return phone.isIn(); }));
  const std::string player = phone.client->session->user.qvuid();
  EXPECT_TRUE(player.starts_with("gp@"));
  EXPECT_THAT(phone.log, testing::Contains(testing::StartsWith("Facebook doesn't say who")));

  std::optional<bool> changed;
  Launcher& launcher = phone.client->launcher;
  launcher.switchAccount(launcher.accounts().back(), [&](bool done) { changed = done; });
  ASSERT_TRUE(until([&] { return changed.has_value(); }));
  EXPECT_FALSE(*changed);
  EXPECT_EQ(phone.client->session->user.qvuid(), player);
  EXPECT_EQ(launcher.currentAccount(), &launcher.accounts().front());
}

TEST_F(StartTest, staysWithWhoTheServerLetsIn) {
  Device& phone =  // Google knows her, but proves nothing to the server.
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

TEST_F(StartTest, finishesAChangeOfTheAccountWhoseDataCouldntBeRead) {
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

TEST_F(StartTest, reportsTwoUncaughtErrorsAndLogsAll) {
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
