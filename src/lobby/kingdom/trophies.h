// Trophy chests: opening them, keys that shorten the wait, and places for more. Opened by
// `Navigator::showTrophies`.
#pragma once

#include <cstdint>
#include <functional>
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
  void onOpened(const std::string& chest, const runtime::Record& answer);
  void addAndShowContent(const std::string& type, std::uint32_t amount, const runtime::Record& answer);
  void addAndShowCards(std::uint32_t amount, const runtime::Record& answer);
  void showContent(const std::string& type, std::uint32_t amount, std::function<void()> on_close = {});
  void offerKeys(const std::string& chest);
  bool isLocked(const std::string& chest) const;
  std::uint32_t keysFor(const std::string& chest) const;
  void speedUp(const std::string& chest, std::uint32_t keys);
  void onSpedUp(const std::string& chest, const runtime::Record& answer);
  void purchasePlace(std::uint32_t price);
  void requestPlace(const Requests::Price& agreed);
  void addPlace();
  void explainOrRequestKeys();
  void askFriendsForChestkey();
  // Without `target_uid`, the player chooses a friend in the social network's dialog.
  void showKeyRequest(const std::optional<std::string>& target_uid);

  Client& client_;
};

}  // namespace lobby
