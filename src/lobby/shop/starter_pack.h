// A first purchase at a price that never comes again.
#pragma once

namespace lobby {

class Client;
class StorePurchases;

class StarterPack {
 public:
  StarterPack(Client& client, StorePurchases& store);

  void showStarterPack();

 private:
  Client& client_;
  StorePurchases& store_;
};

}  // namespace lobby
