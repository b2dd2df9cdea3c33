#include "source_texts.h"

#include <cctype>
#include <fstream>

namespace {

// Parses just enough C++ to distinguish literals from comments, and to find the calls that contain them.
class Reader {
 public:
  Reader(std::string code, std::string file, std::vector<SourceText>& texts)
      : code_(std::move(code)), file_(std::move(file)), texts_(texts) {}

  void read() {
    while (at_ < code_.size()) {
      const char c = code_[at_];
      const bool isInNumber = isWord(last_);  // such as 10'000
      if (code_.compare(at_, 2, "//") == 0) {
        skipTo("\n");
      } else if (code_.compare(at_, 2, "/*") == 0) {
        skipTo("*/");
      } else if (c == '"') {
        readText();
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

  void readText() {
    SourceText text;
    text.place = file_ + ":" + std::to_string(line_);
    text.calls = calls_;
    text.isSuffix = last_ == '+';
    const bool isAssigned = last_ == '=';
    if (isAssigned) text.calls.push_back(word_);  // the variable or member counts as a call

    ++at_;  // skips the quotation mark
    for (; at_ < code_.size() && code_[at_] != '"'; ++at_) {
      const bool isEscaped = code_[at_] == '\\';
      if (isEscaped) ++at_;
      text.text += code_[at_];
    }
    ++at_;

    const size_t next = code_.find_first_not_of(" \n", at_);
    text.isPrefix = next != std::string::npos && code_[next] == '+';
    texts_.push_back(text);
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
  std::vector<SourceText>& texts_;
  size_t at_ = 0;  // the next character
  int line_ = 1;
  std::string word_;                // the current or last one
  char last_ = ' ';                 // the last character that isn't a blank
  bool gap_ = true;                 // whether a blank follows it
  std::vector<std::string> calls_;  // those whose parentheses are open, outermost first
};

}  // namespace

std::vector<SourceText> readSourceTexts(const std::filesystem::path& folder) {
  std::vector<SourceText> texts;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string type = entry.path().extension();
    if (type != ".cpp" && type != ".h") continue;
    std::ifstream in(entry.path());
    const std::string code(std::istreambuf_iterator<char>(in), {});
    const std::string file = entry.path().lexically_relative(folder);
    Reader(code, file, texts).read();
  }
  return texts;
}
