#include "lobby/data/social_player_rank_table.h"

#include <algorithm>
#include <ranges>

namespace lobby {

SocialPlayerRankTable::SocialPlayerRankTable(std::vector<AppFriendRecord> users) : list_(std::move(users)) {
  sort();
}

void SocialPlayerRankTable::sort() {
  std::ranges::sort(list_, [](const AppFriendRecord& a, const AppFriendRecord& b) {
    return a.score != b.score ? a.score > b.score : a.profile.last_name < b.profile.last_name;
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
  return firstUids(list_ | std::views::drop_while([=](const auto& entry) { return entry.score > score; }),
                   max_amount, except_uid);
}

std::vector<std::string> SocialPlayerRankTable::extractUIDS_Greater(std::uint32_t score,
                                                                    std::size_t max_amount,
                                                                    const std::string& except_uid) const {
  return firstUids(list_ | std::views::reverse |
                       std::views::drop_while([=](const auto& entry) { return entry.score <= score; }),
                   max_amount, except_uid);
}

}  // namespace lobby
