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
#include "runtime/bytes.h"
#include "runtime/text.h"
#include "server/patient_clock.h"
#include "server/pictures.h"
#include "tests/port.h"

using testing::Contains, testing::HasSubstr, testing::IsEmpty;

struct ServerTest : GameFixture {
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("morvane" + std::to_string(getpid()));
  ServerTest() {
    std::filesystem::remove_all(folder);  // left over if an earlier run was killed
    std::filesystem::create_directories(folder);
  }
  ~ServerTest() override {
    stopServer();
    std::filesystem::remove_all(folder);
  }

  // Sends a plain request, and returns the body of the answer.
  std::string post(const std::string& body, const std::string& path = "/pavlyte_release/bayeux/",
                   const std::vector<std::string>& origins = {}) {
    runtime::HttpHeaders headers;
    for (const std::string& origin : origins) headers.emplace("X-Forwarded-For", origin);
    runtime::Application application({.clock = clock});
    runtime::HttpClient http(application);
    std::optional<std::string> answer;
    const auto call = http.send(
        {.url = server->address() + path, .method = "POST", .headers = headers, .body = body},
        [&](const runtime::HttpAnswer& given) { answer = given.error.empty() ? given.body : "broken"; });
    runUntil([&] {
      application.turn();
      return answer.has_value();
    });
    return answer.value_or("nothing");
  }

  // Sends a login without a client. `forwardedFor` are the addresses that web servers have added to it.
  bool isLoginAccepted(const Record& authentication, const std::vector<std::string>& forwardedFor = {}) {
    const Record login = {{"channel", "/meta/handshake"}, {"ext", {{"authentication", authentication}}}};
    const std::string answer = post(Record::array({login}).dump(), "/pavlyte_release/bayeux/", forwardedFor);
    return runtime::parse(answer)[0]["successful"] == true;
  }
};

TEST_F(ServerTest, PlayersSurviveARestartOfTheServer) {
  const Port port;
  const server::GameServer::Options options{.port = port.number, .database = (folder / "server.db").string()};
  restartServer(options);
  Client& anna = logIn("anna");
  const Record paid = anna.request("misc: practice_reward");
  restartServer(options);
  // The client reconnects by itself, and logs in again. Until then, it can't send requests.
  Record answer;
  for (int i = 0; i < 100 && answer.is_null(); ++i) {
    letTimePass(250ms);
    if (anna.link.enqueueRequest("time.sync", {}, [](const auto&) {}).sent())
      answer = anna.request("misc: practice_reward");
  }
  EXPECT_EQ(answer["softcurrency"], paid["softcurrency"].get<int>() + answer["softcurrency_gain"].get<int>())
      << "the coins from before the restart are lost";

  // A victory takes at least 15 s, so the server rewards at most 20 for the last five minutes. Two of them
  // were rewarded above.
  int moreRewards = 0;
  while (!isRejected(anna.request("misc: practice_reward"))) ++moreRewards;
  EXPECT_LT(moreRewards, 20) << "the server should remember the rewards from before the restart";
  letTimePass(15s);
  EXPECT_FALSE(isRejected(anna.request("misc: practice_reward")));
}

TEST_F(ServerTest, DamagedDatabaseIsNeitherUsedNorReplaced) {
  const server::GameServer::Options options{.port = 0, .database = (folder / "server.db").string()};
  restartServer(options);
  stopServer();
  std::ofstream(folder / "server.db", std::ios::in | std::ios::binary)
      .write(std::string(5000, 'x').data(), 5000);
  try {
    restartServer(options);
    ADD_FAILURE() << "a damaged database was accepted";
  } catch (const std::runtime_error& error) {
    EXPECT_THAT(error.what(), HasSubstr("server.db"));
  }
  EXPECT_GT(std::filesystem::file_size(folder / "server.db"), 5000u);
}

TEST_F(ServerTest, LoginNeedsThePlayersKey) {
  Client& first = logIn("anna", {{"key", "her own"}});
  EXPECT_EQ(logIn("anna", {{"key", "guess"}}).loginError, "wrong_key");
  EXPECT_EQ(logIn("anna").loginError, "wrong_key");
  EXPECT_EQ(logIn("a;b").loginError, "invalid_player");
  EXPECT_THAT(first.messages, IsEmpty()) << "rejected logins shouldn't disturb the player";
  EXPECT_TRUE(logIn("anna", {{"key", "her own"}}).isLoggedIn);

  // Neither the log nor the database contains the key.
  for (const std::string& line : serverLog) EXPECT_THAT(line, testing::Not(HasSubstr("her own")));
  EXPECT_THAT(savedPlayer("anna").dump(), testing::Not(HasSubstr("her own")));
}

TEST_F(ServerTest, ClientsWithAnUnknownSessionHaveToLogInAgain) {
  const std::string answer = post(R"([{"channel":"/meta/connect","clientId":"c1"}])");
  EXPECT_THAT(answer, HasSubstr("\"reconnect\":\"handshake\""));
}

TEST_F(ServerTest, NewLoginEndsThePlayersPreviousSession) {
  Client& first = logIn("anna", {{"key", "her own"}});
  Client& second = logIn("anna", {{"key", "her own"}});
  deliverMessages();
  EXPECT_FALSE(first.takeMessage("session.conflict").is_null());
  EXPECT_FALSE(isRejected(second.request("misc: practice_reward")));
  EXPECT_THAT(second.messages, IsEmpty());
  EXPECT_TRUE(logIn("anna", {{"key", "her own"}}).isLoggedIn);
  EXPECT_FALSE(second.takeMessage("session.conflict").is_null());
}

// Requests from other machines may arrive through a web server on this one. Some web servers add their header
// after one that the client has sent.
TEST_F(ServerTest, SuperuserWithoutAKeyCanLogInOnlyFromThisMachine) {
  restartServerWithPlayersLike("keeper");  // a superuser
  const auto logIn = [&](const char* key, const std::vector<std::string>& forwardedFor) {
    return isLoginAccepted({{"pid", "se"}, {"uid", "anna"}, {"auth", {{"key", key}}}}, forwardedFor);
  };
  EXPECT_FALSE(logIn("guess", {"192.0.2.7"}));
  EXPECT_FALSE(logIn("guess", {"127.0.0.1"}));
  EXPECT_FALSE(logIn("guess", {"", "192.0.2.7"}));
  EXPECT_TRUE(logIn("her own", {}))
      << "the first key from this machine is accepted, and required from now on";
  EXPECT_TRUE(logIn("her own", {"192.0.2.7"}));
  EXPECT_FALSE(logIn("guess", {}));
}

// The ids of these players are public, and they use several devices. So a device's key can't identify them.
TEST_F(ServerTest, LoginWithASocialNetworkNeedsTheNetworksSignature) {
  const std::string secret = rules().value("rules.network_secret");
  const auto logIn = [&](const std::string& platform, const Record& proof) {
    return isLoginAccepted({{"pid", platform}, {"uid", "1001"}, {"auth", proof}});
  };
  for (const char* platform : {"fb", "vk", "ga", "sm", "fb_dev"}) {
    const std::string player = std::string(platform) + "@1001";
    const Record noProof, deviceKey = {{"key", "first"}}, empty = "", guess = "guess",
                          signatureOfOther = runtime::signature(platform + std::string("@1002"), secret);
    for (const Record& proof : {noProof, deviceKey, empty, guess, signatureOfOther}) {
      EXPECT_FALSE(logIn(platform, proof)) << platform << proof;
    }
    EXPECT_FALSE(server->database.find(server::Database::Table::players, player))
        << "a rejected login has created a player";
    for (int device = 0; device < 2; ++device) {
      EXPECT_TRUE(logIn(platform, runtime::signature(player, secret))) << platform;
    }
  }

  const server::Rules rulesWithoutSecret(applicationFolder() / "assets");
  restartServer({.port = 0}, rulesWithoutSecret);
  EXPECT_FALSE(logIn("fb", runtime::signature("fb@1001", "")));
  EXPECT_THAT(serverLog, Contains(HasSubstr("rules.network_secret is missing")));
}

// Each origin can create 60 players a minute.
TEST_F(ServerTest, NewPlayersFromOneOriginAreLimited) {
  int lastPlayer = 0;
  const auto playersCreatedBy = [&](const std::string& forwardedFor) {
    int created = 0;
    for (int i = 0; i < 70; ++i) {
      const std::string newPlayer = "n" + std::to_string(++lastPlayer);
      created += isLoginAccepted({{"pid", "se"}, {"uid", newPlayer}}, {forwardedFor});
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

TEST_F(ServerTest, FailedLoginsAreRetriedAfterADelay) {
  const int damagedRecord = 5;  // each login fails, and writes a line to the log
  server->database.save(server::Database::Table::players, "se@anna", damagedRecord);
  startLogin("anna");
  deliverMessages();
  letTimePass(5s);
  EXPECT_THAT(serverLog, testing::SizeIs(testing::AllOf(testing::Ge(2), testing::Le(6))));
}

TEST_F(ServerTest, UnknownRequestsAreRejectedAndLogged) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(anna.request("raid: find")));
  EXPECT_THAT(serverLog, Contains(HasSubstr("raid: find")));

  // "x" is neither a public chat room nor that of the player's clan.
  std::optional<bool> wasPublished;
  anna.link.serverPublish("/chat/x/say", {{"text", "hi"}},
                          [&](const runtime::RecordPtr& answer) { wasPublished = answer != nullptr; });
  ASSERT_TRUE(runUntil([&] { return wasPublished.has_value(); }));
  EXPECT_FALSE(*wasPublished);
  const auto room = anna.link.subscribeChannel("/chat/x", [](const Record&) { ADD_FAILURE(); });
  EXPECT_FALSE(isRejected(anna.request("time.sync"))) << "the player should stay logged in";
}

TEST_F(ServerTest, ThousandLoginsInOneRequestAreRejected) {
  std::string logins = "[";
  for (int i = 0; i < 1000; ++i) {
    logins += R"({"channel":"/meta/handshake","ext":{"authentication":{"pid":"se","uid":"a)" +
              std::to_string(i) + "\"}}},";
  }
  logins.back() = ']';
  EXPECT_EQ(post(logins), "[]");
  EXPECT_FALSE(server->sessions.online("se@a0"));
}

// The player's client has stopped fetching messages. It loses its session once 8 MB are waiting for it.
TEST_F(ServerTest, UnfetchedMessagesAreLimited) {
  const auto news = logIn("anna").link.subscribeChannel("/arena/newoffers", [](const Record&) {});
  deliverMessages();
  const Record megabyte = {{"text", std::string(1 << 20, 'x')}};
  const auto repeat100Times = [&](const std::function<void()>& send) {
    for (int i = 0; i < 100; ++i) send(), server->sessions.flush();
  };
  repeat100Times([&] { server->sessions.publish("/arena/newoffers", megabyte); });
  EXPECT_TRUE(server->sessions.online("se@anna")) << "news by others mustn't end her session";
  repeat100Times([&] { server->sessions.push("se@anna", megabyte); });
  EXPECT_FALSE(server->sessions.online("se@anna"));
}

struct Work {
  double milliseconds;  // of each part
  int parts = 1;
  std::string address = "";  // of the client
};
struct WaitingLineTest : testing::Test {
  runtime::ManualClock clock;
  server::WaitingLine line{clock};
  std::string served;

  // Without an account, the request is a login.
  void addRequest(const std::string& account, const Work& work) {
    line.add({account, work.address}, [=, this, left = work.parts]() mutable {
      served += account.empty() ? "?" : account;
      const std::clock_t end =
          std::clock() + static_cast<std::clock_t>(work.milliseconds * CLOCKS_PER_SEC / 1000);
      while (std::clock() < end)
        ;
      return --left > 0;
    });
  }
  // Returns the accounts in the order in which their parts were served, with "?" for logins.
  std::string serveAll() {
    served.clear();
    while (!line.isEmpty()) line.serve();
    return served;
  }
};

// The share doesn't depend on how many connections an account uses, or how much it requests at once.
// Accounts that have used the least time are served first, unless others have waited for long. `serveAll`
// returns the account of each part that was served.
TEST_F(WaitingLineTest, AllAccountsGetTheSameShareOfTheServer) {
  for (int i = 0; i < 2; ++i) addRequest("v", {.milliseconds = 20, .parts = 2});
  line.serve();
  EXPECT_EQ(served, "v") << "no request could be added meanwhile";
  for (int i = 0; i < 3; ++i) addRequest("a", {.milliseconds = 2});
  addRequest("w", {.milliseconds = 30, .parts = 2});
  // Before these parts, their accounts had used 0, 0, 2, 4, 20, 30, 40 and 60 ms.
  EXPECT_EQ(serveAll(), "awaavwvv") << "a's three cost less than one of the others";

  // Pauses between requests give no advantage either. Nor does a long request from a minute ago: only one of
  // its parts has waited since then.
  clock.advance(60e3);
  addRequest("v", {.milliseconds = 20, .parts = 9});
  line.serve();
  clock.advance(60e3);
  for (const char* account : {"v", "w", "l"}) addRequest(account, {.milliseconds = 2});
  EXPECT_EQ(serveAll().substr(0, 3), "vlw") << "l hasn't requested anything before";
}

// Otherwise a player could create an account for each request. `serveAll` returns the accounts in the order
// in which they were served, with "?" for a login, which has no account yet.
TEST_F(WaitingLineTest, NewAccountsAtABusyAddressAreServedLater) {
  for (const char* account : {"b", "c", "d"}) addRequest(account, {.milliseconds = 20, .address = "busy"});
  serveAll();
  addRequest("e", {.milliseconds = 2, .address = "busy"});
  addRequest("b", {.milliseconds = 2, .address = "busy"});
  addRequest("l", {.milliseconds = 2, .address = "another"});
  addRequest("", {.milliseconds = 2, .address = "busy"});
  EXPECT_EQ(serveAll(), "le?b") << "e has the same address as b, but no costs of its own";
  addRequest("", {.milliseconds = 20, .parts = 3, .address = "busy"});
  serveAll();
  addRequest("", {.milliseconds = 2, .address = "busy"});
  addRequest("e", {.milliseconds = 2, .address = "busy"});
  EXPECT_EQ(serveAll(), "e?") << "logins come last";
  clock.advance(600e3);
  addRequest("b", {.milliseconds = 2, .address = "busy"});
  addRequest("m", {.milliseconds = 2, .address = "busy"});
  addRequest("n", {.milliseconds = 2, .address = "another"});
  EXPECT_EQ(serveAll(), "mnb") << "costs of an address decay quickly, since thousands may share it";
}

// Each client can cause 20 kB of log lines in an hour.
TEST_F(ServerTest, RejectedRequestsDontFillTheLog) {
  // Empty lists are rejected. The log names their lengths, which vary so that its lines do, too.
  for (int i = 0; i < 1000; ++i) post("[" + std::string(i % 10, ' ') + "]");
  EXPECT_LT(serverLog.size(), 400u);
  EXPECT_EQ(serverLog.back(), "Log limit reached; no more lines this hour about this machine");
  EXPECT_TRUE(logIn("anna").isLoggedIn);
  skipTime(1h);
  server->turn(0);
  EXPECT_THAT(serverLog.back(),
              HasSubstr("lines were omitted, the last one: Rejected a request from this machine"));
  post("[]");
  EXPECT_THAT(serverLog.back(), testing::StartsWith("Rejected a request from this machine, 2 bytes"));
}

// Each of these requests could block the server for seconds if it was parsed, and anybody can send them
// without a login.
TEST_F(ServerTest, ExpensiveJsonIsRejectedBeforeParsing) {
  std::string manyRecords = "[", manyKeys = "[{";
  const std::string nestedLists(200, '[');
  while (manyRecords.size() < 250000) manyRecords += "{},";
  for (int i = 0; manyKeys.size() < 250000; ++i) manyKeys += "\"" + std::to_string(i) + "\":0,";
  manyRecords += "{}]";
  manyKeys += "\"last\":0}]";
  for (const auto& [request, fault] :
       {std::pair(manyRecords, "too many values"), std::pair(manyKeys, "too many values"),
        std::pair(nestedLists, "too deeply")}) {
    EXPECT_EQ(post(request), "[]");
    EXPECT_THAT(serverLog.back(), HasSubstr(fault));
  }

  // The following requests are parsed, and add nothing to the three lines in the log.
  std::string friends = R"([{"channel":"/do","data":[0)";
  for (int i = 0; i < 4000; ++i) friends += ",\"765611980000\"";
  post(friends + "]}]");
  EXPECT_EQ(serverLog.size(), 3u) << "lists may be long";
  post(R"([{"channel":"/meta/connect","id":"\"[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[[["}])");
  EXPECT_THAT(serverLog.back(), HasSubstr("too deeply"));
  EXPECT_EQ(serverLog.size(), 3u) << "brackets within strings don't count";
}

// All messages together may take 128 MB. Here, 7 MB are waiting for each of 20 players.
TEST_F(ServerTest, ClientsWithTheMostUnfetchedMessagesAreDisconnected) {
  constexpr int most = 7 << 20, players = 20;
  const auto name = [](int i) { return "greedy" + std::to_string(i); };
  for (int i = 0; i < players; ++i) logIn(name(i));
  for (int i = 0; i < players; ++i) {
    server->sessions.push("se@" + name(i), {{"text", std::string(most - i, 'x')}});
  }
  server->sessions.flush();
  EXPECT_FALSE(server->sessions.online("se@" + name(0))) << "the client with the most pending messages";
  EXPECT_TRUE(server->sessions.online("se@" + name(players - 1)));
}

TEST_F(ServerTest, ClientsSendRequestsWithTheContentTypeJson) {
  std::set<std::string> types;
  server->sessions.sendAnswer = [&](const auto& exchange, std::string answer) {
    types.insert(exchange->header("Content-Type"));
    exchange->answer(std::move(answer));
  };
  EXPECT_FALSE(isRejected(logIn("anna").request("time.sync")));
  EXPECT_THAT(types, testing::ElementsAre("application/json"));
}

TEST_F(ServerTest, RequestsSucceedAgainAfterTheDatabaseWasLockedOrFull) {
  const std::string file = (folder / "server.db").string();
  restartServer({.port = 0, .database = file});
  Client& anna = logIn("anna");
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(file.c_str(), &other), SQLITE_OK);
  const auto run = [&](const char* command) {
    return sqlite3_exec(other, command, nullptr, nullptr, nullptr);
  };

  // Another program locks the file for a moment.
  ASSERT_EQ(run("BEGIN IMMEDIATE"), SQLITE_OK);
  std::thread release([&] {
    usleep(200000);
    run("COMMIT");
  });
  EXPECT_FALSE(isRejected(anna.request("misc: practice_reward")));
  release.join();

  // The disk is full, which ends a transaction by itself.
  ASSERT_EQ(run("CREATE TRIGGER full BEFORE INSERT ON players "
                "BEGIN SELECT RAISE(ROLLBACK, 'the disk is full'); END"),
            SQLITE_OK);
  EXPECT_FALSE(isRejected(anna.request("time.sync"))) << "this request writes nothing";
  letTimePass(15s);
  EXPECT_TRUE(isRejected(anna.request("misc: practice_reward")));
  EXPECT_THAT(serverLog.back(), HasSubstr("the disk is full"));
  ASSERT_EQ(run("DROP TRIGGER full"), SQLITE_OK);
  EXPECT_FALSE(isRejected(anna.request("misc: practice_reward")));
  sqlite3_close(other);
}

TEST_F(ServerTest, DatabasesOfOtherProgramsAreRejected) {
  const std::string file = (folder / "other.db").string();
  const std::pair<const char*, const char*> changes[] = {
      {"PRAGMA user_version = 99", "newer game server"},
      {"PRAGMA user_version = 0; DROP TABLE players; CREATE TABLE players (name TEXT)",
       "isn't a database of a game server"}};
  for (const auto& [change, fault] : changes) {
    server::Database{file};
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(file.c_str(), &other), SQLITE_OK);
    ASSERT_EQ(sqlite3_exec(other, change, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(other);
    try {
      server::Database{file};
      ADD_FAILURE() << change;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), testing::AllOf(HasSubstr("other.db"), HasSubstr(fault)));
    }
    std::filesystem::remove(file);
  }
}

// This includes players of older databases, which have no table of ratings. Players without a valid rating
// are found as if it was 0.
TEST_F(ServerTest, PlayersAreFoundByTheirRating) {
  const std::string file = (folder / "old.db").string();
  sqlite3* old = nullptr;
  ASSERT_EQ(sqlite3_open(file.c_str(), &old), SQLITE_OK);
  ASSERT_EQ(sqlite3_exec(
                old,
                "CREATE TABLE players (id TEXT PRIMARY KEY, record TEXT);"
                "INSERT INTO players VALUES ('new', '{\"user\":{}}'), ('good', '{\"user\":{\"rating\":90}}'),"
                " ('best', '{\"user\":{\"rating\":900}}'), ('odd', '5'), ('broken', '{');"
                "PRAGMA user_version = 1",
                nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(old);
  using Table = server::Database::Table;
  const auto setRatingOfGood = [](server::Database& database, int rating) {
    database.runTransaction([&] { database.save(Table::players, "good", {{"user", {{"rating", rating}}}}); });
  };
  const auto found = [](server::Database& database, std::uint32_t least, std::uint32_t most) {
    std::vector<std::string> ids = database.playersRated(least, most, 9);
    std::ranges::sort(ids);
    return runtime::join(ids, " ");
  };
  {
    server::Database database(file);
    EXPECT_EQ(found(database, 0, 100), "broken good new odd");
    setRatingOfGood(database, 101);
    EXPECT_EQ(found(database, 0, 100), "broken new odd");
  }
  server::Database database(file);
  EXPECT_EQ(found(database, 101, 900), "best good");
  setRatingOfGood(database, 0);
  EXPECT_EQ(found(database, 0, 0), "broken good new odd");
}

TEST(Database, PlayersWithARatingAreChosenAtRandom) {
  server::Database database(":memory:");
  constexpr std::uint32_t frequentRating = 5000, rareRating = 7000;  // of 900 and of 100 players
  database.runTransaction([&] {
    for (int i = 0; i < 1000; ++i) {
      const std::uint32_t rating = i % 10 == 0 ? rareRating : frequentRating;
      database.save(server::Database::Table::players, std::to_string(i), {{"user", {{"rating", rating}}}});
    }
  });
  for (const std::uint32_t rating : {frequentRating, rareRating}) {
    std::set<std::string> allFound;
    for (int i = 0; i < 20; ++i) {
      const std::vector<std::string> found = database.playersRated(rating, rating + 9, 4);
      EXPECT_EQ(std::set(found.begin(), found.end()).size(), 4u) << "four different players";
      allFound.insert(found.begin(), found.end());
    }
    EXPECT_GT(allFound.size(), 30u) << "20 searches should find many different players";
  }
}

// The cache has room for all records, for some of them, or for none.
TEST(Database, DatabaseRecordsAreTheSameWithAnyCacheSize) {
  using Table = server::Database::Table;
  static constexpr const char* paths[] = {"name", "user.vip", "user.none", "none.at.all", "user.cards"};
  for (const std::size_t memory : {0, 30, 1000}) {
    server::Database database(":memory:");
    database.cacheSize = memory;
    const Record anna = {{"name", "Anna"}, {"user", {{"vip", true}, {"cards", {1, 2.5}}}}},
                 ben = {{"name", "Ben"}};
    database.runTransaction([&] {
      database.save(Table::players, "anna", anna);
      database.save(Table::players, "ben", ben);
    });
    EXPECT_THROW(database.runTransaction([&] {
      database.save(Table::players, "anna", ben);
      EXPECT_EQ(database.find(Table::players, "anna"), ben);
      database.remove(Table::players, "ben");
      EXPECT_EQ(database.find(Table::players, "ben"), std::nullopt);
      throw server::Refusal("no");
    }),
                 server::Refusal);
    EXPECT_EQ(database.values(Table::players, "anna", paths),
              Record({"Anna", true, nullptr, nullptr, {1, 2.5}}));
    EXPECT_EQ(database.find(Table::players, "anna"), anna);
    EXPECT_EQ(database.find(Table::players, "ben"), ben);
    EXPECT_EQ(database.values(Table::players, "nobody", paths), Record(5, nullptr));
  }
}

// ./run starts a server like this for each game: games with the same database share one, others have their
// own. Each server prints its address, and ends once no game holds a lock (flock) on the file after --while.
TEST_F(ServerTest, GamesWithTheSameDatabaseShareAServer) {
  const std::filesystem::path playing = folder / "playing";
  const int lock = open(playing.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  std::vector<std::unique_ptr<FILE, int (*)(FILE*)>> programs;
  const auto startFor = [&](const char* database) {
    const std::string command = (applicationFolder() / "game_server").string() + " --database " +
                                (folder / database).string() + " --while " + playing.string();
    programs.emplace_back(popen(command.c_str(), "r"), pclose);
    char line[256] = "";
    return std::string(fgets(line, sizeof line, programs.back().get()) ? line : "");
  };
  // On the second evening, the databases and the files with the servers' addresses exist already.
  for (int evening = 0; evening < 2; ++evening) {
    ASSERT_EQ(flock(lock, LOCK_SH), 0);
    const std::string annasServer = startFor("anna.db"), bensServer = startFor("ben.db");
    EXPECT_THAT(annasServer, testing::StartsWith("http://127.0.0.1:"));
    EXPECT_EQ(startFor("anna.db"), annasServer);
    EXPECT_THAT(bensServer, testing::StartsWith("http://127.0.0.1:"));
    EXPECT_NE(bensServer, annasServer);
    ASSERT_EQ(flock(lock, LOCK_UN), 0);
    programs.clear();  // waits until all have ended
  }
  close(lock);
}

// The program itself, started and stopped like a service; its output includes the log.
struct ServerProgram {
  explicit ServerProgram(const std::string& options)
      : output(popen(
            ("echo $$; exec " + (applicationFolder() / "game_server").string() + options + " 2>&1").c_str(),
            "r")),
        id(std::stoi(line())) {}
  std::string line() {
    char text[256] = "";
    return fgets(text, sizeof text, output) ? text : "";
  }
  // Waits for the program's end, after sending a signal unless it is 0. Returns the exit status.
  int end(int signal) {
    kill(id, signal);
    return pclose(output);
  }
  FILE* output;
  pid_t id;
};

TEST_F(ServerTest, StoppedServerLeavesASingleDatabaseFile) {
  const std::string file = (folder / "server.db").string();
  std::signal(SIGHUP, SIG_DFL);  // in case these tests were started by nohup, which ignores the signal
  for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
    const bool isNew = !std::filesystem::exists(file);
    ServerProgram program(" --port 0 --database " + file);
    std::string line = program.line();
    EXPECT_EQ(line.ends_with("begins a new database\n"), isNew);
    if (isNew) line = program.line();
    ASSERT_TRUE(line.starts_with("http")) << line;
    const std::string player = "player" + std::to_string(signal);
    Client client(*this, std::make_shared<runtime::SystemClock>(), line.substr(0, line.find('\n')), player);
    while (!client.isLoggedIn) {
      client.application.network.wait(10);
      client.application.turn();
    }
    EXPECT_EQ(program.end(signal), 0);
    EXPECT_FALSE(std::filesystem::exists(file + "-wal"));
    EXPECT_TRUE(server::Database(file).find(server::Database::Table::players, "se@" + player));
  }
}

// The web server in front of a public server only knows this port, so the server can't use a different one.
TEST_F(ServerTest, PublicServerFailsToStartIfItsPortIsInUse) {
  const std::string options = " --public https://play.example --database " + (folder / "server.db").string();
  std::unique_ptr<server::HttpServer> portUser;  // takes the default port, unless another program has it
  try {
    portUser = std::make_unique<server::HttpServer>("127.0.0.1", 7780, [](const auto&) {});
  } catch (const std::system_error&) {
  }
  ServerProgram blocked(options);
  std::string output = blocked.line();
  output += blocked.line();
  if (output.ends_with("https://play.example\n")) {
    EXPECT_FALSE(portUser) << "another program had the port, and has ended";
    EXPECT_EQ(blocked.end(SIGTERM), 0);
  } else {
    EXPECT_THAT(output, HasSubstr("127.0.0.1:7780: Address already in use"));
    EXPECT_NE(blocked.end(0), 0);
  }

  // With any other port, it starts, unless another server is using its database.
  ServerProgram running(options + " --port 0");
  EXPECT_EQ(running.line(), "https://play.example\n");
  ServerProgram sameDatabase(options + " --port 0");
  EXPECT_THAT(sameDatabase.line(), HasSubstr("is already in use by the server at https://play.example"));
  EXPECT_NE(sameDatabase.end(0), 0);
  EXPECT_EQ(running.end(SIGTERM), 0);
}

TEST_F(ServerTest, ClientsGetThePublicAddressIfThereIsOne) {
  const auto addressOf = [&](const std::string& address, const std::string& publicAddress) {
    restartServer({.address = address, .publicAddress = publicAddress, .port = 0});
    return server->address();
  };
  EXPECT_EQ(addressOf("127.0.0.1", "https://play.example/morvane"), "https://play.example/morvane");
  EXPECT_THROW(addressOf("127.0.0.1", "http://play.example"), std::runtime_error) << "clients need https";
  EXPECT_THAT(addressOf("0.0.0.0", ""), testing::StartsWith("http://127.0.0.1:"));
  EXPECT_TRUE(logIn("anna").isLoggedIn);
}

// Clients load pictures from their hosts, so the owner of an unknown host could see who plays the game. For
// them, the host of "https://one\\@two/" is "two", although other programs find a different one.
TEST_F(ServerTest, PicturesFromUnknownHostsAreHidden) {
  const std::filesystem::path file = folder / "rules.json";
  std::ofstream(file)
      << R"({"rules": {"pictures": {"server": "https://faces.example/p/", "hosts": ["pics.net"]}}})";
  const server::Rules rules(applicationFolder() / "assets", file);
  server::Pictures pictures(rules, log);
  pictures.server = "http://127.0.0.1:7780";
  for (const char* known :
       {"default://elf.png", "http://127.0.0.1:7780/images/1.jpg", "https://faces.example/p/1.jpg",
        "https://pics.net/1", "http://a.b.PICS.net:80/1?type=normal", "https://evil.net\\@pics.net/1"}) {
    EXPECT_EQ(pictures.allowedOrDefault(known), known);
  }
  for (const char* unknown :
       {"", "?", "file:///etc/passwd", "default://../x", "http://192.168.0.1/", "http://127.0.0.1:77801/",
        "http://127.0.0.1:7780@evil.net/", "https://faces.example/q", "https://faces.example.evil.net/p/",
        "https://evilpics.net/", "https://pics.net.evil.net/", "https://pics.net@evil.net/",
        "https://pics.net\\@evil.net/", "https://evil.net#@pics.net/", "https://evil.net?.pics.net/",
        "https://evil.net%2f.pics.net/", "https:///evil.net/.pics.net", "https://evil.net/\n.pics.net"}) {
    EXPECT_EQ(pictures.allowedOrDefault(unknown), "?") << unknown;
  }
  const auto namesEvilNet = [](const std::string& line) { return line.find("\"evil.net\"") != line.npos; };
  EXPECT_EQ(std::ranges::count_if(serverLog, namesEvilNet), 1) << "each host should be logged once";
}

// A jump of more than a second has to last for ten minutes. The expected seconds are the sum of all that have
// passed.
TEST(PatientClock, ServerFollowsOnlyLastingJumpsOfTheSystemClock) {
  runtime::ManualClock system;
  runtime::Log log;
  log.sink = [](const auto&) {};
  const server::PatientClock clock(system, log);
  const double day = 864e5, start = clock.unixTime();  // milliseconds
  // Lets this time pass, and returns how many seconds the server's clock has advanced since the start.
  const auto secondsShownAfter = [&](double seconds) {
    for (; seconds > 0; --seconds) system.advance(1000), clock.unixTime();
    return std::round((clock.unixTime() - start) / 1000);
  };
  system.startedAt += 40 * day;
  EXPECT_EQ(secondsShownAfter(5), 5) << "the jump is ignored at first";
  system.startedAt -= 40 * day;
  EXPECT_EQ(secondsShownAfter(595), 5 + 595);
  system.startedAt += 300;  // a small correction, as time servers make it
  EXPECT_EQ(std::round(clock.unixTime() - start), 600000 + 300) << "small corrections are followed at once";
  system.startedAt -= day + 300;  // a day behind, and without the correction
  EXPECT_EQ(secondsShownAfter(590), 600 + 590);
  EXPECT_EQ(secondsShownAfter(20), 600 + 590 + 20 - 86400) << "this jump has lasted for ten minutes";
}

// There is room for three duels. The oldest ones against bots are deleted first, then the oldest others.
TEST_F(ServerTest, SizeOfSavedDuelsIsLimited) {
  using Table = server::Database::Table;
  const std::filesystem::path file = folder / "rules.json";
  std::ofstream(file) << R"({"rules": {"database": {"replay_mb": 1}}})";
  const server::Rules rules(applicationFolder() / "assets", file);
  restartServer({.port = 0}, rules);
  const char *bot = "ai", *player = "se@otto";
  const auto saveDuel = [&](const std::string& id, const char* opponent) {
    skipTime(1s);
    server->game().runTransaction([&] {
      server->game().replays.keep(
          id, {{"creation", clock->unixTime()}, {"player2", opponent}, {"log", std::string(300000, 'x')}});
    });
  };
  saveDuel("d1", player);
  saveDuel("d3", bot);
  saveDuel("d2", bot);
  saveDuel("d4", player);
  EXPECT_THAT(server->database.idsAfter(Table::duels, "", 9), testing::ElementsAre("d1", "d2", "d4"));
  for (const char* id : {"d5", "d6"}) saveDuel(id, player);
  EXPECT_THAT(server->database.idsAfter(Table::duels, "", 9), testing::ElementsAre("d4", "d5", "d6"));
}

// Duels are deleted after four weeks. The chat invites players to watch the one named "offered".
TEST_F(ServerTest, OldDuelsAreDeletedUnlessTheChatLinksToThem) {
  using Table = server::Database::Table;
  const double now = clock->unixTime(), week = 7 * 864e5;
  server->database.save(Table::chats, "events",
                        {{12, "se@anna", "Anna", 0, now, "se@ben", "Ben", 1, "offered"}});
  for (const char* id : {"d1", "d2", "d3", "offered", "zz"}) {
    server->database.save(Table::duels, id, {{"creation", now - 5 * week}});
  }
  server->database.save(Table::duels, "new", {{"creation", now - 3 * week}});
  // Each call checks only some of the duels.
  for (int i = 0; i < 4; ++i) server->game().runTransaction([&] { server->game().replays.forgetOldDuels(); });
  EXPECT_THAT(server->database.idsAfter(Table::duels, "", 9), testing::ElementsAre("new", "offered"));
}

// Clients that never complete their requests could otherwise use up the limit of connections. They have ten
// seconds after the connection or the previous request.
TEST(HttpServer, IncompleteRequestsTimeOut) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  server::HttpServer server(
      "127.0.0.1", 0, [](const auto& exchange) { exchange->answer("fine"); }, clock);
  const int client = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(server.port()), .sin_addr = {}, .sin_zero = {}};
  inet_pton(AF_INET, "127.0.0.1", &place.sin_addr);
  ASSERT_EQ(connect(client, reinterpret_cast<sockaddr*>(&place), sizeof place), 0);
  char byte;
  // Sends a part of a request, and returns whether the connection is still open after this time.
  const auto isOpenAfter = [&](const std::string& part, int seconds) {
    EXPECT_EQ(send(client, part.data(), part.size(), MSG_NOSIGNAL), static_cast<ssize_t>(part.size()));
    for (int i = 0; i < seconds; ++i) {
      server.turn(1);
      clock->advance(1000);
    }
    for (int i = 0; i < 3; ++i) server.turn(1);
    return recv(client, &byte, 1, MSG_DONTWAIT | MSG_PEEK) != 0;
  };
  EXPECT_TRUE(isOpenAfter("GET / HTTP/1.1\r\nHost: here\r\n\r\n", 8)) << "the request was complete";
  char answer[1000];
  EXPECT_GT(recv(client, answer, sizeof answer, 0), 0);
  EXPECT_TRUE(isOpenAfter("GET / HTTP/1.1\r\n", 1));
  EXPECT_FALSE(isOpenAfter("H", 4)) << "8 + 1 + 4 seconds after the first request";
  close(client);
}

// Requests can only be served in a fair order once their connections are accepted.
TEST(HttpServer, AllWaitingConnectionsAreAccepted) {
  constexpr std::size_t most = 300;
  std::size_t asked = 0;
  server::HttpServer server("127.0.0.1", 0, [&](const auto& exchange) {
    ++asked;
    exchange->answer("fine");
  });
  sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(server.port()), .sin_addr = {}, .sin_zero = {}};
  inet_pton(AF_INET, "127.0.0.1", &place.sin_addr);
  const std::string request = "GET / HTTP/1.1\r\nHost: here\r\n\r\n";
  std::vector<int> clients;
  while (clients.size() < most) {
    clients.push_back(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(connect(clients.back(), reinterpret_cast<sockaddr*>(&place), sizeof place), 0);
    send(clients.back(), request.data(), request.size(), MSG_NOSIGNAL);
  }
  server.turn(0);
  EXPECT_EQ(asked, most);
  for (const int client : clients) close(client);
}

// Garbled requests are rejected, and other players can continue.
TEST_F(ServerTest, GarbledRequestsChangeNothing) {
  Client &anna = logIn("anna"), &otto = logIn("otto");
  const Record before = savedPlayer("anna");
  const std::string deep(100000, '['), huge(2 << 20, ' ');
  for (const std::string& body :
       {std::string(), std::string("nonsense"), std::string("{}"), std::string("[[]]"), deep, huge,
        std::string("[{\"channel\":\"/meta/handshake\",\"ext\":{\"authentication\":") + deep,
        std::string("[1,null,\"x\",{\"channel\":{}}]"), std::string("[{\"id\":\"\xff\"}]")}) {
    post(body);
  }
  const Record values[] = {nullptr,    true,    -1,         1e300, "x", Record::array({1}),
                           {{"a", 1}}, "1;2;3", 4294967295u};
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
  for (const std::string request : requests) {
    for (const Record& value : values) {
      Record data;
      for (const char* field : fields) data[field] = value;
      anna.request(request, data);
    }
  }
  EXPECT_FALSE(isRejected(otto.request("misc: practice_reward")));
  const Record after = savedPlayer("anna");
  EXPECT_EQ(after["user"]["inv_items"], before["user"]["inv_items"]);
  EXPECT_EQ(after["user"]["free_soft_currency"], before["user"]["free_soft_currency"]);
}
