#include "core/chat_badwords_filter.h"

#include <array>
#include <cmath>
#include <cwctype>
#include <nlohmann/json.hpp>

#include "runtime/text.h"

namespace core {

using runtime::member;

// Converts a text to wide characters, which regular expressions need for Cyrillic letters.
static std::wstring wide(std::string_view utf8) {
  const std::u32string characters = runtime::decode(utf8);
  return {characters.begin(), characters.end()};
}

// Splits a text at its blanks. Between two successive blanks, there is an empty word.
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
  for (const auto& [latin, cyrillic] : member(lists, "letters").items()) {  // such as "h" and "н"
    const wchar_t latinLetter = wide(latin).at(0);
    const wchar_t cyrillicLetter = wide(runtime::toText(cyrillic)).at(0);
    lookalikes_[latinLetter] = cyrillicLetter;
  }
}

void ChatBadwordsFilter::addBadPattern(std::string_view pattern) { bad_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodPattern(std::string_view pattern) { good_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodWord(std::string_view word) { goodWords_.insert(wide(word)); }

// Whether a pattern matches between the letters `start` and `end` of the word. In patterns, ^ and $ only
// match the beginning and the end of the whole word.
static bool matchesInPart(const std::wstring& word, std::size_t start, std::size_t end,
                          const std::vector<std::wregex>& patterns) {
  auto flags = std::regex_constants::match_default;
  if (start > 0) flags |= std::regex_constants::match_not_bol;
  if (end < word.size()) flags |= std::regex_constants::match_not_eol;

  const wchar_t* letters = word.data();
  for (const std::wregex& pattern : patterns) {
    if (std::regex_search(letters + start, letters + end, pattern, flags)) return true;
  }
  return false;
}

// Whether a pattern matches the word or a part of it. Long words are searched in parts, since std::regex
// recurses for each letter and could overflow the stack.
bool ChatBadwordsFilter::matches(const std::wstring& word, const Patterns& patterns) {
  constexpr std::size_t partLength = 100;
  constexpr std::size_t step = partLength / 2;  // the parts overlap, since a swear word may be at their edge
  std::size_t start = 0;
  while (start + partLength < word.size()) {
    if (matchesInPart(word, start, start + partLength, patterns)) return true;
    start += step;
  }
  return matchesInPart(word, start, word.size(), patterns);
}

// Expects a word in lower case.
bool ChatBadwordsFilter::isBad(const std::wstring& word) const {
  if (!matches(word, bad_)) return false;
  const bool isInnocent = goodWords_.contains(word) || matches(word, good_);
  return !isInnocent;
}

// Expects a letter in lower case.
static bool isLetterDigitOrBlank(wchar_t c) {
  const bool isLatin = c >= L'a' && c <= L'z';
  const bool isCyrillic = (c >= L'а' && c <= L'я') || c == L'ё';  // `ё` isn't between the others in Unicode
  const bool isDigit = c >= L'0' && c <= L'9';
  return isLatin || isCyrillic || isDigit || std::iswspace(static_cast<std::wint_t>(c));
}

bool ChatBadwordsFilter::containsSwearings(std::string_view text) const {
  std::wstring plainText = wide(runtime::toLower(text));
  std::erase_if(plainText, [](wchar_t c) { return !isLetterDigitOrBlank(c); });  // "w.e-e_d!" becomes "weed"
  const std::vector<std::wstring> words = wordsOf(plainText);
  for (const std::wstring& word : words) {
    if (isBad(word)) return true;
  }
  return isBadInPieces(words);
}

static constexpr std::size_t shortestSwearWord = 3;

// Joins successive words of up to three letters, since players write swear words in pieces: "сор ня к"
// becomes "сорняк". A longer word ends the joined text, unless that is still too short for a swear word.
static std::vector<std::wstring> joinedPieces(const std::vector<std::wstring>& words) {
  constexpr std::size_t longestPiece = 3;
  std::vector<std::wstring> joined(1);
  for (const std::wstring& word : words) {
    const bool isPiece = word.size() <= longestPiece;
    if (isPiece) {
      joined.back() += word;
    } else if (joined.back().size() >= shortestSwearWord) {
      joined.emplace_back();
    }
  }
  return joined;
}

// Finds Russian swear words that are written in pieces, such as "сор ня к". Exceptions only apply
// to whole words.
bool ChatBadwordsFilter::isBadInPieces(const std::vector<std::wstring>& words) const {
  for (const std::wstring& joined : joinedPieces(words)) {
    if (joined.size() >= shortestSwearWord && matches(inCyrillic(joined), bad_)) return true;
  }
  return false;
}

// Replaces Latin letters and digits by the Cyrillic letters that look alike, since players mix both alphabets
// to get swear words past the filter.
std::wstring ChatBadwordsFilter::inCyrillic(std::wstring word) const {
  for (wchar_t& letter : word) {
    const auto cyrillic = lookalikes_.find(letter);
    if (cyrillic != lookalikes_.end()) letter = cyrillic->second;
  }
  return word;
}

// Rounding makes the two masks in the middle twice as likely as the others.
std::string_view ChatBadwordsFilter::replaceWord() const {
  constexpr std::array masks{"%!<@$", "@#$!@", "&$@@$", "%@!@%"};
  constexpr double lastIndex = masks.size() - 1;
  const double position = random_.next() * lastIndex;  // `next` returns a number from 0 to 1
  return masks[std::lround(position)];
}

std::string ChatBadwordsFilter::replaceSwearings(std::string_view text) const {
  std::vector<std::string> words = runtime::split(text, " ");
  for (std::string& word : words) {
    const std::wstring lowerCaseWord = wide(runtime::toLower(word));
    if (isBad(lowerCaseWord)) word = replaceWord();
  }
  return runtime::join(words, " ");
}

}  // namespace core
