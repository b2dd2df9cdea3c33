// Finds the texts that stand in code.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A string literal of the program.
struct SourceText {
  std::string text;
  std::string place;               // file:line
  std::vector<std::string> calls;  // the functions and members that it is given to, outermost first
  bool isPrefix = false;           // something is joined to its end
  bool isSuffix = false;           // it is joined to something
};

// All string literals of the C++ files in a folder.
std::vector<SourceText> readSourceTexts(const std::filesystem::path& folder);
