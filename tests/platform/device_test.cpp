// The device functions of the lobby, with a device whose answers come from a table.
#include <gtest/gtest.h>
#include <unistd.h>
#include <nlohmann/json.hpp>

#include <filesystem>
#include <fstream>
#include <map>

#include "net/http.h"
#include "platform/device_account.h"
#include "platform/facebook_mobile_api.h"
#include "platform/google_play_games_api.h"
#include "platform/local_extension.h"
#include "platform/native_app_backend.h"
#include "platform/steam_social_api.h"
#include "platform/vkontakte_mobile_api.h"
#include "tests/folders.h"

namespace platform {
namespace {

using runtime::Record;
using Strings = std::vector<std::string>;

struct DeviceTest : testing::Test {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  std::unique_ptr<runtime::Application> application;
  std::unique_ptr<runtime::HttpClient> client;
  std::unique_ptr<net::HTTP> http;
  std::unique_ptr<LocalExtension> device;
  std::unique_ptr<NativeAppBackend> backend;
  NativeAppConfig config = NativeAppConfig::read(applicationFolder() / "assets/data/app_config.json");
  Strings calls;  // calls to the device, with their arguments

  void play(const char* system, const Record& answers = Record::object()) {
    runtime::Device here;
    here.operatingSystem = system;
    here.language = "ru";
    backend.reset();
    device.reset();
    http.reset();
    client.reset();
    application = std::make_unique<runtime::Application>(
        runtime::Application::Options{.clock = clock, .device = here, .folder = applicationFolder()});
    client = std::make_unique<runtime::HttpClient>(*application);
    http = std::make_unique<net::HTTP>(*application, *client);
    device = std::make_unique<LocalExtension>(*application, answers);
    device->onCall = [this](const std::string& name, const NativeExtension::Arguments& arguments) {
      calls.push_back(name + Record(arguments).dump());
    };
    backend = std::make_unique<NativeAppBackend>(*application, *device, *http);
    ASSERT_TRUE(backend->init(config));
    calls.clear();
  }
  void turn() {
    clock->advance(50);
    application->turn();
  }
  ~DeviceTest() override {
    backend.reset();
    device.reset();
  }
};

TEST_F(DeviceTest, storeAndOperatingSystemAreDetected) {
  const struct {
    const char* system;
    Record platformId;
    OS os;
    std::uint32_t platform;
    std::uint32_t capabilities;
  } cases[] = {
      {"Android", nullptr, OS::ANDROID, ApplicationPlatform::GOOGLEPLAY, 1},
      {"Linux", nullptr, OS::LINUX, ApplicationPlatform::STANDALONE, 1},
      {"Mac OS", "sm", OS::MACOSX, ApplicationPlatform::STEAM, 12},
  };
  for (const auto& c : cases) {
    play(c.system, c.platformId.is_null() ? Record::object() : Record{{"GetPlatformID", c.platformId}});
    EXPECT_EQ(backend->os(), c.os) << c.system;
    EXPECT_EQ(backend->appPlatform(), c.platform) << c.system;
    EXPECT_EQ(backend->inappCapabilities(), c.capabilities) << c.system;
  }
  EXPECT_THROW(play("Linux", {{"GetPlatformID", "xx"}}), runtime::AssertionError);
}

TEST_F(DeviceTest, gameStartOnlyFailsIfTheDeviceAnswersFalse) {
  play("Linux", {{"Initialize", nullptr}});
  device = std::make_unique<LocalExtension>(*application, Record{{"Initialize", false}});
  EXPECT_FALSE(NativeAppBackend(*application, *device, *http).init(config));
}

TEST_F(DeviceTest, alertsAndPurchasesAreAnsweredInTheNextLoopIteration) {
  play("Linux", {{"PurchaseItem", {{"receipt", 7}}}});
  int button = 99;
  const auto ask = [&] {
    backend->alertDialog([&](int pressed) { button = pressed; }, "Title", "Text", "OK");
  };
  ask();
  EXPECT_EQ(button, -1) << "nothing can show an alert";
  LocalExtension::Alert shown;
  device->alert = [&](const LocalExtension::Alert& alert) { shown = alert; };
  ask();
  EXPECT_EQ(shown.buttons, Strings{"OK"});
  shown.onButton(0);
  EXPECT_EQ(button, -1) << "events are sent in the next loop iteration";
  turn();
  EXPECT_EQ(button, 0);

  Record receipt;
  const auto buy = [&] {
    backend->purchaseItem([&](const Record& got) { receipt = got; }, {.id = "emeralds.0"}, {});
  };
  buy();
  turn();
  EXPECT_EQ(receipt, Record({{"receipt", 7}}));
  device = std::make_unique<LocalExtension>(*application, Record::object());
  backend = std::make_unique<NativeAppBackend>(*application, *device, *http);
  buy();
  turn();
  EXPECT_EQ(receipt, Record(false)) << "without a store the purchase counts as cancelled";
}

// Steam's answer alone isn't enough, and the payment gateway is never asked over an unencrypted connection.
TEST_F(DeviceTest, steamPurchasesNeedTheConfirmationOfThePaymentGateway) {
  config.PAYMENT_GATEWAY = "http://127.0.0.1:1/payments/gp.php";
  play("Linux", {{"GetPlatformID", "sm"}, {"PurchaseItem", ""}});
  Record receipt;
  backend->purchaseItem([&](const Record& got) { receipt = got; }, {.id = "emeralds.0"}, {.order_id = "7"});
  for (int i = 0; i < 4; ++i) turn();
  EXPECT_EQ(receipt, Record(false));
}

TEST_F(DeviceTest, analyticsActionsAreOnlyReportedOnAndroid) {
  for (const char* system : {"Linux", "Android"}) {
    play(system);
    backend->trackAnalyticsAction("POST_SCORE", {120, 2});
    EXPECT_EQ(calls, system == std::string("Android") ? Strings{R"(AnalyticsTrackAction["POST_SCORE",120,2])"}
                                                      : Strings());
  }
}

TEST_F(DeviceTest, odnoklassnikiRejectsASecondLoginAndUnknownCalls) {
  play("Android", {{"OK_login", ""}, {"OK_request", {{"users.getInfo", {{"uid", 5}}}}}});
  Strings heard;
  for (int i = 0; i < 2; ++i) {
    backend->OdnoklassnikiLogin([&](bool loggedIn) { heard.push_back(loggedIn ? "in" : "refused"); });
  }
  const auto note = [&](const Record& result) { heard.push_back(result.dump()); };
  EXPECT_TRUE(backend->OdnoklassnikiApiCall(note, "users.getInfo", {{"uids", 5}}));
  EXPECT_FALSE(backend->OdnoklassnikiApiCall(note, "unknown", Record::object()));
  turn();
  EXPECT_EQ(heard, (Strings{"refused", "in", R"({"uid":5})"}));
}

// The device's identity determines the player. It is created only once, and other users of the computer can't
// read it.
TEST_F(DeviceTest, deviceIdentityIsPrivateAndNeverReplaced) {
  play("Linux");
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / ("identity" + std::to_string(getpid()));
  std::filesystem::remove_all(folder);
  const auto uid = [&] {
    return LocalExtension::open(*application, folder)->call("GetUIDSource").get<std::string>();
  };
  const std::string first = uid();
  EXPECT_EQ(first.size(), 32u);
  EXPECT_EQ(uid(), first);
  EXPECT_EQ(std::filesystem::status(folder / "identity").permissions() & std::filesystem::perms(077),
            std::filesystem::perms::none);
  std::ofstream(folder / "identity").close();  // empties the file
  EXPECT_THROW(uid(), std::runtime_error);
  std::ofstream(folder / "device.json") << R"({"GetUIDSourc": "typo"})";
  try {
    uid();
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_NE(std::string(error.what()).find("device.json: \"GetUIDSourc\""), std::string::npos)
        << error.what();
  }
  std::filesystem::remove_all(folder);
}

TEST(DeviceUser, deviceUserIsTheSameOnEveryStart) {
  const SocialNetworkUser user = deviceUser("anna", "Player");
  EXPECT_EQ(user.uid, "A70F9E38FF");
  EXPECT_EQ(user.last_name, deviceUser("anna", "Игрок").last_name);
  EXPECT_NE(deviceProof("anna"), deviceProof("anne"));
}

// Networks

std::optional<SocialNetworkUser> loggedInUser(ISocialNetworkAPI& network) {
  std::optional<SocialNetworkUser> user;
  network.requestUserLoggedIn([&](const auto& answer) { user = answer; });
  return user;
}

TEST_F(DeviceTest, googleLoginProvidesThePlayersProfile) {
  play("Android");
  GooglePlayGamesAPI refused(*backend);
  std::optional<bool> in;
  refused.login([&](bool loggedIn, const Record&) { in = loggedIn; });
  turn();
  EXPECT_EQ(in, false);
  play("Android", {{"Login", ""}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  GooglePlayGamesAPI google(*backend);
  google.login([&](bool loggedIn, const Record&) { in = loggedIn; });
  turn();
  EXPECT_EQ(in, true);
  EXPECT_EQ(loggedInUser(google)->first_name, "Anna");
  EXPECT_TRUE(loggedInUser(google)->pic_big_url.starts_with("default://avatar_"));
}

TEST_F(DeviceTest, facebookRequestsThatStartedTheGameAreReadBeforeTheLogin) {
  play("Android",
       {{"FB_startuprequestids", "5"},
        {"FB_api",
         {{"", {{"5", {{"data", R"({"request_id": "key_req", "request_value": "u7"})"}}}}},
          {"/me/friends", {{"data", {{{"id", "2"}, {"first_name", "Otto"}, {"birthday", "12/31/1990"}}}}}}}},
        {"FB_login", ""},
        {"FB_userloggedin", {{"id", "1"}, {"first_name", "Anna"}}}});
  FacebookMobileAPI facebook(*device, config, "en");
  bool in = false;
  facebook.login([&](bool loggedIn, const Record&) { in = loggedIn; });
  for (int i = 0; i < 4; ++i) turn();
  EXPECT_TRUE(in);
  Strings arguments;
  facebook.parseStartupArguments([&](const std::string& key, const std::string& value) {
    arguments = {key, value};
  });
  EXPECT_EQ(arguments, (Strings{"key_req", "u7"}));
  EXPECT_EQ(loggedInUser(facebook)->uid, "1");
  std::optional<ISocialNetworkAPI::Users> friends;
  facebook.requestAppFriendList([&](const auto& users) { friends = users; }, 25);
  turn();
  ASSERT_TRUE(friends);
  EXPECT_EQ(friends->at(0).first_name, "Otto");
  EXPECT_GT(friends->at(0).age, 30);
  EXPECT_NE(
      std::find(calls.begin(), calls.end(),
                R"(FB_api["GET","/me/friends","limit","25","fields","id,first_name,last_name,picture"])"),
      calls.end());
  EXPECT_EQ(facebook.formatFeedPostResource("duel_victory_brag.png"), "duel_victory_brag_en.png");
}

TEST_F(DeviceTest, vkontakteProfilesAreRequestedAHundredAtATime) {
  play("Android", {{"VK_userloggedin", "7\nproof"},
                   {"VK_request",
                    {{"users.get", {{{"id", 7}, {"first_name", "Анна"}, {"sex", 1}, {"bdate", "5.3"}}}},
                     {"apps.getFriendsList", {{"items", {{{"id", 8}}, {{"id", 9}}}}}},
                     {"apps.getFriendsList invite", {{"items", {{{"id", 10}}}}}}}}});
  VkontakteMobileAPI vk(*device, config);
  Record proof;
  vk.login([&](bool, const Record& data) { proof = data; });
  EXPECT_EQ(proof, "proof") << "immediately, since somebody is logged in";
  std::optional<ISocialNetworkAPI::Users> users;
  ISocialNetworkAPI::Uids uids(250, "1");
  uids[3] = "7";
  calls.clear();
  vk.requestUsers([&](const auto& found) { users = found; }, uids);
  for (int i = 0; i < 4; ++i) turn();
  EXPECT_EQ(calls.size(), 3u);
  ASSERT_TRUE(users && users->size() == 250);
  EXPECT_EQ(users->at(3).first_name, "Анна");
  EXPECT_FALSE(users->at(3).is_man);
  EXPECT_EQ(users->at(3).age, 0);
  EXPECT_EQ(users->at(4).uid, "1");

  calls.clear();
  std::vector<std::size_t> friends;
  vk.requestFriendList([&](const auto& all) { friends.push_back(all->size()); }, ISocialNetworkAPI::noLimit);
  vk.requestAppFriendList([&](const auto& playing) { friends.push_back(playing->size()); }, 1);
  turn();
  EXPECT_EQ(friends, (std::vector<std::size_t>{3, 1}));
  EXPECT_EQ(std::count_if(calls.begin(), calls.end(),
                          [](const std::string& c) { return c.starts_with("VK_request"); }),
            2);
}

TEST_F(DeviceTest, steamPlayersHaveNamesAndAvatars) {
  const std::string avatar("\2\0\0\0\1\0\0\0face\0\0\0\0\0\0\0\0\0\0\0\0\x33\x22\x11\0\x66\x55\x44\0", 32);
  const struct {
    const char* description;
    std::size_t size;
    const char* address;
  } cases[] = {
      {"whole", avatar.size(), "http://127.0.0.1:1/face.jpg"}, {"cut", 30, ""}, {"hardly begun", 5, ""}};
  for (const auto& c : cases) {
    play("Linux",
         {{"GetPlatformID", "sm"},
          {"UserLoggedIn",
           {{"id", "s1"}, {"name", "Anna Maria Berg"}, {"friends", {{{"id", "s2"}, {"name", "Otto"}}}}}},
          {"Steam_InviteUser", true},
          {"Steam_GetUserAvatarByteArray",
           Record::binary({avatar.begin(), avatar.begin() + static_cast<std::ptrdiff_t>(c.size)})}});
    std::map<std::string, runtime::PicturePtr> shown;
    SteamSocialAPI steam({.backend = *backend,
                          .extension = *device,
                          .http = *http,
                          .imageCache = "http://127.0.0.1:1/",
                          .server = {},
                          .precache = [&](const auto& address, auto picture) { shown[address] = picture; }});
    const auto anna = loggedInUser(steam);
    ASSERT_TRUE(anna) << c.description;
    EXPECT_EQ(anna->first_name + "," + anna->last_name, "Anna,Maria");
    EXPECT_EQ(anna->pic_big_url, c.address) << c.description;
    if (*c.address) {
      EXPECT_EQ(shown.at(c.address)->pixels()[0], 0xFF112233);
    }
    std::optional<ISocialNetworkAPI::Users> friends;
    steam.requestFriendList([&](const auto& users) { friends = users; }, ISocialNetworkAPI::noLimit);
    EXPECT_EQ(friends->at(0).first_name + "," + friends->at(0).last_name, "Otto,");
    std::optional<ISocialNetworkAPI::Uids> invited;
    steam.showInvitationDialog([&](const auto& uids) { invited = uids; }, "", {"s2"});
    EXPECT_EQ(invited, Strings{"s2"});
  }
}

}  // namespace
}  // namespace platform
