// morvane, the game's program. `./run --help` lists its options.
#include <cstdio>
#include <map>

#include "lobby/client.h"
#include "runtime/picture.h"
#include "runtime/program.h"
#include "runtime/window.h"

static lobby::Client::Options optionsOf(const std::vector<std::string>& words) {
  lobby::Client::Options options;
  const std::map<std::string, std::function<void(const std::string&)>> known = {
      {"--server", [&](const std::string& value) { options.server = value; }},
      {"--analytics", [&](const std::string& value) { options.analytics = value; }},
      {"--replay", [&](const std::string& value) { options.replay = value; }},
      {"--subscriptions", [&](const std::string& value) { options.test_subscriptions = value == "test"; }},
      {"--adverts", [&](const std::string& value) { options.test_adverts = value == "test"; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const auto option = known.find(words[i]);
    if (option == known.end() || i + 1 == words.size()) {
      throw runtime::WrongOption("unknown option or missing value: " + words[i] +
                                 "; --help lists the options");
    }
    option->second(words[i + 1]);
  }
  return options;
}

static void showIcon(runtime::Application& application) {
  constexpr int size = 128;
  application.errors.guard([&] {
    const auto coin = runtime::Picture::load(application.file("assets/ui/coin0009.png"));
    application.window()->setIcon(coin->scaled(size, size));
  });
}

int main(int count, char** words) {
  runtime::ignoreOutputSignals();
  return runtime::runProgram(count, words, "Morvane", [](auto& application, const auto& arguments) {
    showIcon(application);
    return std::make_shared<lobby::Client>(application, optionsOf(arguments));
  });
}
