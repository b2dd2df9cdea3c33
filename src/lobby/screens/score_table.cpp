#include "lobby/screens/score_table.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/data/user.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

// Returns the score as the table shows it, such as "12 345", or "123K" if that would be too long.
static std::string shownScore(std::uint32_t score) {
  constexpr std::size_t longest_score = 6, longest_short_score = 5;  // characters
  const std::string all_digits = core::FormatPrice(score);
  if (all_digits.size() <= longest_score) return all_digits;
  return core::FormatAndFitValue(score, longest_short_score);
}

// `row` is "id\nname\bscore"; the name can be missing. Returns nothing for rows without a score.
static std::optional<ScoreTableEntry> readScoreTableRow(const std::string& row, bool is_player,
                                                        const core::Language& language) {
  const std::size_t separator = row.find('\b');
  if (separator == std::string::npos) return std::nullopt;
  const std::vector<std::string> id_and_name = runtime::split(row.substr(0, separator), "\n");
  const std::string score = row.substr(separator + 1);

  ScoreTableEntry entry;
  entry.qvuid = id_and_name[0];
  entry.value = runtime::toUnsigned(runtime::Record(score));  // parses the text
  entry.display_value = shownScore(entry.value);
  const bool has_name = id_and_name.size() > 1;
  entry.display_name = has_name ? id_and_name[1] : language.tr("Аноним", "Anonymous");
  if (is_player) {
    constexpr std::size_t longest_name = 14;
    entry.display_name = core::TruncateCompositeName(entry.display_name, longest_name);
    entry.loginplatform = User::LoginPlatformFromQVUID(entry.qvuid);
  }
  return entry;
}

std::vector<ScoreTableEntry> readScoreTable(const std::string& text, std::string_view category,
                                            const core::Language& language) {
  std::vector<std::string> rows = runtime::split(text, "\r");
  rows.pop_back();  // the text after the last separator isn't a complete row
  std::vector<ScoreTableEntry> entries;
  const bool has_players = category != ScoreTableType::CLAN;
  for (const std::string& row : rows) {
    const std::optional<ScoreTableEntry> entry = readScoreTableRow(row, has_players, language);
    if (entry) entries.push_back(*entry);
  }
  std::ranges::stable_sort(entries, std::greater(), &ScoreTableEntry::value);
  return entries;
}

}  // namespace lobby
