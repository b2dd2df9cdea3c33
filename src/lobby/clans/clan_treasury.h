// The clan's treasury, to which members donate coins. They get honor points for that, and for the share of
// their earnings that the clan receives. Opened by `Navigator::showClanTreasury`.
#pragma once

#include <cstdint>

#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class ClanTreasury {
 public:
  explicit ClanTreasury(Client& client);

 private:
  void showClanTreasury(const runtime::Done& on_close);
  void openScreen(const runtime::Done& on_close);
  void fillScreen();
  void updateScreen();                                   // once a frame
  void donate(std::uint32_t pack, std::uint32_t price);  // `pack` is the index of one of the screen's offers
  void onDonated(std::uint32_t coins, const runtime::Record& answer);
  void showTreasuryBonus(std::uint32_t coins);
  void collectPendingHonor();

  Client& client_;
};

}  // namespace lobby
