// Finds the string literals in source code.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A string literal of the program.
struct StringLiteral {
  std::string text;
  std::string place = {};               // file:line
  std::vector<std::string> calls = {};  // functions and members that it is passed to, outermost first
  bool isPrefix = false;                // the code appends something to it
  bool isSuffix = false;                // the code appends it to something
};

// Returns all string literals of a piece of C++ code, or of the C++ files in a folder.
std::vector<StringLiteral> literalsInCode(const std::string& code, const std::string& file = "");
std::vector<StringLiteral> literalsInFolder(const std::filesystem::path& folder);
