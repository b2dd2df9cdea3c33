// What the clan's shop sells: military ranks, vials of revival points, card shards and heroes for the
// dungeon.
#pragma once

#include <array>
#include <memory>

#include "lobby/rules/all_items_database.h"
#include "runtime/record.h"

namespace lobby {

class Client;

// One category of the shop
class ClanGoods {
 public:
  explicit ClanGoods(Client& client) : client_(client) {}
  virtual ~ClanGoods() = default;

  virtual ItemIds stock() const = 0;  // what the player can buy now; only for members of a clan
  virtual bool areSoldInOrder() const { return false; }  // whether only the first one can be bought
  virtual runtime::Record purchaseParams(const InventorySKU& sku) const;
  // Adds the bought item to the player's record, and shows it. `answer` is the server's.
  virtual void receive(const InventorySKU& sku, const runtime::Record& answer) = 0;

 protected:
  Client& client_;
};

// Returns the categories in the order of ClanShopItemType.
std::array<std::unique_ptr<ClanGoods>, 4> createClanGoods(Client& client);

}  // namespace lobby
