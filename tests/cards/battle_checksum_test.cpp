// The build computes a checksum of the files that decide the course of a duel.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/folders.h"

namespace {

// Returns the code that the build generates from a single file with this text. It contains the checksum.
std::string checksumOf(const std::string& text) {
  const std::filesystem::path folder = testing::TempDir();
  const std::string file = folder / "battle_rules", generated = folder / "battle_checksum.cpp";
  std::ofstream(file, std::ios::binary) << text;
  const std::string script = projectFolder() / "src/bridge/checksum.cmake";
  const std::string command =
      "cmake -DFILES=" + file + " -DFUNCTION=checksum -DOUTPUT=" + generated + " -P " + script;
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
  std::ifstream result(generated);
  return {std::istreambuf_iterator<char>(result), {}};
}

// Players with different checksums can't meet.
TEST(BattleChecksum, OnlyChangesWithTheRules) {
  const std::string original = checksumOf("int health() {\n  return 3;\n}\n");
  EXPECT_EQ(checksumOf("int health() {\r\n  return 3;\r\n}\r\n"), original) << "line ends of another system";
  EXPECT_EQ(checksumOf("// Hearts\nint health() {\n  return 3;  // red\n}\n"), original) << "new comments";
  EXPECT_NE(checksumOf("int health() {\n  return 4;\n}\n"), original);
}

}  // namespace
