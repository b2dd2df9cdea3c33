// Mines: their yield, and who works in them.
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
  void spawnAssignDialog(const std::string& type, std::size_t slot_idx);
  void confirmFriend(const std::string& type, std::size_t slot_idx,
                     const platform::SocialNetworkUser& candidate);
  void assign(const std::string& type, std::size_t slot_idx, const std::string& friend_uid);
  InventoryBuildingMine& mineOf(const std::string& type) const;

  Client& client_;
};

}  // namespace lobby
