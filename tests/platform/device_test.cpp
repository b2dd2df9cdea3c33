// The device functions of the lobby, with a device whose answers come from a table.
#include <gmock/gmock.h>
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
  void runUntilEverythingIsAnswered() {
    for (int i = 0; i < 4; ++i) runLoopTurn();
  }
  ~DeviceTest() override {
    backend.reset();
    device.reset();
  }
};

TEST_F(DeviceTest, storeAndOperatingSystemAreDetected) {
  constexpr std::uint32_t reportsCancellation = 1, hasPriceTiers = 4, needsPreparation = 8;
  const Record usualStore = Record::object(), steam{{"GetPlatformID", "sm"}};
  const struct {
    const char* system;
    Record answers;  // of the device
    OS os;
    std::uint32_t platform;
    std::uint32_t purchaseCapabilities;
  } cases[] = {
      {"Android", usualStore, OS::ANDROID, ApplicationPlatform::GOOGLEPLAY, reportsCancellation},
      {"Linux", usualStore, OS::LINUX, ApplicationPlatform::STANDALONE, reportsCancellation},
      {"Mac OS", steam, OS::MACOSX, ApplicationPlatform::STEAM, hasPriceTiers | needsPreparation},
  };
  for (const auto& [system, answers, os, platform, purchaseCapabilities] : cases) {
    startGame(system, answers);
    EXPECT_EQ(backend->os(), os) << system;
    EXPECT_EQ(backend->appPlatform(), platform) << system;
    EXPECT_EQ(backend->inappCapabilities(), purchaseCapabilities) << system;
  }

  const Record unknownStore{{"GetPlatformID", "xx"}};
  EXPECT_THROW(startGame("Linux", unknownStore), runtime::AssertionError);
}

TEST_F(DeviceTest, gameStartOnlyFailsIfTheDeviceAnswersFalse) {
  startGame("Linux", {{"Initialize", nullptr}});  // has to succeed without an answer

  LocalExtension faultyDevice(*application, {{"Initialize", false}});
  NativeAppBackend faultyBackend(*application, faultyDevice, *http);
  const bool isStarted = faultyBackend.init(config);
  EXPECT_FALSE(isStarted);
}

TEST_F(DeviceTest, alertsAreAnsweredInTheNextLoopIteration) {
  startGame("Linux");
  LocalExtension::Alert shownAlert;
  device->alert = [&](const LocalExtension::Alert& alert) { shownAlert = alert; };
  constexpr int none = -1, firstButton = 0;
  int pressedButton = none;
  const auto onAnswer = [&](int button) { pressedButton = button; };
  backend->alertDialog(onAnswer, "Title", "Text", "OK");
  EXPECT_EQ(shownAlert.buttons, Strings{"OK"});

  shownAlert.onButton(firstButton);
  EXPECT_EQ(pressedButton, none) << "events are sent in the next loop iteration";
  runLoopTurn();
  EXPECT_EQ(pressedButton, firstButton);
}

TEST_F(DeviceTest, alertIsAnsweredAtOnceIfNothingCanShowIt) {
  startGame("Linux");
  int answer = 99;  // any number that isn't a valid answer
  backend->alertDialog([&](int button) { answer = button; }, "Title", "Text", "OK");
  EXPECT_EQ(answer, -1) << "this means that there was no alert";
}

TEST_F(DeviceTest, purchaseIsAnsweredWithTheReceiptOfTheStore) {
  Record receipt;
  const auto buyEmeralds = [&] {
    const auto onAnswer = [&](const Record& answer) { receipt = answer; };
    backend->purchaseItem(onAnswer, {.id = "emeralds.0"}, {});
    runLoopTurn();
  };

  const Record receiptOfStore{{"receipt", 7}};
  startGame("Linux", {{"PurchaseItem", receiptOfStore}});
  buyEmeralds();
  EXPECT_EQ(receipt, receiptOfStore);

  startGame("Linux");  // without a store
  buyEmeralds();
  EXPECT_EQ(receipt, Record(false)) << "the purchase should count as cancelled";
}

// Steam's answer alone isn't enough. Here Steam has sold the item, but the gateway can't be reached.
TEST_F(DeviceTest, steamPurchasesNeedTheConfirmationOfThePaymentGateway) {
  config.PAYMENT_GATEWAY = "http://127.0.0.1:1/payments/gp.php";  // nobody listens on this port
  startGame("Linux", {{"GetPlatformID", "sm"}, {"PurchaseItem", ""}});
  Record receipt;
  const auto onAnswer = [&](const Record& answer) { receipt = answer; };
  backend->purchaseItem(onAnswer, {.id = "emeralds.0"}, {.order_id = "7"});
  runUntilEverythingIsAnswered();
  EXPECT_EQ(receipt, Record(false)) << "the purchase should count as cancelled";
}

TEST_F(DeviceTest, analyticsActionsAreOnlyReportedOnAndroid) {
  startGame("Linux");
  backend->trackAnalyticsAction("POST_SCORE", {120, 2});
  EXPECT_EQ(calls, Strings()) << "the device shouldn't be called";

  startGame("Android");
  backend->trackAnalyticsAction("POST_SCORE", {120, 2});
  EXPECT_EQ(calls, Strings{R"(AnalyticsTrackAction["POST_SCORE",120,2])"});
}

// Odnoklassniki is a social network.
TEST_F(DeviceTest, odnoklassnikiRejectsASecondLoginWhileTheFirstIsPending) {
  startGame("Android", {{"OK_login", ""}});
  std::optional<bool> isFirstSuccessful, isSecondSuccessful;
  backend->OdnoklassnikiLogin([&](bool loggedIn) { isFirstSuccessful = loggedIn; });
  backend->OdnoklassnikiLogin([&](bool loggedIn) { isSecondSuccessful = loggedIn; });
  runLoopTurn();
  EXPECT_EQ(isFirstSuccessful, true);
  EXPECT_EQ(isSecondSuccessful, false);
}

TEST_F(DeviceTest, odnoklassnikiAnswersOnlyKnownCalls) {
  const Record profile{{"uid", 5}};
  startGame("Android", {{"OK_request", {{"users.getInfo", profile}}}});
  std::vector<Record> results;
  const auto onResult = [&](const Record& result) { results.push_back(result); };

  const bool isKnownCallSent = backend->OdnoklassnikiApiCall(onResult, "users.getInfo", {{"uids", 5}});
  EXPECT_TRUE(isKnownCallSent);
  const bool isUnknownCallSent = backend->OdnoklassnikiApiCall(onResult, "unknown", Record::object());
  EXPECT_FALSE(isUnknownCallSent);
  runLoopTurn();
  EXPECT_EQ(results, std::vector{profile});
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
  EXPECT_EQ(identity.size(), 32u) << "it should have 32 hexadecimal digits";
  EXPECT_EQ(readIdentity(), identity) << "it should be the same at the next start";

  constexpr std::filesystem::perms ofOtherUsers{077};
  const auto permissions = std::filesystem::status(folder / "identity").permissions();
  EXPECT_EQ(permissions & ofOtherUsers, std::filesystem::perms::none);

  std::ofstream(folder / "identity").close();  // empties the file
  EXPECT_THROW(readIdentity(), std::runtime_error) << "a new identity would be a different player";
}

// "GetUIDSourc" is a misspelt "GetUIDSource".
TEST_F(DeviceFilesTest, unknownNameInTheDevicesFileIsReported) {
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "device.json") << R"({"GetUIDSourc": "typo"})";
  const auto openDevice = [&] { readIdentity(); };
  EXPECT_THAT(openDevice,
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("device.json: \"GetUIDSourc\"")));
}

// The player's account on a device without a social network is derived from the device's identity, here
// "anna".
TEST(DeviceUser, deviceUserIsTheSameOnEveryStart) {
  const SocialNetworkUser user = deviceUser("anna", /*player=*/"Player");
  EXPECT_EQ(user.uid, "A70F9E38FF") << "the first ten digits of the identity's MD5 hash";
  const SocialNetworkUser userInRussian = deviceUser("anna", /*player=*/"Игрок");
  EXPECT_EQ(user.last_name, userInRussian.last_name) << "it shouldn't depend on the first name";
  EXPECT_NE(deviceProof("anna"), deviceProof("anne")) << "another device has another proof";
}

// Networks

std::optional<SocialNetworkUser> loggedInUser(ISocialNetworkAPI& network) {
  std::optional<SocialNetworkUser> user;
  network.requestUserLoggedIn([&](const auto& answer) { user = answer; });
  return user;
}

TEST_F(DeviceTest, googleLoginFailsIfTheDeviceDoesntAnswer) {
  startGame("Android");
  GooglePlayGamesAPI google(*backend);
  std::optional<bool> isLoggedIn;
  google.login([&](bool success, const Record&) { isLoggedIn = success; });
  runLoopTurn();
  EXPECT_EQ(isLoggedIn, false);
}

TEST_F(DeviceTest, googleLoginProvidesThePlayersProfile) {
  startGame("Android", {{"Login", ""}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
  GooglePlayGamesAPI google(*backend);
  std::optional<bool> isLoggedIn;
  google.login([&](bool success, const Record&) { isLoggedIn = success; });
  runLoopTurn();
  EXPECT_EQ(isLoggedIn, true);

  const std::optional<SocialNetworkUser> anna = loggedInUser(google);
  EXPECT_EQ(anna->first_name, "Anna");
  EXPECT_TRUE(anna->pic_big_url.starts_with("default://avatar_"))
      << "the game has its own pictures for players";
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
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  bool isLoggedIn = false;
  facebook.login([&](bool success, const Record&) { isLoggedIn = success; });
  runUntilEverythingIsAnswered();
  EXPECT_TRUE(isLoggedIn);
  EXPECT_EQ(loggedInUser(facebook)->uid, "1");

  Strings idAndValue;
  facebook.parseStartupArguments([&](const std::string& id, const std::string& value) {
    idAndValue = {id, value};
  });
  EXPECT_EQ(idAndValue, (Strings{"key_req", "u7"}));
}

TEST_F(DeviceTest, facebookProvidesFriends) {
  const Record otto{{"id", "2"}, {"first_name", "Otto"}, {"birthday", "12/31/1990"}};
  startGame("Android", {{"FB_api", {{"/me/friends", {{"data", Record::array({otto})}}}}}});
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  std::optional<ISocialNetworkAPI::Users> friends;
  facebook.requestAppFriendList([&](const auto& users) { friends = users; }, /*max_count=*/25);
  runLoopTurn();

  ASSERT_TRUE(friends);
  EXPECT_EQ(friends->at(0).first_name, "Otto");
  EXPECT_GT(friends->at(0).age, 30) << "he was born in 1990";
  const std::string expectedCall =
      R"(FB_api["GET","/me/friends","limit","25","fields","id,first_name,last_name,picture"])";
  EXPECT_THAT(calls, testing::Contains(expectedCall))
      << "the game should only ask for these fields, and for 25 friends";
}

TEST_F(DeviceTest, facebookPostsHavePicturesInThePlayersLanguage) {
  startGame("Android");
  const FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  EXPECT_EQ(facebook.formatFeedPostResource("duel_victory_brag.png"), "duel_victory_brag_en.png");
}

TEST_F(DeviceTest, vkontakteLoginSucceedsAtOnceIfThePlayerIsLoggedIn) {
  startGame("Android", {{"VK_userloggedin", "7\nproof"}});
  VkontakteMobileAPI vk(*device, config);
  Record loginProof;
  vk.login([&](bool, const Record& proof) { loginProof = proof; });
  EXPECT_EQ(loginProof, "proof");
}

// VKontakte knows only Anna, who is one of the 250 requested users.
TEST_F(DeviceTest, vkontakteProfilesAreRequestedAHundredAtATime) {
  const Record anna{{"id", 7}, {"first_name", "Анна"}, {"sex", 1}, {"bdate", "5.3"}};
  startGame("Android",
            {{"VK_userloggedin", "7\nproof"}, {"VK_request", {{"users.get", Record::array({anna})}}}});
  VkontakteMobileAPI vk(*device, config);
  ISocialNetworkAPI::Uids uids(250, "1");
  constexpr std::size_t indexOfAnna = 3;
  uids[indexOfAnna] = "7";
  std::optional<ISocialNetworkAPI::Users> users;
  vk.requestUsers([&](const auto& found) { users = found; }, uids);
  runUntilEverythingIsAnswered();

  EXPECT_EQ(calls.size(), 3u) << "for 100, 100 and 50 users";
  ASSERT_TRUE(users);
  ASSERT_EQ(users->size(), 250u);
  const SocialNetworkUser& foundAnna = users->at(indexOfAnna);
  EXPECT_EQ(foundAnna.first_name, "Анна");
  EXPECT_FALSE(foundAnna.is_man);
  EXPECT_EQ(foundAnna.age, 0) << "her birthday has no year";
  const SocialNetworkUser& unknownUser = users->at(indexOfAnna + 1);
  EXPECT_EQ(unknownUser.uid, "1") << "unknown users keep their place in the list";
}

// Two friends play the game, and a third one can be invited. Both requests are sent before the first answer.
TEST_F(DeviceTest, vkontakteFriendsAreFetchedOnceForAllRequests) {
  const Record playing{{"items", {{{"id", 8}}, {{"id", 9}}}}}, invitable{{"items", {{{"id", 10}}}}};
  startGame("Android",
            {{"VK_userloggedin", "7\nproof"},
             {"VK_request", {{"apps.getFriendsList", playing}, {"apps.getFriendsList invite", invitable}}}});
  VkontakteMobileAPI vk(*device, config);
  std::size_t numFriends = 0, numPlayingFriends = 0;
  vk.requestFriendList([&](const auto& friends) { numFriends = friends->size(); },
                       ISocialNetworkAPI::noLimit);
  vk.requestAppFriendList([&](const auto& friends) { numPlayingFriends = friends->size(); }, /*max_count=*/1);
  runLoopTurn();
  EXPECT_EQ(numFriends, 3u) << "the two who play and the one who can be invited";
  EXPECT_EQ(numPlayingFriends, 1u) << "only one friend was requested";

  const auto isSentToVkontakte = [](const std::string& call) { return call.starts_with("VK_request"); };
  const auto numRequests = std::count_if(calls.begin(), calls.end(), isSentToVkontakte);
  EXPECT_EQ(numRequests, 2) << "one for each of the two lists";
}

// Anna is logged in on Steam.
struct SteamTest : DeviceTest {
  void startGameOnSteam(const std::string& avatar) {
    steam.reset();
    const Record avatarBytes = Record::binary({avatar.begin(), avatar.end()});
    const Record otto{{"id", "s2"}, {"name", "Otto"}};
    const Record anna{{"id", "s1"}, {"name", "Anna Maria Berg"}, {"friends", Record::array({otto})}};
    startGame("Linux", {{"GetPlatformID", "sm"},
                        {"UserLoggedIn", anna},
                        {"Steam_InviteUser", true},
                        {"Steam_GetUserAvatarByteArray", avatarBytes}});
    steam = std::make_unique<SteamSocialAPI>(SteamSocialAPI::Services{
        .backend = *backend,
        .extension = *device,
        .http = *http,
        .imageCache = "http://127.0.0.1:1/",
        .server = {},
        .precache = [&](const auto& address, auto picture) { pictures[address] = picture; }});
  }

  // The block of bytes in which Steam returns an avatar named "face"
  static std::string avatarOfTwoPixels() {
    const std::string width("\2\0\0\0", 4), height("\1\0\0\0", 4), name = "face" + std::string(12, '\0');
    // Each pixel has blue, green, red and an unused byte.
    const std::string pixels("\x33\x22\x11\0\x66\x55\x44\0", 8);
    return width + height + name + pixels;
  }

  std::unique_ptr<SteamSocialAPI> steam;
  std::map<std::string, runtime::PicturePtr> pictures;  // by address
};

TEST_F(SteamTest, steamPlayersHaveAvatars) {
  startGameOnSteam(avatarOfTwoPixels());
  const std::optional<SocialNetworkUser> anna = loggedInUser(*steam);
  ASSERT_TRUE(anna);
  EXPECT_EQ(anna->pic_big_url, "http://127.0.0.1:1/face.jpg");
  const runtime::PicturePtr avatar = pictures.at("http://127.0.0.1:1/face.jpg");
  EXPECT_EQ(avatar->pixels()[0], 0xFF112233) << "opaque, red 11, green 22, blue 33";
}

// Steam returns an avatar as a block of bytes: its width, its height, a name and the pixels.
TEST_F(SteamTest, truncatedSteamAvatarIsIgnored) {
  const std::string avatar = avatarOfTwoPixels();
  const std::string withTruncatedPixels = avatar.substr(0, avatar.size() - 2);
  const std::string withTruncatedHeight = avatar.substr(0, 4 + 1);  // the width has four bytes
  for (const std::string& truncated : {withTruncatedPixels, withTruncatedHeight}) {
    startGameOnSteam(truncated);
    const std::optional<SocialNetworkUser> anna = loggedInUser(*steam);
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->pic_big_url, "") << "with " << truncated.size() << " bytes";
  }
}

// The player's name on Steam is "Anna Maria Berg". She has a friend, Otto, whose id is "s2".
TEST_F(SteamTest, steamProvidesNamesAndFriends) {
  startGameOnSteam(avatarOfTwoPixels());
  const std::optional<SocialNetworkUser> anna = loggedInUser(*steam);
  ASSERT_TRUE(anna);
  EXPECT_EQ(anna->first_name, "Anna");
  EXPECT_EQ(anna->last_name, "Maria") << "only the first two of her three names are used";

  std::optional<ISocialNetworkAPI::Users> friends;
  steam->requestFriendList([&](const auto& users) { friends = users; }, ISocialNetworkAPI::noLimit);
  EXPECT_EQ(friends->at(0).first_name, "Otto");
  EXPECT_EQ(friends->at(0).last_name, "");

  std::optional<ISocialNetworkAPI::Uids> invited;
  steam->showInvitationDialog([&](const auto& uids) { invited = uids; }, /*text=*/"", {"s2"});
  EXPECT_EQ(invited, Strings{"s2"});
}

}  // namespace
}  // namespace platform
