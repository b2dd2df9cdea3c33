// Compares what the lobby's views show with the record in views.txt, to find changes that nobody intended.
#include <gtest/gtest.h>

#include <fstream>

#include "runtime/text.h"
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

}  // namespace
