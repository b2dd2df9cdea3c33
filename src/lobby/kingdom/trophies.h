// Trophy chests: opening them, keys that shorten the wait, and places for more.
#pragma once

#include <optional>
#include <string>

#include "lobby/requests.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class Trophies {
 public:
  explicit Trophies(Client& client);

 private:
  void showTrophies(const runtime::Done& on_close);
  void open(const std::string& chest);
  void addAndShowContent(const std::string& type, std::uint32_t amount, const runtime::Record& answer);
  void offerKeys(const std::string& chest);
  void speedUp(const std::string& chest, std::uint32_t keys);
  void purchasePlace(std::uint32_t price);
  void requestPlace(const Requests::Price& agreed);
  void askFriendsForChestkey();
  // Without `target_uid`, the player chooses a friend in the social network's dialog.
  void showKeyRequest(const std::optional<std::string>& target_uid);

  Client& client_;
};

}  // namespace lobby
