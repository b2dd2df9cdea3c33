#include "core/game_clock.h"
#include "net/server.h"
#include "peer.h"

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

// The connection, seen from the server: what the client sends, in which order, and how it recovers.
struct SessionTest : Peer {
  static constexpr char balancerPath[] = "/pavlyte_release/selector/";
  net::HTTP http{application, client};
  const net::BayeuxServerConfig config{.BALANCER_URL = url(balancerPath),
                                       .NODE_URL = {},
                                       .SERVER_PROTOCOL = "pavlyte_release",
                                       .LOGIN_PLATFORM_ID = "gp",
                                       .NATIVE_PLATFORM_ID = {},
                                       .STAGING_APP = false,
                                       .VIEWER_ID = "anna",
                                       .AUTH_DATA = {},
                                       .TRAFFIC_MARK = {},
                                       .REFERRER_UID = {},
                                       .LANG_CODE = "en",
                                       .APP_VERSION = "1.2.3"};
  std::shared_ptr<net::BayeuxServerBackend> connection =
      std::make_shared<net::BayeuxServerBackend>(application, client, http, config);
  // All answers and events that the connection has reported to its owner, such as "connected" or "time.sync
  // failed". After a reconnection, it also notifies the parts of the game that repeat lost requests.
  std::vector<std::string> reports;
  bool retriesRejectedLogin = false;  // what the connection's owner answers when a login was rejected
  std::vector<runtime::Listener> listeners;

  void SetUp() override {
    listeners.push_back(connection->notifications.add(
        [this](const Record& push) { reports.push_back("push " + runtime::toText(push["__cmd"])); }));
    listeners.push_back(
        connection->reconnections.add([this] { reports.push_back("lost requests can be repeated"); }));
    connection->start([this](bool again) { reports.push_back(again ? "connected again" : "connected"); },
                      [this](const std::string& error) {
                        reports.push_back("login rejected: " + error);
                        return retriesRejectedLogin;
                      });
    balancerNamesServer(url(""));
  }

  // Answers the client's question which server to use.
  void balancerNamesServer(const std::string& address) {
    nextRequest()->answer("0({\"node_url\":\"" + address + "\"})");  // JSONP: a record in a function call
  }

  // Returns the message in the next request, which `serverAnswers` then answers. Logins, polls and logouts
  // have the paths "handshake", "connect" and "disconnect".
  Exchange currentRequest;
  Record serverReceives(const std::string& path = "") {
    currentRequest = nextRequest();
    EXPECT_TRUE(currentRequest) << "there was no request for " << path;
    if (!currentRequest) return Record::object();
    EXPECT_EQ(currentRequest->path, "/pavlyte_release/bayeux/" + path);
    return runtime::parse(currentRequest->body)[0];
  }
  void serverAnswers(const std::vector<Record>& messages) { serverAnswers(currentRequest, messages); }
  // Answers an earlier request, such as a poll.
  void serverAnswers(const Exchange& request, const std::vector<Record>& messages) {
    request->answer(Record(messages).dump());
    deliverMessages();
  }
  void serverAnswersWithCookie(const std::string& cookie, const Record& message,
                               const char* header = "Set-Cookie") {
    currentRequest->headers[header] = cookie;  // these are the answer's headers
    serverAnswers({message});
  }
  std::string cookiesInNextPoll() {
    serverReceives(aPoll);
    return currentRequest->header("Cookie");
  }

  static Record loginAccepted() {
    return {{"channel", "/meta/handshake"},
            {"successful", true},
            {"clientId", "c1"},
            {"supportedConnectionTypes", {"long-polling"}},
            {"ext", {{"ack", true}}},
            {"advice", {{"reconnect", "retry"}, {"interval", 0}, {"timeout", 15000}}}};
  }
  static Record pollAnswer(int ack) {
    return {{"channel", "/meta/connect"}, {"successful", true}, {"ext", {{"ack", ack}}}};
  }
  // Advises the client to log in again.
  static Record pollRejected() {
    return {{"channel", "/meta/connect"}, {"successful", false}, {"advice", {{"reconnect", "handshake"}}}};
  }
  // Advises the client not to log in again.
  static Record loginRejected(const char* reason) {
    return {{"channel", "/meta/handshake"},
            {"successful", false},
            {"error", reason},
            {"ext", {{"com.acme.auth", {{"error_msg", reason}}}}},
            {"advice", {{"reconnect", "none"}}}};
  }
  // Confirms that a request has arrived. Its answer is a message of its own, which arrives with the answer to
  // the poll.
  static Record requestAccepted() { return {{"channel", "/do"}, {"successful", true}}; }
  // Requests are numbered since the login. Their answers contain the same number.
  static constexpr int firstRequest = 0, secondRequest = 1;
  static Record answerTo(int requestNumber, Record values = Record::object()) {
    values["__cbid"] = requestNumber;
    return message("/do", values);
  }
  static Record message(const char* channel, const Record& data) {
    return {{"channel", channel}, {"data", data}};
  }

  // Logs in. The server has answered the first poll, but not the second one: see `serverDelivers`.
  Exchange openPoll;
  void logIn() {
    serverReceives(aLogin);
    serverAnswers({loginAccepted()});
    serverReceives(aPoll);
    serverAnswers({pollAnswer(0)});
    reports.clear();
    serverReceives(aPoll);
    openPoll = currentRequest;
  }
  // Sends messages to the client. They arrive with the answer to the poll that has been open since `logIn`.
  void serverDelivers(std::vector<Record> messages) {
    messages.insert(messages.begin(), pollAnswer(/*ack=*/1));
    serverAnswers(openPoll, messages);
  }
  // Returns a callback that adds an answer to `reports`, such as `time.sync {"a":2}`, or "time.sync failed".
  net::AnswerCallback reportAnswer(const std::string& name) {
    return [this, name](const runtime::RecordPtr& answer) {
      reports.push_back(name + (answer ? " " + answer->dump() : " failed"));
    };
  }
  net::SentRequest sendRequest(const char* name) {
    return connection->enqueueRequest(name, {}, reportAnswer(name));
  }
  // Takes the next request of the game from `requestsAtServer`, and returns its name.
  std::string takeNextRequest() { return serverReceives(aMessage)["data"]["__cmd"]; }
  // Expects a request of the game. The server only confirms that it has arrived; see `answerTo`.
  void serverConfirmsRequest() {
    serverReceives(aMessage);
    serverAnswers({requestAccepted()});
  }
  void expectNoRequestWithin(Milliseconds time) {
    wait(time);
    deliverMessages();
    EXPECT_THAT(requestsAtServer, IsEmpty());
  }
};

// Other connections first ask the balancer which server to use.
TEST_F(SessionTest, KnownServerIsUsedWithoutTheBalancer) {
  serverReceives(aLogin);  // from the fixture's connection, which isn't tested here
  net::BayeuxServerConfig configWithServer = config;
  configWithServer.NODE_URL = url("");
  configWithServer.REFERRER_UID = "ben";
  net::BayeuxServerBackend direct(application, client, http, configWithServer);
  direct.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  const Record login = serverReceives(aLogin);  // its first request, without a question to the balancer
  EXPECT_EQ(login["ext"]["authentication"]["referrer"], "ben") << "the player who has invited this one";
}

// The client asks the balancer which server to use. Servers without https are only allowed on this machine,
// 127.0.0.1, but this one belongs to example.com.
TEST_F(SessionTest, LoginIsNotSentToAServerWithoutHttps) {
  serverReceives(aLogin);  // from the fixture's connection, which has already got a safe server
  net::BayeuxServerBackend secondConnection(application, client, http, config);
  secondConnection.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  balancerNamesServer("http://127.0.0.1.example.com");
  deliverMessages();
  wait(2s);  // the delay before the client asks again
  const Exchange next = nextRequest();
  ASSERT_TRUE(next);
  EXPECT_EQ(next->path, balancerPath) << "instead of logging in, the client should ask for another server";
}

// A web server in front of the balancer may answer with a page, such as during maintenance.
TEST_F(SessionTest, BalancerIsAskedAgainAfterAnAnswerInAnUnknownEncoding) {
  serverReceives(aLogin);  // from the fixture's connection
  net::BayeuxServerBackend secondConnection(application, client, http, config);
  secondConnection.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  nextRequest()->answer("<h1>\xC7\xE0\xEA\xF0\xFB\xF2\xEE</h1>");  // not UTF-8
  deliverMessages();
  wait(2s);  // the delay before the client asks again
  const Exchange next = nextRequest();
  ASSERT_TRUE(next);
  EXPECT_EQ(next->path, balancerPath);
}

TEST_F(SessionTest, LogSaysOnceWhyTheBalancerDoesNotAnswer) {
  std::vector<std::string> lines;
  application.log.sink = [&](const std::string& line) { lines.push_back(line); };
  net::BayeuxServerConfig configWithoutServer = config;
  configWithoutServer.BALANCER_URL = "http://127.0.0.1:1/";  // no server listens on this port
  net::BayeuxServerBackend connection(application, client, http, configWithoutServer);
  connection.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  for (int attempt = 0; attempt < 3; ++attempt) {
    deliverMessages();
    wait(2s);  // until the next attempt
  }
  EXPECT_THAT(lines, ElementsAre(HasSubstr("connect to server")));
}

TEST_F(SessionTest, LoginDescribesThePlayerAndTheClient) {
  const Record login = serverReceives(aLogin);
  EXPECT_EQ(login["id"], "1");
  EXPECT_EQ(login["advice"].dump(), R"({"timeout":60000,"interval":0})") << "times are whole numbers";
  EXPECT_EQ(login["supportedConnectionTypes"], Record::array({"long-polling"}));
  EXPECT_EQ(login["ext"]["ack"], true) << "the client acknowledges messages";

  const Record player = {{"pid", "gp"},            // the platform of the player's account
                         {"pid_native", nullptr},  // the device's platform; not set in the fixture's `config`
                         {"uid", "anna"},          // the player's id
                         {"timezone_offset_min", 0},   // UTC
                         {"traffic_mark", "default"},  // not set in `config`
                         {"lang", "en"},               // language
                         {"auth", nullptr},            // proof of the player's identity; not set in `config`
                         {"app_version", "1.2.3"}};
  EXPECT_EQ(login["ext"]["authentication"], player);
}

TEST_F(SessionTest, LoginIsFollowedByPollsThatAcknowledgeMessages) {
  serverReceives(aLogin);
  serverAnswers({loginAccepted()});

  const Record firstPoll = serverReceives(aPoll);
  EXPECT_EQ(firstPoll["clientId"], "c1") << "the client's id in the answer to the login";
  EXPECT_EQ(firstPoll["ext"]["ack"], -1) << "there is nothing to acknowledge yet";
  EXPECT_EQ(firstPoll["advice"]["timeout"], 0) << "the server should answer immediately";
  EXPECT_FALSE(sendRequest("early").sent()) << "only the answer to a poll shows that the connection works";
  serverAnswers({pollAnswer(/*ack=*/0), message("/notification", {{"__cmd", "resource.add"}})});
  EXPECT_THAT(reports, ElementsAre("connected", "push resource.add"));

  const Record secondPoll = serverReceives(aPoll);
  EXPECT_EQ(secondPoll["ext"]["ack"], 0) << "the number in the answer to the first poll";
  EXPECT_FALSE(secondPoll.contains("advice")) << "the server may delay its answer";
}

// The server confirms a request at once. Its answer is a message of its own, which arrives with the answer to
// the poll. It contains the request's number ("__cbid").
TEST_F(SessionTest, OnlyTheFirstAnswerToARequestCounts) {
  logIn();

  EXPECT_TRUE(sendRequest("time.sync").sent());
  const Record sentRequest = serverReceives(aMessage);
  EXPECT_EQ(sentRequest["data"], Record({{"__cmd", "time.sync"}, {"__cbid", firstRequest}}));
  EXPECT_TRUE(sentRequest["ext"]["sig"].is_string()) << "requests are signed";

  serverAnswers({requestAccepted()});
  serverDelivers({answerTo(firstRequest, {{"a", 2}}), answerTo(firstRequest, {{"a", 3}})});
  EXPECT_THAT(reports, ElementsAre(R"(time.sync {"a":2,"__cbid":0})"));
}

// Requests are sent one after the other. The server doesn't answer the second one, "b".
TEST_F(SessionTest, LostRequestFailsAllRequestsThatWaitForIt) {
  logIn();
  for (const char* name : {"a", "b", "c", "d"}) sendRequest(name);
  EXPECT_EQ(takeNextRequest(), "a");
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "the client should send \"b\" only after the answer to \"a\"";
  serverAnswers({requestAccepted()});
  EXPECT_EQ(takeNextRequest(), "b");

  wait(10100ms);  // requests are lost after 10 s
  wait(10ms);     // waiting requests fail one by one, each in a loop iteration of its own
  wait(10ms);
  EXPECT_THAT(reports, ElementsAre("b failed", "c failed", "d failed"));
  EXPECT_THAT(requestsAtServer, IsEmpty());

  sendRequest("e");
  EXPECT_EQ(takeNextRequest(), "e");
}

// The client stores the cookies "BAYEUX_BROWSER" and "__cfduid". It ignores a cookie if no attribute, such as
// "Path=/", follows the value.
TEST_F(SessionTest, CookiesOfTheServerAreSentBack) {
  serverReceives(aLogin);
  serverAnswersWithCookie("BAYEUX_BROWSER=b1; Path=/", loginAccepted(), /*header=*/"set-cookie");
  EXPECT_EQ(cookiesInNextPoll(), "BAYEUX_BROWSER=b1") << "the header may have lower case letters";

  serverAnswersWithCookie("__cfduid=g; Secure", pollAnswer(/*ack=*/0));
  EXPECT_EQ(cookiesInNextPoll(), "BAYEUX_BROWSER=b1;__cfduid=g");

  serverAnswersWithCookie("BAYEUX_BROWSER=b2", pollAnswer(/*ack=*/1));
  EXPECT_EQ(cookiesInNextPoll(), "BAYEUX_BROWSER=b1;__cfduid=g") << "b2 has no attribute, so it is ignored";
}

// The client polls the server for messages. After a failure, it waits before the next poll: a second longer
// each time, up to 5 s. Random jitter takes away up to half of this delay.
TEST_F(SessionTest, LostConnectionIsRetriedWithGrowingDelays) {
  logIn();
  Exchange poll = openPoll;

  // None of these answers contains a reply to the poll, so they all count as failures.
  const struct {
    const char* invalidAnswer;
    Milliseconds longestDelay;
  } failures[] = {{"", 1s},
                  {"<html>", 2s},
                  {"[]", 3s},
                  {"{}", 4s},
                  {"[1]", 5s},
                  {"null", 5s},
                  {R"([{"channel":"/notification","data":{"__cmd":"a"}}])", 5s}};
  for (const auto& [invalidAnswer, longestDelay] : failures) {
    poll->answer(invalidAnswer, /*status=*/500);
    deliverMessages();
    wait(longestDelay / 2 - 100ms);
    EXPECT_THAT(requestsAtServer, IsEmpty()) << "too early after " << invalidAnswer;

    wait(longestDelay / 2 + 200ms);
    const Record nextPoll = serverReceives(aPoll);
    EXPECT_EQ(nextPoll["advice"]["timeout"], 0) << "the server should answer immediately";
    EXPECT_EQ(nextPoll["ext"]["ack"], 0)
        << "still the number from the login, since invalid answers aren't acknowledged";
    poll = currentRequest;
  }

  serverAnswers(poll, {pollAnswer(/*ack=*/1)});
  EXPECT_THAT(reports, ElementsAre("connected again", "lost requests can be repeated"))
      << "the notification in the last invalid answer is ignored, since the server will send it again";
}

// The connection counts as lost from a failed poll until the next successful one.
TEST_F(SessionTest, RequestsFailWhileTheConnectionIsLost) {
  logIn();
  sendRequest("early");
  serverReceives(aMessage);  // isn't answered

  openPoll->answer("", /*status=*/500);
  deliverMessages();
  EXPECT_THAT(reports, ElementsAre("early failed"));
  wait(1s);  // the delay before the next poll
  serverReceives(aPoll);
  currentRequest->answer("", /*status=*/500);
  deliverMessages();
  wait(2s);  // the delay after the second failure
  serverReceives(aPoll);
  EXPECT_FALSE(sendRequest("late").sent()) << "this poll isn't answered yet";

  serverAnswers({pollAnswer(/*ack=*/1)});
  EXPECT_THAT(reports, ElementsAre("early failed", "connected again", "lost requests can be repeated"))
      << "\"early\" should fail only once, and \"late\" wasn't sent";
}

// The server rejects a poll, and advises the client to log in again. The client should do that only once, and
// then poll, even if the server doesn't advise anything else.
TEST_F(SessionTest, SessionLogsInAgainWhenTheServerHasForgottenIt) {
  logIn();
  serverAnswers({pollRejected()});
  const Record login = serverReceives(aLogin);
  EXPECT_FALSE(login.contains("clientId")) << "the id of the lost session is invalid";

  Record loginAcceptedWithoutAdvice = loginAccepted();
  loginAcceptedWithoutAdvice.erase("advice");
  serverAnswers({loginAcceptedWithoutAdvice});
  const Record poll = serverReceives(aPoll);  // instead of another login
  EXPECT_EQ(poll["ext"]["ack"], -1) << "the new session has no messages to acknowledge yet";

  serverAnswers({pollAnswer(/*ack=*/0)});
  EXPECT_THAT(reports, ElementsAre("connected again", "lost requests can be repeated"));
  serverReceives(aPoll);  // the client continues to poll
}

TEST_F(SessionTest, DeniedOrConflictingLoginIsRetriedAfterADelay) {
  const std::pair<const char*, Milliseconds> cases[] = {{"403::Handshake denied", 5s},
                                                        {"session_conflict", 1s}};
  for (const auto& [reason, delay] : cases) {
    serverReceives(aLogin);
    serverAnswers({loginRejected(reason)});
    wait(delay - 10ms);
    deliverMessages();
    EXPECT_THAT(requestsAtServer, IsEmpty()) << "too early after " << reason;
    wait(20ms);
  }
  serverReceives(aLogin);
}

// The server gives a reason for rejecting a login. Unless the connection knows what to do, it asks its owner,
// who decides whether to retry.
TEST_F(SessionTest, RejectedLoginIsRetriedIfTheOwnerWantsThat) {
  retriesRejectedLogin = true;
  serverReceives(aLogin);
  serverAnswers({loginRejected("later")});
  serverReceives(aLogin);

  retriesRejectedLogin = false;
  serverAnswers({loginRejected("update_required")});
  expectNoRequestWithin(60s);
  EXPECT_THAT(reports, ElementsAre("login rejected: later", "login rejected: update_required"));
}

// Only the value true marks an error as noncritical, so the error in the answer to "b" is critical. The
// connection reports it as "server.error". After it, the server reports that the player has logged in on
// another device ("session.conflict").
TEST_F(SessionTest, CriticalErrorInAnAnswerEndsTheSession) {
  logIn();
  for (const char* name : {"a", "b"}) {
    sendRequest(name);
    serverConfirmsRequest();
  }

  const Record answerToA = answerTo(firstRequest, {{"__error", "x"}, {"__noncritical", true}});
  const Record answerToB = answerTo(secondRequest, {{"__error", "x"}, {"__noncritical", 1}});
  const Record conflict = message("/notification", {{"__cmd", "session.conflict"}});
  serverDelivers({answerToA, answerToB, conflict});
  serverReceives(aLogout);
  serverAnswers({{{"channel", "/meta/disconnect"}, {"successful", true}}});
  EXPECT_THAT(reports, ElementsAre("a failed", "push server.error", "b failed"))
      << "the conflict shouldn't be reported, because the session has ended before it";

  expectNoRequestWithin(60s);
  EXPECT_FALSE(sendRequest("c").sent());
}

// The server reports twice that the player has logged in on another device.
TEST_F(SessionTest, SessionConflictIsReportedOnce) {
  logIn();
  const Record conflict = message("/notification", {{"__cmd", "session.conflict"}});
  serverDelivers({conflict, conflict});
  EXPECT_THAT(reports, ElementsAre("push session.conflict"));
  serverReceives(aLogout);
}

// If the client continued to log in, this device would take over the session after the battle on the other
// one.
TEST_F(SessionTest, ReconnectionEndsIfThePlayerFightsOnAnotherDevice) {
  logIn();
  serverAnswers({pollRejected()});
  EXPECT_THAT(reports, IsEmpty());

  // The server still has another session of the player. It may be the previous one of this device, so the
  // client logs in again after a second.
  serverReceives(aLogin);
  serverAnswers({loginRejected("session_conflict")});
  wait(1010ms);
  EXPECT_THAT(reports, IsEmpty());

  serverReceives(aLogin);
  serverAnswers({loginRejected("fights_elsewhere")});
  EXPECT_THAT(reports, ElementsAre("push session.conflict"))
      << "the game should learn that the player uses another device";
  expectNoRequestWithin(60s);
}

// Two senders use the channel "/fetch". The first answer on this channel is for the first sender, and the
// second one for the second sender. Subscribers of a channel, here "/room", get all of its messages.
TEST_F(SessionTest, ChannelMessagesReachTheirSendersAndSubscribers) {
  logIn();
  auto room = connection->subscribeChannel(
      "/room", [this](const Record& message) { reports.push_back("room " + message.dump()); });
  EXPECT_EQ(serverReceives(aMessage)["subscription"], "/room");
  serverAnswers({{{"channel", "/meta/subscribe"}, {"successful", true}, {"subscription", "/room"}}});

  for (const char* name : {"first", "second"}) {
    connection->serverPublish("/fetch", {{"x", 1}}, reportAnswer(name));
    serverReceives(aMessage);
    serverAnswers({{{"channel", "/fetch"}, {"successful", true}}});  // only confirms that it has arrived
  }
  serverDelivers({message("/fetch", 1), message("/room", 2), message("/fetch", 3), message("/fetch", 4)});
  EXPECT_THAT(reports, ElementsAre("first 1", "room 2", "second 3"))
      << "4 is the third answer on \"/fetch\", so no sender is left for it";

  serverReceives(aPoll);
  room.reset();  // unsubscribes
  EXPECT_EQ(serverReceives(aMessage)["channel"], "/meta/unsubscribe");
}

// The answers to the requests "a" and "b" arrive together. The callback of "a" destroys the connection, which
// should still log out, without waiting until the server has confirmed "b".
TEST_F(SessionTest, ConnectionDestroyedInACallbackIsDisconnected) {
  logIn();
  connection->enqueueRequest("a", {}, [&](const runtime::RecordPtr&) { connection.reset(); });
  serverConfirmsRequest();
  sendRequest("b");
  serverReceives(aMessage);  // isn't confirmed

  serverDelivers({answerTo(firstRequest), answerTo(secondRequest)});
  EXPECT_FALSE(connection);
  EXPECT_THAT(reports, IsEmpty()) << "the answer to \"b\" shouldn't be reported any more";
  const Record logout = serverReceives(aLogout);
  EXPECT_EQ(logout["clientId"], "c1") << "the client's id in the answer to the login";
}

// Adds the news in answers to `reports`.
struct News : net::AnswerNews {
  std::vector<std::string>& reports;
  explicit News(std::vector<std::string>& reports) : reports(reports) {}

  void onUnfetchedMail(bool waiting) override { reports.push_back(waiting ? "mail" : "no mail"); }
  void onPendingHonor(std::uint32_t hundredths) override {
    reports.push_back("honor " + std::to_string(hundredths));
  }
  void onClanTreasury(std::uint32_t coins) override { reports.push_back("coins " + std::to_string(coins)); }
  void onAchievements(std::uint32_t mask) override { reports.push_back("mask " + std::to_string(mask)); }
};

// The game sends its requests with a `net::Server`, which uses the connection in `transport`.
TEST_F(SessionTest, RequestsAreOnlySentWhileAConnectionIsUsed) {
  core::GameClock time;
  News news(reports);
  net::Server server(time, news);
  logIn();  // with the fixture's connection
  EXPECT_FALSE(server.Request("early", {}).sent()) << "`transport` isn't set yet";

  server.transport = connection;
  EXPECT_TRUE(server.Request("time.sync", {}).sent());

  server.Suspend();
  EXPECT_FALSE(server.Request("late", {}).sent()) << "the connection is suspended";
}

// Only requests with a callback are numbered (__cbid). Their answers contain the same number.
TEST_F(SessionTest, CommandIsSentAsARequestOfItsCategory) {
  core::GameClock time;
  News news(reports);
  net::Server server(time, news);
  logIn();
  server.transport = connection;

  server.Command("clan", "leave", {{"a", 1}});
  EXPECT_EQ(serverReceives(aMessage)["data"],
            Record({{"a", 1}, {"command", "leave"}, {"__cmd", "clan.commands"}}));
  serverAnswers({requestAccepted()});

  server.Command("clan", "leave", {{"a", 1}}, reportAnswer("clan"));
  EXPECT_EQ(serverReceives(aMessage)["data"],
            Record({{"a", 1}, {"command", "leave"}, {"__cmd", "clan.commands"}, {"__cbid", 0}}));
}

TEST_F(SessionTest, NewsInAnAnswerIsReportedBeforeItsCallbackIsCalled) {
  core::GameClock time;
  News news(reports);
  net::Server server(time, news);
  logIn();
  server.transport = connection;
  server.Request("a", {}, [this](const runtime::RecordPtr&) { reports.push_back("answer"); });
  serverConfirmsRequest();

  Record values;
  values["__g_time"] = 90'000;  // the server's time, in milliseconds
  values["__m"] = "";           // whether there is mail; an empty text means no
  values["__ph"] = nullptr;     // honor; null means 0
  values["__ct"] = 7;           // coins in the clan's treasury
  values["__a"] = 5;            // a mask of achievements
  serverDelivers({answerTo(firstRequest, values)});
  EXPECT_THAT(reports, ElementsAre("no mail", "honor 0", "coins 7", "mask 5", "answer"));
  EXPECT_EQ(time.now(), 90) << "seconds";
}

TEST_F(SessionTest, SenderCanIgnoreAnAnswerAndItsNews) {
  core::GameClock time;
  time.setGametime(90);
  News news(reports);
  net::Server server(time, news);
  logIn();
  server.transport = connection;
  server.Request("a", {}, reportAnswer("a")).ignoreAnswer();
  serverConfirmsRequest();

  const Record timeAndMail = {{"__g_time", 500'000}, {"__m", true}};
  serverDelivers({answerTo(firstRequest, timeAndMail)});
  EXPECT_THAT(reports, IsEmpty());
  EXPECT_EQ(time.now(), 90);
}
