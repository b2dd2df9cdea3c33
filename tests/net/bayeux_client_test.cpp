#include "net/bayeux_client.h"

#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct BayeuxClientTest : Peer {
  std::shared_ptr<net::BayeuxClient> session =
      std::make_shared<net::BayeuxClient>(application, client, url("/bayeux"));
  // What the listeners have received, such as "/a/* got /a/b": the listener's channel and the message's
  std::vector<std::string> received;
  std::vector<net::Subscription> listeners;
  std::vector<std::string> replies;  // such as "publish accepted"; see `reportReply`
  Record lastReply;

  void listen(const char* channel) {
    listeners.push_back(session->addListener(channel, [this, channel](const runtime::RecordPtr& message) {
      const bool isFailure = runtime::member(*message, "successful") == false;
      const std::string channelOfMessage = runtime::toText((*message)["channel"]);
      received.push_back(channel + std::string(isFailure ? " got a failed " : " got ") + channelOfMessage);
    }));
  }
  // Returns a callback for a message, which adds the server's reply to `replies` under this name.
  net::BayeuxClient::Callback reportReply(const std::string& name) {
    return [this, name](const runtime::RecordPtr& reply) {
      lastReply = *reply;
      const bool isAccepted = lastReply["successful"] == true;
      replies.push_back(name + (isAccepted ? " accepted" : " failed"));
    };
  }
  // Expects a request whose path ends in this message type, and answers it. Returns the request's messages.
  Record expectAndAnswer(const char* path, const Record& answer) {
    const Exchange exchange = nextRequest();
    EXPECT_TRUE(exchange) << path;
    if (!exchange) return Record::array({Record::object()});
    EXPECT_EQ(exchange->path, std::string("/bayeux/") + path);
    exchange->answer(answer.dump());
    deliverMessages();
    return runtime::parse(exchange->body);
  }
  // Expects a request whose path ends in this message type. Its answer is empty, which counts as a failure.
  void expectAndFail(const char* path) {
    const Exchange exchange = nextRequest();
    ASSERT_TRUE(exchange) << path;
    EXPECT_EQ(exchange->path, std::string("/bayeux/") + path);
    exchange->answer("");
    deliverMessages();
  }
  // These expect a request with one message, and accept or reject it. They return the message.
  Record serverAccepts() { return expectAndReply(true); }
  Record serverRejects() { return expectAndReply(false); }
  Record serverAcceptsLogin() { return expectAndReply(true, loginReply()); }
  Record expectAndReply(bool successful, const Record& more = Record::object()) {
    const Exchange exchange = nextRequest();
    const Record message = runtime::parse(exchange->body)[0];
    Record reply = replyTo(message, successful);
    reply.update(more);
    exchange->answer(Record::array({reply}).dump());
    deliverMessages();
    return message;
  }
  // Expects a request with any number of messages to channels, and accepts them all. Returns the messages.
  Record serverAcceptsAll() {
    const Exchange exchange = nextRequest();
    EXPECT_TRUE(exchange) << "there was no request";
    if (!exchange) return Record::array({Record::object()});
    EXPECT_EQ(exchange->path, "/bayeux/");
    const Record messages = runtime::parse(exchange->body);
    Record replies = Record::array();
    for (const Record& message : messages) replies.push_back(replyTo(message, /*successful=*/true));
    exchange->answer(replies.dump());
    deliverMessages();
    return messages;
  }
  static Record replyTo(const Record& message, bool successful) {
    Record reply = {{"id", message["id"]}, {"channel", message["channel"]}, {"successful", successful}};
    if (message.contains("subscription")) reply["subscription"] = message["subscription"];
    return reply;
  }
  static Record loginReply() {
    return {{"channel", "/meta/handshake"},
            {"successful", true},
            {"clientId", "c"},
            {"supportedConnectionTypes", {"long-polling"}}};
  }
  // The answer to a login. `more` is added to the reply in it.
  static Record loginAccepted(const Record& more = Record::object()) {
    Record reply = loginReply();
    reply.update(more);
    return Record::array({reply});
  }
  const Record pollAnswer = Record::array({{{"channel", "/meta/connect"}, {"successful", true}}});
  // The answer to a rejected poll or login, after which the client should log in again
  static Record rejectedWithAdviceToLogIn(const char* channel) {
    const Record advice = {{"reconnect", "handshake"}};
    return Record::array({{{"channel", channel}, {"successful", false}, {"advice", advice}}});
  }
  static Record message(const char* channel) { return {{"channel", channel}, {"data", 1}}; }

  // Logs in. `more` is added to the server's reply.
  void logIn(const Record& more = Record::object()) {
    session->handshake({});
    expectAndAnswer(aLogin, loginAccepted(more));
  }
  // Logs in. The server doesn't answer the poll that follows, so all further requests contain messages.
  void logInAndPoll() {
    logIn();
    openPoll = nextRequest();
  }
  Exchange openPoll;
};

TEST_F(BayeuxClientTest, MessagesPublishedDuringALoginAreSentAfterIt) {
  session->handshake({});
  session->publish("/a", {{"x", 1}});
  session->publish("/b", {{"x", 2}});
  const auto room = session->subscribe("/room", [](const auto&) {});
  expectAndAnswer(aLogin, loginAccepted());

  const Record sent = serverAcceptsAll();
  ASSERT_EQ(sent.size(), 3u) << "two messages and the subscription";
  EXPECT_EQ(sent[0]["clientId"], "c") << "the client's id in the answer to the login";
  EXPECT_EQ(sent[1]["channel"], "/b");
  EXPECT_EQ(sent[2]["subscription"], "/room");
}

// The client signs the data of its messages. Only the signature would be in the field "ext".
TEST_F(BayeuxClientTest, MessageWithoutDataIsNotSigned) {
  logInAndPoll();
  session->publish("/b", nullptr);
  const Record message = serverAccepts();
  EXPECT_FALSE(message.contains("data"));
  EXPECT_FALSE(message.contains("ext"));
}

// The server only offers a type of connection that the client doesn't support, so the login fails for good.
TEST_F(BayeuxClientTest, MessagesPublishedDuringALoginFailIfTheLoginFails) {
  listen("/meta/publish");
  listen("/meta/unsuccessful");
  session->handshake({});
  session->publish("/c", 1);

  expectAndAnswer(aLogin, loginAccepted({{"supportedConnectionTypes", {"websocket"}}}));
  EXPECT_THAT(received, ElementsAre("/meta/unsuccessful got a failed /meta/handshake",
                                    "/meta/publish got a failed /c", "/meta/unsuccessful got a failed /c"));
  EXPECT_TRUE(session->isDisconnected());
  EXPECT_THROW(session->publish("/d", 1), std::runtime_error);
}

TEST_F(BayeuxClientTest, MessagesSentTogetherUseOneRequestEvenIfTheCallbackThrows) {
  logInAndPoll();

  const auto publishToBAndThrow = [&] {
    session->publish("/b", 2);
    throw std::runtime_error("no room");
  };
  session->sendTogether([&] {
    session->publish("/a", 1);
    session->sendTogether(publishToBAndThrow);  // logs the error instead of passing it on
    session->publish("/c", 3);
  });
  const Record sentTogether = serverAcceptsAll();
  EXPECT_EQ(sentTogether.size(), 3u);

  session->publish("/d", 4);
  const Record sentAlone = serverAcceptsAll();
  EXPECT_EQ(sentAlone.size(), 1u) << "messages are no longer held back";
}

// The server rejects requests with more than 20 messages.
TEST_F(BayeuxClientTest, ManyMessagesSentTogetherAreSplitIntoSeveralRequests) {
  logInAndPoll();
  session->sendTogether([&] {
    for (int i = 0; i < 25; ++i) session->publish("/a", i);
  });
  const Record firstRequest = serverAcceptsAll();
  EXPECT_EQ(firstRequest.size(), 20u);
  const Record secondRequest = serverAcceptsAll();
  EXPECT_EQ(secondRequest.size(), 25u - 20u);
}

// In a listener's channel, * stands for one part, and ** for any number of parts.
TEST_F(BayeuxClientTest, MessagesReachExactAndWildcardListeners) {
  logInAndPoll();
  for (const char* channel : {"/a/b/c", "/a/b/*", "/a/b/**", "/a/*", "/a/**", "/**", "/*"}) listen(channel);

  session->publish("/x", 1);  // the answer to this request contains two other messages
  expectAndAnswer(aMessage, Record::array({message("/a/b/c"), message("top")}));
  EXPECT_THAT(received, ElementsAre("/a/b/c got /a/b/c", "/a/b/* got /a/b/c", "/a/b/** got /a/b/c",
                                    "/a/** got /a/b/c", "/** got /a/b/c"))
      << "nobody listens to \"top\", which doesn't begin with a slash";
}

// The reply to the login announces two messages ("x-messages"), which the server sends without a poll.
TEST_F(BayeuxClientTest, FirstPollIsSentAfterTheMessagesThatTheLoginAnnounces) {
  logIn({{"x-messages", 2}});
  EXPECT_THAT(requestsAtServer, IsEmpty());

  session->publish("/x", 1);  // the answer to this request contains the messages
  expectAndAnswer(aMessage, Record::array({message("/a"), message("/b")}));
  expectAndAnswer(aPoll, pollAnswer);
}

// The answer to a poll contains messages, and normally a reply to the poll itself.
TEST_F(BayeuxClientTest, MessagesAreHandledEvenIfTheReplyToThePollIsMissing) {
  logIn({{"ext", {{"ack", false}}}});  // the server doesn't support acknowledgements
  listen("/a");
  expectAndAnswer(aPoll, Record::array({message("/a")}));
  EXPECT_THAT(received, ElementsAre("/a got /a"));

  wait(1s);  // the poll counts as failed, and is repeated after this delay
  expectAndAnswer(aPoll, pollAnswer);
}

// A server that supports acknowledgements ("ack") sends messages again until the client has acknowledged
// them. The client can't do that without the reply to the poll, which contains the number to acknowledge.
TEST_F(BayeuxClientTest, MessagesThatTheServerWillResendAreSkipped) {
  logIn({{"ext", {{"ack", true}}}});
  listen("/a");
  expectAndAnswer(aPoll, Record::array({message("/a")}));
  EXPECT_THAT(received, IsEmpty());

  wait(1s);  // the poll counts as failed, and is repeated after this delay
  expectAndAnswer(aPoll, pollAnswer);
}

// The server ends a session that hasn't polled for 3000 + 1000 ms. The client counts from the first failure.
TEST_F(BayeuxClientTest, SessionLogsInAgainWhenPollsFailForTooLong) {
  logIn({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}});
  expectAndFail(aPoll);
  wait(4100ms);  // the client polls again after a second, and the server doesn't answer for three seconds
  expectAndFail(aPoll);
  expectAndAnswer(aLogin, loginAccepted());
}

// The server has once advised to log in again. When it rejects a later login, it advises nothing.
TEST_F(BayeuxClientTest, LoginIsRepeatedIfItIsRejectedWithoutAdvice) {
  logIn();
  expectAndAnswer(aPoll, rejectedWithAdviceToLogIn("/meta/connect"));
  expectAndAnswer(aLogin, loginAccepted({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}}));
  expectAndFail(aPoll);
  wait(4100ms);  // the client polls again after a second, and the server doesn't answer for three seconds
  expectAndFail(aPoll);

  const Record rejectedLogin = serverRejects();  // sent because the session has ended meanwhile
  ASSERT_EQ(rejectedLogin["channel"], "/meta/handshake");
  expectAndAnswer(aLogin, loginAccepted());
}

// The first retry of each outage follows within a second. Without a reset, the delay would grow to 2 and 3 s.
TEST_F(BayeuxClientTest, RetryDelayIsResetAfterEachOutage) {
  logIn();
  for (int outage = 0; outage < 3; ++outage) {
    expectAndFail(aPoll);
    wait(1s);
    expectAndAnswer(aPoll, pollAnswer);
  }
}

// No time passes on the client's clock here, since the test doesn't call `wait`. So the client only polls
// again because of `retryNow`.
TEST_F(BayeuxClientTest, RetryNowSkipsTheDelayAfterALostPoll) {
  logIn();
  expectAndFail(aPoll);
  deliverMessages();
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "the client should wait before the next poll";

  session->retryNow();
  expectAndAnswer(aPoll, pollAnswer);
}

// `retryNow` is meant for servers that couldn't be reached. This one has answered, so it isn't asked more
// often than usual. The client repeats the first rejected login at once, and the second one after a delay.
TEST_F(BayeuxClientTest, RetryNowDoesNotSkipTheDelayAfterRejectedLogins) {
  logIn();
  expectAndAnswer(aPoll, rejectedWithAdviceToLogIn("/meta/connect"));
  expectAndAnswer(aLogin, rejectedWithAdviceToLogIn("/meta/handshake"));
  expectAndAnswer(aLogin, rejectedWithAdviceToLogIn("/meta/handshake"));

  session->retryNow();
  deliverMessages();
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "the client should still wait before the third login";
  wait(1s);
  expectAndAnswer(aLogin, loginAccepted());
}

TEST_F(BayeuxClientTest, LoginReportsTheServersReply) {
  session->handshake({}, reportReply("login"));
  serverAcceptsLogin();
  EXPECT_THAT(replies, ElementsAre("login accepted"));
  EXPECT_EQ(lastReply["reestablish"], false) << "it is the session's first login";
  EXPECT_EQ(session->getClientId(), "c") << "the client's id in the server's reply";

  ASSERT_TRUE(nextRequest()) << "the client should poll";
  EXPECT_EQ(session->getStatus(), "connected") << "the first poll was sent";
}

TEST_F(BayeuxClientTest, ConnectedClientCanLogInAgain) {
  logInAndPoll();
  logIn();
  expectAndAnswer(aPoll, pollAnswer);
}

TEST_F(BayeuxClientTest, EachSenderGetsTheReplyToItsOwnMessage) {
  logInAndPoll();
  session->publish("/a", 1, reportReply("message"));
  serverAccepts();
  const net::Subscription room = session->subscribe("/room", {}, reportReply("subscription to /room"));
  serverRejects();
  const net::Subscription hall = session->subscribe("/hall", {}, reportReply("subscription to /hall"));
  serverAccepts();
  session->unsubscribe(hall, reportReply("end of a subscription"));
  const Record endOfSubscription = serverAccepts();

  EXPECT_EQ(endOfSubscription["subscription"], "/hall");
  EXPECT_THAT(replies, ElementsAre("message accepted", "subscription to /room failed",
                                   "subscription to /hall accepted", "end of a subscription accepted"));
}

TEST_F(BayeuxClientTest, SendersCanAddFieldsToTheirMessages) {
  const runtime::RecordPtr field = runtime::share({{"color", "red"}});
  session->handshake(*field);
  const Record login = serverAcceptsLogin();
  EXPECT_EQ(login["color"], "red");
  openPoll = nextRequest();

  session->publish("/a", 1, /*onReply=*/{}, field);
  const Record message = serverAccepts();
  EXPECT_EQ(message["color"], "red");
  const net::Subscription room = session->subscribe("/room", {}, /*onReply=*/{}, field);
  const Record subscription = serverAccepts();
  EXPECT_EQ(subscription["color"], "red");
  session->disconnect(/*onReply=*/{}, field);
  const Record logout = serverAccepts();
  EXPECT_EQ(logout["color"], "red");
}

TEST_F(BayeuxClientTest, SenderIsNotifiedOfALostMessage) {
  logInAndPoll();
  session->publish("/b", 2, reportReply("message"));
  expectAndFail(aMessage);
  EXPECT_THAT(replies, ElementsAre("message failed"));
  EXPECT_EQ(lastReply["failure"]["message"]["data"], 2) << "the reply should contain the lost message";
}

TEST_F(BayeuxClientTest, SessionEndsEvenIfTheServerRejectsThat) {
  logInAndPoll();
  const net::Subscription room = session->subscribe("/room", {});
  serverAccepts();
  listen("/meta/disconnect");
  listen("/meta/unsuccessful");

  session->disconnect(reportReply("logout"));
  serverRejects();
  EXPECT_THAT(replies, ElementsAre("logout failed"));
  EXPECT_THAT(received, ElementsAre("/meta/disconnect got a failed /meta/disconnect",
                                    "/meta/unsuccessful got a failed /meta/disconnect"));
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THROW(session->unsubscribe(room, {}), std::runtime_error) << "the session has ended";
}

// The server accepts the login, but advises not to connect. So the client ends the session, and cancels the
// message that it has held back during the login.
TEST_F(BayeuxClientTest, HeldBackMessagesAreCancelledWhenTheServerWantsNoSession) {
  listen("/meta/publish");  // receives the replies to all published messages
  session->handshake({});
  session->publish("/a", 1);
  expectAndAnswer(aLogin, loginAccepted({{"advice", {{"reconnect", "none"}}}}));

  EXPECT_TRUE(session->isDisconnected());
  EXPECT_THAT(requestsAtServer, IsEmpty());
  EXPECT_THAT(received, IsEmpty()) << "a cancelled message gets no reply, not even a failure";
}

TEST_F(BayeuxClientTest, SessionCanBeEndedDuringTheLogin) {
  session->handshake({});
  const Exchange login = nextRequest();  // isn't answered yet
  Record replyToMessage;
  session->publish("/a", 1, [&](const runtime::RecordPtr& reply) { replyToMessage = *reply; });
  session->disconnect(reportReply("logout"));
  EXPECT_THAT(replies, IsEmpty()) << "callbacks are only called in the next loop iteration";

  login->answer(loginAccepted().dump());
  deliverMessages();
  wait(10ms);
  EXPECT_THAT(requestsAtServer, IsEmpty())
      << "the client wasn't logged in when the session was ended, so it sends no logout";
  EXPECT_THAT(replies, ElementsAre("logout accepted")) << "the client itself replies to the logout";
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_EQ(replyToMessage["failure"]["reason"], "Disconnected")
      << "the message had to wait for the login, so it is dropped";
}

// "handshake" is the type of a login.
TEST_F(BayeuxClientTest, MessageTypeIsNotAppendedToUrlsOfFilesOrWithAQuery) {
  const auto loginAtServer = [&](const char* address) {
    session = std::make_shared<net::BayeuxClient>(application, client, url(address));
    session->handshake({});
    return nextRequest();
  };
  EXPECT_EQ(loginAtServer("/a/")->path, "/a/handshake");
  EXPECT_EQ(loginAtServer("")->path, "/handshake");
  EXPECT_EQ(loginAtServer("/v1.0/a")->path, "/v1.0/a/handshake") << "this isn't a file, despite the dot";
  EXPECT_EQ(loginAtServer("/a/b.php")->path, "/a/b.php");

  const Exchange loginWithQuery = loginAtServer("/a?key=b");
  EXPECT_EQ(loginWithQuery->path, "/a");
  EXPECT_EQ(loginWithQuery->parameter("key"), "b");
}

// Adds a field to each message, and tries to change its id.
struct Stamp : net::MessageExtension {
  void registered(const std::string& name, net::BayeuxClient&) override { EXPECT_EQ(name, "stamp"); }
  void outgoing(Record& message) override {
    message["stamp"] = true;
    message["id"] = true;
  }
};

// The extensions "ack" (acknowledges messages) and "sig" (signs them) exist from the start.
TEST_F(BayeuxClientTest, ExtensionsAreAddedAndRemovedByName) {
  EXPECT_FALSE(session->registerExtension("ack", std::make_shared<Stamp>())) << "the name is used already";
  EXPECT_TRUE(session->registerExtension("stamp", std::make_shared<Stamp>()));
  EXPECT_TRUE(session->unregisterExtension("sig"));

  logInAndPoll();
  session->publish("/a", 1);
  const Record message = serverAccepts();
  EXPECT_EQ(message["stamp"], true);
  EXPECT_FALSE(message.contains("ext")) << "the extension that signs it was removed";
}

// The client numbers its messages, beginning with 1. This extension tries to change the id to `true`.
TEST_F(BayeuxClientTest, ExtensionsCannotChangeTheIdOfAMessage) {
  session->registerExtension("stamp", std::make_shared<Stamp>());
  session->handshake({});
  const Record login = serverAcceptsLogin();
  EXPECT_EQ(login["id"], "1");
}

TEST_F(BayeuxClientTest, AcknowledgementsCanBeDisabled) {
  session->ackEnabled = false;
  session->handshake({});
  const Record login = serverAcceptsLogin();
  EXPECT_EQ(login["ext"]["ack"], false);
}

TEST_F(BayeuxClientTest, MessagesThatWaitForARequestAreSentTogether) {
  session->registerExtension("stamp", std::make_shared<Stamp>());
  session->setAutoBatch(true);
  logInAndPoll();

  for (const char* channel : {"/a", "/b", "/c"}) session->publish(channel, 1);
  const Record sentFirst = serverAcceptsAll();
  EXPECT_EQ(sentFirst.size(), 1u) << "the first message is sent at once";

  const Record sentTogether = serverAcceptsAll();
  ASSERT_EQ(sentTogether.size(), 2u) << "the others waited for the answer to the first request";
  EXPECT_EQ(sentTogether[1]["stamp"], true) << "extensions should change each message";
}
