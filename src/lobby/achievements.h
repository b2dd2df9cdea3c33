// The achievements of any player. The own ones pay emeralds, once.
#pragma once

#include <cstdint>
#include <vector>

namespace lobby {

class Client;
class User;

class Achievements {
 public:
  explicit Achievements(Client& client);
  void showAchievements(const User& player);

 private:
  void collect(std::uint32_t row_index, std::size_t button_idx,
               const std::vector<std::uint32_t>& reward_slots);
  Client& client_;
};

}  // namespace lobby
