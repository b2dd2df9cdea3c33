// The starter pack: a first purchase at a price that is offered only once. Opened by
// `Navigator::showStarterPack`.
#pragma once

namespace lobby {

class Client;
class StorePurchases;

class StarterPack {
 public:
  StarterPack(Client& client, StorePurchases& store);

  void showStarterPack();

 private:
  bool isOwned() const;
  Client& client_;
  StorePurchases& store_;
};

}  // namespace lobby
