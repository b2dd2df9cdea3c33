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
  for (std::size_t end; (end = text.find(L' ')) != text.npos; text.remove_prefix(end + 1)) {
    words.emplace_back(text.substr(0, end));
  }
  words.emplace_back(text);
  return words;
}

ChatBadwordsFilter::ChatBadwordsFilter(const runtime::Record& lists, runtime::Random& random)
    : random_(random) {
  for (const auto& pattern : member(lists, "bad")) addBadPattern(runtime::toText(pattern));
  for (const auto& pattern : member(lists, "good")) addGoodPattern(runtime::toText(pattern));
  for (const auto& word : member(lists, "good_words")) addGoodWord(runtime::toText(word));
  for (const auto& [from, to] : member(lists, "letters").items()) {
    letters_[wide(from).at(0)] = wide(runtime::toText(to)).at(0);
  }
}

void ChatBadwordsFilter::addBadPattern(std::string_view pattern) { bad_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodPattern(std::string_view pattern) { good_.emplace_back(wide(pattern)); }
void ChatBadwordsFilter::addGoodWord(std::string_view word) { goodWords_.insert(wide(word)); }

// Long words are searched in pieces, since std::regex recurses for each letter and could overflow the stack.
bool ChatBadwordsFilter::matches(const std::wstring& word, const Patterns& patterns) {
  constexpr std::size_t piece = 100, step = piece / 2;
  for (std::size_t start = 0;; start += step) {
    const bool last = word.size() - start <= piece;
    auto flags = std::regex_constants::match_default;
    if (start > 0) flags |= std::regex_constants::match_not_bol;
    if (!last) flags |= std::regex_constants::match_not_eol;
    const auto begin = word.begin() + static_cast<std::ptrdiff_t>(start);
    const auto end = last ? word.end() : begin + piece;
    for (const std::wregex& pattern : patterns) {
      if (std::regex_search(begin, end, pattern, flags)) return true;
    }
    if (last) return false;
  }
}

bool ChatBadwordsFilter::isBad(const std::wstring& word) const {
  return matches(word, bad_) && !goodWords_.contains(word) && !matches(word, good_);
}

bool ChatBadwordsFilter::containsSwearings(std::string_view text) const {
  std::wstring letters = wide(runtime::toLower(text));
  std::erase_if(letters, [](wchar_t c) {
    return !((c >= L'a' && c <= L'z') || (c >= L'а' && c <= L'я') || c == L'ё' || (c >= L'0' && c <= L'9') ||
             std::iswspace(static_cast<std::wint_t>(c)));
  });
  const std::vector<std::wstring> words = wordsOf(letters);
  for (const std::wstring& word : words) {
    if (isBad(word)) return true;
  }

  // Also finds words that are spelled out in short pieces: joins successive short words, replaces look-alikes
  // from the other alphabet, and searches the result.
  constexpr std::size_t shortest = 3;
  const auto isHidden = [this](std::wstring run) {
    for (wchar_t& letter : run) {
      if (const auto folded = letters_.find(letter); folded != letters_.end()) letter = folded->second;
    }
    return matches(run, bad_);
  };
  std::wstring run;
  for (const std::wstring& word : words) {
    if (word.size() <= shortest) {
      run += word;
    } else if (run.size() >= shortest) {
      if (isHidden(std::move(run))) return true;
      run.clear();
    }
  }
  return run.size() >= shortest && isHidden(std::move(run));
}

std::string_view ChatBadwordsFilter::replaceWord() const {
  constexpr std::array masks{"%!<@$", "@#$!@", "&$@@$", "%@!@%"};
  return masks[std::lround(random_.next() * 3)];
}

std::string ChatBadwordsFilter::replaceSwearings(std::string_view text) const {
  std::vector<std::string> words = runtime::split(text, " ");
  for (std::string& word : words) {
    if (isBad(wide(runtime::toLower(word)))) word = replaceWord();
  }
  return runtime::join(words, " ");
}

}  // namespace core
