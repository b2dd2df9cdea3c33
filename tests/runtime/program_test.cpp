#include "runtime/program.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>

#include "http_server.h"
#include "runtime/http_client.h"
#include "runtime/image.h"

namespace runtime {
namespace {

class Program : public testing::Test {
 protected:
  Program() {  // simulates a machine without a display
    setenv("SDL_VIDEODRIVER", "dummy", 1);
    unsetenv("DISPLAY");
  }
  ~Program() override {
    unsetenv("SDL_VIDEODRIVER");
    std::filesystem::remove(picture);
  }

  // Runs the program and returns its exit code. Stores what it has written to standard error in `said`.
  int run(std::vector<std::string> arguments, const SceneFactory& scene) {
    arguments.insert(arguments.begin(), "program");
    std::vector<char*> words;
    for (std::string& argument : arguments) words.push_back(argument.data());
    testing::internal::CaptureStderr();
    const int exitCode = runProgram(static_cast<int>(words.size()), words.data(), "Title", scene);
    said = testing::internal::GetCapturedStderr();
    return exitCode;
  }

  const std::string picture = testing::TempDir() + "program_" + std::to_string(getpid()) + ".png";
  std::string said;
};

TEST_F(Program, PictureOptionDrawsIntoAFileWithoutADisplay) {
  std::vector<std::string> others;
  std::string language;
  double shownAfter = 0;
  const SceneFactory scene = [&](Application& application, const std::vector<std::string>& arguments) {
    others = arguments;
    language = application.device.language;
    application.stage.clearColor = 0x112233;
    return std::make_shared<Listener>(
        application.stage.frame.add([&](double) { shownAfter = application.clock->milliseconds(); }));
  };
  const int exitCode =
      run({"duel", "--size", "40x30", "--picture", picture, "--after", "2.5", "--language", "ru"}, scene);
  EXPECT_EQ(exitCode, 0) << said;
  EXPECT_THAT(others, testing::ElementsAre("duel"));
  EXPECT_EQ(language, "ru");
  EXPECT_NEAR(shownAfter, 2500, 20);
  const PicturePtr drawn = Picture::load(picture);
  EXPECT_EQ(drawn->width(), 40);
  EXPECT_EQ(drawn->pixel(39, 29), 0xFF112233);
}

TEST_F(Program, RequestsSentWhileTheProgramEndsStillArrive) {
  std::atomic<int> arrived = 0;
  const HttpServer server([&](const std::string&) {
    ++arrived;
    return HttpServer::ok("");
  });
  bool isHeard = false;
  const SceneFactory scene = [&](Application& application, const auto&) {
    const auto client = std::make_shared<HttpClient>(application);
    return std::shared_ptr<void>(nullptr, [&, client](void*) {
      client->send({.url = server.url("/")}, [&](const HttpAnswer&) { isHeard = true; }).detach();
    });
  };
  EXPECT_EQ(run({"--picture", picture, "--after", "0"}, scene), 0) << said;
  EXPECT_EQ(arrived, 1);
  EXPECT_FALSE(isHeard) << "the callback's owner has been destroyed";
}

TEST_F(Program, StartErrorIsExplainedInOneLine) {
  const SceneFactory never = [](Application&, const auto&) -> std::shared_ptr<void> {
    throw std::runtime_error("began");
  };
  const std::pair<std::vector<std::string>, const char*> faults[] = {
      {{}, "--picture FILE.png"},       {{"--size", "40"}, "--size"}, {{"--size", "0x30"}, "--size"},
      {{"--after", "soon"}, "--after"}, {{"--picture"}, "--picture"},
  };
  for (const auto& [arguments, reason] : faults) {
    EXPECT_NE(run(arguments, never), 0);
    EXPECT_THAT(said, testing::AllOf(testing::HasSubstr(reason), testing::Not(testing::HasSubstr("began"))));
    EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << said;
  }
}

}  // namespace
}  // namespace runtime
