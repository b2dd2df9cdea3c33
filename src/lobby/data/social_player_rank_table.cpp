/*
 * Keeps friends in order of score and picks those just below or just above a given score. The
 * constructor and `setScore` both sort the list, and the two extracting functions rely on this
 * order: each walks from one end and stops as soon as it has enough uids.
 */
#include "lobby/data/social_player_rank_table.h"

#include <algorithm>
#include <ranges>

namespace lobby {

SocialPlayerRankTable::SocialPlayerRankTable(std::vector<AppFriendRecord> users) : list_(std::move(users)) {
  sort();
}

// Puts the highest score first. Friends with the same score are ordered by last name.
void SocialPlayerRankTable::sort() {
  const auto comes_first = [](const AppFriendRecord& a, const AppFriendRecord& b) {
    if (a.score != b.score) return a.score > b.score;
    return a.profile.last_name < b.profile.last_name;
  };
  std::ranges::sort(list_, comes_first);
}

void SocialPlayerRankTable::setScore(std::size_t index, std::uint32_t score) {
  // `at` throws if the index is out of range. After sorting, the same index may belong to another
  // friend.
  list_.at(index).score = score;
  sort();
}

std::vector<std::string> SocialPlayerRankTable::extractUIDS_LessEqual(std::uint32_t score,
                                                                      std::size_t max_amount,
                                                                      const std::string& except_uid) const {
  std::vector<std::string> uids;
  for (const AppFriendRecord& entry : list_) {  // begins with the highest score
    if (uids.size() == max_amount) break;
    const bool is_included = entry.score <= score && entry.profile.uid != except_uid;
    if (is_included) uids.push_back(entry.profile.uid);
  }
  return uids;
}

std::vector<std::string> SocialPlayerRankTable::extractUIDS_Greater(std::uint32_t score,
                                                                    std::size_t max_amount,
                                                                    const std::string& except_uid) const {
  std::vector<std::string> uids;
  // Walking backwards meets the nearest higher scores first. With scores of 50, 40, 30 and 20, a
  // limit of 25 and a maximum of 2, the result is the friend with 30, then the one with 40.
  for (const AppFriendRecord& entry : std::views::reverse(list_)) {  // begins with the lowest score
    if (uids.size() == max_amount) break;
    const bool is_included = entry.score > score && entry.profile.uid != except_uid;
    if (is_included) uids.push_back(entry.profile.uid);
  }
  return uids;
}

}  // namespace lobby
