// The lobby creates each view once, and then fills it again and again.
#include <gtest/gtest.h>

#include <map>
#include <regex>

#include "sample_lobby.h"
#include "tests/folders.h"
#include "view_words.h"

namespace {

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

TEST(ReusedViews, ShowTheSameAsNewOnes) {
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
