// The bar above all screens: the player or the clan, and the player's balances. `Frame` shows it, except
// above maps.
#pragma once

#include <optional>

#include "gui/integer_counter_controller.h"
#include "gui/panel.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Clan;
class GameSession;
class User;

class Panel_LobbyTop : public Symbol {
 public:
  explicit Panel_LobbyTop(Gui& gui);

  // Shows the title of the current screen. If it isn't set, hides the title and the achievements button.
  void setScreenName(std::optional<std::string_view> name);

  // Called once a frame. Shows the balances, and marks the buttons behind which there is something new.
  void fillup(GameSession& session);
  // Called once a frame if the panel shows the player, not the clan
  void fillupPlayerBlock(User& user);
  // Called once a frame if the panel shows the player's clan
  void fillupClanBlock(const Clan& clan);

  // Called after a login, and when the name or the avatar has changed
  void fillupUserName(const std::string& name);
  void replaceAvatar(const User& user);

  // Lays out the panel for a display of width `display`. The controls use `width` pixels from `left` on,
  // where no notch hides them; the background covers the whole width.
  void stretch(double width, double left, double display);

  Symbol& wg_player = child("wg_player");
  Button& btn_player_info = child("wg_player.btn_player_info");
  Button& btn_change_name = child("wg_player.btn_change_name");
  Button& btn_vip = child("wg_player.btn_vip");
  Symbol& wg_clan = child("wg_clan");
  Button& btn_clanlog = child("wg_clan.btn_clanlog");
  Symbol& wg_rhs = child("wg_rhs");
  Button& btn_hard_currency = child("wg_rhs.btn_hard_currency");
  Button& btn_soft_currency = child("wg_rhs.btn_soft_currency");
  Button& btn_achievements = child("wg_rhs.btn_achievements");
  Button& btn_mailbox = child("wg_rhs.btn_mailbox");
  Button& btn_chatbox = child("wg_rhs.btn_chatbox");
  Button& btn_settings = child("wg_rhs.btn_settings");

 private:
  // The value that a text shows. Texts are only set when their value changes.
  template <typename Value>
  class ShownValue {
   public:
    // Returns false if this is the last value again.
    bool change(const Value& value) {
      if (value_ == value) return false;
      value_ = value;
      return true;
    }

   private:
    std::optional<Value> value_;
  };
  // An amount that counts up or down to the player's new balance
  struct Balance {
    Button& button;
    std::size_t most_characters;                           // longer amounts are shortened, such as "12.3M"
    std::optional<IntegerCounterController> counter = {};  // not set before the first `fillup`
    ShownValue<std::int64_t> shown_amount = {};
  };
  void showBalance(Balance& balance, std::uint32_t amount);
  void showVipTime(double end);

  Panel& wg_background_stripe_ = child("wg_background_stripe");
  TextField& lbl_player_name_ = child("wg_player.lbl_player_name");
  TextField& lbl_rating_ = child("wg_player.lbl_rating");
  TextField& lbl_vip_timer_ = child("wg_player.lbl_vip_timer");
  TextField& lbl_rank_ = child("wg_player.lbl_rank");
  Symbol& wg_rank_icon_ = child("wg_player.wg_rank_icon");
  DisplayObject& wg_avatar_frame_ = child("wg_player.btn_player_info.wg_avatar_frame");
  TextField& lbl_clanpoints_ = child("wg_clan.lbl_clanpoints");
  TextField& lbl_faction_ = child("wg_clan.lbl_faction");
  TextField& lbl_tag_ = child("wg_clan.lbl_tag");
  Symbol& wg_element_icon_ = child("wg_clan.wg_element_icon");
  DisplayObject& wg_mailbox_exclamation_ = child("wg_rhs.wg_mailbox_exclamation");
  DisplayObject& wg_chatbox_exclamation_ = child("wg_rhs.wg_chatbox_exclamation");
  DisplayObject& wg_newach_exclamation_ = child("wg_rhs.wg_newach_exclamation");
  DisplayObject& wg_screen_name_pad_ = child("wg_rhs.wg_screen_name_pad");
  TextField& lbl_screen_name_ = child("wg_rhs.lbl_screen_name");

  Balance emeralds_{btn_hard_currency, /*most_characters=*/13};  // enough for all amounts
  Balance coins_{btn_soft_currency, /*most_characters=*/11};
  ShownValue<std::uint32_t> shown_rating_, shown_rank_, shown_clan_points_;
  ShownValue<int> shown_vip_days_;
  ShownValue<std::string> shown_clan_tag_;
};

}  // namespace lobby
