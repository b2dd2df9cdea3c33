// The build computes a checksum of the files that decide the course of a duel.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/folders.h"

namespace {

std::string contentOf(const std::filesystem::path& file) {
  std::ifstream stream(file);
  return {std::istreambuf_iterator<char>(stream), {}};
}

// Returns the code that the build generates from a single file with this text. It contains the checksum.
std::string checksumOf(const std::string& text) {
  const std::filesystem::path folder = testing::TempDir();
  const std::string file = folder / "battle_rules", generated = folder / "battle_checksum.cpp";
  std::ofstream(file, std::ios::binary) << text;
  const std::string script = projectFolder() / "src/bridge/checksum.cmake";
  const std::string command =
      "cmake -DFILES=" + file + " -DFUNCTION=checksum -DOUTPUT=" + generated + " -P " + script;
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
  return contentOf(generated);
}

// Players with different checksums can't meet.
TEST(BattleChecksum, OnlyChangesWithTheRules) {
  const std::string original = checksumOf("int health() {\n  return 3;\n}\n");
  EXPECT_EQ(checksumOf("int health() {\r\n  return 3;\r\n}\r\n"), original) << "line ends of another system";
  EXPECT_EQ(checksumOf("// Hearts\nint health() {\n  return 3;  // red\n}\n"), original) << "new comments";
  EXPECT_NE(checksumOf("int health() {\n  return 4;\n}\n"), original);
}

// A copy of the project in another folder, where src/battle can be changed
struct ProjectCopy {
  // The dungeon's code in src/battle/dungeon doesn't count, but a project may be in a folder with this name.
  const std::filesystem::path parent =
      std::filesystem::path(testing::TempDir()) / ("checksum" + std::to_string(getpid()));
  const std::filesystem::path project = parent / "battle/dungeon", build = project / "build";

  ProjectCopy() {
    std::filesystem::create_directories(project / "src");
    std::filesystem::create_directory_symlink(projectFolder() / "assets", project / "assets");
    for (const char* folder : {"src/runtime", "src/lobby"}) {
      std::filesystem::create_directory_symlink(projectFolder() / folder, project / folder);
    }
    // If src/bridge were a link, its path "../battle" would lead to the original.
    for (const char* folder : {"src/bridge", "src/battle"}) {
      std::filesystem::copy(projectFolder() / folder, project / folder,
                            std::filesystem::copy_options::recursive);
    }
    std::ofstream(project / "CMakeLists.txt") << "cmake_minimum_required(VERSION 3.25)\n"
                                                 "project(bridge_only LANGUAGES CXX)\n"
                                                 "add_library(runtime INTERFACE)\n"
                                                 "add_subdirectory(src/bridge)\n";
  }
  ~ProjectCopy() { std::filesystem::remove_all(parent); }

  void changeCode(const std::string& file) {
    std::ofstream(project / file, std::ios::app) << "int change;\n";
  }
  // Returns the generated code with the checksum.
  std::string checksum() const {
    const std::string configure = "cmake -G Ninja -S " + project.string() + " -B " + build.string();
    const std::string generate = "cmake --build " + build.string() + " --target battle_checksum";
    EXPECT_EQ(std::system((configure + " && " + generate).c_str()), 0);
    return contentOf(build / "src/bridge/battle_checksum.cpp");
  }
};

TEST(BattleChecksum, DoesNotDependOnTheProjectsFolder) {
  const std::string checksumOfProject = contentOf(applicationFolder() / "src/bridge/battle_checksum.cpp");
  EXPECT_EQ(ProjectCopy().checksum(), checksumOfProject);
}

// Otherwise, players couldn't meet after an update that only changes the look of battles.
TEST(BattleChecksum, DoesNotDependOnTheLookOfBattles) {
  ProjectCopy copy;
  const std::string original = copy.checksum();
  copy.changeCode("src/battle/effects/bursts.cpp");
  copy.changeCode("src/battle/hud/emotes.cpp");
  EXPECT_EQ(copy.checksum(), original);

  copy.changeCode("src/battle/hud/ui_cards_hub.cpp");
  EXPECT_NE(copy.checksum(), original) << "this code takes cards from the decks";
}

}  // namespace
