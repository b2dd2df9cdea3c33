// The wars of the player's clan, three on a page. Opened by `Navigator::showClanWarsList`.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "lobby/screens/screen.h"

namespace lobby {

class GameSession;

class Screen_ClanWarList : public Screen {
 public:
  // What a slot of the list shows: the next war, which the player can still enter or has already registered
  // for, or a war that has begun.
  struct OpenRegistration {};
  struct OngoingRegistration {
    std::uint32_t members;  // of the clan, registered and waiting for an enemy; 0 until the server has told
  };
  struct ActiveWar {
    std::string id;  // see ClanWarId
  };
  using Slot = std::variant<OpenRegistration, OngoingRegistration, ActiveWar>;
  static bool isWarRegistrationSlot(const Slot& slot) {
    return std::holds_alternative<OpenRegistration>(slot);
  }
  static bool isWarOngoingRegistrationsSlot(const Slot& slot) {
    return std::holds_alternative<OngoingRegistration>(slot);
  }
  static bool isActiveWarSlot(const Slot& slot) { return std::holds_alternative<ActiveWar>(slot); }
  using ClickCallback = std::function<void(const Slot& slot)>;

  explicit Screen_ClanWarList(Gui& gui);
  // `on_action_fn` and `on_info_fn` are called for the two buttons of each slot.
  void fillup(const GameSession& session, std::vector<Slot> list, ClickCallback on_action_fn,
              ClickCallback on_info_fn);
  std::optional<std::string_view> title() const override;

  Button& btn_back = child("btn_back");

 private:
  struct Place {
    Symbol& slot;
    TextField& lbl_name = slot.child("lbl_name");
    Button& btn_action = slot.child("btn_action");
    Button& btn_info = slot.child("btn_info");
    DisplayObject& wg_clan1 = slot.child("wg_clan1");
    DisplayObject& wg_clan2 = slot.child("wg_clan2");
    DisplayObject& wg_register_exclamation = slot.child("wg_register_exclamation");
  };
  void showPage(std::size_t page);
  void showSlot(const Place& place, const Slot& entry);
  void showWar(const Place& place, const std::string& war_id);
  std::string progressOfRegistration(std::uint32_t members) const;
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
