// Finds and masks swear words in what players write, in Russian and English. The word lists are in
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

  // Stricter than `replaceSwearings`: also finds words that are obscured by other characters, and Russian
  // ones that are written in pieces or with Latin letters
  bool containsSwearings(std::string_view text) const;
  // Masks each word that is a swear word by itself.
  std::string replaceSwearings(std::string_view text) const;
  std::string_view replaceWord() const;  // a random mask that replaces a swear word, such as "@#$!@"

  // A regular expression in lower case that matches swear words
  void addBadPattern(std::string_view pattern);
  void addGoodPattern(std::string_view pattern);  // for innocent words that match a bad pattern as well
  void addGoodWord(std::string_view word);

 private:
  using Patterns = std::vector<std::wregex>;

  bool isBad(const std::wstring& word) const;
  bool isBadInPieces(const std::vector<std::wstring>& words) const;
  std::wstring inCyrillic(std::wstring word) const;
  static bool matches(const std::wstring& word, const Patterns& patterns);

  runtime::Random& random_;
  Patterns bad_, good_;
  std::set<std::wstring> goodWords_;
  std::map<wchar_t, wchar_t> lookalikes_;  // Cyrillic letters, by the Latin letter or digit that looks alike
};

}  // namespace core
