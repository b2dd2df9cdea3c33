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
      if (code_.compare(at_, 2, "//") == 0)
        skipTo("\n");
      else if (code_.compare(at_, 2, "/*") == 0)
        skipTo("*/");
      else if (c == '"')
        readText();
      else if (c == '\'' && !isWord(last_))
        readCharacter();
      else
        readOther(c);
    }
  }

 private:
  static bool isWord(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

  void skipTo(const char* end) {
    const size_t found = code_.find(end, at_);
    const size_t next =
        found == std::string::npos ? code_.size() : found + std::char_traits<char>::length(end);
    for (; at_ < next; ++at_) line_ += code_[at_] == '\n';
  }

  void readText() {
    SourceText text{{}, file_ + ":" + std::to_string(line_), calls_, false, last_ == '+'};
    if (last_ == '=') text.calls.push_back(word_);
    for (++at_; at_ < code_.size() && code_[at_] != '"'; ++at_) {
      if (code_[at_] == '\\') ++at_;
      text.text += code_[at_];
    }
    ++at_;
    const size_t next = code_.find_first_not_of(" \n", at_);
    text.isPrefix = next != std::string::npos && code_[next] == '+';
    texts_.push_back(text);
    last_ = '"';
  }

  void readCharacter() {
    for (++at_; at_ < code_.size() && code_[at_] != '\''; ++at_)
      if (code_[at_] == '\\') ++at_;
    last_ = code_[at_++];
  }

  void readOther(char c) {
    if (c == '\n') ++line_;
    if (isWord(c)) {
      word_ = isWord(last_) && !gap_ ? word_ + c : std::string(1, c);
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
  size_t at_ = 0;
  int line_ = 1;
  std::string word_;
  char last_ = ' ';  // the last character that isn't a blank
  bool gap_ = true;
  std::vector<std::string> calls_;
};

}  // namespace

std::vector<SourceText> readSourceTexts(const std::filesystem::path& folder) {
  std::vector<SourceText> texts;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string type = entry.path().extension();
    if (type != ".cpp" && type != ".h") continue;
    std::ifstream in(entry.path());
    Reader({std::istreambuf_iterator<char>(in), {}}, entry.path().lexically_relative(folder), texts).read();
  }
  return texts;
}
