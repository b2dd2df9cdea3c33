#include "runtime/http_client.h"

#include <gmock/gmock.h>

#include <optional>
#include <utility>
#include <vector>

#include "http_server.h"
#include "runtime/application.h"
#include "runtime/bytes.h"

namespace runtime {

using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

struct HttpClientTest : testing::Test {
  Application application{{}};
  HttpClient client{application};
  std::vector<HttpAnswer> answers;
  std::vector<std::string> receivedRequests;  // by the server, with their headers
  // The server responds with this, but redirects requests for "/to?ADDRESS" to some addresses.
  std::string serverResponse = HttpServer::ok("fine");
  HttpServer server{[this](const std::string& request) {
    receivedRequests.push_back(request);
    for (const std::string address : {"http://elsewhere", "file:///etc/hostname", "/new"}) {
      if (request.starts_with("GET /to?" + address)) {
        return "HTTP/1.1 302 Found\r\nX-Old: 1\r\nContent-Length: 0\r\nLocation: " + address + "\r\n\r\n";
      }
    }
    return serverResponse;
  }};

  HttpCall send(HttpRequest request) {
    return client.send(std::move(request),
                       [this](HttpAnswer answer) { answers.push_back(std::move(answer)); });
  }
  void awaitAnswers(std::size_t count) {
    for (int i = 0; i < 500 && answers.size() < count; ++i) {
      application.turn();
      application.network.wait(10);
    }
    EXPECT_EQ(answers.size(), count);
  }
  HttpAnswer sendAndAwaitAnswer(HttpRequest request) {
    const HttpCall call = send(std::move(request));
    EXPECT_THAT(answers, IsEmpty());
    awaitAnswers(1);
    answers.resize(1);
    return std::exchange(answers, {}).front();
  }
};

TEST_F(HttpClientTest, httpClientSendsAndReceivesHeadersAndBinaryBodies) {
  serverResponse =
      "HTTP/1.1 404 Not Found\r\nset-cookie: a=1; path=/\r\nSet-Cookie: b=2\r\nContent-Length: 3\r\n\r\n\0\1\2"s;
  const HttpAnswer answer = sendAndAwaitAnswer({.url = server.url("/do?x=1"),
                                                .method = "POST",
                                                .headers = {{"Cookie", "c=3\r\nX-Other: 4"}},
                                                .body = "\0packed"s});

  // What the client has received
  EXPECT_EQ(answer.error, "");
  EXPECT_EQ(answer.status, 404);
  EXPECT_EQ(answer.body, "\0\1\2"s);
  const auto [first, last] = answer.headers.equal_range("SET-COOKIE");
  EXPECT_THAT(std::vector(first, last),
              ElementsAre(std::pair("set-cookie", "a=1; path=/"), std::pair("Set-Cookie", "b=2")))
      << "header names should be found in any letter case";

  // What the server has received
  const std::string& request = receivedRequests.front();
  EXPECT_THAT(request, StartsWith("POST /do?x=1 HTTP/1.1\r\n"));
  EXPECT_THAT(request, HasSubstr("\r\nCookie: c=3X-Other: 4\r\n")) << "line breaks can't add another header";
  EXPECT_TRUE(request.ends_with("\r\n\r\n\0packed"s));

  sendAndAwaitAnswer({.url = server.url("/")});
  EXPECT_THAT(receivedRequests.back(), Not(HasSubstr("Cookie"))) << "the client doesn't store cookies";
}

// The server's redirect to "/new" has a header "X-Old".
TEST_F(HttpClientTest, httpClientFollowsRedirects) {
  const HttpAnswer answer = sendAndAwaitAnswer({.url = server.url("/to?/new")});
  EXPECT_EQ(answer.body, "fine");
  EXPECT_EQ(answer.headers.count("X-Old"), 0u) << "only the last response's headers should be returned";
}

TEST_F(HttpClientTest, httpClientRejectsOtherProtocolsEvenInRedirects) {
  const std::string redirectToFile = server.url("/to?file:///etc/hostname");
  const std::pair<std::string, std::string> cases[] = {
      // Some messages write "Protocol", others "protocol".
      {redirectToFile, "rotocol"},
      {"file:///etc/hostname", "rotocol"},
      {"nonsense://x", "rotocol"},
      {"", "URL"},
  };
  for (const auto& [url, expectedError] : cases) {
    const HttpAnswer answer = sendAndAwaitAnswer({.url = url});
    EXPECT_THAT(answer.error, HasSubstr(expectedError)) << url;
    EXPECT_EQ(answer.body, "");
  }
}

TEST_F(HttpClientTest, httpClientRejectsResponsesLongerThanTheLimit) {
  const auto receiveAtMost = [&](std::size_t limit) {
    return sendAndAwaitAnswer({.url = server.url("/"), .maxLength = limit});
  };
  const std::string fourBytes = HttpServer::ok("fine");
  serverResponse = fourBytes;
  EXPECT_EQ(receiveAtMost(4).body, "fine");

  // A compressed response counts with its unpacked length.
  const std::string packed = deflate(std::string(100'000, 'x'));
  const std::string compressedResponse =
      "HTTP/1.1 200 OK\r\nContent-Encoding: deflate\r\nContent-Length: " + std::to_string(packed.size()) +
      "\r\n\r\n" + packed;
  for (const auto& [response, limit] :
       {std::pair(fourBytes, 4 - 1), std::pair(compressedResponse, 100'000 - 1)}) {
    serverResponse = response;
    const HttpAnswer answer = receiveAtMost(static_cast<std::size_t>(limit));
    EXPECT_THAT(answer.error, HasSubstr("longer than " + std::to_string(limit)));
    EXPECT_EQ(answer.body, "");
  }
  EXPECT_EQ(sendAndAwaitAnswer({.url = server.url("/")}).body.size(), 100'000u)
      << "a compressed response within the limit is unpacked";
}

TEST_F(HttpClientTest, callbackOfACancelledRequestIsNeverCalled) {
  std::optional<HttpCall> cancelledCall = send({.url = server.url("/cancelled")});
  application.turn();
  cancelledCall.reset();
  send({.url = server.url("/kept")}).detach();
  awaitAnswers(1);
  EXPECT_THAT(receivedRequests, Contains(StartsWith("GET /kept")));

  // A callback may replace its own call by a new request.
  HttpCall call;
  const auto sendSecondRequest = [&](const HttpAnswer&) { call = send({.url = server.url("/2")}); };
  call = client.send({.url = server.url("/1")}, sendSecondRequest);
  awaitAnswers(2);  // "/kept" and "/2"; the callback of "/1" sends "/2" instead of storing its answer
  EXPECT_THAT(receivedRequests.back(), StartsWith("GET /2"))
      << "if an answer to \"/cancelled\" was counted, this request wasn't awaited";
}

}  // namespace runtime
