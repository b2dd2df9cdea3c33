#include "runtime/store.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/file.h"

namespace runtime {

struct StoreTest : testing::Test {
  StoreTest() {
    application.log.sink = [this](const std::string& line) { lines.push_back(line); };
  }
  ~StoreTest() override { std::filesystem::remove_all(folder); }
  static std::filesystem::path newFolder() {
    std::string name = testing::TempDir() + "storeXXXXXX";
    return mkdtemp(name.data());
  }

  const std::filesystem::path folder = newFolder();
  Application application{{.userFolder = folder / "user"}};
  std::vector<std::string> lines;
};

TEST_F(StoreTest, SettingsAreSavedUntilTheyAreRemoved) {
  Store store(application, "options"), other(application, "options/../Иван");
  EXPECT_TRUE(store.get("sound_on").is_null());
  store.set("sound_on", 1);
  store.set("name", "Élodie \xFF");
  store.set("stage", 3);
  store.set("stage", nullptr);
  other.set("sound_on", 0);

  const Store again(application, "options");
  EXPECT_EQ(again.get("sound_on"), 1);
  EXPECT_EQ(again.get("name"), "Élodie \uFFFD");
  EXPECT_TRUE(again.get("stage").is_null());
  store.clear();
  EXPECT_TRUE(Store(application, "options").get("sound_on").is_null());
  EXPECT_EQ(Store(application, "options/../Иван").get("sound_on"), 0);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    EXPECT_TRUE(entry.is_directory() || entry.path().parent_path() == folder / "user") << entry.path();
  }
  EXPECT_TRUE(lines.empty());
}

TEST_F(StoreTest, DamagedSettingsFileCountsAsEmptyAndIsLogged) {
  Store(application, "options").set("sound_on", 1);
  for (const std::string damaged : {"{\"sound_on\": 1", "[1, 2]", "7"}) {
    writeFile(folder / "user/options.json", damaged);
    lines.clear();
    Store store(application, "options");
    EXPECT_THAT(lines, testing::ElementsAre(testing::HasSubstr("options.json")));
    EXPECT_TRUE(store.get("sound_on").is_null());
    store.set("sound_on", 0);
    EXPECT_EQ(Store(application, "options").get("sound_on"), 0);
  }
}

TEST_F(StoreTest, SettingsLastUntilTheProgramEndsIfTheyCannotBeSaved) {
  writeFile(folder / "user", "a file where the folder should be");
  Store store(application, "options");
  store.set("sound_on", 1);
  store.set("sound_on", 0);
  EXPECT_EQ(store.get("sound_on"), 0);
  EXPECT_EQ(lines.size(), 1u);
}

}  // namespace runtime
