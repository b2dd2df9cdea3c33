// A visit to the map of a clan war, opened by `Navigator::showClanWar`. It begins with past turns. Then
// players who take part, and are alive, give their orders for the current one. When the next turn begins, the
// map closes and opens again, while the music plays on.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lobby/clans/clan_war_orders.h"
#include "lobby/clans/clan_war_replay.h"
#include "lobby/data/clan_war.h"
#include "lobby/frame/jukebox.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "lobby/worldmap/world_map_widget_clan_war.h"

namespace lobby {

class Client;

class ClanWarVisit {
 public:
  explicit ClanWarVisit(Client& client);
  ~ClanWarVisit();

 private:
  struct Loading {
    std::shared_ptr<ClanWar> clanwar;
    // Blocks input, since the player could open something over the loading screen.
    std::shared_ptr<void> block;
    std::vector<std::shared_ptr<runtime::DisplayObject>> loaders;
    std::vector<runtime::TexturePtr> pictures;  // in the order of the players
    std::size_t finished_loaders = 0;
  };
  struct OpenMap {
    std::shared_ptr<ClanWar> clanwar;
    std::shared_ptr<WorldMapWidgetClanWar> widget;
    std::optional<ClanWarOrders> orders;  // not set if the player only watches
    std::optional<ClanWarReplay> replay;
    double next_request_time = 0;  // when to ask for the next turn, in server time
  };

  // Loading a map
  void showClanWar(const std::string& war_id);
  void load(const std::string& war_id);
  void load_avatars(const std::shared_ptr<ClanWar>& clanwar);
  void openMapOnceLoaded();
  void loadingFailed();
  std::shared_ptr<OpenMap> createMap(const Loading& loaded) const;

  // The open map
  void openMap();
  ClanWarPlayer* findOwnPlayer() const;
  void showCellOf(const ClanWarPlayer& player);
  void fillScreen();
  void showMapScreen();
  void startMusic();
  void update();  // once a frame
  void closeMap();
  void endMusic();

  // The next turn
  bool isShownTurnOver(double now) const;
  void showTurnIsOver(bool has_next_turn);
  void awaitNextTurn(double now);
  void onUpdatedWar(const ClanWar& updated_war);
  void reopenForNextTurn(const std::string& war_id);
  void offerResults();

  Screen_WorldMap_ClanWar& screen() const;

  Client& client_;
  std::unique_ptr<Jukebox> music_;   // fades out after the visit
  std::uint32_t watched_turns_ = 0;  // on the earlier maps of this visit
  // Whether the map closes and opens again, because the next turn has begun. The music plays on.
  bool is_turn_changing_ = false;
  Loading loading_;
  std::shared_ptr<OpenMap> map_;  // null while the map is closed
};

}  // namespace lobby
