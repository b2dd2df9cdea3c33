/*
 * Checks that a store's settings outlast it in a file, and what happens if that file is damaged or
 * can't be written. Each test works in a temporary folder of its own, which is deleted afterwards.
 * A restart is imitated by a second `Store` with the same name, which has to read what the first
 * one saved. Log lines are collected to show which problems are reported, and that normal use
 * reports none.
 */
#include "runtime/store.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/file.h"

namespace runtime {

struct StoreTest : testing::Test {
  StoreTest() {
    application.log.sink = [this](const std::string& line) { logLines.push_back(line); };
  }
  ~StoreTest() override { std::filesystem::remove_all(folder); }
  static std::filesystem::path newFolder() {
    // `mkdtemp` replaces the six X in place, so it needs a string that may be changed.
    std::string name = testing::TempDir() + "storeXXXXXX";
    return mkdtemp(name.data());
  }

  // Must stay before `application`, whose user folder is derived from it.
  const std::filesystem::path folder = newFolder();
  Application application{{.userFolder = folder / "user"}};
  std::vector<std::string> logLines;
};

TEST_F(StoreTest, SettingsAreSavedUntilTheyAreRemoved) {
  Store store(application, "options");
  EXPECT_TRUE(store.get("sound_on").is_null()) << "it isn't set yet";
  store.set("sound_on", 1);
  // The byte FF never occurs in valid UTF-8.
  store.set("name", "Élodie \xFF");
  store.set("stage", 3);
  store.set("stage", nullptr);  // removes it

  const Store storeAfterRestart(application, "options");
  EXPECT_EQ(storeAfterRestart.get("sound_on"), 1);
  EXPECT_EQ(storeAfterRestart.get("name"), "Élodie \uFFFD") << "the invalid byte should be replaced";
  EXPECT_TRUE(storeAfterRestart.get("stage").is_null());

  store.clear();
  const Store storeAfterClearing(application, "options");
  EXPECT_TRUE(storeAfterClearing.get("sound_on").is_null());
  EXPECT_TRUE(logLines.empty());
}

TEST_F(StoreTest, EachStoreHasItsOwnFileInTheUsersFolder) {
  // As a path, this name would lead through other folders. The loop below checks that the files
  // are directly in "user".
  const std::string nameLikeAPath = "options/../Иван";
  Store store(application, "options"), other(application, nameLikeAPath);
  store.set("sound_on", 1);
  other.set("sound_on", 0);
  store.clear();

  const Store otherAfterRestart(application, nameLikeAPath);
  EXPECT_EQ(otherAfterRestart.get("sound_on"), 0) << "clearing one store shouldn't change the other";
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (entry.is_directory()) continue;
    EXPECT_EQ(entry.path().parent_path(), folder / "user") << entry.path();
  }
  EXPECT_TRUE(logLines.empty());
}

TEST_F(StoreTest, DamagedSettingsFileCountsAsEmptyAndIsLogged) {
  Store(application, "options").set("sound_on", 1);
  // The first text lacks its closing brace. The other two are valid JSON, but not objects with
  // named settings.
  const std::string truncated = "{\"sound_on\": 1", list = "[1, 2]", number = "7";
  for (const std::string& damaged : {truncated, list, number}) {
    writeFile(folder / "user/options.json", damaged);
    logLines.clear();
    Store store(application, "options");
    EXPECT_THAT(logLines, testing::ElementsAre(testing::HasSubstr("options.json")));
    EXPECT_TRUE(store.get("sound_on").is_null());

    store.set("sound_on", 0);
    const Store storeAfterRestart(application, "options");
    EXPECT_EQ(storeAfterRestart.get("sound_on"), 0) << "it should be saved again";
  }
}

// Instead of filling the disk, this test limits the size of files.
TEST_F(StoreTest, SavedSettingsAreKeptWhenTheDiskIsFull) {
  Store store(application, "options");
  store.set("sound_on", 1);

  const auto signalHandler = std::signal(SIGXFSZ, SIG_IGN);  // the signal would end the process
  rlimit usualLimit;
  getrlimit(RLIMIT_FSIZE, &usualLimit);
  // Lowers just the soft limit. A process without privileges couldn't raise the hard limit again,
  // and then the usual limit couldn't be restored.
  const rlimit noBytes{0, usualLimit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &noBytes);
  store.set("sound_on", 0);  // can't be saved
  setrlimit(RLIMIT_FSIZE, &usualLimit);
  std::signal(SIGXFSZ, signalHandler);

  // The file must still have the old value. Emptying it before writing the new one would have lost
  // both.
  const Store storeAfterRestart(application, "options");
  EXPECT_EQ(storeAfterRestart.get("sound_on"), 1);
}

TEST_F(StoreTest, SettingsLastUntilTheProgramEndsIfTheyCannotBeSaved) {
  // With a file of this name in the way, the user folder can't be created, so both calls of `set`
  // fail to save. The value is then kept in memory alone.
  writeFile(folder / "user", "a file where the folder should be");
  Store store(application, "options");
  store.set("sound_on", 1);
  store.set("sound_on", 0);
  EXPECT_EQ(store.get("sound_on"), 0);
  EXPECT_EQ(logLines.size(), 1u) << "the error should only be logged once";
}

}  // namespace runtime
