// A visit to the field of a clan war. It begins with the turns that have passed; then whoever fights there,
// and lives, gives his orders for the present one.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "lobby/data/clan_war.h"
#include "lobby/jukebox.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "lobby/worldmap/world_map_widget_clan_war.h"

namespace lobby {

class Client;

class ClanWarVisit {
 public:
  explicit ClanWarVisit(Client& client);
  ~ClanWarVisit();

 private:
  void showClanWar(const std::string& war_id);
  void load_avatars();   // of all players; each picture then calls
  void avatarArrived();  // and the last one opens the map
  void loadingFailed();
  void launch();
  void update();  // once a frame
  void awaitNextTurn(double now);
  void putAway();
  void endMusic();

  // What has happened
  void beginHistory();
  void showTurn(std::uint32_t turn);
  void animate_turn(double from, double to, std::function<void()> on_finish = {});
  void set_turn_time(double t);
  void enterPresent();

  // His orders
  Screen_WorldMap_ClanWar::Actions availableActions();
  void choose(ClanWar::State action);
  bool offerCells(ClanWar::State action);  // false: there is nothing to choose
  bool offerNeighbors();
  bool offerPlayers(ClanWar::State action);
  void offer(int x, int y);
  void withdrawOffers();
  void order(int x, int y);
  void reward(const runtime::Record& answer);
  void showRejection(const std::string& error);

  Screen_WorldMap_ClanWar& screen() const;

  Client& client_;
  std::unique_ptr<Jukebox> music_;  // goes on for a moment when he has left
  bool plays_on_ = false;            // from one turn into the next

  struct Avatars {
    std::shared_ptr<void> block;  // he could open something else over the loading screen
    std::vector<std::shared_ptr<runtime::DisplayObject>> loaders;
    std::vector<runtime::TexturePtr> pictures;  // in the order of the players
    std::size_t missing = 0;
  } avatars_;

  // During a visit
  std::shared_ptr<ClanWar> clanwar_;
  ClanWarPlayer* self_ = nullptr;  // none: he only watches
  std::shared_ptr<WorldMapWidgetClanWar> wg_map_;
  std::shared_ptr<WorldMap> map_;
  std::uint32_t turn_ = 0;  // the one that is shown
  std::uint32_t seen_ = 0;  // turns that he has been there for
  double asks_next_ = 0;    // when the server is asked for the next one, by its own time
};

}  // namespace lobby
