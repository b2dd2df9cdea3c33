// The controls above the map of a clan war: both clans, and below them either the past turns or the actions
// that the player can still take in this turn. Opened by `Navigator::showClanWar`.
#pragma once

#include <optional>

#include "lobby/data/clan_war.h"
#include "lobby/screens/screen.h"
#include "runtime/filter.h"

namespace lobby {

class Screen_WorldMap_ClanWar : public Screen {
 public:
  using Actions = std::array<bool, 3>;  // by ClanWar::Action: true if it is still possible in this turn
  enum State : std::uint32_t {
    CLANWAR_STATE_NONE,     // the player can choose an action
    CLANWAR_STATE_HISTORY,  // shows the past turns
    // The player has chosen this action, and now chooses its target.
    CLANWAR_STATE_MOVE,
    CLANWAR_STATE_DEBUFF,
    CLANWAR_STATE_BUFF
  };

  explicit Screen_WorldMap_ClanWar(Gui& gui);
  // Adds the map below the controls. The caller has to remove it. If no actions are given, the player only
  // watches.
  void fillup(DisplayObject& wg_map, const ClanWar& clanwar, std::int32_t action_reward,
              std::optional<Actions> actions_available);
  // Called once a frame. `next_turn_ms` isn't set if there is no next turn.
  void update(std::uint32_t team1_damage, std::uint32_t team2_damage, std::optional<double> next_turn_ms);
  // Shows the health that is left of each clan's armies.
  void showPower(std::uint32_t team1_health, std::uint32_t team2_health);
  std::optional<std::string_view> title() const override { return ""; }
  bool isMap() const override { return true; }

  State state() const { return curr_state_; }
  void setState(State state);
  // The action whose target the player is choosing; not set in the other states
  std::optional<ClanWar::Action> chosenAction() const;
  void toggleAction(ClanWar::Action action);  // chooses the action, or cancels it if it is the chosen one
  void markDone(ClanWar::Action action);  // call this after an action; the player can then choose another one
  // The colour of an action's button, and of the cells where it can be used
  static runtime::Rgb colorOf(ClanWar::Action action);

  void showTurn(std::uint32_t turn, std::uint32_t last);  // `last` is the last turn that has passed
  // These replace the past turns or the actions until the next call of setState.
  void hideHistory() { showOnly(nullptr); }
  void showFallen() { showOnly(&wg_fallen_); }  // the player's army has fallen and can't act any more

  Button& btn_back = child("btn_back");
  Button& btn_prev = child("wg_history.btn_prev");
  Button& btn_next = child("wg_history.btn_next");
  Button& btn_latest = child("wg_history.btn_latest");
  // By ClanWar::Action
  std::array<Button*, 3> action_buttons{&button("wg_actions.btn_move"), &button("wg_actions.btn_debuff"),
                                        &button("wg_actions.btn_buff")};
  TextField& lbl_hint = child("wg_actions.lbl_hint");  // what the player can do now

 private:
  struct Banner {
    Symbol& banner;
    TextField& lbl_power = banner.child("lbl_power");
    DisplayObject& wg_damage = banner.child("wg_damage");
    TextField& lbl_damage = banner.child("wg_damage.lbl_damage");
    DisplayObject& wg_mark = banner.child("wg_mark");  // marks the leading clan
  };

  void showOnly(const DisplayObject* part);
  void updateActionButton(ClanWar::Action action);

  std::array<Banner, 2> wg_clans_ = children("wg_clan");
  // The parts below the clans. At most one of them is visible.
  DisplayObject& wg_history_ = child("wg_history");
  DisplayObject& wg_actions_ = child("wg_actions");
  DisplayObject& wg_fallen_ = child("wg_fallen");
  TextField& lbl_turn_ = child("wg_history.lbl_turn");
  TextField& lbl_timer_ = child("wg_actions.wg_timer_block.lbl_timer");
  const std::shared_ptr<runtime::Glow> filter_button_glow_ = std::make_shared<runtime::Glow>();
  State curr_state_ = CLANWAR_STATE_NONE;
  std::optional<Actions> actions_available_;  // not set if the player only watches
  std::string action_reward_;                 // such as "+5"
};

}  // namespace lobby
