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
#include "platform/hard_currency_sku_tab.h"
#include "platform/inapp_store.h"
#include "platform/local_extension.h"
#include "platform/native_app_backend.h"
#include "platform/odnoklassniki_api.h"
#include "platform/player_defaults.h"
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
  std::unique_ptr<InappStore> store;
  NativeAppConfig config = NativeAppConfig::read(applicationFolder() / "assets/data/app_config.json");
  Strings calls;  // calls to the device, with their arguments

  static constexpr char steam[] = "sm";  // the device's code for this store
  // The device's answer to a call that succeeds without returning anything
  static constexpr char succeeds[] = "";
  // The device's answer if a player is logged in on VKontakte
  static std::string uidAndProof(const std::string& uid, const std::string& proof) {
    return uid + "\n" + proof;
  }

  // Starts the game on a device with this operating system. Its native services answer as listed.
  void startGame(const char* system, const Record& answers = Record::object()) {
    ASSERT_TRUE(tryToStartGame(system, answers));
  }
  // Returns false if the game can't start.
  bool tryToStartGame(const char* system, const Record& answers) {
    runtime::Device here;
    here.operatingSystem = system;
    here.language = "ru";
    store.reset();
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
    backend = std::make_unique<NativeAppBackend>(*application, *device);
    const bool isStarted = backend->init(config);
    const InappStore::Platform platform{backend->appPlatform(), config.PAYMENT_GATEWAY};
    store = std::make_unique<InappStore>(*application, *device, *http, platform);
    calls.clear();
    return isStarted;
  }
  void runLoopTurn() {
    clock->advance(50);
    application->turn();
  }
  void runUntilEverythingIsAnswered() {
    for (int i = 0; i < 4; ++i) runLoopTurn();
  }
  ~DeviceTest() override {
    store.reset();
    backend.reset();
    device.reset();
  }
};

TEST_F(DeviceTest, operatingSystemStoreAndPurchaseCapabilitiesAreDetected) {
  constexpr std::uint32_t reportsCancellation = 1, hasPriceTiers = 4, needsPreparation = 8;
  // A device that doesn't name a store has the usual one of its operating system.
  const Record usualStore = Record::object(), steamStore{{"GetPlatformID", steam}};
  const struct {
    const char* system;
    Record answers;  // of the device
    OS os;
    std::uint32_t platform;
    std::uint32_t purchaseCapabilities;
  } cases[] = {
      {"Android", usualStore, OS::ANDROID, ApplicationPlatform::GOOGLEPLAY, reportsCancellation},
      {"Linux", usualStore, OS::LINUX, ApplicationPlatform::STANDALONE, reportsCancellation},
      {"Mac OS", steamStore, OS::MACOSX, ApplicationPlatform::STEAM, hasPriceTiers | needsPreparation},
  };
  for (const auto& [system, answers, os, platform, purchaseCapabilities] : cases) {
    startGame(system, answers);
    EXPECT_EQ(backend->os(), os) << system;
    EXPECT_EQ(backend->appPlatform(), platform) << system;
    EXPECT_EQ(store->inappCapabilities(), purchaseCapabilities) << system;
  }

  const Record unknownStore{{"GetPlatformID", "xx"}};
  EXPECT_THROW(startGame("Linux", unknownStore), runtime::AssertionError);
}

// The device's own language is Russian. Steam names languages in English.
TEST_F(DeviceTest, playersOnSteamGetTheLanguageThatTheyHaveChosenThere) {
  startGame("Linux", {{"GetPlatformID", steam}, {"Steam_GetGameLanguage", "english"}});
  EXPECT_EQ(backend->language(), "en");

  startGame("Linux", {{"GetPlatformID", steam}, {"Steam_GetGameLanguage", "russian"}});
  EXPECT_EQ(backend->language(), "ru");
}

TEST_F(DeviceTest, gameStartOnlyFailsIfTheDeviceAnswersFalse) {
  EXPECT_TRUE(tryToStartGame("Linux", {{"Initialize", nullptr}}))
      << "some devices answer null, although they have succeeded";
  EXPECT_FALSE(tryToStartGame("Linux", {{"Initialize", false}}));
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
  device->alert = nullptr;  // the function that would show it
  int answer = 99;          // any number that isn't a valid answer
  backend->alertDialog([&](int button) { answer = button; }, "Title", "Text", "OK");
  EXPECT_EQ(answer, -1) << "this means that there was no alert";
}

TEST_F(DeviceTest, purchaseIsAnsweredWithTheReceiptOfTheStore) {
  Record receipt;
  const auto buyEmeralds = [&] {
    const auto onAnswer = [&](const Record& answer) { receipt = answer; };
    store->purchaseItem(onAnswer, {.id = "emeralds.0"}, {});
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

// The game server divides players into tiers, each with its own factor for prices.
TEST(ProductsTest, playersPriceFactorAppliesInStoresWithoutAPriceList) {
  const Record fiftyEmeralds{{"amount", 50}, {"price", 200}};  // the price is in cents
  const Record products{{"emeralds", Record::array({fiftyEmeralds})}};
  const Record storeWithoutPriceList = Record::object();
  const HardCurrencySKUTab prices({.server = products,
                                   .store = storeWithoutPriceList,
                                   .priceTierMod = 0.5,
                                   .language = "en",
                                   .amountInWords = [](std::uint32_t) { return "50 emeralds"; }});
  const InappSKU& product = prices.category("emeralds").at(0);
  EXPECT_EQ(product.display_price, "1.00 $");
  EXPECT_EQ(product.price, 1);
}

// Steam's answer alone isn't enough. Here Steam has sold the item, but the gateway can't be reached.
TEST_F(DeviceTest, steamPurchasesNeedTheConfirmationOfThePaymentGateway) {
  config.PAYMENT_GATEWAY = "http://127.0.0.1:1/payments/gp.php";  // nobody listens on this port
  startGame("Linux", {{"GetPlatformID", steam}, {"PurchaseItem", succeeds}});
  Record receipt;
  const auto onAnswer = [&](const Record& answer) { receipt = answer; };
  store->purchaseItem(onAnswer, {.id = "emeralds.0"}, {.order_id = "7"});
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
  startGame("Android", {{"OK_login", succeeds}});
  OdnoklassnikiAPI odnoklassniki(*device);
  Strings answers;
  const auto logIn = [&](const std::string& name) {
    odnoklassniki.OdnoklassnikiLogin([&answers, name](bool isSuccessful) {
      answers.push_back(name + (isSuccessful ? " succeeds" : " fails"));
    });
  };
  logIn("first login");
  logIn("second login");
  EXPECT_THAT(answers, testing::ElementsAre("second login fails")) << "it should fail at once";

  runLoopTurn();  // the device answers the first login
  EXPECT_THAT(answers, testing::ElementsAre("second login fails", "first login succeeds"));
}

// The device answers calls of "users.getInfo", and rejects all others. A pending login mustn't matter.
TEST_F(DeviceTest, odnoklassnikiCallReturnsFalseIfTheDeviceRejectsIt) {
  const Record profile{{"uid", 5}};
  startGame("Android", {{"OK_login", succeeds}, {"OK_request", {{"users.getInfo", profile}}}});
  OdnoklassnikiAPI odnoklassniki(*device);
  std::vector<Record> results;
  const auto onResult = [&](const Record& result) { results.push_back(result); };
  odnoklassniki.OdnoklassnikiLogin(onResult);

  const bool isSent = odnoklassniki.OdnoklassnikiApiCall(onResult, "users.getInfo", {{"uids", 5}});
  EXPECT_TRUE(isSent);
  const bool isRejectedCallSent = odnoklassniki.OdnoklassnikiApiCall(onResult, "unknown", Record::object());
  EXPECT_FALSE(isRejectedCallSent);
  runLoopTurn();
  EXPECT_THAT(results, testing::ElementsAre(true, profile))
      << "first the successful login; the rejected call should have no result";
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

  std::filesystem::remove(folder / "identity");
  std::filesystem::create_symlink("identity", folder / "identity");  // a link to itself can't be read
  EXPECT_THROW(readIdentity(), std::runtime_error) << "it may be readable again at the next start";
}

// "GetUIDSourc" is a misspelt "GetUIDSource".
TEST_F(DeviceFilesTest, unknownNameInTheDevicesFileIsReported) {
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "device.json") << R"({"GetUIDSourc": "typo"})";
  const auto openDevice = [&] { readIdentity(); };
  EXPECT_THAT(openDevice,
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("device.json: \"GetUIDSourc\"")));
}

// On a device without a social network, the player's account is derived from the device's identity, here
// "anna". Its first name is the word "Player" in the player's language. Its last name is a number that looks
// random.
TEST(DeviceUser, deviceUserIsTheSameOnEveryStart) {
  const SocialNetworkUser user = deviceUser("anna", /*player=*/"Player");
  EXPECT_EQ(user.uid, "A70F9E38FF") << "the first ten digits of the identity's MD5 hash";
  const SocialNetworkUser userInRussian = deviceUser("anna", /*player=*/"Игрок");
  EXPECT_EQ(user.last_name, userInRussian.last_name) << "the number should only depend on the identity";
}

// The land of a player's world is generated from this seed.
TEST(DeviceUser, playerAlwaysHasTheSameWorld) {
  EXPECT_EQ(StaticConfig::GenerateWorldMapSeed("se@anna"), 40327u)
      << "players would find other land, since only the cells that they have explored are stored";
}

// The game server recognises a device by this proof.
TEST(DeviceUser, loginProofDependsOnTheDevice) { EXPECT_NE(deviceProof("anna"), deviceProof("anne")); }

// Networks

std::optional<SocialNetworkUser> loggedInUser(ISocialNetworkAPI& network) {
  std::optional<SocialNetworkUser> user;
  network.requestUserLoggedIn([&](const auto& answer) { user = answer; });
  return user;
}

// If friends have sent keys, the lobby requests the friends' profiles after the login, and shows no notices
// until this is answered.
TEST_F(DeviceTest, everyNetworkReportsThatItCantProvideProfiles) {
  startGame("Android");  // this device rejects all requests
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  VkontakteMobileAPI vk(*device, config);
  GooglePlayGamesAPI google(*backend);
  SteamSocialAPI steamApi({.backend = *backend,
                           .extension = *device,
                           .http = *http,
                           .imageCache = "",
                           .server = {},
                           .precache = {}});
  DummySocialAPI noNetwork(deviceUser("anna", /*player=*/"Player"));
  const std::pair<const char*, ISocialNetworkAPI*> networks[] = {{"Facebook", &facebook},
                                                                 {"VKontakte", &vk},
                                                                 {"Google", &google},
                                                                 {"Steam", &steamApi},
                                                                 {"no network", &noNetwork}};
  for (const auto& [name, network] : networks) {
    int numAnswers = 0;
    const auto onAnswer = [&](const std::optional<ISocialNetworkAPI::Users>& users) {
      ++numAnswers;
      EXPECT_FALSE(users) << name;
    };
    network->requestUsers(onAnswer, {"1"});
    runUntilEverythingIsAnswered();
    EXPECT_EQ(numAnswers, 1) << name;
  }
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
  startGame("Android", {{"Login", succeeds}, {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}});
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
  const Record friendsRequest{{"data", R"({"request_id": "key_req", "request_value": "u7"})"}};
  const Record requestsById{{"5", friendsRequest}};
  constexpr char noPath[] = "";  // requests are only addressed by their ids
  startGame("Android", {{"FB_startuprequestids", "5"},
                        {"FB_api", {{noPath, requestsById}}},
                        {"FB_login", succeeds},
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
  const Record otto{{"id", "2"}, {"first_name", "Otto"}};
  startGame("Android", {{"FB_api", {{"/me/friends", {{"data", Record::array({otto})}}}}}});
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  std::optional<ISocialNetworkAPI::Users> friends;
  facebook.requestAppFriendList([&](const auto& users) { friends = users; }, /*max_count=*/25);
  runLoopTurn();

  ASSERT_TRUE(friends);
  EXPECT_EQ(friends->at(0).first_name, "Otto");
  const std::string expectedCall =
      R"(FB_api["GET","/me/friends","limit","25","fields","id,first_name,last_name,picture"])";
  EXPECT_THAT(calls, testing::Contains(expectedCall))
      << "the game should only ask for these fields, and for 25 friends";
}

TEST_F(DeviceTest, facebookProvidesThePlayersAge) {
  startGame("Android", {{"FB_userloggedin", {{"id", "1"}, {"birthday", "12/31/1990"}}}});
  FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  EXPECT_GT(loggedInUser(facebook)->age, 30);
}

TEST_F(DeviceTest, facebookPostsHavePicturesInThePlayersLanguage) {
  startGame("Android");
  const FacebookMobileAPI facebook(*device, config, /*language=*/"en");
  EXPECT_EQ(facebook.formatFeedPostResource("duel_victory_brag.png"), "duel_victory_brag_en.png");
}

TEST_F(DeviceTest, vkontakteLoginSucceedsAtOnceIfThePlayerIsLoggedIn) {
  startGame("Android", {{"VK_userloggedin", uidAndProof("7", "proof")}});
  VkontakteMobileAPI vk(*device, config);
  bool isLoggedIn = false;
  Record loginProof;
  vk.login([&](bool success, const Record& proof) {
    isLoggedIn = success;
    loginProof = proof;
  });
  EXPECT_TRUE(isLoggedIn) << "without waiting for an event of the device";
  EXPECT_EQ(loginProof, "proof");
}

// VKontakte knows only Anna, who is one of the 250 requested users.
TEST_F(DeviceTest, vkontakteProfilesAreRequestedAHundredAtATime) {
  const Record anna{{"id", 7}, {"first_name", "Анна"}, {"sex", 1}, {"bdate", "5.3"}};
  startGame("Android", {{"VK_request", {{"users.get", Record::array({anna})}}}});
  VkontakteMobileAPI vk(*device, config);
  ISocialNetworkAPI::Uids uids(250, "1");
  constexpr std::size_t indexOfAnna = 3;
  uids[indexOfAnna] = "7";
  std::optional<ISocialNetworkAPI::Users> users;
  vk.requestUsers([&](const auto& found) { users = found; }, uids);
  runUntilEverythingIsAnswered();

  EXPECT_EQ(calls.size(), 3u) << "the device should be called for 100, 100 and 50 users";
  ASSERT_TRUE(users);
  ASSERT_EQ(users->size(), 250u);
  const SocialNetworkUser& foundAnna = users->at(indexOfAnna);
  EXPECT_EQ(foundAnna.first_name, "Анна");
  EXPECT_FALSE(foundAnna.is_man);
  EXPECT_EQ(foundAnna.age, 0) << "her birthday has no year";
  const SocialNetworkUser& unknownUser = users->at(indexOfAnna + 1);
  EXPECT_EQ(unknownUser.uid, "1") << "unknown users keep their place in the list";
}

// VKontakte has one list of the friends who play the game, and one of those who can be invited. The game
// fetches both lists at once. Here, it needs them a second time before VKontakte has answered.
TEST_F(DeviceTest, vkontakteFriendListsAreFetchedOnlyOnce) {
  const Record anna{{"id", 8}}, otto{{"id", 9}}, ivan{{"id", 10}};
  const Record playing{{"items", Record::array({anna, otto})}};
  const Record invitable{{"items", Record::array({ivan})}};
  // The simulated device answers requests for friends of the type "invite" with a list of their own.
  const Record lists{{"apps.getFriendsList", playing}, {"apps.getFriendsList invite", invitable}};
  startGame("Android", {{"VK_userloggedin", uidAndProof("7", "proof")}, {"VK_request", lists}});
  VkontakteMobileAPI vk(*device, config);
  std::vector<std::size_t> numFriends;  // in each answer
  const auto onAnswer = [&](const auto& friends) { numFriends.push_back(friends->size()); };
  vk.requestFriendList(onAnswer, ISocialNetworkAPI::noLimit);
  vk.requestAppFriendList(onAnswer, /*max_count=*/1);
  runLoopTurn();
  EXPECT_THAT(numFriends, testing::ElementsAre(3, 1))
      << "first the two who play and the one who can be invited, then only one, as requested";

  const auto isSentToVkontakte = [](const std::string& call) { return call.starts_with("VK_request"); };
  const auto numFetchedLists = std::count_if(calls.begin(), calls.end(), isSentToVkontakte);
  EXPECT_EQ(numFetchedLists, 2) << "the second request should use the lists that the first one fetches";
}

// Anna is logged in on Steam. She has a friend, Otto.
struct SteamTest : DeviceTest {
  static constexpr char imageServer[] = "http://127.0.0.1:1/";

  void startGameOnSteam(const std::string& avatar) {
    steamApi.reset();
    const Record avatarBytes = Record::binary({avatar.begin(), avatar.end()});
    const Record otto{{"id", "s2"}, {"name", "Otto"}};
    const Record anna{{"id", "s1"}, {"name", "Anna Maria Berg"}, {"friends", Record::array({otto})}};
    startGame("Linux", {{"GetPlatformID", steam},
                        {"UserLoggedIn", anna},
                        {"Steam_InviteUser", true},
                        {"Steam_GetUserAvatarByteArray", avatarBytes}});
    steamApi = std::make_unique<SteamSocialAPI>(SteamSocialAPI::Services{
        .backend = *backend,
        .extension = *device,
        .http = *http,
        .imageCache = imageServer,
        .server = {},
        .precache = [&](const auto& address, auto picture) { cachedPictures[address] = picture; }});
  }

  struct Color {
    char red, green, blue;
  };
  // Returns an avatar of two pixels as the block of bytes that Steam sends.
  static std::string avatarFromSteam(std::string name, Color left, Color right) {
    const std::string width("\2\0\0\0", 4), height("\1\0\0\0", 4);
    name.resize(16);  // zeros follow a shorter name
    std::string pixels;
    for (const Color& color : {left, right}) {
      constexpr char unused = 0;
      pixels += {color.blue, color.green, color.red, unused};
    }
    return width + height + name + pixels;
  }

  ISocialNetworkAPI::Users friendsOnSteam() {
    std::optional<ISocialNetworkAPI::Users> friends;
    steamApi->requestFriendList([&](const auto& users) { friends = users; }, ISocialNetworkAPI::noLimit);
    return friends.value();
  }

  const std::string intactAvatar = avatarFromSteam("face", /*left=*/{}, /*right=*/{});
  const std::string withTruncatedPixels = intactAvatar.substr(0, intactAvatar.size() - 2);
  const std::string withTruncatedHeight = intactAvatar.substr(0, 4 + 1);  // the width has four bytes
  std::unique_ptr<SteamSocialAPI> steamApi;
  std::map<std::string, runtime::PicturePtr> cachedPictures;  // by address
};

// Avatars from Steam are uploaded to the game's image server, where other players can see them. The player's
// own game caches the avatar under its future address.
TEST_F(SteamTest, steamPlayersHaveAvatars) {
  startGameOnSteam(avatarFromSteam("face", /*left=*/{.red = 0x11, .green = 0x22, .blue = 0x33},
                                   /*right=*/{.red = 0x44, .green = 0x55, .blue = 0x66}));
  const std::optional<SocialNetworkUser> anna = loggedInUser(*steamApi);
  ASSERT_TRUE(anna);
  const std::string address = std::string(imageServer) + "face.jpg";
  EXPECT_EQ(anna->pic_big_url, address);
  const runtime::PicturePtr avatar = cachedPictures.at(address);
  EXPECT_EQ(avatar->pixels()[0], 0xFF112233) << "opaque, red 11, green 22, blue 33";
  EXPECT_EQ(avatar->pixels()[1], 0xFF445566);
}

// Steam returns an avatar as a block of bytes: its width, its height, a name and the pixels.
TEST_F(SteamTest, truncatedSteamAvatarIsIgnored) {
  for (const std::string& truncated : {withTruncatedPixels, withTruncatedHeight}) {
    startGameOnSteam(truncated);
    const std::optional<SocialNetworkUser> anna = loggedInUser(*steamApi);
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->pic_big_url, "") << "with " << truncated.size() << " bytes";
  }
}

// The player's name on Steam is "Anna Maria Berg". She has a friend, Otto. A broken avatar mustn't matter.
TEST_F(SteamTest, steamProvidesNamesAndFriends) {
  for (const std::string& avatar : {intactAvatar, withTruncatedPixels, withTruncatedHeight}) {
    startGameOnSteam(avatar);
    const std::optional<SocialNetworkUser> anna = loggedInUser(*steamApi);
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->first_name, "Anna");
    EXPECT_EQ(anna->last_name, "Maria") << "only the first two of her three names are used";

    const ISocialNetworkAPI::Users friends = friendsOnSteam();
    EXPECT_EQ(friends.at(0).first_name, "Otto");
    EXPECT_EQ(friends.at(0).last_name, "");
  }
}

TEST_F(SteamTest, invitedSteamFriendIsReported) {
  for (const std::string& avatar : {intactAvatar, withTruncatedPixels, withTruncatedHeight}) {
    startGameOnSteam(avatar);
    const Strings selectedFriends{"s2"};
    std::optional<ISocialNetworkAPI::Uids> invitedFriends;
    const auto onInvited = [&](const auto& friends) { invitedFriends = friends; };
    steamApi->showInvitationDialog(onInvited, /*text=*/"", selectedFriends);
    EXPECT_EQ(invitedFriends, selectedFriends) << "a broken avatar mustn't matter";
  }
}

}  // namespace
}  // namespace platform
