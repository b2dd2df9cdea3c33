// Keys open trophy chests before their time. Players win them on the world map, and can ask friends for some.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class ChestKeys {
 public:
  explicit ChestKeys(Client& client) : client_(client) {}
  void offer(const std::string& chest);  // offers to open the locked chest with this id at once
  void explainOrRequest();               // called when the player wants more keys

 private:
  std::uint32_t networkCapabilities() const;
  bool canAskFriends() const;
  bool isLocked(const std::string& chest) const;
  std::uint32_t keysFor(const std::string& chest) const;
  void speedUp(const std::string& chest, std::uint32_t keys);
  void onSpedUp(const std::string& chest, const runtime::Record& answer);
  void askFriends();
  // Without `target_uid`, the player chooses a friend in the social network's dialog.
  void showKeyRequest(const std::optional<std::string>& target_uid);

  Client& client_;
};

}  // namespace lobby
