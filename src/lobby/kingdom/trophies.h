// Trophy chests: opening them, and buying slots for more. Opened by `Navigator::showTrophies`.
#pragma once

#include <cstdint>
#include <string>

#include "lobby/kingdom/chest_keys.h"
#include "lobby/requests/requests.h"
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
  void receiveResource(const std::string& resource, std::uint32_t amount, const runtime::Record& answer);
  void receiveCards(std::uint32_t amount, const runtime::Record& answer);

  void purchaseSlot(std::uint32_t price);
  void requestSlot(const Requests::Price& agreed);
  void addSlot();

  // Held by reference, so the client has to outlive this object.
  Client& client_;
  // Built from `client_`, so it must stay declared below it: members are initialized in the order
  // of their declaration, and the other way round `keys_` would receive a reference that isn't
  // bound yet.
  ChestKeys keys_{client_};
};

}  // namespace lobby
