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

  // Starts the game on a device with this operating system. Its native services answer as listed.
  void startGame(const char* system, const Record& answers = Record::object()) {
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
  void runLoopTurn() {
    clock->advance(50);
    application->turn();
  }
  ~DeviceTest() override {
    backend.reset();
    device.reset();
  }
};

TEST_F(DeviceTest, storeAndOperatingSystemAreDetected) {
  constexpr std::uint32_t reportsCancellation = 1, hasPriceTiers = 4, needsPreparation = 8;
  const struct {
    const char* system;
    Record storeCode;  // null: the system's usual store
    OS os;
    std::uint32_t platform;
    std::uint32_t purchaseCapabilities;
  } cases[] = {
      {"Android", nullptr, OS::ANDROID, ApplicationPlatform::GOOGLEPLAY, reportsCancellation},
      {"Linux", nullptr, OS::LINUX, ApplicationPlatform::STANDALONE, reportsCancellation},
      {"Mac OS", "sm", OS::MACOSX, ApplicationPlatform::STEAM, hasPriceTiers | needsPreparation},
  };
  for (const auto& c : cases) {
    startGame(c.system, c.storeCode.is_null() ? Record::object() : Record{{"GetPlatformID", c.storeCode}});
    EXPECT_EQ(backend->os(), c.os) << c.system;
    EXPECT_EQ(backend->appPlatform(), c.platform) << c.system;
    EXPECT_EQ(backend->inappCapabilities(), c.purchaseCapabilities) << c.system;
  }
  EXPECT_THROW(startGame("Linux", {{"GetPlatformID", "xx"}}), runtime::AssertionError) << "an unknown store";
}

TEST_F(DeviceTest, gameStartOnlyFailsIfTheDeviceAnswersFalse) {
  startGame("Linux", {{"Initialize", nullptr}});  // has to succeed without an answer
  device = std::make_unique<LocalExtension>(*application, Record{{"Initialize", false}});
  EXPECT_FALSE(NativeAppBackend(*application, *device, *http).init(config));
}

TEST_F(DeviceTest, alertsAreAnsweredInTheNextLoopIteration) {
  startGame("Linux");
  int pressedButton = 99;
  const auto showAlert = [&] {
    backend->alertDialog([&](int button) { pressedButton = button; }, "Title", "Text", "OK");
  };
  showAlert();
  EXPECT_EQ(pressedButton, -1) << "nothing can show an alert";
  LocalExtension::Alert shown;
  device->alert = [&](const LocalExtension::Alert& alert) { shown = alert; };
  showAlert();
  EXPECT_EQ(shown.buttons, Strings{"OK"});
  shown.onButton(0);
  EXPECT_EQ(pressedButton, -1) << "events are sent in the next loop iteration";
  runLoopTurn();
  EXPECT_EQ(pressedButton, 0);
}

TEST_F(DeviceTest, purchaseIsAnsweredWithTheReceiptOfTheStore) {
  startGame("Linux", {{"PurchaseItem", {{"receipt", 7}}}});
  Record receipt;
  const auto buy = [&] {
    backend->purchaseItem([&](const Record& answer) { receipt = answer; }, {.id = "emeralds.0"}, {});
  };
  buy();
  runLoopTurn();
  EXPECT_EQ(receipt, Record({{"receipt", 7}}));

  device = std::make_unique<LocalExtension>(*application, Record::object());
  backend = std::make_unique<NativeAppBackend>(*application, *device, *http);
  buy();
  runLoopTurn();
  EXPECT_EQ(receipt, Record(false)) << "without a store the purchase counts as cancelled";
}

// Steam's answer alone isn't enough. Here Steam has sold the item, but the gateway can't be reached.
TEST_F(DeviceTest, steamPurchasesNeedTheConfirmationOfThePaymentGateway) {
  config.PAYMENT_GATEWAY = "http://127.0.0.1:1/payments/gp.php";  // nobody listens on this port
  constexpr char steam[] = "sm";
  startGame("Linux", {{"GetPlatformID", steam}, {"PurchaseItem", ""}});
  Record receipt;
  backend->purchaseItem([&](const Record& answer) { receipt = answer; }, {.id = "emeralds.0"},
                        {.order_id = "7"});
  for (int i = 0; i < 4; ++i) runLoopTurn();
  EXPECT_EQ(receipt, Record(false)) << "the purchase should count as cancelled";
}

TEST_F(DeviceTest, analyticsActionsAreOnlyReportedOnAndroid) {
  startGame("Linux");
  backend->trackAnalyticsAction("POST_SCORE", {120, 2});
  EXPECT_EQ(calls, Strings());
  startGame("Android");
  backend->trackAnalyticsAction("POST_SCORE", {120, 2});
  EXPECT_EQ(calls, Strings{R"(AnalyticsTrackAction["POST_SCORE",120,2])"});
}

// Odnoklassniki is a social network. The second login begins while the first one is still pending.
TEST_F(DeviceTest, odnoklassnikiRejectsASecondLoginAndUnknownCalls) {
  startGame("Android", {{"OK_login", ""}, {"OK_request", {{"users.getInfo", {{"uid", 5}}}}}});
  Strings answers;
  for (int i = 0; i < 2; ++i) {
    backend->OdnoklassnikiLogin([&](bool loggedIn) { answers.push_back(loggedIn ? "in" : "refused"); });
  }
  const auto note = [&](const Record& result) { answers.push_back(result.dump()); };
  EXPECT_TRUE(backend->OdnoklassnikiApiCall(note, "users.getInfo", {{"uids", 5}}));
  EXPECT_FALSE(backend->OdnoklassnikiApiCall(note, "unknown", Record::object()));
  runLoopTurn();
  EXPECT_EQ(answers, (Strings{"refused", "in", R"({"uid":5})"}));
}

// A device whose identity and answers are in files
struct DeviceFilesTest : DeviceTest {
  DeviceFilesTest() {
    startGame("Linux");
    std::filesystem::remove_all(folder);
  }
  ~DeviceFilesTest() override { std::filesystem::remove_all(folder); }
  // Opens the device as at the game's start, and returns its identity.
  std::string readIdentity() {
    return LocalExtension::open(*application, folder)->call("GetUIDSource").get<std::string>();
  }

  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / ("identity" + std::to_string(getpid()));
};

// The device's identity determines the player. It is created only once, and other users of the computer can't
// read it.
TEST_F(DeviceFilesTest, deviceIdentityIsPrivateAndNeverReplaced) {
  const std::string identity = readIdentity();
  EXPECT_EQ(identity.size(), 32u);
  EXPECT_EQ(readIdentity(), identity);
  const std::filesystem::perms ofOtherUsers{077};
  EXPECT_EQ(std::filesystem::status(folder / "identity").permissions() & ofOtherUsers,
            std::filesystem::perms::none);
  std::ofstream(folder / "identity").close();  // empties the file
  EXPECT_THROW(readIdentity(), std::runtime_error) << "a new identity would be a different player";
}

TEST_F(DeviceFilesTest, unknownNameInTheDevicesFileIsReported) {
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "device.json") << R"({"GetUIDSourc": "typo"})";
  try {
    readIdentity();
    FAIL() << "the misspelt name should be reported";
  } catch (const std::runtime_error& error) {
    EXPECT_NE(std::string(error.what()).find("device.json: \"GetUIDSourc\""), std::string::npos)
        << error.what();
  }
}

// The player's account on a device without a social network is derived from the device's identity, here
// "anna".
TEST(DeviceUser, deviceUserIsTheSameOnEveryStart) {
  const SocialNetworkUser user = deviceUser("anna", "Player");
  EXPECT_EQ(user.uid, "A70F9E38FF") << "the first ten digits of the identity's MD5 hash";
  EXPECT_EQ(user.last_name, deviceUser("anna", "Игрок").last_name) << "it shouldn't depend on the first name";
  EXPECT_NE(deviceProof("anna"), deviceProof("anne"));
}

// Networks

std::optional<SocialNetworkUser> loggedInUser(ISocialNetworkAPI& network) {
  std::optional<SocialNetworkUser> user;
  network.requestUserLoggedIn([&](const auto& answer) { user = answer; });
  return user;
}

TEST_F(DeviceTest, googleLoginProvidesThePlayersProfile) {
  startGame("Android");  // without answers, the login fails
  GooglePlayGamesAPI failing(*backend);
  std::optional<bool> isLoggedIn;
  failing.login([&](bool success, const Record&) { isLoggedIn = success; });
  runLoopTurn();
  EXPECT_EQ(isLoggedIn, false);

  startGame("Android", {{"Login", ""}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  GooglePlayGamesAPI google(*backend);
  google.login([&](bool success, const Record&) { isLoggedIn = success; });
  runLoopTurn();
  EXPECT_EQ(isLoggedIn, true);
  EXPECT_EQ(loggedInUser(google)->first_name, "Anna");
  EXPECT_TRUE(loggedInUser(google)->pic_big_url.starts_with("default://avatar_"));
}

// The game was started by tapping a friend's request on Facebook. The login first fetches this request by its
// id, 5, and stores its content for `parseStartupArguments`.
TEST_F(DeviceTest, facebookRequestsThatStartedTheGameAreReadBeforeTheLogin) {
  const Record friendsRequest = {{"data", R"({"request_id": "key_req", "request_value": "u7"})"}};
  const Record requestsById = {{"5", friendsRequest}};
  startGame("Android", {{"FB_startuprequestids", "5"},
                        {"FB_api", {{/*path=*/"", requestsById}}},
                        {"FB_login", ""},
                        {"FB_userloggedin", {{"id", "1"}, {"first_name", "Anna"}}}});
  FacebookMobileAPI facebook(*device, config, "en");
  bool isLoggedIn = false;
  facebook.login([&](bool success, const Record&) { isLoggedIn = success; });
  for (int i = 0; i < 4; ++i) runLoopTurn();  // until the device has answered everything
  EXPECT_TRUE(isLoggedIn);
  Strings arguments;
  facebook.parseStartupArguments([&](const std::string& key, const std::string& value) {
    arguments = {key, value};
  });
  EXPECT_EQ(arguments, (Strings{"key_req", "u7"}));
  EXPECT_EQ(loggedInUser(facebook)->uid, "1");
}

TEST_F(DeviceTest, facebookProvidesFriendsAndPicturesInThePlayersLanguage) {
  const Record otto{{"id", "2"}, {"first_name", "Otto"}, {"birthday", "12/31/1990"}};
  startGame("Android", {{"FB_api", {{"/me/friends", {{"data", Record::array({otto})}}}}}});
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  std::optional<ISocialNetworkAPI::Users> friends;
  facebook.requestAppFriendList([&](const auto& users) { friends = users; }, /*max_count=*/25);
  runLoopTurn();
  ASSERT_TRUE(friends);
  EXPECT_EQ(friends->at(0).first_name, "Otto");
  EXPECT_GT(friends->at(0).age, 30);
  EXPECT_NE(
      std::find(calls.begin(), calls.end(),
                R"(FB_api["GET","/me/friends","limit","25","fields","id,first_name,last_name,picture"])"),
      calls.end())
      << "the game should only ask for these fields, and for 25 friends";
  EXPECT_EQ(facebook.formatFeedPostResource("duel_victory_brag.png"), "duel_victory_brag_en.png");
}

TEST_F(DeviceTest, vkontakteProfilesAreRequestedAHundredAtATime) {
  const Record anna{{"id", 7}, {"first_name", "Анна"}, {"sex", 1}, {"bdate", "5.3"}};
  startGame("Android",
            {{"VK_userloggedin", "7\nproof"}, {"VK_request", {{"users.get", Record::array({anna})}}}});
  VkontakteMobileAPI vk(*device, config);
  Record loginProof;
  vk.login([&](bool, const Record& data) { loginProof = data; });
  EXPECT_EQ(loginProof, "proof") << "immediately, since somebody is logged in";

  // VKontakte knows only one of the requested 250 users.
  ISocialNetworkAPI::Uids uids(250, "1");
  constexpr std::size_t indexOfAnna = 3;
  uids[indexOfAnna] = "7";
  std::optional<ISocialNetworkAPI::Users> users;
  calls.clear();
  vk.requestUsers([&](const auto& found) { users = found; }, uids);
  for (int i = 0; i < 4; ++i) runLoopTurn();
  EXPECT_EQ(calls.size(), 3u) << "for 100, 100 and 50 users";
  ASSERT_TRUE(users && users->size() == 250);
  EXPECT_EQ(users->at(indexOfAnna).first_name, "Анна");
  EXPECT_FALSE(users->at(indexOfAnna).is_man);
  EXPECT_EQ(users->at(indexOfAnna).age, 0) << "her birthday has no year";
  EXPECT_EQ(users->at(indexOfAnna + 1).uid, "1") << "unknown users keep their place in the list";
}

// Two friends play the game, and a third one can be invited. Both requests are sent before the first answer.
TEST_F(DeviceTest, vkontakteFriendsAreFetchedOnceForAllRequests) {
  const Record playing{{"items", {{{"id", 8}}, {{"id", 9}}}}}, invitable{{"items", {{{"id", 10}}}}};
  startGame("Android",
            {{"VK_userloggedin", "7\nproof"},
             {"VK_request", {{"apps.getFriendsList", playing}, {"apps.getFriendsList invite", invitable}}}});
  VkontakteMobileAPI vk(*device, config);
  std::vector<std::size_t> numFriends;
  const auto note = [&](const auto& friends) { numFriends.push_back(friends->size()); };
  vk.requestFriendList(note, ISocialNetworkAPI::noLimit);
  vk.requestAppFriendList(note, /*max_count=*/1);
  runLoopTurn();
  EXPECT_EQ(numFriends, (std::vector<std::size_t>{2 + 1, 1}));
  const auto isRequest = [](const std::string& call) { return call.starts_with("VK_request"); };
  EXPECT_EQ(std::count_if(calls.begin(), calls.end(), isRequest), 2) << "one for each of the two lists";
}

// Steam returns an avatar as a block of bytes. Each pixel has blue, green, red and an unused byte. The names,
// friends and invitations don't depend on the avatar.
TEST_F(DeviceTest, steamPlayersHaveNamesAndAvatars) {
  const std::string width("\2\0\0\0", 4), height("\1\0\0\0", 4), pixels("\x33\x22\x11\0\x66\x55\x44\0", 8);
  const std::string name = "face" + std::string(12, '\0');
  const std::string avatar = width + height + name + pixels;
  const struct {
    const char* description;
    std::size_t size;  // how many bytes of the avatar Steam returns
    const char* pictureAddress;
  } cases[] = {{"complete avatar", avatar.size(), "http://127.0.0.1:1/face.jpg"},
               {"truncated pixels", avatar.size() - 2, ""},
               {"truncated height", width.size() + 1, ""}};
  for (const auto& c : cases) {
    startGame("Linux",
              {{"GetPlatformID", "sm"},
               {"UserLoggedIn",
                {{"id", "s1"}, {"name", "Anna Maria Berg"}, {"friends", {{{"id", "s2"}, {"name", "Otto"}}}}}},
               {"Steam_InviteUser", true},
               {"Steam_GetUserAvatarByteArray",
                Record::binary({avatar.begin(), avatar.begin() + static_cast<std::ptrdiff_t>(c.size)})}});
    std::map<std::string, runtime::PicturePtr> pictures;  // by address
    SteamSocialAPI steam(
        {.backend = *backend,
         .extension = *device,
         .http = *http,
         .imageCache = "http://127.0.0.1:1/",
         .server = {},
         .precache = [&](const auto& address, auto picture) { pictures[address] = picture; }});
    const auto anna = loggedInUser(steam);
    ASSERT_TRUE(anna) << c.description;
    EXPECT_EQ(anna->first_name + "," + anna->last_name, "Anna,Maria") << "the first two of her three names";
    EXPECT_EQ(anna->pic_big_url, c.pictureAddress) << c.description;
    const bool hasPicture = *c.pictureAddress != '\0';
    if (hasPicture) {
      EXPECT_EQ(pictures.at(c.pictureAddress)->pixels()[0], 0xFF112233)
          << "opaque, red 11, green 22, blue 33";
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
