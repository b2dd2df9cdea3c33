#include "string_literals.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <iterator>

namespace {

// Parses just enough C++ to distinguish literals from comments, and to find the calls that contain them.
class Reader {
 public:
  Reader(std::string code, std::string file, std::vector<StringLiteral>& literals)
      : code_(std::move(code)), file_(std::move(file)), literals_(literals) {}

  void read() {
    while (at_ < code_.size()) {
      const char c = code_[at_];
      const bool isInNumber = isWord(last_);  // such as 10'000
      if (code_.compare(at_, 2, "//") == 0) {
        skipTo("\n");
      } else if (code_.compare(at_, 2, "/*") == 0) {
        skipTo("*/");
      } else if (c == '"') {
        readString();
      } else if (c == '\'' && !isInNumber) {
        readCharacter();
      } else {
        readOther(c);
      }
    }
  }

 private:
  static bool isWord(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

  // Continues after the end of a comment.
  void skipTo(const std::string& end) {
    const size_t found = code_.find(end, at_);
    const size_t next = found == std::string::npos ? code_.size() : found + end.size();
    for (; at_ < next; ++at_) {
      if (code_[at_] == '\n') ++line_;
    }
  }

  void readString() {
    StringLiteral literal;
    literal.place = file_ + ":" + std::to_string(line_);
    literal.calls = calls_;
    literal.isSuffix = last_ == '+';
    const bool isAssigned = last_ == '=';
    if (isAssigned) literal.calls.push_back(word_);  // the variable or member counts as a call

    ++at_;  // skips the quotation mark
    for (; at_ < code_.size() && code_[at_] != '"'; ++at_) {
      const bool isEscaped = code_[at_] == '\\';
      if (isEscaped) ++at_;
      literal.text += code_[at_];
    }
    ++at_;

    const size_t next = code_.find_first_not_of(" \n", at_);
    literal.isPrefix = next != std::string::npos && code_[next] == '+';
    literals_.push_back(literal);
    last_ = '"';
  }

  // Skips a literal such as 'a'.
  void readCharacter() {
    ++at_;
    for (; at_ < code_.size() && code_[at_] != '\''; ++at_) {
      const bool isEscaped = code_[at_] == '\\';
      if (isEscaped) ++at_;
    }
    last_ = code_[at_];
    ++at_;
  }

  // Reads a character that isn't part of a comment or literal.
  void readOther(char c) {
    if (c == '\n') ++line_;
    if (isWord(c)) {
      const bool continuesWord = isWord(last_) && !gap_;
      if (!continuesWord) word_.clear();
      word_ += c;
    } else if (c == '(') {
      calls_.push_back(word_);
    } else if (c == ')' && !calls_.empty()) {
      calls_.pop_back();
    }
    gap_ = std::isspace(static_cast<unsigned char>(c));
    if (!gap_) last_ = c;
    ++at_;
  }

  const std::string code_, file_;
  std::vector<StringLiteral>& literals_;
  size_t at_ = 0;  // the next character
  int line_ = 1;
  std::string word_;                // the current or last one
  char last_ = ' ';                 // the last character that isn't a blank
  bool gap_ = true;                 // whether a blank follows it
  std::vector<std::string> calls_;  // those whose parentheses are open, outermost first
};

}  // namespace

std::vector<StringLiteral> literalsInCode(const std::string& code, const std::string& file) {
  std::vector<StringLiteral> literals;
  Reader(code, file, literals).read();
  return literals;
}

std::vector<StringLiteral> literalsInFolder(const std::filesystem::path& folder) {
  std::vector<StringLiteral> literals;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string type = entry.path().extension();
    if (type != ".cpp" && type != ".h") continue;
    std::ifstream in(entry.path());
    const std::string code(std::istreambuf_iterator<char>(in), {});
    const std::string file = entry.path().lexically_relative(folder);
    std::ranges::copy(literalsInCode(code, file), std::back_inserter(literals));
  }
  return literals;
}
