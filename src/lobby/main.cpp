// morvane, the game's program. `./run --help` lists its options.
#include <cstdio>
#include <map>

#include "lobby/client.h"
#include "runtime/picture.h"
#include "runtime/program.h"
#include "runtime/window.h"

// Each option is followed by its value.
static lobby::Client::Options optionsOf(const std::vector<std::string>& words) {
  lobby::Client::Options options;
  const std::map<std::string, std::function<void(const std::string&)>> setters = {
      {"--server", [&](const std::string& value) { options.server = value; }},
      {"--analytics", [&](const std::string& value) { options.analytics = value; }},
      {"--replay", [&](const std::string& value) { options.replay = value; }},
      {"--subscriptions", [&](const std::string& value) { options.test_subscriptions = value == "test"; }},
      {"--adverts", [&](const std::string& value) { options.test_adverts = value == "test"; }},
  };
  for (std::size_t i = 0; i < words.size(); i += 2) {
    const auto setter = setters.find(words[i]);
    const bool has_value = i + 1 < words.size();
    if (setter == setters.end() || !has_value) {
      throw runtime::WrongOption("unknown option or missing value: " + words[i] +
                                 "; --help lists the options");
    }
    const auto& set_option = setter->second;
    set_option(words[i + 1]);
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
