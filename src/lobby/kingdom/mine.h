// Mines: their yield, and who works in them. Opened by `Navigator::showMine`.
#pragma once

#include <string>

#include "runtime/record.h"

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class Client;
class InventoryBuildingMine;

class Mine {
 public:
  explicit Mine(Client& client);

 private:
  void showMine(const std::string& type);
  void collect(const std::string& type);
  void onCollected(const std::string& type, const runtime::Record& answer);
  void announceEmptyMine(const std::string& type);
  void spawnAssignDialog(const std::string& type, std::size_t slot_idx);
  void fillAssignDialog(std::uint32_t working_friends);
  std::uint32_t countWorkingFriends() const;
  const platform::SocialNetworkUser* idleFriend() const;
  void confirmFriend(const std::string& type, std::size_t slot_idx,
                     const platform::SocialNetworkUser& candidate);
  void assign(const std::string& type, std::size_t slot_idx, const std::string& friend_uid);
  void onAssigned(const std::string& type, std::size_t slot_idx, const std::string& friend_uid);
  InventoryBuildingMine& mineOf(const std::string& type) const;

  Client& client_;
};

}  // namespace lobby
