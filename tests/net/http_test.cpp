#include "net/http.h"

#include <fstream>

#include "net/loader_with_timeout.h"
#include "peer.h"

using testing::ElementsAre, testing::IsEmpty;

struct HttpTest : Peer {
  net::HTTP http{application, client};
  std::vector<std::string> heard;

  void lookUp(double timeout = 2000) {
    http.RequestViaJSONP(url("/selector/"), timeout, [this](bool success, const Record& data) {
      heard.push_back((success ? "yes " : "no ") + data.dump());
    });
  }
};

TEST(HttpAddressTest, OnlyHttpsAndThisMachineAreSafeForLogins) {
  for (const char* safe : {"https://example.org", "http://localhost", "http://127.0.0.1:80",
                           "http://127.0.0.1/a@b", "http://[::1]:7780/selector/"}) {
    EXPECT_TRUE(net::HTTP::isEncryptedOrLocal(safe)) << safe;
  }
  for (const char* unsafe :
       {"http://example.org", "http://localhost.example.org", "http://127.0.0.1@example.org",
        "http://127.0.0.1:80@example.org", "http://localhost:password@example.org/"}) {
    EXPECT_FALSE(net::HTTP::isEncryptedOrLocal(unsafe)) << unsafe;
  }
}

TEST_F(HttpTest, JsonpAnswersAreParsedOrReportedAsErrors) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(0({"node_url":"http://a"}))", R"(yes {"node_url":"http://a"})"},
      {R"_(f({"a":"(b)"});)_", R"_(yes {"a":"(b)"})_"},
      {"", R"(no {"error":"Empty response"})"},
  };
  int call = 0;
  for (const auto& [answer, expected] : cases) {
    lookUp();
    const Exchange exchange = nextRequest();
    ASSERT_TRUE(exchange);
    EXPECT_EQ(exchange->parameter("callback"), std::to_string(call++));
    EXPECT_EQ(exchange->parameter("tm"), "2000");
    exchange->answer(answer);
    ASSERT_TRUE(runUntil([&] { return !heard.empty(); }));
    EXPECT_EQ(runtime::takeFirst(heard), expected);
  }
  for (const char* answer : {"{}", ")(", "0(nonsense)", "0(12)"}) {
    lookUp();
    nextRequest()->answer(answer);
    ASSERT_TRUE(runUntil([&] { return !heard.empty(); }));
    EXPECT_THAT(runtime::takeFirst(heard), testing::StartsWith("no {\"error\""));
  }
}

TEST_F(HttpTest, AnswersAfterATimeoutAreIgnored) {
  lookUp(500);
  const Exchange exchange = nextRequest();
  wait(600ms);
  EXPECT_THAT(heard, ElementsAre(R"(no {"error":"Timeout"})"));
  heard.clear();
  for (const char* address : {"http://127.0.0.1:1/", "gopher:none"}) {
    http.RequestViaJSONP(address, 2000,
                         [&](bool, const Record& data) { heard.push_back(runtime::toText(data["error"])); });
    ASSERT_TRUE(runUntil([&] { return !heard.empty(); }));
    EXPECT_EQ(runtime::takeFirst(heard),
              address[0] == 'h' ? "Network error." : "Unable to load requested URL.");
  }
  exchange->answer(R"(0({"a":1}))");
  deliverMessages();
  EXPECT_THAT(heard, IsEmpty());
}

TEST_F(HttpTest, ArgumentsAreSentAsQueryOrForm) {
  std::vector<runtime::RecordPtr> answers;
  const auto ask = [&] {
    http.GET_JSON(url("/pay"), {{"a b", "ж&="}, {"none", nullptr}, {"zero", 0}, {"empty", ""}},
                  [&](const runtime::RecordPtr& answer) { answers.push_back(answer); });
  };
  ask();
  Exchange exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("a b"), "ж&=");
  EXPECT_EQ(exchange->parameter("zero"), "0");
  exchange->answer("[1]");
  ask();
  nextRequest()->answer("<html>");
  ASSERT_TRUE(runUntil([&] { return answers.size() == 2; }));
  EXPECT_EQ(*answers[0], Record::array({1}));
  EXPECT_FALSE(answers[1]);

  std::vector<std::string> texts;
  const auto note = [&](const std::optional<std::string>& text) { texts.push_back(text.value_or("none")); };
  http.POSTBinaryData(url("/upload"), std::string("\0\xff", 2), note);
  exchange = nextRequest();
  EXPECT_EQ(exchange->method, "POST");
  EXPECT_EQ(exchange->body, std::string("\0\xff", 2));
  exchange->answer("stored");
  http.POST(url("/form"), {{"a", "b c"}, {"none", nullptr}, {"zero", 0}}, note);
  exchange = nextRequest();
  EXPECT_EQ(exchange->body, "a=b%20c&zero=0");
  exchange->answer("");
  ASSERT_TRUE(runUntil([&] { return texts.size() == 2; }));
  http.GET(url("/late?x=1"), {{"y", 2}}, note, 1);
  exchange = nextRequest();
  EXPECT_EQ(exchange->parameter("x") + exchange->parameter("y"), "12");
  wait(1100ms);
  EXPECT_THAT(texts, ElementsAre("stored", "", "none"));
}

TEST_F(HttpTest, PictureLoaderReportsEachPictureOrNull) {
  net::LoaderWithTimeout loader(application, client, 5500);
  std::vector<int> widths;
  const auto listener = loader.ended.add(
      [&](const runtime::PicturePtr& picture) { widths.push_back(picture ? picture->width() : 0); });

  runtime::Picture(3, 2).save("/tmp/net_http_test.png");
  std::ifstream file("/tmp/net_http_test.png", std::ios::binary);
  const std::string png{std::istreambuf_iterator<char>(file), {}};
  std::remove("/tmp/net_http_test.png");
  for (const std::string& answer : {png, png.substr(0, 20), std::string("<html>")}) {
    loader.load(url("/picture"));
    EXPECT_THROW(loader.load(url("/another")), runtime::AssertionError);
    nextRequest()->answer(answer);
    ASSERT_TRUE(runUntil([&] { return !loader.loading(); }));
  }
  loader.loadBytes(png);
  EXPECT_TRUE(loader.loading());
  application.turn();
  application.turn();
  EXPECT_THAT(widths, ElementsAre(3, 0, 0, 3));
  widths.pop_back();

  loader.load(url("/slow"));
  wait(5600ms);
  EXPECT_THAT(widths, ElementsAre(3, 0, 0, 0));
  widths.clear();
  loader.load(url("/closed"));
  loader.close();
  wait(6s);
  EXPECT_THAT(widths, IsEmpty());
}
