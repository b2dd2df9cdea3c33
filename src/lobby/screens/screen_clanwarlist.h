// The wars of the player's clan, three on a page. Opened by `Navigator::showClanWarsList`.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "lobby/screens/screen.h"

namespace lobby {

class GameSession;

class Screen_ClanWarList : public Screen {
 public:
  // What a slot of the list shows. If it isn't set, the slot is a war for which the player can register. A
  // number such as "3" means that three members, including the player, have registered and are waiting for an
  // enemy clan. Anything longer is a war's id, see ClanWarId.
  using Slot = std::optional<std::string>;
  static bool isWarRegistrationSlot(const Slot& id) { return !id; }
  static bool isWarOngoingRegistrationsSlot(const Slot& id);
  static bool isActiveWarSlot(const Slot& id) { return id && !isWarOngoingRegistrationsSlot(id); }
  using ClickCallback = std::function<void(const Slot& id)>;

  explicit Screen_ClanWarList(Gui& gui);
  // `on_action_fn` and `on_info_fn` are called for the two buttons of each slot.
  void fillup(const GameSession& session, std::vector<Slot> list, ClickCallback on_action_fn,
              ClickCallback on_info_fn);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");

 private:
  struct Place {
    Symbol& slot;
    Button &btn_action = slot.child("btn_action"), &btn_info = slot.child("btn_info");
    TextField& lbl_name = slot.child("lbl_name");
    DisplayObject &wg_clan1 = slot.child("wg_clan1"), &wg_clan2 = slot.child("wg_clan2"),
                  &wg_register_exclamation = slot.child("wg_register_exclamation");
  };
  void showPage(std::size_t page);
  void showSlot(const Place& place, const Slot& entry);
  void showWar(const Place& place, const std::string& war_id);
  std::string progressOfRegistration(const std::string& registered_members) const;
  void showNextWar(const Place& place, std::string_view name, std::string_view action);

  std::array<Place, 3> wg_slots_ = children("wg_slot");
  const double first_x_ = wg_slots_[0].slot.x, middle_x_ = wg_slots_[1].slot.x;  // in the layout
  std::vector<Slot> list_;
  std::size_t page_offset_ = 0;         // index of the first slot on the page
  std::uint32_t team_size_ = 0;         // how many players each clan sends to war
  std::optional<std::string> own_war_;  // the id of the war in which the player takes part
  ClickCallback on_action_fn_, on_info_fn_;
};

}  // namespace lobby
