// Compares what the lobby's views show with the record in views.txt, to find changes that nobody intended.
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <regex>

#include "runtime/text.h"
#include "sample_lobby.h"
#include "tests/folders.h"
#include "view_words.h"

namespace {

// Returns the lines of all views, each with the name of its view: "screen_arena  [BACK]".
std::vector<std::string> linesWithNames(const std::string& record) {
  std::vector<std::string> lines;
  std::string view;
  for (const std::string& line : runtime::split(record, "\n")) {
    const bool isName = !line.starts_with(" ");
    if (isName) view = line;
    lines.push_back(isName ? line : view + line);
  }
  return lines;
}

TEST(Record, ViewsShowWhatWasRecorded) {
  std::ifstream file(projectFolder() / "tests/lobby_views/views.txt");
  const std::string recorded(std::istreambuf_iterator<char>(file), {});
  const std::string shown = describeViews(applicationFolder());
  if (shown == recorded) return;

  using testing::internal::edit_distance::CreateUnifiedDiff;
  FAIL() << "Views show something else than before:\n"
         << CreateUnifiedDiff(linesWithNames(recorded), linesWithNames(shown), /*context=*/1)
         << "If this is right, save it:\n"
            "cmake --build build --target layouts && build/layouts --words > tests/lobby_views/views.txt";
}

// A lobby whose views haven't been shown yet, always at the same time of the clock
struct NewLobby {
  runtime::Application application{
      {.clock = std::make_shared<runtime::ManualClock>(), .folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};

  std::string show(const std::string& name) {
    application.random.seed(1);
    const std::string shown = describe(lobby.show(name));
    static const std::regex statuette("<statuette_[1-3]>");  // the warlock draws it at random
    return std::regex_replace(shown, statuette, "<statuette>");
  }
};

// The lobby creates each view once, and then fills it again and again.
TEST(Record, ViewsThatAreUsedAgainShowTheSameAsNewOnes) {
  std::map<std::string, std::vector<std::string>> samplesOfViews;  // a view may have several, for its states
  for (const std::string& sample : NewLobby().lobby.names()) {
    const std::string view = sample.substr(0, sample.find('.'));
    samplesOfViews[view].push_back(sample);
  }

  for (const auto& [view, samples] : samplesOfViews) {
    NewLobby usedLobby;
    for (const std::string& sample : samples) {
      const std::string newView = NewLobby().show(sample);
      for (const std::string& previousSample : samples) {
        usedLobby.show(previousSample);
        EXPECT_EQ(usedLobby.show(sample), newView) << sample << " after " << previousSample;
      }
    }
  }
}

}  // namespace
