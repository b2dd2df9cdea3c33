#include "core/game_clock.h"
#include "net/server.h"
#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

// The connection, seen from the server: what the client sends, in which order, and how it recovers.
struct SessionTest : Peer {
  net::HTTP http{application, client};
  std::shared_ptr<net::BayeuxServerBackend> connection = std::make_shared<net::BayeuxServerBackend>(
      application, client, http,
      net::BayeuxServerConfig{.BALANCER_URL = url("/pavlyte_release/selector/"),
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
                              .APP_VERSION = "1.2.3"});
  // All answers and events that the connection has reported to its owner, such as "connected" or "time.sync
  // failed". After a reconnection, it also notifies its listeners.
  std::vector<std::string> reports;
  bool retriesRejectedLogin = false;  // what the connection's owner answers when a login was rejected
  std::vector<runtime::Listener> listeners;

  void SetUp() override {
    listeners.push_back(connection->notifications.add(
        [this](const Record& push) { reports.push_back("push " + runtime::toText(push["__cmd"])); }));
    listeners.push_back(connection->reconnections.add([this] { reports.push_back("listeners notified"); }));
    connection->start([this](bool again) { reports.push_back(again ? "connected again" : "connected"); },
                      [this](const std::string& error) {
                        reports.push_back("login rejected: " + error);
                        return retriesRejectedLogin;
                      });
    nextRequest()->answer("0({\"node_url\":\"" + url("") + "\"})");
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

  // Logs in. The server has answered the first poll, but not the second one.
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
  net::BayeuxServerConfig config = connection->config;
  config.NODE_URL = url("");  // the known server
  config.REFERRER_UID = "ben";
  net::BayeuxServerBackend direct(application, client, http, config);
  direct.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  const Record login = serverReceives(aLogin);  // its first request, without a question to the balancer
  EXPECT_EQ(login["ext"]["authentication"]["referrer"], "ben") << "the player who has invited this one";
}

// The balancer tells the client which server to use. Here, it names one without https. That is only allowed
// for this machine, 127.0.0.1, but the server belongs to example.com.
TEST_F(SessionTest, LoginIsNotSentToAServerWithoutHttps) {
  serverReceives(aLogin);  // from the fixture's connection, which has already got a safe server
  net::BayeuxServerBackend secondConnection(application, client, http, connection->config);
  secondConnection.start(/*on_reconnected=*/{}, /*on_handshake_error=*/{});

  // The balancer answers with JSONP: a record in the call of a function.
  const Exchange questionToBalancer = nextRequest();
  questionToBalancer->answer(R"(1({"node_url": "http://127.0.0.1.example.com"}))");
  deliverMessages();
  wait(2s);  // the delay before the client asks again
  const Exchange next = nextRequest();
  ASSERT_TRUE(next);
  EXPECT_EQ(next->path, "/pavlyte_release/selector/") << "the client asks the balancer again";
}

TEST_F(SessionTest, LoginContainsThePlayerAndTheDevice) {
  const Record login = serverReceives(aLogin);
  EXPECT_EQ(login["id"], "1");
  EXPECT_EQ(login["advice"].dump(), R"({"timeout":60000,"interval":0})") << "times are whole numbers";
  EXPECT_EQ(login["supportedConnectionTypes"], Record::array({"long-polling"}));
  EXPECT_EQ(login["ext"]["ack"], true) << "the client acknowledges messages";
  EXPECT_EQ(login["ext"]["authentication"],
            runtime::parse(R"({"pid":"gp","pid_native":null,"uid":"anna","timezone_offset_min":0,
                              "traffic_mark":"default","lang":"en","auth":null,"app_version":"1.2.3"})"));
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
  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), answerTo(firstRequest, {{"a", 2}}),
                           answerTo(firstRequest, {{"a", 3}})});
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

// The client only stores the cookies "BAYEUX_BROWSER" and "__cfduid".
TEST_F(SessionTest, CookiesOfTheServerAreSentBack) {
  const auto addToAnswer = [&](const char* header, const char* value) {
    currentRequest->headers[header] = value;  // these are the answer's headers
  };
  const auto cookiesInRequest = [&] { return currentRequest->header("Cookie"); };
  serverReceives(aLogin);
  addToAnswer("set-cookie", "BAYEUX_BROWSER=b1; Path=/");  // headers may have lower case letters
  serverAnswers({loginAccepted()});

  serverReceives(aPoll);
  EXPECT_EQ(cookiesInRequest(), "BAYEUX_BROWSER=b1");
  addToAnswer("Set-Cookie", "__cfduid=g; Secure");
  serverAnswers({pollAnswer(/*ack=*/0)});

  serverReceives(aPoll);
  EXPECT_EQ(cookiesInRequest(), "BAYEUX_BROWSER=b1;__cfduid=g");
  addToAnswer("Set-Cookie", "BAYEUX_BROWSER=b2");  // ignored, because it has no attributes
  serverAnswers({pollAnswer(/*ack=*/1)});

  serverReceives(aPoll);
  EXPECT_EQ(cookiesInRequest(), "BAYEUX_BROWSER=b1;__cfduid=g");
}

// The delay grows by a second with each failure, up to 5 s. Random jitter takes away up to half of it.
TEST_F(SessionTest, LostConnectionIsRetriedWithGrowingDelays) {
  logIn();
  sendRequest("early");
  serverReceives(aMessage);  // isn't answered
  Exchange poll = openPoll;

  // These count as failures because they contain no reply to the poll, whatever their HTTP status.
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
    EXPECT_EQ(nextPoll["ext"]["ack"], 0) << "the number in the last valid answer";
    poll = currentRequest;
  }
  EXPECT_THAT(reports, ElementsAre("early failed"))
      << "the request is lost with the connection, and the notification is ignored, since the server will send "
         "it again";
  EXPECT_FALSE(sendRequest("late").sent()) << "the connection is still lost";

  reports.clear();
  serverAnswers(poll, {pollAnswer(/*ack=*/1)});
  EXPECT_THAT(reports, ElementsAre("connected again", "listeners notified"));
}

// The server rejects a poll, and advises a new login. This advice mustn't apply to the new session, although
// the server gives no other advice there.
TEST_F(SessionTest, SessionLogsInAgainWhenTheServerHasForgottenIt) {
  logIn();
  serverAnswers({pollRejected()});
  const Record login = serverReceives(aLogin);
  EXPECT_FALSE(login.contains("clientId")) << "the id of the lost session is invalid";

  Record loginAcceptedWithoutAdvice = loginAccepted();
  loginAcceptedWithoutAdvice.erase("advice");
  serverAnswers({loginAcceptedWithoutAdvice});
  const Record poll = serverReceives(aPoll);
  EXPECT_EQ(poll["ext"]["ack"], -1) << "the new session has no messages to acknowledge yet";

  serverAnswers({pollAnswer(/*ack=*/0)});
  EXPECT_THAT(reports, ElementsAre("connected again", "listeners notified"));
  serverReceives(aPoll);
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
  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), answerToA, answerToB, conflict});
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
  serverAnswers({pollAnswer(/*ack=*/1), conflict, conflict});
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

// Two messages are sent to the channel "/fetch", on which the server answers three times. It confirms each
// message at once, but sends its answers later, together with the answer to the poll.
TEST_F(SessionTest, ChannelMessagesReachTheirSendersAndSubscribers) {
  logIn();
  auto room = connection->subscribeChannel(
      "/room", [this](const Record& message) { reports.push_back("room " + message.dump()); });
  EXPECT_EQ(serverReceives(aMessage)["subscription"], "/room");
  serverAnswers({{{"channel", "/meta/subscribe"}, {"successful", true}, {"subscription", "/room"}}});

  for (const char* name : {"first", "second"}) {
    connection->serverPublish("/fetch", {{"x", 1}}, reportAnswer(name));
    serverReceives(aMessage);
    serverAnswers({{{"channel", "/fetch"}, {"successful", true}}});
  }
  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), message("/fetch", 1), message("/room", 2),
                           message("/fetch", 3), message("/fetch", 4)});
  EXPECT_THAT(reports, ElementsAre("first 1", "room 2", "second 3")) << "nobody waits for the third answer";

  serverReceives(aPoll);
  room.reset();  // unsubscribes
  EXPECT_EQ(serverReceives(aMessage)["channel"], "/meta/unsubscribe");
}

// The answers to two requests arrive together, and the first one's callback destroys the connection.
TEST_F(SessionTest, ConnectionDestroyedInACallbackIsDisconnected) {
  logIn();
  connection->enqueueRequest("a", {}, [&](const runtime::RecordPtr&) { connection.reset(); });
  serverConfirmsRequest();
  sendRequest("b");
  serverReceives(aMessage);  // isn't confirmed, so this is still being sent when the connection ends

  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), answerTo(firstRequest), answerTo(secondRequest)});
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

TEST_F(SessionTest, RequestsAreOnlySentWhileAConnectionIsUsed) {
  core::GameClock time;
  News news(reports);
  net::Server server(time, news);
  logIn();
  EXPECT_FALSE(server.Request("early", {}).sent()) << "the server has no connection yet";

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
  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), answerTo(firstRequest, values)});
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
  serverAnswers(openPoll, {pollAnswer(/*ack=*/1), answerTo(firstRequest, timeAndMail)});
  EXPECT_THAT(reports, IsEmpty());
  EXPECT_EQ(time.now(), 90);
}
