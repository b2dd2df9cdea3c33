// What the player gets for money or for watching a video: emeralds with a gift, lottery tickets and more. The
// server sends it as a transaction, which can contain several kinds of goods. They are added to the player's
// data all at once, and then shown one kind after another.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "runtime/record.h"

namespace lobby {

class AllItemsDatabase;
class Client;
class Goods;

class CreditedGoods {
 public:
  CreditedGoods(const runtime::Record& transaction, const AllItemsDatabase& items);

  void addToPlayer(Client& client) const;
  // Calls `on_close` when the player has closed the last dialog; at once if there is nothing to show.
  void show(Client& client, const std::function<void()>& on_close) const;

 private:
  void showFrom(std::size_t index, Client& client, const std::function<void()>& on_close) const;

  std::vector<std::shared_ptr<const Goods>> kinds_;  // in the order in which they are added and shown
};

}  // namespace lobby
