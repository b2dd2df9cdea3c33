// The orders that a participant of a clan war gives in the current turn. The player first clicks an action on
// the screen, which highlights its possible targets, and then taps one of them on the map.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "lobby/data/clan_war.h"
#include "lobby/screens/screen_worldmap_clanwar.h"

namespace lobby {

class Client;
class WorldMapWidgetClanWar;

class ClanWarOrders {
 public:
  // `player` is one of the war's participants. `on_war_over` is called if an order comes too late.
  ClanWarOrders(Client& client, ClanWar& war, ClanWarPlayer& player, WorldMapWidgetClanWar& wg_map,
                std::function<void()> on_war_over);

  // Returns the actions that the player hasn't taken yet in this turn, and for which there is a target.
  Screen_WorldMap_ClanWar::Actions availableActions() const;
  void begin();  // lets the player choose actions, unless the player's army has fallen

 private:
  struct Target {  // a cell that is highlighted when the player has chosen an action
    int x, y;
    bool is_allowed = true;  // false for impassable cells, which turn red
  };
  Screen_WorldMap_ClanWar& screen() const;
  void choose(ClanWar::Action action);
  std::vector<Target> targetsOf(ClanWar::Action action) const;
  void setHighlighted(int x, int y, bool is_highlighted);
  void clearHighlights();
  void useActionAt(int x, int y);

  // The three actions
  std::vector<Target> neighborCells() const;
  void move(int x, int y);
  bool canStrengthen(const ClanWarPlayer& other) const;
  void strengthen(ClanWarPlayer& teammate);
  bool canWeaken(const ClanWarPlayer& other) const;
  void weaken(ClanWarPlayer& enemy);

  // Giving the order
  void order(ClanWar::Action action, const runtime::Record& details, std::function<void()> on_accepted);
  void reward(const runtime::Record& answer);
  void showRejection(const std::string& error);

  Client& client_;
  ClanWar& war_;
  ClanWarPlayer& player_;
  WorldMapWidgetClanWar& wg_map_;
  const std::function<void()> on_war_over_;
};

}  // namespace lobby
