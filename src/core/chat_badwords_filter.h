// Swear words in what players write, in Russian and English. The word lists lie in
// assets/data/chat_filter.json.
#pragma once

#include <map>
#include <regex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/random.h"
#include "runtime/record.h"

namespace core {

class ChatBadwordsFilter {
 public:
  ChatBadwordsFilter(const runtime::Record& lists, runtime::Random& random);

  // The stricter reading, which also finds words that are spelled out or hidden behind signs
  bool containsSwearings(std::string_view text) const;
  // Masks each offending word as it stands.
  std::string replaceSwearings(std::string_view text) const;
  std::string_view replaceWord() const;  // another one each time

  void addBadPattern(std::string_view pattern);   // in lower case, as all patterns are
  void addGoodPattern(std::string_view pattern);  // of innocent words that look like bad ones
  void addGoodWord(std::string_view word);

 private:
  using Patterns = std::vector<std::wregex>;

  bool isBad(const std::wstring& word) const;
  static bool matches(const std::wstring& word, const Patterns& patterns);

  runtime::Random& random_;
  Patterns bad_, good_;
  std::set<std::wstring> goodWords_;
  std::map<wchar_t, wchar_t> letters_;  // Latin letters and digits that look like Cyrillic ones
};

}  // namespace core
