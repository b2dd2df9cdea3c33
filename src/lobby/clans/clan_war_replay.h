// Shows what has happened in a clan war so far. The player steps through the past turns with the screen's
// buttons, while the participants move on the map.
#pragma once

#include <cstdint>
#include <functional>

namespace lobby {

class ClanWar;
class ClanWarPlayer;
class Client;
class Screen_WorldMap_ClanWar;

class ClanWarReplay {
 public:
  // `participant` is the player, or null for spectators. After the last past turn, spectators can step back
  // again. For participants, the replay ends there and calls `on_end`.
  ClanWarReplay(Client& client, ClanWar& war, const ClanWarPlayer* participant, std::function<void()> on_end);

  // Begins with the first turn that the player hasn't seen, or with the last past one if all have been seen.
  // `watched_turns` is how many the player has watched on earlier maps of the same visit.
  void start(std::uint32_t watched_turns);
  void stop();  // has to be called before the map closes
  bool isInPast() const;

 private:
  Screen_WorldMap_ClanWar& screen() const;
  void handleClicks();
  void showPreviousTurn();
  void showNextTurn();
  void showLatestTurn();
  void selectTurnInControls(std::uint32_t turn);  // doesn't change the map
  void animate_turn(double from, double to, std::function<void()> on_finish = {});
  void set_turn_time(double t);  // shows the participants as they were at this time, in turns

  Client& client_;
  ClanWar& war_;
  const ClanWarPlayer* const participant_;
  const std::function<void()> on_end_;
  std::uint32_t shown_turn_;  // counts from 0; the war's `turns_data_available` is the current turn
};

}  // namespace lobby
