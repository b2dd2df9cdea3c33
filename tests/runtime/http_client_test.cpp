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
  std::vector<std::string> requests;
  std::string response = HttpServer::ok("fine");
  HttpServer server{[this](const std::string& request) {
    requests.push_back(request);
    for (const std::string address : {"http://elsewhere", "file:///etc/hostname", "/new"}) {
      if (request.starts_with("GET /to?" + address)) {
        return "HTTP/1.1 302 Found\r\nX-Old: 1\r\nContent-Length: 0\r\nLocation: " + address + "\r\n\r\n";
      }
    }
    return response;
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
  HttpAnswer ask(HttpRequest request) {
    const HttpCall call = send(std::move(request));
    EXPECT_THAT(answers, IsEmpty());
    awaitAnswers(1);
    answers.resize(1);
    return std::exchange(answers, {}).front();
  }
};

TEST_F(HttpClientTest, httpClientSendsAndReceivesHeadersAndBinaryBodies) {
  response =
      "HTTP/1.1 404 Not Found\r\nset-cookie: a=1; path=/\r\nSet-Cookie: b=2\r\nContent-Length: 3\r\n\r\n\0\1\2"s;
  const HttpAnswer answer = ask({.url = server.url("/do?x=1"),
                                 .method = "POST",
                                 .headers = {{"Cookie", "c=3\r\nX-Other: 4"}},
                                 .body = "\0packed"s});
  EXPECT_EQ(answer.error, "");
  EXPECT_EQ(answer.status, 404);
  EXPECT_EQ(answer.body, "\0\1\2"s);
  const auto [first, last] = answer.headers.equal_range("SET-COOKIE");
  EXPECT_THAT(std::vector(first, last),
              ElementsAre(std::pair("set-cookie", "a=1; path=/"), std::pair("Set-Cookie", "b=2")));

  EXPECT_THAT(requests.front(), StartsWith("POST /do?x=1 HTTP/1.1\r\n"));
  EXPECT_THAT(requests.front(), HasSubstr("\r\nCookie: c=3X-Other: 4\r\n"))
      << "line breaks can't add another header";
  EXPECT_TRUE(requests.front().ends_with("\r\n\r\n\0packed"s));
  ask({.url = server.url("/")});
  EXPECT_THAT(requests.back(), Not(HasSubstr("Cookie"))) << "the client doesn't store cookies";
}

TEST_F(HttpClientTest, httpClientRejectsOtherProtocolsEvenInRedirects) {
  const HttpAnswer answer = ask({.url = server.url("/to?/new")});
  EXPECT_EQ(answer.body, "fine");
  EXPECT_EQ(answer.headers.count("X-Old"), 0u);
  for (const std::string& url :
       {server.url("/to?file:///etc/hostname"), "file:///etc/hostname"s, "nonsense://x"s, ""s}) {
    const HttpAnswer refused = ask({.url = url});
    EXPECT_THAT(refused.error, HasSubstr(url.empty() ? "URL" : "rotocol")) << url;
    EXPECT_EQ(refused.body, "");
  }
}

TEST_F(HttpClientTest, httpClientRejectsResponsesLongerThanTheLimit) {
  EXPECT_EQ(ask({.url = server.url("/"), .maxLength = 4}).body, "fine");
  const std::string packed = deflate(std::string(100'000, 'x'));
  const std::string bomb =
      "HTTP/1.1 200 OK\r\nContent-Encoding: deflate\r\nContent-Length: " + std::to_string(packed.size()) +
      "\r\n\r\n" + packed;
  for (const auto& [text, limit] : {std::pair(HttpServer::ok("fine"), 3), std::pair(bomb, 99'999)}) {
    response = text;
    const HttpAnswer answer = ask({.url = server.url("/"), .maxLength = static_cast<std::size_t>(limit)});
    EXPECT_THAT(answer.error, HasSubstr("longer than " + std::to_string(limit)));
    EXPECT_EQ(answer.body, "");
  }
  EXPECT_EQ(ask({.url = server.url("/")}).body.size(), 100'000u)
      << "a compressed response within the limit is unpacked";
}

TEST_F(HttpClientTest, callbackOfACancelledRequestIsNeverCalled) {
  std::optional<HttpCall> cancelled = send({.url = server.url("/cancelled")});
  application.turn();
  cancelled.reset();
  send({.url = server.url("/kept")}).detach();
  awaitAnswers(1);
  EXPECT_THAT(requests, Contains(StartsWith("GET /kept")));

  HttpCall call;  // the callback of the first request replaces this by a second request
  call = client.send({.url = server.url("/1")},
                     [&](const HttpAnswer&) { call = send({.url = server.url("/2")}); });
  awaitAnswers(2);
  EXPECT_THAT(requests.back(), StartsWith("GET /2"));
}

}  // namespace runtime
