// The clan hall: the clan's buildings on their board, the treasury, and the buttons for everything that
// members do together. Opened by `Navigator::showClanHall`.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "gui/integer_counter_controller.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Clan;
class GameSession;

class Screen_Clanhall : public Screen {
 public:
  explicit Screen_Clanhall(Gui& gui);
  void fillup(const GameSession& session);
  void update(const GameSession& session);  // once a frame, since the treasury's amount is animated
  std::optional<std::string_view> title() const override;

  Button &btn_activities = child("btn_activities"), &btn_treasury = child("btn_treasury"),
         &btn_claninfo = child("btn_claninfo"), &btn_shop = child("btn_shop"), &btn_back = child("btn_back");
  DisplayObject &wg_treasury_exclamation = child("wg_treasury_exclamation"),
                &wg_clanwars_exclamation = child("wg_clanwars_exclamation");

  struct Site {
    std::string id;    // the building's id
    Symbol& cell;      // shows the building
    Button* selector;  // lets the leader build it; null if every clan has this building
  };
  const std::vector<Site> sites;

 private:
  void showSite(const Site& site, const Clan& clan, bool is_leader);

  TextField& lbl_treasury_amount_ = child("wg_treasury_block.lbl_treasury_amount");
  std::unique_ptr<IntegerCounterController> treasury_ctrl_;  // null before the first `fillup`
};

}  // namespace lobby
