// The name, logo and faction of a new clan. Everything except the logo is kept for the player's next visit.
// Opened from the screen where players search for a clan.
#pragma once

#include <array>

#include "lobby/screens/screen.h"
#include "runtime/input_field.h"

namespace lobby {

class Screen_ClanCreate : public Screen {
 public:
  explicit Screen_ClanCreate(Gui& gui);
  void fillup();  // creates a new random logo each time
  std::optional<std::string_view> title() const override;

  std::uint32_t insigniaCode() const { return insignia_code_; }
  std::uint32_t faction() const { return faction_id_; }
  bool inviteOnly() const { return btn_inviteonly_yes.visible; }
  void setInviteOnly(bool on);

  runtime::InputField& lbl_tag = child("lbl_tag");
  Button &btn_back = child("btn_back"), &btn_create = child("btn_create");
  Button &btn_inviteonly_no = child("btn_inviteonly_no"), &btn_inviteonly_yes = child("btn_inviteonly_yes");

 private:
  struct Part {
    Symbol& selector;
    Button &btn_scroll_left = selector.child("btn_scroll_left"),
           &btn_scroll_right = selector.child("btn_scroll_right");
  };
  void scroll(std::size_t part, int step);
  void updateInsignia();
  void showLogo(std::size_t part);
  void updateFaction();

  std::array<Part, 3> wg_logo_parts_ = children("wg_logo_selector");  // stripe, shield, symbol
  Button &btn_faction_prev_ = child("btn_faction_prev"), &btn_faction_next_ = child("btn_faction_next");
  TextField &lbl_faction_name_ = child("lbl_faction_name"), &lbl_faction_info_ = child("lbl_faction_info");
  std::array<std::uint32_t, 3> insignia_indices_{};  // of the stripe, the shield and the symbol
  std::uint32_t insignia_code_ = 0, faction_id_ = 0;
};

}  // namespace lobby
