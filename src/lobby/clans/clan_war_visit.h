// A visit to the map of a clan war, opened by `Navigator::showClanWar`. It begins with past turns. Then
// players who take part, and are alive, give their orders for the current one.
#pragma once

#include <functional>
#include <memory>
#include <optional>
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
  void load_avatars();   // loads the pictures of all players; each one calls `avatarArrived`
  void avatarArrived();  // opens the map after the last picture
  void loadingFailed();
  void createMap(const std::vector<runtime::TexturePtr>& pictures);
  void openMap();
  void findOwnPlayer();
  void fillScreen();
  void showMapScreen();
  void handleOrderClicks();
  void startMusic();
  void showOwnCell();
  void update();  // once a frame
  bool isShownTurnOver(double now) const;
  void showTurnIsOver(bool has_next_turn);
  void awaitNextTurn(double now);
  void onUpdatedWar(const ClanWar& updated_war);
  void reopenForNextTurn(const std::string& war_id);
  void closeMap();
  void endMusic();

  // Past turns
  void showPastTurns(std::uint32_t watched_turns);
  void handleHistoryClicks();
  void showPreviousTurn();
  void showNextTurn();
  void showLatestTurn();
  void selectTurnInControls(std::uint32_t turn);  // doesn't change the map
  void animate_turn(double from, double to, std::function<void()> on_finish = {});
  void set_turn_time(double t);  // shows the players as they were at this time, in turns
  void enterCurrentTurn();       // lets the player give orders

  // The player's orders
  struct Target {  // a cell that is highlighted when the player has chosen an action
    int x, y;
    bool is_allowed = true;  // false for impassable cells, which turn red
  };
  Screen_WorldMap_ClanWar::Actions availableActions() const;
  void choose(ClanWar::State action);
  std::vector<Target> targetsOf(ClanWar::State action) const;
  std::vector<Target> neighborCells() const;
  bool canTarget(ClanWar::State action, const ClanWarPlayer& player) const;
  void setHighlighted(int x, int y, bool is_highlighted);
  void clearHighlights();
  void order(int x, int y);  // sends the chosen action with this cell as its target
  void showOrder(ClanWar::Action action, ClanWarPlayer& target, int x, int y);
  void reward(const runtime::Record& answer);
  void showRejection(const std::string& error);
  void offerResults();

  Screen_WorldMap_ClanWar& screen() const;

  Client& client_;
  std::unique_ptr<Jukebox> music_;  // fades out after the visit
  // Only set while the map closes and opens again, because the next turn has begun. The music plays on.
  std::optional<std::uint32_t> turns_watched_before_reopening_;
  bool isReopeningForNextTurn() const { return turns_watched_before_reopening_.has_value(); }

  struct Avatars {
    // Blocks input, since the player could open something over the loading screen.
    std::shared_ptr<void> block;
    std::vector<std::shared_ptr<runtime::DisplayObject>> loaders;
    std::vector<runtime::TexturePtr> pictures;  // in the order of the players
    std::size_t missing = 0;
  } avatars_;

  // Only set during a visit
  std::shared_ptr<ClanWar> clanwar_;
  ClanWarPlayer* own_player_ = nullptr;  // null if the player only watches
  std::shared_ptr<WorldMapWidgetClanWar> wg_map_;
  std::shared_ptr<WorldMap> map_;
  std::uint32_t shown_turn_ = 0;  // `turns_data_available` is the current turn
  double next_request_time_ = 0;  // when to ask for the next turn, in server time
};

}  // namespace lobby
