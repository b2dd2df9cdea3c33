// Trophy chests: opening them, and buying places for more. Opened by `Navigator::showTrophies`.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "lobby/kingdom/chest_keys.h"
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
  void purchasePlace(std::uint32_t price);
  void requestPlace(const Requests::Price& agreed);
  void addPlace();

  Client& client_;
  ChestKeys keys_{client_};
};

}  // namespace lobby
