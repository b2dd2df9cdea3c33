#include "runtime/program.h"

#include <SDL_messagebox.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <map>
#include <stdexcept>

#include "runtime/window.h"

namespace runtime {

namespace {

struct StartOptions {
  Application::Options application;
  std::filesystem::path picture;
  double seconds = 1;  // seconds until the picture is drawn
  std::vector<std::string> others;
};

constexpr int largestSide = 8192;  // supported by every driver

StartOptions parse(const std::vector<std::string>& arguments) {
  StartOptions options;
  Application::Options& application = options.application;
  const auto text = [](auto& target) {
    return [&target](const std::string& value) { return !(target = value).empty(); };
  };
  const auto number = [](double& target) {
    return [&target](const std::string& value) {
      char rest = 0;
      return std::sscanf(value.c_str(), "%lf%c", &target, &rest) == 1 && target >= 0;
    };
  };
  const std::map<std::string, std::function<bool(const std::string& value)>> known{
      {"--size",
       [&](const std::string& value) {
         char rest = 0;
         return std::sscanf(value.c_str(), "%5dx%5d%c", &application.width, &application.height, &rest) ==
                    2 &&
                std::min(application.width, application.height) > 0 &&
                std::max(application.width, application.height) <= largestSide;
       }},
      {"--picture", text(options.picture)},
      {"--after", number(options.seconds)},
      {"--user-folder", text(application.userFolder)},
      {"--system", text(application.device.operatingSystem)},
      {"--manufacturer", text(application.device.manufacturer)},
      {"--language", text(application.device.language)},
      {"--dpi", number(application.device.dotsPerInch)},
      {"--insets",
       [&](const std::string& value) {
         char rest = 0;
         auto& [left, top, right, bottom] = application.device.safeAreaInsets;
         return std::sscanf(value.c_str(), "%5u,%5u,%5u,%5u%c", &left, &top, &right, &bottom, &rest) == 4;
       }},
  };
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const auto option = known.find(arguments[i]);
    if (option == known.end()) {
      options.others.push_back(arguments[i]);
    } else if (const std::string value = ++i < arguments.size() ? arguments[i] : ""; !option->second(value)) {
      throw WrongOption("invalid value for " + option->first + ": \"" + value + "\"");
    }
  }
  return options;
}

// Destroys what the program has shown, and waits until its last requests are sent, such as a player's logout.
void end(Application& application, std::shared_ptr<void> owner) {
  constexpr double patience = 500;
  owner.reset();
  application.network.finish(patience);
}

int draw(StartOptions options, const SceneFactory& scene) {
  constexpr double turn = 1000 / 60.;
  const auto clock = std::make_shared<ManualClock>();
  clock->startedAt = SystemClock().unixTime();
  options.application.display = Application::Display::offscreen;
  options.application.clock = clock;
  Application application(options.application);
  auto owner = scene(application, options.others);
  // Programs that wait for servers run in real time; others run as fast as they can.
  const bool waits = !application.isReady;
  for (double time = 0; time <= options.seconds * 1000;) {
    const auto begin = std::chrono::steady_clock::now();
    application.turn();
    if (waits) application.network.wait(turn);
    const std::chrono::duration<double, std::milli> passed = std::chrono::steady_clock::now() - begin;
    const double step = waits ? passed.count() : turn;
    clock->advance(step);
    if (application.isReady) time += step;
  }
  application.snapshot()->save(options.picture);
  end(application, std::move(owner));
  return 0;
}

// Makes the game quit when its terminal is closed, unless it was started with `nohup`. SIGHUP is turned into
// SIGTERM, which SDL reports as an event.
void endWithTheTerminal() {
  if (std::signal(SIGHUP, [](int) { std::raise(SIGTERM); }) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);
}

// Breaks a text into short lines, because message boxes don't wrap it and cut off what is wider than the
// screen.
std::string inLines(std::string text) {
  constexpr std::size_t longest = 60;
  for (std::size_t begin = 0; text.size() - begin > longest;) {
    const std::size_t blank = text.rfind(' ', begin + longest);
    if (blank == text.npos || blank < begin) break;
    text[blank] = '\n';
    begin = blank + 1;
  }
  return text;
}

int play(StartOptions options, const SceneFactory& scene) {
  options.application.display = Application::Display::window;
  options.application.sound = true;
  Application application(options.application);
  endWithTheTerminal();
  auto owner = scene(application, options.others);
  const int exitCode = application.run();
  end(application, std::move(owner));
  return exitCode;
}

}  // namespace

static constexpr char startOptions[] = R"(
  --size 1920x1080      size of the window
  --picture FILE.png    draws a picture into this file instead of opening a window
  --after 2.5           seconds from the start to the picture
  --user-folder FOLDER  folder for settings
  --language ru         language: ru or en
  --system Android      simulates a device with this system; also --manufacturer
  --dpi 320             resolution of its screen in dots per inch
  --insets 80,0,80,40   margins of its screen that a notch or bar covers: left, top, right, bottom
)";

// Sets an empty handler instead of SIG_IGN, because programs started by this one would inherit ignored
// signals.
void ignoreOutputSignals() {
  for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, [](int) {});
}

int runProgram(int argc, char** argv, const std::string& title, const SceneFactory& scene, const char* help) {
  if (std::any_of(argv + 1, argv + argc, [](const char* word) { return !std::strcmp(word, "--help"); })) {
    std::cout << help << startOptions;
    return 0;
  }
  bool hasWindow = false;
  try {
    StartOptions options = parse({argv + 1, argv + argc});
    options.application.title = title;
    hasWindow = options.picture.empty();
    return hasWindow ? play(std::move(options), scene) : draw(std::move(options), scene);
  } catch (const std::exception& error) {
    std::string why = error.what();
    if (dynamic_cast<const NoDisplay*>(&error)) {
      why += "; start with --picture FILE.png to draw into a file instead";
    }
    std::cerr << title << ": " << why << std::endl;
    if (hasWindow && !dynamic_cast<const WrongOption*>(&error)) {
      SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), inLines(why).c_str(), nullptr);
    }
    return 2;
  }
}

}  // namespace runtime
