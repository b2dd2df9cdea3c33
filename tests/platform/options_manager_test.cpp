/*
 * Checks that an account's settings carry over when its server gains an id, and that logging in
 * again keeps later changes.
 */
#include "platform/options_manager.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "runtime/application.h"

namespace platform {

struct OptionsManagerTest : testing::Test {
  static std::filesystem::path newFolder() {
    // mkdtemp overwrites the six X's in place, so the string must be writable.
    std::string name = testing::TempDir() + "optionsXXXXXX";
    return mkdtemp(name.data());
  }
  ~OptionsManagerTest() override { std::filesystem::remove_all(folder); }

  // Members are initialised in this order: the application needs the folder, and the options need
  // the application.
  const std::filesystem::path folder = newFolder();
  runtime::Application application{{.userFolder = folder}};
  OptionsManager options{application};
};

// Older servers have no id. When they are updated, they get one.
TEST_F(OptionsManagerTest, SettingsAreKeptWhenAnOlderServerIsUpdated) {
  options.setAccountId("anna", /*serverId=*/"");
  options.lesson_step = 7;
  options.setAccountId("anna", "8f3a");
  EXPECT_EQ(options.lesson_step, 7);

  // A repeated copy would bring back the 7.
  options.lesson_step = 8;
  options.setAccountId("anna", "8f3a");  // the next login
  EXPECT_EQ(options.lesson_step, 8) << "the older settings should be copied only once";
}

}  // namespace platform
