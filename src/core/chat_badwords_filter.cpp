#include "core/chat_badwords_filter.h"

#include <array>
#include <cmath>
#include <cwctype>
#include <nlohmann/json.hpp>

#include "runtime/text.h"

namespace core {

using runtime::member;

static std::wstring wide(std::string_view text) {
  const std::u32string characters = runtime::decode(text);
  return {characters.begin(), characters.end()};
}

static std::vector<std::wstring> wordsOf(std::wstring_view text) {
  std::vector<std::wstring> words;
  std::size_t start = 0;
  std::size_t blank = text.find(L' ');
  while (blank != text.npos) {
    words.emplace_back(text.substr(start, blank - start));
    start = blank + 1;
    blank = text.find(L' ', start);
  }
  words.emplace_back(text.substr(start));
  return words;
}

ChatBadwordsFilter::ChatBadwordsFilter(const runtime::Record& lists, runtime::Random& random)
    : random_(random) {
  for (const auto& pattern : member(lists, "bad")) addBadPattern(runtime::toText(pattern));
  for (const auto& pattern : member(lists, "good")) addGoodPattern(runtime::toText(pattern));
  for (const auto& word : member(lists, "good_words")) addGoodWord(runtime::toText(word));
  for (const auto& [latin, cyrillic] : member(lists, "letters").items()) {
    lookalikes_[wide(latin).at(0)] = wide(runtime::toText(cyrillic)).at(0);
  }
}

void ChatBadwordsFilter::addBadPattern(std::string_view pattern) { bad_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodPattern(std::string_view pattern) { good_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodWord(std::string_view word) { goodWords_.insert(wide(word)); }

// Long words are searched in overlapping pieces, since std::regex recurses for each letter and could overflow
// the stack.
bool ChatBadwordsFilter::matches(const std::wstring& word, const Patterns& patterns) {
  constexpr std::size_t pieceLength = 100, step = pieceLength / 2;
  for (std::size_t start = 0;; start += step) {
    const bool isLastPiece = word.size() - start <= pieceLength;
    // In patterns, ^ and $ only match the beginning and the end of the whole word.
    auto flags = std::regex_constants::match_default;
    if (start > 0) flags |= std::regex_constants::match_not_bol;
    if (!isLastPiece) flags |= std::regex_constants::match_not_eol;

    const auto begin = word.begin() + static_cast<std::ptrdiff_t>(start);
    const auto end = isLastPiece ? word.end() : begin + pieceLength;
    for (const std::wregex& pattern : patterns) {
      if (std::regex_search(begin, end, pattern, flags)) return true;
    }
    if (isLastPiece) return false;
  }
}

bool ChatBadwordsFilter::isBad(const std::wstring& word) const {
  return matches(word, bad_) && !goodWords_.contains(word) && !matches(word, good_);
}

static bool isLetterDigitOrBlank(wchar_t c) {
  const bool isLatin = c >= L'a' && c <= L'z', isDigit = c >= L'0' && c <= L'9';
  const bool isCyrillic = (c >= L'а' && c <= L'я') || c == L'ё';
  return isLatin || isCyrillic || isDigit || std::iswspace(static_cast<std::wint_t>(c));
}

bool ChatBadwordsFilter::containsSwearings(std::string_view text) const {
  std::wstring plainText = wide(runtime::toLower(text));
  std::erase_if(plainText, [](wchar_t c) { return !isLetterDigitOrBlank(c); });
  const std::vector<std::wstring> words = wordsOf(plainText);
  for (const std::wstring& word : words) {
    if (isBad(word)) return true;
  }
  return isSpelledOut(words);
}

// Finds swear words that are written in short pieces, such as "f u ck", by joining successive short words.
bool ChatBadwordsFilter::isSpelledOut(const std::vector<std::wstring>& words) const {
  constexpr std::size_t longestPiece = 3, shortestSwearWord = 3;
  std::wstring joined;
  for (const std::wstring& word : words) {
    if (word.size() <= longestPiece) {
      joined += word;
    } else if (joined.size() >= shortestSwearWord) {
      if (matches(withoutLookalikes(joined), bad_)) return true;
      joined.clear();
    }  // one or two letters are kept, and joined with the next short words
  }
  return joined.size() >= shortestSwearWord && matches(withoutLookalikes(joined), bad_);
}

std::wstring ChatBadwordsFilter::withoutLookalikes(std::wstring word) const {
  for (wchar_t& letter : word) {
    const auto cyrillic = lookalikes_.find(letter);
    if (cyrillic != lookalikes_.end()) letter = cyrillic->second;
  }
  return word;
}

std::string_view ChatBadwordsFilter::replaceWord() const {
  constexpr std::array masks{"%!<@$", "@#$!@", "&$@@$", "%@!@%"};
  constexpr double lastIndex = masks.size() - 1;
  return masks[std::lround(random_.next() * lastIndex)];
}

std::string ChatBadwordsFilter::replaceSwearings(std::string_view text) const {
  std::vector<std::string> words = runtime::split(text, " ");
  for (std::string& word : words) {
    if (isBad(wide(runtime::toLower(word)))) word = replaceWord();
  }
  return runtime::join(words, " ");
}

}  // namespace core
