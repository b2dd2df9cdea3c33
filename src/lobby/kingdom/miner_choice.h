// Lets the player choose who works in a free slot of a mine: a miner or a friend.
#pragma once

#include <cstdint>
#include <string>

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class Client;
class InventoryBuildingMine;

class MinerChoice {
 public:
  explicit MinerChoice(Client& client) : client_(client) {}
  void show(const std::string& mine_id, std::size_t slot_idx);

 private:
  InventoryBuildingMine& mine() const;
  void fillDialog(std::uint32_t working_friends);
  std::uint32_t countWorkingFriends() const;
  const platform::SocialNetworkUser* idleFriend() const;
  void confirmFriend(const platform::SocialNetworkUser& candidate);
  void closeAndAssign(const std::string& worker);
  // `worker` is a friend's id or InventoryBuildingMine::MINER, as in the slots of mines.
  void assignMiner(const std::string& worker);
  void onAssigned(const std::string& worker);

  Client& client_;
  std::string mine_id_;  // such as "bld_goldmine"
  std::size_t slot_idx_ = 0;
};

}  // namespace lobby
