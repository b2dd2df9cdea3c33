#include "lobby/data/social_player_rank_table.h"

#include <algorithm>
#include <ranges>

namespace lobby {

SocialPlayerRankTable::SocialPlayerRankTable(std::vector<AppFriendRecord> users) : list_(std::move(users)) {
  sort();
}

void SocialPlayerRankTable::sort() {
  std::ranges::sort(list_, [](const AppFriendRecord& a, const AppFriendRecord& b) {
    if (a.score != b.score) return a.score > b.score;
    return a.profile.last_name < b.profile.last_name;
  });
}

void SocialPlayerRankTable::setScore(std::size_t index, std::uint32_t score) {
  list_.at(index).score = score;
  sort();
}

static std::vector<std::string> firstUids(auto&& friends, std::size_t max_amount,
                                          const std::string& except_uid) {
  std::vector<std::string> uids;
  for (const AppFriendRecord& entry : friends) {
    if (uids.size() == max_amount) break;
    if (entry.profile.uid != except_uid) uids.push_back(entry.profile.uid);
  }
  return uids;
}

std::vector<std::string> SocialPlayerRankTable::extractUIDS_LessEqual(std::uint32_t score,
                                                                      std::size_t max_amount,
                                                                      const std::string& except_uid) const {
  // The list begins with the highest score.
  const auto is_higher = [=](const AppFriendRecord& entry) { return entry.score > score; };
  return firstUids(list_ | std::views::drop_while(is_higher), max_amount, except_uid);
}

std::vector<std::string> SocialPlayerRankTable::extractUIDS_Greater(std::uint32_t score,
                                                                    std::size_t max_amount,
                                                                    const std::string& except_uid) const {
  // Backwards, the list begins with the lowest score.
  const auto is_not_higher = [=](const AppFriendRecord& entry) { return entry.score <= score; };
  return firstUids(list_ | std::views::reverse | std::views::drop_while(is_not_higher), max_amount,
                   except_uid);
}

}  // namespace lobby
