// Friends ordered by a score.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/social_network_user.h"

namespace lobby {

struct AppFriendRecord {
  platform::SocialNetworkUser profile;
  std::uint32_t score = 0;
};

class SocialPlayerRankTable {
 public:
  explicit SocialPlayerRankTable(std::vector<AppFriendRecord> users);

  const std::vector<AppFriendRecord>& list() const { return list_; }  // the highest score first
  void setScore(std::size_t index, std::uint32_t score);              // moves the friend to the new position

  // Returns the uids of friends with at most this score. Those who are closest to it come first. `except_uid`
  // is left out.
  std::vector<std::string> extractUIDS_LessEqual(std::uint32_t score, std::size_t max_amount,
                                                 const std::string& except_uid) const;
  // Returns the uids of friends with a higher score. Those who are closest to it come first. `except_uid` is
  // left out.
  std::vector<std::string> extractUIDS_Greater(std::uint32_t score, std::size_t max_amount,
                                               const std::string& except_uid) const;

 private:
  void sort();

  std::vector<AppFriendRecord> list_;
};

}  // namespace lobby
