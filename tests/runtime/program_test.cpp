#include "runtime/program.h"

#include <SDL_messagebox.h>
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <iostream>

#include "http_server.h"
#include "runtime/http_client.h"
#include "runtime/image.h"

// Replaces SDL's function in this program, so that no test opens a message box.
int SDL_ShowSimpleMessageBox(Uint32, const char*, const char* text, SDL_Window*) {
  std::cerr << "Message box: " << text << std::endl;
  return 0;
}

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

  // Runs the program and returns its exit code. Stores its standard error in `errorOutput`.
  int run(std::vector<std::string> arguments, const SceneFactory& scene) {
    arguments.insert(arguments.begin(), "program");
    std::vector<char*> words;
    for (std::string& argument : arguments) words.push_back(argument.data());
    testing::internal::CaptureStderr();
    const int exitCode = runProgram(static_cast<int>(words.size()), words.data(), "Title", scene);
    errorOutput = testing::internal::GetCapturedStderr();
    return exitCode;
  }

  const std::string picture = testing::TempDir() + "program_" + std::to_string(getpid()) + ".png";
  std::string errorOutput;
};

// With `--picture`, the program draws into a file and ends. `--after` is the time until then, in seconds of a
// simulated clock.
TEST_F(Program, ProgramFollowsItsStartOptionsWithoutADisplay) {
  std::vector<std::string> otherArguments;  // those that aren't start options
  std::string language;
  double lastFrameAt = 0;  // milliseconds
  const SceneFactory createScene = [&](Application& application, const std::vector<std::string>& arguments) {
    otherArguments = arguments;
    language = application.device.language;
    application.stage.clearColor = 0x112233;
    const auto onFrame = [&](double) { lastFrameAt = application.clock->milliseconds(); };
    // The program keeps the returned object until it ends. Here, this is only the listener.
    return std::make_shared<Listener>(application.stage.frame.add(onFrame));
  };
  const int exitCode = run(
      {"duel", "--size", "40x30", "--picture", picture, "--after", "2.5", "--language", "ru"}, createScene);

  EXPECT_EQ(exitCode, 0) << errorOutput;
  EXPECT_THAT(otherArguments, testing::ElementsAre("duel"));
  EXPECT_EQ(language, "ru");
  EXPECT_NEAR(lastFrameAt, 2.5 * 1000, 20) << "the program should end after 2.5 s";
  const PicturePtr drawn = Picture::load(picture);
  EXPECT_EQ(drawn->width(), 40);
  EXPECT_EQ(drawn->pixel(39, 29), 0xFF112233) << "the last pixel should have the background's colour";
}

TEST_F(Program, RequestsSentWhileTheProgramEndsStillArrive) {
  std::atomic<int> numArrived = 0;
  const HttpServer server([&](const std::string&) {
    ++numArrived;
    return HttpServer::ok("");
  });
  // The program destroys its scene at its end, and then waits for the last requests to be sent.
  struct Scene {
    HttpClient client;
    std::string url;
    std::function<void(HttpAnswer)> onAnswer;

    ~Scene() {
      HttpCall call = client.send({.url = url}, onAnswer);
      call.detach();  // otherwise, destroying the call would cancel the request
    }
  };
  bool isAnswerHandled = false;
  const auto handleAnswer = [&](const HttpAnswer&) { isAnswerHandled = true; };
  const SceneFactory createScene = [&](Application& application, const auto&) {
    return std::make_shared<Scene>(HttpClient(application), server.url("/"), handleAnswer);
  };
  const int exitCode = run({"--picture", picture, "--after", "0"}, createScene);

  EXPECT_EQ(exitCode, 0) << errorOutput;
  EXPECT_EQ(numArrived, 1);
  EXPECT_FALSE(isAnswerHandled) << "callbacks could use the scene, which has been destroyed";
}

// Without a display, or with wrong options, the program must end before it creates its scene.
TEST_F(Program, StartErrorIsExplainedInOneLine) {
  const SceneFactory scene = [](Application&, const auto&) -> std::shared_ptr<void> {
    throw std::runtime_error("scene created");
  };
  struct Case {
    std::vector<std::string> arguments;
    const char* expectedInError;
  };
  const Case cases[] = {
      {{}, "--picture FILE.png"},        // the error suggests this option, since there is no display
      {{"--size", "40"}, "--size"},      // a valid size is "40x30"
      {{"--size", "0x30"}, "--size"},    // the width is 0
      {{"--after", "soon"}, "--after"},  // isn't a number of seconds
      {{"--insets", "80,0,-1,40"}, "--insets"},
      {{"--insets", "80,0,80"}, "--insets"},  // without the lower margin
      {{"--picture"}, "--picture"},           // without a file name
  };
  for (const auto& [arguments, expectedInError] : cases) {
    const int exitCode = run(arguments, scene);
    EXPECT_NE(exitCode, 0);
    EXPECT_THAT(errorOutput, testing::HasSubstr(expectedInError));
    EXPECT_THAT(errorOutput, testing::Not(testing::HasSubstr("scene created")));
    const auto numLines = std::count(errorOutput.begin(), errorOutput.end(), '\n');
    EXPECT_EQ(numLines, 1) << errorOutput;
  }
}

}  // namespace
}  // namespace runtime
