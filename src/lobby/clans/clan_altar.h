// The clan's altar, where a card rises by one level if another one is sacrificed, which falls back to the
// lowest level. Players pay with honor. Opened by `Navigator::showClanAltar`.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "lobby/requests/requests.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/server_variables.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Clan;
class Client;

class ClanAltar {
 public:
  explicit ClanAltar(Client& client);

 private:
  struct Sacrifice {
    std::string card, victim;  // ids of the card that rises, and of the one that loses its levels
    std::uint32_t price;       // honor
  };
  void showClanAltar(const std::string& id, const runtime::Done& on_close);
  void fillAltar(const std::string& id);
  ServerVariables::Amounts discountedPrices(const Clan& clan) const;
  std::vector<const InventoryUnitCardSKU*> victimsFor(const InventoryUnitCardSKU& sku) const;
  const InventoryUnitCard& shownVictim(const InventoryUnitCardSKU& sku, std::size_t slot);
  void confirmSacrifice(const Sacrifice& sacrifice);
  void confirmLevelReset(const Sacrifice& sacrifice, const Requests::Price& agreed);
  void requestSacrifice(const Sacrifice& sacrifice, const Requests::Price& agreed);
  void onSacrificed(const Sacrifice& sacrifice, const runtime::Record& answer);

  Client& client_;
  // Cards that the altar shows in place of victims that the player doesn't own
  std::array<std::unique_ptr<InventoryUnitCard>, 3> unowned_victims_;
};

}  // namespace lobby
