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
  // These expect a request with one message, and accept or reject it. `more` is added to the reply. They
  // return the message.
  Record serverAccepts(const Record& more = Record::object()) { return expectAndReply(true, more); }
  Record serverRejects(const Record& more = Record::object()) { return expectAndReply(false, more); }
  Record expectAndReply(bool successful, const Record& more) {
    const Exchange exchange = nextRequest();
    const Record message = runtime::parse(exchange->body)[0];
    Record reply = {{"id", message["id"]}, {"channel", message["channel"]}, {"successful", successful}};
    reply.update(more);
    exchange->answer(Record::array({reply}).dump());
    deliverMessages();
    return message;
  }
  static Record loginAccepted(const Record& more = Record::object()) {
    Record reply = {{"channel", "/meta/handshake"},
                    {"successful", true},
                    {"clientId", "c"},
                    {"supportedConnectionTypes", {"long-polling"}}};
    reply.update(more);
    return Record::array({reply});
  }
  // The answer to a request with messages to this channel
  static Record accepted(const char* channel) {
    return Record::array({{{"channel", channel}, {"successful", true}}});
  }
  const Record pollAnswer = accepted("/meta/connect");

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
  session->publish("/b", nullptr);
  const auto room = session->subscribe("/room", [](const auto&) {});
  expectAndAnswer(aLogin, loginAccepted());

  const Record sent = expectAndAnswer(aMessage, accepted("/a"));
  ASSERT_EQ(sent.size(), 3u);
  const Record &toA = sent[0], &toB = sent[1], &subscription = sent[2];
  EXPECT_EQ(toA["clientId"], "c") << "the client's id in the answer to the login";
  EXPECT_FALSE(toB.contains("data")) << "this message was published without data";
  EXPECT_FALSE(toB.contains("ext")) << "only data is signed";
  EXPECT_EQ(subscription["subscription"], "/room");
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
    session->sendTogether(publishToBAndThrow);
    session->publish("/c", 3);
  });
  const Record sentTogether = expectAndAnswer(aMessage, accepted("/a"));
  EXPECT_EQ(sentTogether.size(), 3u);

  session->publish("/d", 4);
  const Record sentAlone = expectAndAnswer(aMessage, accepted("/a"));
  EXPECT_EQ(sentAlone.size(), 1u) << "messages are no longer held back";
}

// The answer to the login announces two messages, which the server sends before the first poll.
TEST_F(BayeuxClientTest, MessagesReachExactAndWildcardListeners) {
  for (const char* channel : {"/a/b/c", "/a/b/*", "/a/b/**", "/a/*", "/a/**", "/**", "/*"}) listen(channel);
  logIn({{"x-messages", 2}});
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "two messages have to arrive before the client polls";
  received.clear();

  session->publish("/x", 1);  // a request whose answer delivers the messages
  const Record first = {{"channel", "/a/b/c"}, {"data", 1}};
  const Record second = {{"channel", "top"}, {"data", 1}};
  expectAndAnswer(aMessage, Record::array({first, second}));
  EXPECT_THAT(received, ElementsAre("/a/b/c got /a/b/c", "/a/b/* got /a/b/c", "/a/b/** got /a/b/c",
                                    "/a/** got /a/b/c", "/** got /a/b/c"))
      << "* stands for one part of a channel, and ** for any number; no listener's pattern matches \"top\"";
  expectAndAnswer(aPoll, pollAnswer);  // follows the second message
}

// A server that supports acknowledgements ("ack") sends messages again until the client has acknowledged
// them. That needs a number in the poll's reply. Without it, the client skips the messages, since they will
// come again.
TEST_F(BayeuxClientTest, MessagesInAnAnswerWithoutAPollReplyAreHandledUnlessTheServerResendsThem) {
  const Record messageWithoutPollReply = Record::array({{{"channel", "/a"}, {"data", 1}}});
  for (const bool serverResends : {false, true}) {
    logIn({{"ext", {{"ack", serverResends}}}});
    listen("/a");
    expectAndAnswer(aPoll, messageWithoutPollReply);
    EXPECT_EQ(received.size(), serverResends ? 0u : 1u);

    // The poll counts as failed, and the client polls again.
    received.clear();
    listeners.clear();
    wait(5s);
    expectAndAnswer(aPoll, pollAnswer);
    requestsAtServer.clear();
  }
}

// The server ends a session that hasn't polled for 3000 + 1000 ms. The first poll fails at 0 s, and the
// second one at 4.1 s, which is too late for another poll.
TEST_F(BayeuxClientTest, SessionLogsInAgainWhenPollsFailForTooLong) {
  logIn({{"advice", {{"timeout", 3000}, {"maxInterval", 1000}}}});
  expectAndFail(aPoll);
  wait(4100ms);
  expectAndFail(aPoll);
  wait(4100ms);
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

// The client's clock only advances in `wait`, so requests before that are sent without a delay.
TEST_F(BayeuxClientTest, RetryNowSkipsTheDelayUnlessTheServerRejectsTheLogin) {
  const auto rejected = [](const char* channel) {
    const Record advice = {{"reconnect", "handshake"}};  // the client should log in again
    return Record::array({{{"channel", channel}, {"successful", false}, {"advice", advice}}});
  };
  logIn();
  expectAndFail(aPoll);
  session->retryNow();  // skips the delay of 1 s before the next poll
  expectAndAnswer(aPoll, rejected("/meta/connect"));

  // The client logs in at once, and again after the first rejection. After the second one, it waits for 1 s.
  expectAndAnswer(aLogin, rejected("/meta/handshake"));
  expectAndAnswer(aLogin, rejected("/meta/handshake"));
  session->retryNow();
  deliverMessages();
  EXPECT_THAT(requestsAtServer, IsEmpty()) << "the delay after a rejected login can't be skipped";
  wait(1s);
  expectAndAnswer(aLogin, loginAccepted());
}

TEST_F(BayeuxClientTest, LoginReportsTheServersReply) {
  session->handshake({{"own", 1}}, reportReply("login"));
  const Record login = serverAccepts(loginAccepted()[0]);
  EXPECT_EQ(login["own"], 1) << "the sender's own field should be sent";
  EXPECT_THAT(replies, ElementsAre("login accepted"));
  EXPECT_EQ(lastReply["reestablish"], false) << "it is the session's first login";
  EXPECT_EQ(session->getClientId(), "c") << "the client's id in the server's reply";

  const Exchange poll = nextRequest();
  EXPECT_EQ(session->getStatus(), "connected");
}

TEST_F(BayeuxClientTest, EachSenderGetsTheReplyToItsOwnMessage) {
  logInAndPoll();
  const auto ownField = runtime::share({{"own", 1}});  // is added to some of the messages

  session->publish("/a", 1, reportReply("message"), ownField);
  const Record message = serverAccepts();
  EXPECT_EQ(message["own"], 1);

  const net::Subscription room =
      session->subscribe("/room", {}, reportReply("subscription to /room"), ownField);
  const Record firstSubscription = serverRejects({{"subscription", "/room"}});
  EXPECT_EQ(firstSubscription["own"], 1);

  const net::Subscription hall = session->subscribe("/hall", {}, reportReply("subscription to /hall"));
  serverAccepts();
  session->unsubscribe(hall, reportReply("end of a subscription"), ownField);
  const Record endOfSubscription = serverAccepts();
  EXPECT_EQ(endOfSubscription["subscription"], "/hall");

  EXPECT_THAT(replies, ElementsAre("message accepted", "subscription to /room failed",
                                   "subscription to /hall accepted", "end of a subscription accepted"));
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

  session->disconnect(reportReply("logout"), runtime::share({{"own", 1}}));
  const Record logout = serverRejects();
  EXPECT_EQ(logout["own"], 1) << "the sender's own field should be sent";
  EXPECT_THAT(replies, ElementsAre("logout failed"));
  EXPECT_THAT(received, ElementsAre("/meta/disconnect got a failed /meta/disconnect",
                                    "/meta/unsuccessful got a failed /meta/disconnect"));
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THROW(session->unsubscribe(room, {}), std::runtime_error) << "the session has ended";
}

// The server accepts the login, but advises not to connect. The client sends the message that it held back
// during the login, and cancels the request at once. It may have reached the server by then, which answers
// too late.
TEST_F(BayeuxClientTest, HeldBackMessagesAreCancelledWhenTheServerWantsNoSession) {
  listen("/meta/publish");
  session->handshake({});
  session->publish("/a", 1);
  expectAndAnswer(aLogin, loginAccepted({{"advice", {{"reconnect", "none"}}}}));
  EXPECT_TRUE(session->isDisconnected());

  for (const Exchange& canceledRequest : requestsAtServer) canceledRequest->answer(accepted("/a").dump());
  deliverMessages();
  EXPECT_THAT(received, IsEmpty()) << "replies to canceled messages are ignored";
}

TEST_F(BayeuxClientTest, SessionCanBeEndedDuringTheLogin) {
  listen("/meta/**");
  session->handshake({});
  const Exchange login = nextRequest();                             // isn't answered yet
  session->publish("/a", 1, [&](const runtime::RecordPtr& reply) {  // is held back until the login ends
    EXPECT_EQ((*reply)["failure"]["reason"], "Disconnected");
  });

  bool hasEnded = false;
  session->disconnect([&](const runtime::RecordPtr&) { hasEnded = true; });
  EXPECT_FALSE(hasEnded) << "callbacks are only called in the next loop iteration";

  login->answer(loginAccepted().dump());
  deliverMessages();
  wait(10ms);
  EXPECT_TRUE(hasEnded);
  EXPECT_EQ(session->getStatus(), "disconnected");
  EXPECT_THAT(requestsAtServer, IsEmpty())
      << "before the login, there is no session to end, and the held message should be dropped";
}

TEST_F(BayeuxClientTest, MessageTypeIsNotAppendedToUrlsOfFilesOrWithAQuery) {
  const auto pathOfLogin = [&](const char* address) {
    session = std::make_shared<net::BayeuxClient>(application, client, url(address));
    session->handshake({});
    return nextRequest()->path;
  };
  EXPECT_EQ(pathOfLogin("/a/"), "/a/handshake");
  EXPECT_EQ(pathOfLogin(""), "/handshake");
  EXPECT_EQ(pathOfLogin("/v1.0/a"), "/v1.0/a/handshake") << "this isn't a file, despite the dot";
  EXPECT_EQ(pathOfLogin("/a/b.php"), "/a/b.php");

  session = std::make_shared<net::BayeuxClient>(application, client, url("/a?key=b"));
  session->handshake({});
  EXPECT_EQ(nextRequest()->parameter("key"), "b") << "the query should stay as it is";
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
TEST_F(BayeuxClientTest, BatchedMessagesPassThroughExtensions) {
  EXPECT_FALSE(session->registerExtension("ack", std::make_shared<Stamp>())) << "the name is used already";
  EXPECT_TRUE(session->registerExtension("stamp", std::make_shared<Stamp>()));
  EXPECT_TRUE(session->unregisterExtension("sig"));
  session->ackEnabled = false;
  session->handshake({});
  const Record login = expectAndAnswer(aLogin, loginAccepted())[0];
  EXPECT_EQ(login["ext"]["ack"], false);
  EXPECT_EQ(login["id"], "1") << "extensions can't change the id";
  const Exchange poll = nextRequest();

  session->setAutoBatch(true);
  for (const char* channel : {"/a", "/b", "/c"}) session->publish(channel, 1);
  const Record sentFirst = expectAndAnswer(aMessage, accepted("/a"));
  EXPECT_EQ(sentFirst.size(), 1u) << "the first message is sent at once";

  const Record batch = expectAndAnswer(aMessage, accepted("/a"));
  EXPECT_EQ(batch.size(), 2u) << "messages that waited for the first request are sent together";
  const Record& lastMessage = batch[1];
  EXPECT_EQ(lastMessage["stamp"], true);
  EXPECT_FALSE(lastMessage.contains("ext")) << "the extension that signs it was removed";
}
