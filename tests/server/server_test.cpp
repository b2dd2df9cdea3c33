#include <arpa/inet.h>
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/socket.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "game_fixture.h"
#include "runtime/crypto.h"
#include "runtime/text.h"
#include "server/patient_clock.h"
#include "server/pending_messages.h"
#include "server/pictures.h"
#include "tests/port.h"

using testing::Contains, testing::ElementsAre, testing::EndsWith, testing::HasSubstr, testing::IsEmpty,
    testing::Not, testing::StartsWith;
using Table = server::Database::Table;

// The connection of another program to a database file
struct OtherProgramsConnection {
  sqlite3* connection = nullptr;

  explicit OtherProgramsConnection(const std::string& file) {
    EXPECT_EQ(sqlite3_open(file.c_str(), &connection), SQLITE_OK);
  }
  ~OtherProgramsConnection() { sqlite3_close(connection); }
  OtherProgramsConnection(const OtherProgramsConnection&) = delete;

  void run(const std::string& sql) {
    EXPECT_EQ(sqlite3_exec(connection, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK) << sql;
  }
};

// Replaces the system's function in this program. Records the files that the system should begin to write to
// the disk.
static std::set<std::string> filesToWrite;
extern "C" int sync_file_range(int file, off64_t /*offset*/, off64_t /*size*/, unsigned /*flags*/) {
  filesToWrite.insert(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)));
  return 0;
}

struct ServerTest : GameFixture {
  const TemporaryFolder folder{"server"};
  const std::string databaseFile = (folder.path / "server.db").string();

  ~ServerTest() override { stopServer(); }  // before the folder is deleted

  // Sends a plain request, and returns the body of the answer. Web servers that forward a request add the
  // header "X-Forwarded-For" with the client's address.
  std::string post(const std::string& body, const std::vector<std::string>& forwardedFor = {}) {
    runtime::HttpHeaders headers;
    for (const std::string& address : forwardedFor) headers.emplace("X-Forwarded-For", address);
    return post(body, headers);
  }
  std::string post(const std::string& body, const runtime::HttpHeaders& headers) {
    runtime::Application application({.clock = clock});
    runtime::HttpClient http(application);
    std::optional<std::string> answer;
    const auto call = http.send(
        {.url = server->address() + "/pavlyte_release/bayeux/",
         .method = "POST",
         .headers = headers,
         .body = body},
        [&](const runtime::HttpAnswer& given) { answer = given.error.empty() ? given.body : "broken"; });
    runUntil([&] {
      application.turn();
      return answer.has_value();
    });
    return answer.value_or("nothing");
  }

  // Sends a login without a client.
  bool isLoginAccepted(const Record& authentication, const std::vector<std::string>& forwardedFor = {}) {
    const std::string answer = post(Record::array({loginMessage(authentication)}).dump(), forwardedFor);
    return runtime::parse(answer)[0]["successful"] == true;
  }
  static Record loginMessage(const Record& authentication) {
    return {{"channel", "/meta/handshake"}, {"ext", {{"authentication", authentication}}}};
  }
  // Logs in a player of a social network, such as "fb". `proof` should be the network's signature.
  bool isNetworkLoginAccepted(const std::string& network, const std::string& id, const Record& proof) {
    return isLoginAccepted({{"pid", network}, {"uid", id}, {"auth", proof}});
  }

  // After a restart of the server, the client reconnects by itself, and logs in again. Until then, it can't
  // send requests.
  void awaitReconnection(Client& client) {
    for (int i = 0; i < 100; ++i) {
      letTimePass(250ms);
      const net::SentRequest request = client.send("time.sync", {}, [](const auto&) {});
      if (request.sent()) return;
    }
    ADD_FAILURE() << "the client doesn't reconnect";
  }
};

TEST_F(ServerTest, PlayersSurviveARestartOfTheServer) {
  const Port port;  // stays the same, so that the client can reconnect
  const server::GameServer::Options options{.port = port.number, .database = databaseFile};
  restartServer(options);
  Client& anna = logIn("anna");
  const int coinsBefore = reportPracticeVictory(anna)["softcurrency"];

  restartServer(options);
  awaitReconnection(anna);
  const Record reward = reportPracticeVictory(anna);
  EXPECT_EQ(reward["softcurrency"], coinsBefore + reward["softcurrency_gain"].get<int>())
      << "the coins from before the restart should still be there";
}

// The system would only write it after half a minute. If somebody then switches the computer off at the wall,
// players would lose what they did in this time.
TEST_F(ServerTest, RecentChangesAreWrittenToTheDiskEachSecond) {
  restartServer({.port = 0, .database = databaseFile});
  for (const char* player : {"anna", "ben"}) {
    logIn(player);
    filesToWrite.clear();
    letTimePass(1s);
    EXPECT_THAT(filesToWrite, Contains(databaseFile + "-wal"));
  }
}

// A victory takes at least 15 seconds. So a new player gets rewards for 20 victories at once, and then for
// another one every 15 seconds.
TEST_F(ServerTest, LimitOfRewardedVictoriesSurvivesARestartOfTheServer) {
  const server::GameServer::Options options{.port = 0, .database = databaseFile};
  restartServer(options);
  Client& clientBeforeRestart = logIn("anna");
  for (int i = 0; i < 20; ++i) EXPECT_FALSE(isRejected(reportPracticeVictory(clientBeforeRestart)));

  closeAllClients();
  restartServer(options);
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(reportPracticeVictory(anna))) << "the server should remember the 20 rewards";
  letTimePass(15s);
  EXPECT_FALSE(isRejected(reportPracticeVictory(anna))) << "there was time for another victory";
}

// Clients report victories once they have a connection again. An hour has time for 240 of them.
TEST_F(ServerTest, VictoriesOfTheLastHourAreRewardedTogether) {
  logIn("anna");
  skipTime(2h);
  Client& anna = logIn("anna");
  for (int i = 0; i < 240; ++i) ASSERT_FALSE(isRejected(reportPracticeVictory(anna))) << i;
  EXPECT_TRUE(isRejected(reportPracticeVictory(anna)));
}

TEST_F(ServerTest, DamagedDatabaseIsNeitherUsedNorReplaced) {
  const server::GameServer::Options options{.port = 0, .database = databaseFile};
  restartServer(options);
  stopServer();
  std::fstream file(databaseFile);
  file << std::string(5000, 'x');  // overwrites the beginning
  file.close();

  EXPECT_THAT(errorThrownBy([&] { restartServer(options); }), HasSubstr("server.db"));
  EXPECT_GT(std::filesystem::file_size(databaseFile), 5000u) << "the rest of the file should still exist";
}

TEST_F(ServerTest, ErrorsOfADamagedDatabaseSayWhereItsRescueIsExplained) {
  const server::GameServer::Options options{.port = 0, .database = databaseFile};
  restartServer(options);
  const auto findAnna = [&] { server->database().find(Table::players, "se@anna"); };
  OtherProgramsConnection(databaseFile).run("INSERT INTO players VALUES ('se@anna', '{\"user\": ')");
  EXPECT_THAT(errorThrownBy(findAnna), HasSubstr("src/server/README.md")) << "her record is incomplete";

  stopServer();
  std::fstream file(databaseFile);
  constexpr int pageSize = 4096;
  file.seekp(pageSize);  // the first page contains the list of tables
  file << std::string(pageSize, 'x');
  file.close();
  EXPECT_THAT(errorThrownBy([&] { restartServer(options); }), HasSubstr("src/server/README.md"));
}

TEST_F(ServerTest, LoginNeedsThePlayersKey) {
  const Record rightKey = {{"key", "her own"}}, wrongKey = {{"key", "guess"}};
  Client& anna = logIn("anna", rightKey);
  EXPECT_EQ(logIn("anna", wrongKey).loginError, "wrong_key");
  EXPECT_EQ(logIn("anna").loginError, "wrong_key");
  EXPECT_EQ(logIn("a;b").loginError, "invalid_player");
  EXPECT_THAT(anna.messages, IsEmpty()) << "rejected logins shouldn't disturb the player";
  EXPECT_TRUE(logIn("anna", rightKey).isLoggedIn);

  // Neither the log nor the database contains the key.
  for (const std::string& line : serverLog) EXPECT_THAT(line, Not(HasSubstr("her own")));
  EXPECT_THAT(savedPlayer("anna").dump(), Not(HasSubstr("her own")));
}

TEST_F(ServerTest, ClientsWithAnUnknownSessionHaveToLogInAgain) {
  const std::string answer = post(R"([{"channel":"/meta/connect","clientId":"c1"}])");
  EXPECT_THAT(answer, HasSubstr("\"reconnect\":\"handshake\""));
}

TEST_F(ServerTest, NewLoginEndsThePlayersPreviousSession) {
  Client& first = logIn("anna");
  Client& second = logIn("anna");
  deliverMessages();
  EXPECT_TRUE(first.hasMessage("session.conflict")) << "the first client should be notified";
  EXPECT_FALSE(isRejected(reportPracticeVictory(second)));
  EXPECT_THAT(second.messages, IsEmpty());

  EXPECT_TRUE(logIn("anna").isLoggedIn);
  deliverMessages();
  EXPECT_TRUE(second.hasMessage("session.conflict")) << "the third client replaces the second one";
}

// Otherwise anybody could log in as a superuser who hasn't played yet.
TEST_F(ServerTest, SuperuserWithoutAKeyCanLogInOnlyFromThisMachine) {
  restartServerWithPlayersLike("keeper");  // a superuser
  const auto canLogIn = [&](const char* key, const std::vector<std::string>& forwardedFor) {
    return isLoginAccepted({{"pid", "se"}, {"uid", "anna"}, {"auth", {{"key", key}}}}, forwardedFor);
  };
  EXPECT_FALSE(canLogIn("guess", {"192.0.2.7"})) << "a web server has forwarded the login";
  EXPECT_FALSE(canLogIn("guess", {"127.0.0.1"})) << "the client may have made up this address";
  EXPECT_FALSE(canLogIn("guess", {"", "192.0.2.7"}))
      << "some web servers add their header after one that the client has sent";

  EXPECT_TRUE(canLogIn("her own", {}))
      << "the first key from this machine is accepted, and required from now on";
  EXPECT_TRUE(canLogIn("her own", {"192.0.2.7"}));
  EXPECT_FALSE(canLogIn("guess", {}));
}

// Players of social networks have public ids and use several devices. So neither an id nor a device's key
// shows who logs in.
TEST_F(ServerTest, LoginWithASocialNetworkNeedsTheNetworksSignature) {
  const std::string secret = rules().value("rules.network_secret");
  for (const std::string network : {"fb", "vk", "ga", "sm", "fb_dev"}) {
    const std::pair<Record, const char*> invalidProofs[] = {
        {nullptr, "no proof"},
        {Record({{"key", "first"}}), "a device's key"},
        {"", "an empty signature"},
        {"guess", "a guessed signature"},
        {runtime::signature(network + "@1002", secret), "the signature of another player"}};
    for (const auto& [proof, fault] : invalidProofs) {
      EXPECT_FALSE(isNetworkLoginAccepted(network, "1001", proof)) << network << ": " << fault;
    }
    const std::string player = network + "@1001";
    EXPECT_FALSE(server->database().find(Table::players, player))
        << "rejected logins shouldn't create players";

    const std::string signature = runtime::signature(player, secret);
    EXPECT_TRUE(isNetworkLoginAccepted(network, "1001", signature)) << network;
    EXPECT_TRUE(isNetworkLoginAccepted(network, "1001", signature)) << network << " on another device";
  }
}

TEST_F(ServerTest, PlayersOfSocialNetworksCantLogInIfTheRulesHaveNoSecret) {
  const server::Rules rulesWithoutSecret(applicationFolder() / "assets");
  restartServer({.port = 0}, rulesWithoutSecret);
  const std::string signature = runtime::signature("fb@1001", /*secret=*/"");
  EXPECT_FALSE(isNetworkLoginAccepted("fb", "1001", signature));
  EXPECT_THAT(serverLog, Contains(HasSubstr("rules.network_secret is missing")));
}

// Each origin can create 60 players a minute.
TEST_F(ServerTest, NewPlayersFromOneOriginAreLimited) {
  int lastPlayer = 0;
  // Tries to create 70 players, and returns how many logins were accepted.
  const auto playersCreatedBy = [&](const std::string& forwardedFor) {
    int created = 0;
    for (int i = 0; i < 70; ++i) {
      const std::string newPlayer = "n" + std::to_string(++lastPlayer);
      const bool isAccepted = isLoginAccepted({{"pid", "se"}, {"uid", newPlayer}}, {forwardedFor});
      if (isAccepted) ++created;
    }
    return created;
  };
  EXPECT_EQ(playersCreatedBy(""), 70) << "no limit for this machine";
  EXPECT_EQ(playersCreatedBy("10.0.0.1, 192.0.2.7"), 60);
  EXPECT_EQ(playersCreatedBy("192.0.2.7"), 0) << "only the last address in the header counts";
  EXPECT_EQ(playersCreatedBy("2001:db8:1:2:3::4"), 60);
  EXPECT_EQ(playersCreatedBy("2001:db8:1:3:4::5"), 0) << "both are in the same IPv6 network";
  EXPECT_EQ(playersCreatedBy("2001:db8:2:2:3::4"), 60) << "this is a different network";

  skipTime(60s);
  EXPECT_EQ(playersCreatedBy("192.0.2.7"), 60);
}

// Browsers add the address of the page to its requests, or "null" if the page is a local file.
TEST_F(ServerTest, WebPagesCantCreatePlayers) {
  const std::string login = Record::array({loginMessage({{"pid", "se"}, {"uid", "anna"}})}).dump();
  for (const char* page : {"https://example.org", "null"}) {
    post(login, runtime::HttpHeaders{{"Origin", page}});
    EXPECT_FALSE(server->database().find(Table::players, "se@anna")) << page;
  }
}

// Each login fails, and writes a line to the log. In five seconds, the client should try it a few times.
TEST_F(ServerTest, FailedLoginsAreRetriedAfterADelay) {
  const int damagedRecord = 5;
  server->database().save(Table::players, "se@anna", damagedRecord);
  startLogin("anna");
  deliverMessages();
  letTimePass(5s);
  EXPECT_GE(serverLog.size(), 2u) << "the client should retry";
  EXPECT_LE(serverLog.size(), 6u) << "the client should wait before it retries";
}

TEST_F(ServerTest, UnknownRequestsAreRejectedAndLogged) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(anna.request("raid: find")));
  EXPECT_THAT(serverLog, Contains(HasSubstr("raid: find")));
  EXPECT_FALSE(isRejected(sendAnyRequest(anna))) << "the player should stay logged in";
}

// Players can only use public chat rooms and that of their clan.
TEST_F(ServerTest, PlayersCantWriteInOtherChatRooms) {
  Client& anna = logIn("anna");
  std::optional<bool> wasPublished;
  anna.link.serverPublish("/chat/x/say", {{"text", "hi"}},
                          [&](const runtime::RecordPtr& answer) { wasPublished = answer != nullptr; });
  ASSERT_TRUE(runUntil([&] { return wasPublished.has_value(); }));
  EXPECT_FALSE(*wasPublished);
  EXPECT_FALSE(isRejected(sendAnyRequest(anna))) << "the player should stay logged in";
}

TEST_F(ServerTest, PlayersCantReadOtherChatRooms) {
  Client& anna = logIn("anna");
  bool hasReceivedText = false;
  const auto room = anna.link.subscribeChannel("/chat/x", [&](const Record&) { hasReceivedText = true; });
  deliverMessages();

  server->sessions().publish("/chat/x", {{"text", "a secret"}});
  letTimePass(1s);
  EXPECT_FALSE(hasReceivedText);
  EXPECT_FALSE(isRejected(sendAnyRequest(anna))) << "the player should stay logged in";
}

TEST_F(ServerTest, ThousandLoginsInOneRequestAreRejected) {
  Record logins = Record::array();
  for (int i = 0; i < 1000; ++i) {
    logins.push_back(loginMessage({{"pid", "se"}, {"uid", "a" + std::to_string(i)}}));
  }
  EXPECT_EQ(post(logins.dump()), "[]");
  EXPECT_FALSE(server->sessions().online("se@a0"));
}

// The player's client has stopped fetching messages.
TEST_F(ServerTest, PlayersLoseTheirSessionIfMoreThan8MegabytesAreWaiting) {
  logIn("anna");
  const auto sendMegabytes = [&](int count) {
    for (int i = 0; i < count; ++i) {
      server->sessions().push("se@anna", {{"text", std::string(1 << 20, 'x')}});
      server->sessions().flush();
    }
  };
  sendMegabytes(7);
  EXPECT_TRUE(server->sessions().online("se@anna"));
  sendMegabytes(2);
  EXPECT_FALSE(server->sessions().online("se@anna"));
}

// Players lose their session if too many messages are waiting for them. But anybody can cause news, and could
// end the sessions of others in this way. So clients that don't fetch it only miss the later news.
TEST_F(ServerTest, UnfetchedNewsDoesntEndAPlayersSession) {
  const auto news = logIn("anna").link.subscribeChannel("/arena/newoffers", [](const Record&) {});
  deliverMessages();  // from here on, the client doesn't run, and so fetches nothing
  for (int i = 0; i < 100; ++i) {
    server->sessions().publish("/arena/newoffers", {{"text", std::string(1 << 20, 'x')}});
    server->sessions().flush();
  }
  EXPECT_TRUE(server->sessions().online("se@anna"));
}

// Clients acknowledge each answer by its number.
TEST(PendingMessages, MessagesOfALostAnswerAreSentAgainBeforeNewerOnes) {
  using server::PendingMessages;
  std::size_t bytesOfAllClients = 0;
  PendingMessages messages(bytesOfAllClients);
  messages.add("first move", PendingMessages::Kind::urgent);
  messages.startAnswer();
  const int lostAnswer = messages.answerNumber();
  messages.add("second move", PendingMessages::Kind::urgent);

  messages.acknowledge(lostAnswer - 1);
  EXPECT_THAT(messages.startAnswer(), ElementsAre("first move", "second move"));
}

// How much of the server's time a request takes
struct Work {
  double msPerPart;
  int parts = 1;
  std::string address = "";  // of the client
};
// The server handles requests in parts. Accounts that have used the least time are served first, unless
// others have waited for long.
struct WaitingLineTest : testing::Test {
  runtime::ManualClock clock;
  server::WaitingLine line{clock};
  std::vector<std::string> served;      // the account of each part, in this order
  std::map<std::string, int> usedTime;  // milliseconds, by account
  // The same parts with the time that their accounts had used before, such as "vera, has used 20 ms"
  std::vector<std::string> servedWithUsedTime;

  void addRequest(const std::string& account, const Work& work) {
    int partsLeft = work.parts;
    line.add({account, work.address}, [=, this]() mutable {
      served.push_back(account.empty() ? "login" : account);
      servedWithUsedTime.push_back(account + ", has used " + std::to_string(usedTime[account]) + " ms");
      usedTime[account] += static_cast<int>(work.msPerPart);
      useProcessor(work.msPerPart);
      --partsLeft;
      return partsLeft > 0;
    });
  }
  // A login has no account yet.
  void addLogin(const Work& work) { addRequest("", work); }
  static void useProcessor(double milliseconds) {
    const auto ticks = static_cast<std::clock_t>(milliseconds * CLOCKS_PER_SEC / 1000);
    const std::clock_t end = std::clock() + ticks;
    while (std::clock() < end) continue;
  }
  // Handles all requests. Returns the account of each part in the order in which they were served, such as
  // "anna vera anna", with "login" for logins.
  std::string serveAll() {
    served.clear();
    while (!line.isEmpty()) line.serve();
    return runtime::join(served, " ");
  }
  static constexpr double minute = 60e3;
};

// The next part of a request is always that of the account that has used the least time, however many
// requests the account sends.
TEST_F(WaitingLineTest, AllAccountsGetTheSameShareOfTheServer) {
  for (int i = 0; i < 2; ++i) addRequest("vera", {.msPerPart = 20, .parts = 2});
  for (int i = 0; i < 3; ++i) addRequest("anna", {.msPerPart = 2});
  addRequest("walt", {.msPerPart = 30, .parts = 2});
  serveAll();
  EXPECT_THAT(servedWithUsedTime,
              ElementsAre("vera, has used 0 ms", "anna, has used 0 ms", "walt, has used 0 ms",
                          "anna, has used 2 ms", "anna, has used 4 ms", "vera, has used 20 ms",
                          "walt, has used 30 ms", "vera, has used 40 ms", "vera, has used 60 ms"));
}

TEST_F(WaitingLineTest, OthersCanSendRequestsBetweenThePartsOfALongOne) {
  addRequest("vera", {.msPerPart = 20, .parts = 2});
  line.serve();
  EXPECT_THAT(served, ElementsAre("vera")) << "only the first part should be served";

  addRequest("anna", {.msPerPart = 2});
  EXPECT_EQ(serveAll(), "anna vera");
}

TEST_F(WaitingLineTest, UsedTimeStillCountsAfterAPause) {
  addRequest("walt", {.msPerPart = 20});
  serveAll();

  clock.advance(minute);
  for (const char* account : {"walt", "lisa"}) addRequest(account, {.msPerPart = 2});
  EXPECT_EQ(serveAll(), "lisa walt") << "Lisa hasn't requested anything before";
}

// Otherwise others could delay a long request again and again.
TEST_F(WaitingLineTest, PartsThatHaveWaitedForAMinuteComeFirst) {
  addRequest("vera", {.msPerPart = 20, .parts = 3});
  line.serve();  // handles the first part

  clock.advance(minute);
  addRequest("lisa", {.msPerPart = 2});
  EXPECT_EQ(serveAll(), "vera lisa vera") << "Vera's last part hasn't waited yet";
}

// Otherwise a player could create an account for each request.
TEST_F(WaitingLineTest, NewAccountsAtABusyAddressAreServedLater) {
  for (const char* account : {"ben", "carl", "dora"}) {
    addRequest(account, {.msPerPart = 20, .address = "busy"});
  }
  serveAll();

  addRequest("ben", {.msPerPart = 2, .address = "busy"});
  addRequest("eve", {.msPerPart = 2, .address = "busy"});
  addLogin({.msPerPart = 2, .address = "busy"});
  addRequest("lisa", {.msPerPart = 2, .address = "another"});
  EXPECT_EQ(serveAll(), "lisa eve login ben") << "Ben comes last, since he has used some of the time himself";
}

// The time that logins have used delays later requests from their address, and other logins even more.
TEST_F(WaitingLineTest, PlayersAreServedBeforeFurtherLoginsFromTheirAddress) {
  addLogin({.msPerPart = 60, .address = "busy"});
  serveAll();

  addLogin({.msPerPart = 2, .address = "busy"});
  addRequest("eve", {.msPerPart = 2, .address = "busy"});
  EXPECT_EQ(serveAll(), "eve login");
}

// Thousands of players may share an address.
TEST_F(WaitingLineTest, TimeUsedByAnAddressIsForgottenBeforeThatOfAnAccount) {
  addRequest("ben", {.msPerPart = 60, .address = "busy"});
  serveAll();

  clock.advance(10 * minute);
  addRequest("ben", {.msPerPart = 2, .address = "busy"});
  addRequest("mia", {.msPerPart = 2, .address = "busy"});
  addRequest("nils", {.msPerPart = 2, .address = "another"});
  EXPECT_EQ(serveAll(), "mia nils ben") << "Mia and Nils are new, and served in the order of their requests";
}

// Each client can cause 20 kB of log lines in an hour.
TEST_F(ServerTest, RejectedRequestsDontFillTheLog) {
  // Empty lists are rejected. The log names their lengths, which vary so that its lines do, too.
  for (int i = 0; i < 1000; ++i) post("[" + std::string(i % 10, ' ') + "]");
  EXPECT_EQ(serverLog.back(), "Log limit reached; no more lines this hour about this machine");
  std::size_t logSize = 0;
  for (const std::string& line : serverLog) logSize += line.size();
  EXPECT_LT(logSize, 20'100u) << "20 kB, and the line about the limit";
  EXPECT_TRUE(logIn("anna").isLoggedIn);

  skipTime(1h);
  server->turn(0);
  EXPECT_THAT(serverLog.back(),
              HasSubstr("lines were omitted, the last one: Rejected a request from this machine"));
  post("[]");
  EXPECT_THAT(serverLog.back(), StartsWith("Rejected a request from this machine, 2 bytes"));
}

// Each of these requests could block the server for seconds if it was parsed, and anybody can send them
// without a login.
TEST_F(ServerTest, ExpensiveJsonIsRejectedBeforeParsing) {
  constexpr std::size_t almostLongestRequest = 250000;  // bytes
  std::string manyRecords = "[";
  while (manyRecords.size() < almostLongestRequest) manyRecords += "{},";
  manyRecords += "{}]";
  std::string manyKeys = "[{";
  for (int i = 0; manyKeys.size() < almostLongestRequest; ++i) manyKeys += "\"" + std::to_string(i) + "\":0,";
  manyKeys += "\"last\":0}]";
  const std::string nestedLists(200, '[');

  const std::pair<std::string, const char*> requests[] = {
      {manyRecords, "too many values"}, {manyKeys, "too many values"}, {nestedLists, "too deeply"}};
  for (const auto& [request, fault] : requests) {
    EXPECT_EQ(post(request), "[]");
    EXPECT_THAT(serverLog.back(), HasSubstr(fault));
  }
}

// The server logs the requests that it doesn't parse.
TEST_F(ServerTest, LongListsAndBracketsInTextsAreParsed) {
  std::string friends = R"([{"channel":"/do","data":[0)";
  for (int i = 0; i < 4000; ++i) friends += ",\"765611980000\"";
  friends += "]}]";
  post(friends);
  EXPECT_THAT(serverLog, IsEmpty()) << "lists may be long";

  // This id contains a quotation mark and 40 brackets. So many nested lists would be rejected.
  const std::string brackets(40, '[');
  post(R"([{"channel":"/meta/connect","id":"\")" + brackets + R"("}])");
  EXPECT_THAT(serverLog, IsEmpty()) << "brackets within strings don't count";
}

// All messages together may take 128 MB. Here, 7 MB are waiting for each of 20 players, slightly more for the
// first ones.
TEST_F(ServerTest, ClientsWithTheMostUnfetchedMessagesAreDisconnected) {
  constexpr int sevenMegabytes = 7 << 20, players = 20;
  const auto name = [](int i) { return "greedy" + std::to_string(i); };
  for (int i = 0; i < players; ++i) logIn(name(i));
  for (int i = 0; i < players; ++i) {
    const std::string text(sevenMegabytes - i, 'x');
    server->sessions().push("se@" + name(i), {{"text", text}});
  }
  server->sessions().flush();
  EXPECT_FALSE(server->sessions().online("se@" + name(0))) << "the client with the most pending messages";
  EXPECT_TRUE(server->sessions().online("se@" + name(players - 1)));
}

TEST_F(ServerTest, ClientsSendRequestsWithTheContentTypeJson) {
  std::set<std::string> types;
  // Replaces the function that answers the clients' requests, since it can read their headers.
  server->sessions().sendAnswer = [&](const auto& request, std::string answer) {
    types.insert(request->header("Content-Type"));
    request->answer(std::move(answer));
  };
  EXPECT_FALSE(isRejected(sendAnyRequest(logIn("anna"))));
  EXPECT_THAT(types, ElementsAre("application/json"));
}

TEST_F(ServerTest, RequestsWaitWhileTheDatabaseIsLocked) {
  restartServer({.port = 0, .database = databaseFile});
  Client& anna = logIn("anna");
  OtherProgramsConnection other(databaseFile);
  other.run("BEGIN IMMEDIATE");  // locks the file until "COMMIT"
  std::thread unlockSoon([&] {
    usleep(/*microseconds=*/200000);
    other.run("COMMIT");
  });

  EXPECT_FALSE(isRejected(reportPracticeVictory(anna)));
  unlockSoon.join();
}

TEST_F(ServerTest, RequestsSucceedAgainAfterTheDiskWasFull) {
  restartServer({.port = 0, .database = databaseFile});
  Client& anna = logIn("anna");
  OtherProgramsConnection other(databaseFile);
  // Simulates a full disk, which ends a transaction by itself.
  other.run(
      "CREATE TRIGGER full BEFORE INSERT ON players "
      "BEGIN SELECT RAISE(ROLLBACK, 'the disk is full'); END");

  EXPECT_FALSE(isRejected(sendAnyRequest(anna))) << "this request writes nothing";
  EXPECT_TRUE(isRejected(reportPracticeVictory(anna)));
  EXPECT_THAT(serverLog.back(), HasSubstr("the disk is full"));

  other.run("DROP TRIGGER full");
  EXPECT_FALSE(isRejected(reportPracticeVictory(anna)));
}

TEST_F(ServerTest, RecordsCanBeEditedInTheDatabaseWhileTheServerIsRunning) {
  restartServer({.port = 0, .database = databaseFile});
  Client& anna = logIn("anna");
  OtherProgramsConnection(databaseFile)
      .run("UPDATE players SET record = json_set(record, '$.user.free_soft_currency', 5000)");

  const Record reward = reportPracticeVictory(anna);
  EXPECT_EQ(reward["softcurrency"], 5000 + reward["softcurrency_gain"].get<int>());
}

TEST_F(ServerTest, DatabasesOfOtherProgramsAreRejected) {
  const std::pair<const char*, const char*> changes[] = {
      {"PRAGMA user_version = 99", "newer game server"},
      {"PRAGMA user_version = 0; DROP TABLE players; CREATE TABLE players (name TEXT)",
       "isn't a database of a game server"}};
  for (const auto& [change, fault] : changes) {
    server::Database{databaseFile};  // creates the file
    OtherProgramsConnection(databaseFile).run(change);

    const std::string error = errorThrownBy([&] { server::Database{databaseFile}; });
    EXPECT_THAT(error, HasSubstr("server.db")) << change;
    EXPECT_THAT(error, HasSubstr(fault)) << change;
    std::filesystem::remove(databaseFile);
  }
}

struct RatingsTest : ServerTest {
  static void setRating(server::Database& database, const std::string& player, int rating) {
    const Record record = {{"user", {{"rating", rating}}}};
    database.runTransaction([&] { database.save(Table::players, player, record); });
  }
  // Returns the players whose rating is from `least` to `most`, in alphabetical order.
  static std::string playersRated(server::Database& database, std::uint32_t least, std::uint32_t most) {
    std::vector<std::string> ids = database.playersRated(least, most, /*amount=*/9);
    std::ranges::sort(ids);
    return runtime::join(ids, " ");
  }
};

// Databases of version 1 have no table of ratings. Players without a valid rating are found as if it was 0.
TEST_F(RatingsTest, PlayersOfOldDatabasesAreFoundByTheirRating) {
  OtherProgramsConnection(databaseFile).run(R"(
          CREATE TABLE players (id TEXT PRIMARY KEY, record TEXT);
          INSERT INTO players VALUES
              ('new', '{"user":{}}'),
              ('good', '{"user":{"rating":90}}'),
              ('best', '{"user":{"rating":900}}'),
              ('odd', '5'),
              ('broken', '{');
          PRAGMA user_version = 1)");
  {
    server::Database database(databaseFile);
    EXPECT_EQ(playersRated(database, 0, 100), "broken good new odd");
    setRating(database, "good", 101);
    EXPECT_EQ(playersRated(database, 0, 100), "broken new odd");
  }

  server::Database reopened(databaseFile);
  EXPECT_EQ(playersRated(reopened, 101, 900), "best good");
  setRating(reopened, "good", 0);
  EXPECT_EQ(playersRated(reopened, 0, 0), "broken good new odd");
}

// The search looks at some random players first. If too few of them have the rating, it looks at all players.
TEST(Database, PlayersWithARatingAreChosenAtRandom) {
  server::Database database(":memory:");
  constexpr std::uint32_t frequentRating = 5000, rareRating = 7000;  // of 900 and of 100 players
  database.runTransaction([&] {
    for (int i = 0; i < 1000; ++i) {
      const std::uint32_t rating = i % 10 == 0 ? rareRating : frequentRating;
      database.save(Table::players, std::to_string(i), {{"user", {{"rating", rating}}}});
    }
  });

  for (const std::uint32_t rating : {frequentRating, rareRating}) {
    std::set<std::string> allFound;
    for (int i = 0; i < 20; ++i) {
      const std::vector<std::string> found =
          database.playersRated(/*least=*/rating, /*most=*/rating, /*amount=*/4);
      const std::set<std::string> differentPlayers(found.begin(), found.end());
      EXPECT_EQ(differentPlayers.size(), 4u) << "no player should be found twice";
      allFound.insert(found.begin(), found.end());
    }
    EXPECT_GT(allFound.size(), 30u) << "20 searches should find many different players";
  }
}

// The cache has room for all records, for some of them, or for none.
TEST(Database, DatabaseRecordsAreTheSameWithAnyCacheSize) {
  static constexpr const char* paths[] = {"name", "user.vip", "user.none", "none.at.all", "user.cards"};
  const Record anna = {{"name", "Anna"}, {"user", {{"vip", true}, {"cards", {1, 2.5}}}}};
  const Record annasValues = {"Anna", true, nullptr, nullptr, {1, 2.5}};  // at these paths
  const Record ben = {{"name", "Ben"}};
  for (const std::size_t cacheSize : {0, 30, 1000}) {  // bytes
    server::Database database(":memory:");
    database.setCacheSize(cacheSize);
    database.runTransaction([&] {
      database.save(Table::players, "anna", anna);
      database.save(Table::players, "ben", ben);
    });

    const auto changeBothAndFail = [&] {
      database.save(Table::players, "anna", ben);
      EXPECT_EQ(database.find(Table::players, "anna"), ben);
      database.remove(Table::players, "ben");
      EXPECT_EQ(database.find(Table::players, "ben"), std::nullopt);
      throw server::Refusal("no");
    };
    EXPECT_THROW(database.runTransaction(changeBothAndFail), server::Refusal);

    // The changes should be undone.
    EXPECT_EQ(database.values(Table::players, "anna", paths), annasValues);
    EXPECT_EQ(database.find(Table::players, "anna"), anna);
    EXPECT_EQ(database.find(Table::players, "ben"), ben);
    EXPECT_EQ(database.values(Table::players, "nobody", paths), Record(5, nullptr)) << "five missing values";
  }
}

// A backup that fails, such as on a full disk, can leave an empty file.
TEST_F(ServerTest, LogSaysIfAnEmptyFileBeginsANewDatabase) {
  std::ofstream{databaseFile};  // creates the file
  std::vector<std::string> lines;
  const auto addLine = [&](const std::string& line) { lines.push_back(line); };
  server::Database{databaseFile, addLine};
  EXPECT_THAT(lines, ElementsAre(EndsWith("begins a new database")));

  lines.clear();
  server::Database{databaseFile, addLine};
  EXPECT_THAT(lines, IsEmpty()) << "the file now contains a game";
}

// The program itself, started and stopped like a service; its output includes the log.
struct ServerProgram {
  explicit ServerProgram(const std::string& options)
      : output(popen(
            ("echo $$; exec " + (applicationFolder() / "game_server").string() + options + " 2>&1").c_str(),
            "r")),
        processId(std::stoi(nextLine())) {}
  // Waits for the next line of the program's output, and returns it without the line break.
  std::string nextLine() {
    char text[256] = "";
    fgets(text, sizeof text, output);
    const std::string line = text;
    return line.substr(0, line.find('\n'));
  }
  // Stops the program with a signal such as SIGTERM, and returns its exit status.
  int stop(int signal) {
    kill(processId, signal);
    return waitForEnd();
  }
  // Waits until the program ends by itself, and returns its exit status.
  int waitForEnd() { return pclose(output); }

  FILE* output;
  pid_t processId;
};

struct ServerProgramTest : ServerTest {
  const std::string databaseOption = " --database " + databaseFile;

  // Without this, the server's first line would say that it begins a new database.
  void createDatabase() { server::Database{databaseFile}; }
  // Uses the default port. Returns null if another program already does, such as the developer's own server.
  static std::unique_ptr<server::HttpServer> useDefaultPort() {
    try {
      return std::make_unique<server::HttpServer>("127.0.0.1", /*port=*/7780, [](const auto&) {});
    } catch (const std::system_error&) {
      return nullptr;
    }
  }
  // Logs in a player at a server that runs in another process.
  void logInAt(const std::string& address, const std::string& name) {
    Client client(*this, std::make_shared<runtime::SystemClock>(), address, name);
    while (!client.isLoggedIn) {
      client.application.network.wait(10);
      client.application.turn();
    }
  }
};

TEST_F(ServerProgramTest, StoppedServerLeavesASingleDatabaseFile) {
  std::signal(SIGHUP, SIG_DFL);  // in case these tests were started by nohup, which ignores the signal
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
    ServerProgram program(" --port 0" + databaseOption);
    const bool isFirstStart = signal == SIGTERM;
    if (isFirstStart) {
      EXPECT_THAT(program.nextLine(), EndsWith("begins a new database"));
    }
    const std::string address = program.nextLine();
    ASSERT_THAT(address, StartsWith("http"));
    const std::string player = "player" + std::to_string(signal);
    logInAt(address, player);

    EXPECT_EQ(program.stop(signal), 0);
    EXPECT_FALSE(std::filesystem::exists(databaseFile + "-wal")) << "SQLite's file for recent changes";
    EXPECT_TRUE(server::Database(databaseFile).find(Table::players, "se@" + player));
  }
}

// The web server in front of a public server only knows the default port, so the server can't use a different
// one.
TEST_F(ServerProgramTest, PublicServerFailsToStartIfItsPortIsInUse) {
  const auto portUser = useDefaultPort();
  createDatabase();
  const std::string options = " --public https://play.example" + databaseOption;
  ServerProgram program(options);
  const std::string output = program.nextLine();
  const bool hasStarted = output == "https://play.example";
  if (hasStarted) {  // the other program must have just ended
    EXPECT_FALSE(portUser) << "the server has started, although this test uses its port";
    EXPECT_EQ(program.stop(SIGTERM), 0);
    return;
  }
  EXPECT_THAT(output, HasSubstr("127.0.0.1:7780: Address already in use"));
  EXPECT_NE(program.waitForEnd(), 0);

  ServerProgram withOtherPort(options + " --port 0");
  EXPECT_EQ(withOtherPort.nextLine(), "https://play.example");
  EXPECT_EQ(withOtherPort.stop(SIGTERM), 0);
}

TEST_F(ServerProgramTest, LogNamesBothPortsIfTheUsualOneIsInUse) {
  const auto portUser = useDefaultPort();
  createDatabase();
  ServerProgram program(databaseOption);
  const std::string firstLine = program.nextLine();
  const bool isPortFree = firstLine == "http://127.0.0.1:7780";  // the other program must have just ended
  if (isPortFree) {
    EXPECT_FALSE(portUser);
  } else {
    EXPECT_THAT(firstLine, StartsWith("Port 7780 is in use"));
    EXPECT_THAT(firstLine, EndsWith(program.nextLine())) << "the address with the other port";
  }
  EXPECT_EQ(program.stop(SIGTERM), 0);
}

TEST_F(ServerProgramTest, ServerFailsToStartIfAnotherOneUsesItsDatabase) {
  createDatabase();
  const std::string options = " --public https://play.example --port 0" + databaseOption;
  ServerProgram running(options);
  EXPECT_EQ(running.nextLine(), "https://play.example");

  ServerProgram second(options);
  EXPECT_THAT(second.nextLine(), HasSubstr("is already in use by the server at https://play.example"));
  EXPECT_NE(second.waitForEnd(), 0);
  EXPECT_EQ(running.stop(SIGTERM), 0);
}

// ./run starts a server for each game. Such servers end when no game holds a lock (flock) on the file that is
// named by --while.
struct ServersOfGamesTest : ServerTest {
  const std::string lockedFile = (folder.path / "playing").string();
  // The servers don't inherit the open file, and so not its lock.
  const int lock = open(lockedFile.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  std::vector<FILE*> servers;  // their output

  ~ServersOfGamesTest() override { close(lock); }
  // Returns the address that the program prints: of the new server, or of one that is already running.
  std::string startServer(const char* database) {
    const std::string program = (applicationFolder() / "game_server").string();
    const std::string databasePath = (folder.path / database).string();
    const std::string command = program + " --database " + databasePath + " --while " + lockedFile;
    servers.push_back(popen(command.c_str(), "r"));
    char address[256] = "";
    fgets(address, sizeof address, servers.back());
    return address;
  }
  void beginGames() { ASSERT_EQ(flock(lock, LOCK_SH), 0); }
  void endGames() { ASSERT_EQ(flock(lock, LOCK_UN), 0); }
  void waitForEndOfServers() {
    for (FILE* server : servers) pclose(server);
    servers.clear();
  }
};

TEST_F(ServersOfGamesTest, GamesWithTheSameDatabaseShareAServer) {
  // On the second evening, the databases and the files with the servers' addresses exist already.
  for (int evening = 0; evening < 2; ++evening) {
    beginGames();
    const std::string annasServer = startServer("anna.db");
    const std::string bensServer = startServer("ben.db");
    EXPECT_THAT(annasServer, StartsWith("http://127.0.0.1:"));
    EXPECT_EQ(startServer("anna.db"), annasServer);
    EXPECT_THAT(bensServer, StartsWith("http://127.0.0.1:"));
    EXPECT_NE(bensServer, annasServer);

    endGames();
    waitForEndOfServers();  // never returns if a server doesn't end
  }
}

TEST_F(ServerTest, ClientsGetThePublicAddressIfThereIsOne) {
  const std::string publicAddress = "https://play.example/morvane";
  restartServer({.publicAddress = publicAddress, .port = 0});
  EXPECT_EQ(server->address(), publicAddress);

  EXPECT_THROW(restartServer({.publicAddress = "http://play.example", .port = 0}), std::runtime_error)
      << "clients need https";
}

TEST_F(ServerTest, ClientsOnThisMachineCanUseAServerForAllNetworks) {
  restartServer({.address = "0.0.0.0", .port = 0});
  EXPECT_THAT(server->address(), StartsWith("http://127.0.0.1:"));
  EXPECT_TRUE(logIn("anna").isLoggedIn);
}

struct PicturesTest : ServerTest {
  // Pictures may come from one folder of faces.example, and from all of pics.net.
  const server::Rules rules =
      rulesWith(R"({"rules": {"pictures": {"server": "https://faces.example/p/", "hosts": ["pics.net"]}}})");
  server::Pictures pictures{rules, log};

  PicturesTest() { pictures.server = "http://127.0.0.1:7780"; }
};

// Clients load pictures from their hosts, so the owner of an unknown host could see who plays the game.
TEST_F(PicturesTest, PicturesFromUnknownHostsAreHidden) {
  for (const char* known :
       {"default://elf.png", "http://127.0.0.1:7780/images/1.jpg", "https://faces.example/p/1.jpg",
        "https://pics.net/1", "http://a.b.PICS.net:80/1?type=normal"}) {
    EXPECT_EQ(pictures.allowedOrDefault(known), known);
  }

  const std::pair<const char*, const char*> hidden[] = {
      {"", "no address"},
      {"?", "this means no picture"},
      {"file:///etc/passwd", "a file"},
      {"default://../x", "a file outside of the game's pictures"},
      {"http://192.168.0.1/", "another machine"},
      {"http://127.0.0.1:77801/", "another port"},
      {"https://faces.example/q", "another folder"},
      {"https://faces.example.evil.net/p/", "a subdomain of evil.net"},
      {"https://pics.net.evil.net/", "a subdomain of evil.net"},
      {"https://evilpics.net/", "not a subdomain of pics.net"},
      {"http://127.0.0.1:7780@evil.net/", "the host follows the @"},
      {"https://pics.net@evil.net/", "the host follows the @"},
      {R"(https://pics.net\@evil.net/)", "the host follows the @"},
      {"https://evil.net#@pics.net/", "the host ends before the #"},
      {"https://evil.net?.pics.net/", "the host ends before the ?"},
      {"https://evil.net%2f.pics.net/", "an encoded slash"},
      {"https:///evil.net/.pics.net", "a third slash"},
      {"https://evil.net/\n.pics.net", "a line break"}};
  for (const auto& [address, reason] : hidden) {
    EXPECT_EQ(pictures.allowedOrDefault(address), "?") << address << ": " << reason;
  }
}

// Some programs would load this picture from evil.net. The game's clients load it from pics.net.
TEST_F(PicturesTest, HostOfAPictureIsTheOneThatClientsFind) {
  const std::string address = R"(https://evil.net\@pics.net/1)";
  EXPECT_EQ(pictures.allowedOrDefault(address), address);
}

TEST_F(PicturesTest, EachUnknownHostOfPicturesIsLoggedOnce) {
  for (const char* address : {"https://evil.net/1", "https://other.net/1", "https://evil.net/2"}) {
    pictures.allowedOrDefault(address);
  }
  EXPECT_THAT(serverLog, ElementsAre(HasSubstr("\"evil.net\""), HasSubstr("\"other.net\"")));
}

struct PatientClockTest : testing::Test {
  runtime::ManualClock system;
  runtime::Log log;
  server::PatientClock clock{system, log};
  const double start = clock.unixTime();
  static constexpr double day = 864e5;  // milliseconds

  PatientClockTest() {
    log.sink = [](const auto&) {};
  }
  // Changes the date without any time passing.
  void moveSystemClock(double milliseconds) { system.startedAt += milliseconds; }
  void letSecondsPass(int seconds) {
    for (int i = 0; i < seconds; ++i) {
      system.advance(1000);
      clock.followSystemClock();
    }
  }
  // How much the server's clock has advanced since the start
  double shownMilliseconds() { return std::round(clock.unixTime() - start); }
  double shownSeconds() { return std::round(shownMilliseconds() / 1000); }
};

TEST_F(PatientClockTest, ServerIgnoresJumpsOfTheSystemClockThatLastAFewSeconds) {
  moveSystemClock(40 * day);
  letSecondsPass(5);
  EXPECT_EQ(shownSeconds(), 5);

  moveSystemClock(-40 * day);  // the clock is right again
  letSecondsPass(600);
  EXPECT_EQ(shownSeconds(), 5 + 600);
}

TEST_F(PatientClockTest, ServerFollowsSmallCorrectionsOfTheSystemClockAtOnce) {
  letSecondsPass(600);
  moveSystemClock(300);  // milliseconds, as time servers correct it
  clock.followSystemClock();
  EXPECT_EQ(shownMilliseconds(), 600000 + 300);
}

TEST_F(PatientClockTest, ServerFollowsAJumpOfTheSystemClockAfterTenMinutes) {
  moveSystemClock(-day);
  letSecondsPass(5);
  moveSystemClock(day);  // the clock is right again, so the ten minutes haven't begun yet
  letSecondsPass(595);

  moveSystemClock(-day);
  letSecondsPass(590);
  EXPECT_EQ(shownSeconds(), 600 + 590) << "the jump hasn't lasted for ten minutes yet";
  letSecondsPass(20);
  const int secondsInDay = 86400;
  EXPECT_EQ(shownSeconds(), 600 + 590 + 20 - secondsInDay);
}

struct ReplaysTest : ServerTest {
  static constexpr double week = 7 * 864e5;  // milliseconds

  std::vector<std::string> savedDuels() {
    return server->database().idsAfter(Table::duels, /*id=*/"", /*amount=*/9);
  }
  void saveDuelOfSize(const std::string& id, const char* opponent, std::size_t bytes) {
    const Record duel = {
        {"creation", clock->unixTime()}, {"player2", opponent}, {"log", std::string(bytes, 'x')}};
    server->game().runTransaction([&] { server->game().replays.keep(id, duel); });
  }
  void saveDuelFrom(const std::string& id, double unixTime) {
    server->database().save(Table::duels, id, {{"creation", unixTime}});
  }
  // The chat tells everybody that Anna has beaten Ben, and offers to watch this duel.
  void offerDuelInChat(const std::string& id) {
    logIn("anna");
    const Record ben = "se@ben", bensName = "Ben", gameplayVersion = 20;
    server->game().runTransaction([&] {
      const server::Player& anna = server->game().player("se@anna");
      server->game().chat.publishNews(anna, lobby::ChatMessage::TYPE_ARENAVICTORY,
                                      {ben, bensName, gameplayVersion, id});
    });
  }
};

// There is room for three duels. The oldest ones against bots are deleted first, then the oldest others.
TEST_F(ReplaysTest, SizeOfSavedDuelsIsLimited) {
  const server::Rules rules = rulesWith(R"({"rules": {"database": {"replay_mb": 1}}})");
  restartServer({.port = 0}, rules);
  const auto saveDuel = [&](const char* id, const char* opponent) {
    skipTime(1s);
    saveDuelOfSize(id, opponent, /*bytes=*/300000);
  };
  const char *bot = "ai", *player = "se@otto";
  saveDuel("d1", player);
  saveDuel("d3", bot);  // before d2, since the age should count, and not the id
  saveDuel("d2", bot);
  saveDuel("d4", player);
  EXPECT_THAT(savedDuels(), ElementsAre("d1", "d2", "d4")) << "d3 is the oldest duel against a bot";

  saveDuel("d5", player);
  saveDuel("d6", player);
  EXPECT_THAT(savedDuels(), ElementsAre("d4", "d5", "d6"));
}

// Duels are deleted after four weeks. The server checks three of them at a time, in the order of their ids.
TEST_F(ReplaysTest, OldDuelsAreDeletedUnlessTheChatLinksToThem) {
  offerDuelInChat("offered");
  const double now = clock->unixTime();
  for (const char* id : {"d1", "d2", "d3", "offered", "z"}) saveDuelFrom(id, now - 5 * week);
  saveDuelFrom("new", now - 3 * week);

  for (int i = 0; i < 4; ++i) {  // more than enough for these six duels
    server->game().runTransaction([&] { server->game().replays.forgetOldDuels(); });
  }
  EXPECT_THAT(savedDuels(), ElementsAre("new", "offered"));
}

// Connects to a server on this machine, and returns the socket.
static int connectTo(const server::HttpServer& server) {
  const int client = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(server.port());
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  EXPECT_EQ(connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  return client;
}
static void sendText(int client, const std::string& text) {
  const ssize_t sentBytes = send(client, text.data(), text.size(), MSG_NOSIGNAL);
  EXPECT_EQ(sentBytes, static_cast<ssize_t>(text.size()));
}
static constexpr char completeRequest[] = "GET / HTTP/1.1\r\nHost: here\r\n\r\n";

// Clients that never complete their requests could otherwise use up the limit of connections. They have ten
// seconds after the connection or the previous request.
TEST(HttpServer, IncompleteRequestsTimeOut) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  server::HttpServer server(
      "127.0.0.1", /*port=*/0, [](const auto& exchange) { exchange->answer("fine"); }, clock);
  const int client = connectTo(server);
  const auto letSecondsPass = [&](int seconds) {
    for (int i = 0; i < seconds; ++i) {
      server.turn(/*milliseconds=*/1);
      clock->advance(1000);
    }
    for (int i = 0; i < 3; ++i) server.turn(1);  // the server closes a connection over several turns
  };
  const auto isOpen = [&] {
    char nextByte;
    const ssize_t readBytes = recv(client, &nextByte, 1, MSG_DONTWAIT | MSG_PEEK);
    return readBytes != 0;  // -1 if nothing has arrived, and 0 only if the connection is closed
  };

  letSecondsPass(8);
  sendText(client, completeRequest);
  letSecondsPass(8);
  char answer[1000];
  EXPECT_GT(recv(client, answer, sizeof answer, 0), 0);
  EXPECT_TRUE(isOpen()) << "8 seconds after a complete request, and 16 after the connection";

  sendText(client, "GET / HTTP/1.1\r\n");  // the beginning of the next request
  letSecondsPass(1);
  EXPECT_TRUE(isOpen()) << "9 seconds after the complete request";
  sendText(client, "H");  // another letter shouldn't prolong the time
  letSecondsPass(4);
  EXPECT_FALSE(isOpen()) << "13 seconds after the complete request";
  close(client);
}

// Requests can only be served in a fair order once their connections are accepted.
TEST(HttpServer, AllWaitingConnectionsAreAccepted) {
  int requests = 0;
  server::HttpServer server("127.0.0.1", /*port=*/0, [&](const auto& exchange) {
    ++requests;
    exchange->answer("fine");
  });
  std::vector<int> clients;
  for (int i = 0; i < 300; ++i) {
    clients.push_back(connectTo(server));
    sendText(clients.back(), completeRequest);
  }

  server.turn(0);
  EXPECT_EQ(requests, 300);
  for (const int client : clients) close(client);
}

// A web server on this machine forwards the requests of all players over its own connections. Each address
// can have 2000 requests at the same time.
TEST(HttpServer, AnsweredRequestsDontCountTowardsTheLimitOfAnAddress) {
  int requests = 0;
  server::HttpServer server("127.0.0.1", /*port=*/0, [&](const auto& exchange) {
    ++requests;
    exchange->answer("fine");
  });
  const int webServer = connectTo(server);
  for (int i = 0; i < 2001; ++i) {
    sendText(webServer, "GET / HTTP/1.1\r\nHost: here\r\nX-Forwarded-For: 192.0.2.7\r\n\r\n");
    server.turn(0);
    char answer[1000];
    recv(webServer, answer, sizeof answer, MSG_DONTWAIT);  // makes room for the next one
  }
  EXPECT_EQ(requests, 2001);
  close(webServer);
}

// Otherwise, strangers could fill the memory with such requests.
TEST(HttpServer, RequestsAreForgottenIfTheirClientsDisconnectBeforeTheAnswer) {
  std::vector<server::HttpServer::ExchangePtr> requests;
  server::HttpServer server("127.0.0.1", /*port=*/0,
                            [&](const auto& exchange) { requests.push_back(exchange); });
  std::vector<int> clients;
  for (int i = 0; i < 3; ++i) {
    clients.push_back(connectTo(server));
    sendText(clients.back(), completeRequest);
  }
  for (int i = 0; i < 3; ++i) server.turn(1);
  ASSERT_EQ(requests.size(), 3u);

  for (const int client : clients) close(client);
  for (const auto& request : requests) request->answer("too late");
  for (int i = 0; i < 3; ++i) server.turn(1);
  for (const auto& request : requests)
    EXPECT_EQ(request.use_count(), 1) << "only the test should still hold it";
}

TEST_F(ServerTest, GarbledRequestsChangeNothing) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  const Record before = savedUser("anna");

  // Requests that aren't valid lists of messages
  const std::string deep(100000, '['), huge(2 << 20, ' ');
  const std::string deepLogin = R"([{"channel":"/meta/handshake","ext":{"authentication":)" + deep;
  const std::string invalidUtf8 = "[{\"id\":\"\xff\"}]";
  post("");
  for (const char* body : {"nonsense", "{}", "[[]]", R"([1,null,"x",{"channel":{}}])"}) post(body);
  for (const std::string& body : {deep, huge, deepLogin, invalidUtf8}) post(body);

  // Requests of the game in which all fields have the same odd value
  const char* requests[] = {"deck.save",
                            "matchmaker.enqueue",
                            "personal_data.update",
                            "time.sync",
                            "misc: consume_quest_reward",
                            "misc: finalize_tutorial",
                            "misc: exit_dungeon",
                            "portal: challenge_result",
                            "worldmap: commit_queue",
                            "worldmap: consume_encounter",
                            "duel: turn",
                            "duel: fetch_results",
                            "duel: endgame_check"};
  const char* fields[] = {
      "deck_preset1", "curr_deck_preset", "v",     "maps_list",  "bot",   "id",   "sku_id",
      "steps_done",   "challenge_idx",    "queue", "expts_used", "index", "cell", "uuid",
      "extra",        "signature"};
  const Record values[] = {nullptr,    true,    -1,         1e300, "x", Record::array({1}),
                           {{"a", 1}}, "1;2;3", 4294967295u};
  for (const char* request : requests) {
    for (const Record& value : values) {
      Record data;
      for (const char* field : fields) data[field] = value;
      anna.request(request, data);
    }
  }

  EXPECT_FALSE(isRejected(reportPracticeVictory(otto))) << "other players should be able to continue";
  EXPECT_EQ(savedUser("anna"), before);
}
