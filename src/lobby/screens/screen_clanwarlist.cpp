#include "lobby/screens/screen_clanwarlist.h"

#include "gui/gui.h"
#include "gui/page_navigation_widget.h"
#include "lobby/data/game_session.h"
#include "lobby/screens/clan_war_slot.h"

namespace lobby {

Screen_ClanWarList::Screen_ClanWarList(Gui& gui) : Screen(gui, "asset_dlg_clanwars") {
  // Copies the callback and its argument, since the callback may replace both by filling the list again.
  const auto call_with_slot = [this](ClickCallback callback, std::size_t i) {
    const Slot slot = list_.at(page_offset_ + i);
    callback(slot);
  };
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    wg_slots_[i].btn_action.onClick([=, this] { call_with_slot(on_action_fn_, i); });
    wg_slots_[i].btn_info.onClick([=, this] { call_with_slot(on_info_fn_, i); });
  }
}

std::optional<std::string_view> Screen_ClanWarList::title() const {
  return gui.language.tr("ВОЙНЫ КЛАНА", "CLAN WARS");
}

void Screen_ClanWarList::fillup(const GameSession& session, std::vector<Slot> list,
                                ClickCallback on_action_fn, ClickCallback on_info_fn) {
  team_size_ = session.server_vars.CLANWAR_TEAM_SIZE;
  own_war_ = session.user.activeClanWar;
  list_ = std::move(list);
  on_action_fn_ = std::move(on_action_fn);
  on_info_fn_ = std::move(on_info_fn);
  const bool is_single_slot = list_.size() == 1;
  wg_slots_[0].slot.x = is_single_slot ? middle_x_ : first_x_;  // a single slot is centred
  // Creates the marks that turn the pages, and shows one of the pages.
  PageNavigationWidget::replaceIn(*this, wg_slots_.size(), list_.size(),
                                  PageNavigationWidget::Direction::horizontal,
                                  [this](std::size_t page) { showPage(page); });
}

void Screen_ClanWarList::showPage(std::size_t page) {
  page_offset_ = page * wg_slots_.size();
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const Place& place = wg_slots_[i];
    const std::size_t index = page_offset_ + i;
    const bool is_used = index < list_.size();
    place.slot.visible = is_used;
    if (is_used) showSlot(place, list_[index]);
  }
}

void Screen_ClanWarList::showSlot(const Place& place, const Slot& entry) {
  place.wg_register_exclamation.visible = isWarRegistrationSlot(entry);
  if (const auto* war = std::get_if<ActiveWar>(&entry)) {
    showWar(place, war->id);
  } else if (const auto* registration = std::get_if<OngoingRegistration>(&entry)) {
    showNextWar(place, progressOfRegistration(registration->members),
                gui.language.tr("ОБНОВИТЬ...", "REFRESH..."));
  } else {
    const std::string name = gui.language.tr("СРАЖЕНИЕ %1x%1", "WAR %1x%1", {team_size_});
    showNextWar(place, name, gui.language.tr("ЗАЯВКА", "REQUEST"));
  }
}

// Shows a war that has begun. Players can enter their own war, and watch the others.
void Screen_ClanWarList::showWar(const Place& place, const std::string& war_id) {
  fillupClanWarSlot(war_id, place.slot);
  const bool takes_part = war_id == own_war_;
  if (takes_part) {
    place.btn_action.setText(gui.language.tr("ИГРАТЬ...", "PLAY..."));
  } else {
    place.btn_action.setText(gui.language.tr("СМОТРЕТЬ...", "WATCH..."));
  }
}

// Says how many members have registered, such as "REQUESTS 3/5". Their number is 0 until the server has told
// it.
std::string Screen_ClanWarList::progressOfRegistration(std::uint32_t members) const {
  if (members == 0) return std::string(gui.language.tr("ЖДЕМ ЗАЯВКИ", "WAITING..."));
  return gui.language.tr("ЗАЯВКИ %1/%2", "REQUESTS %1/%2", {members, team_size_});
}

// Shows a war that hasn't begun, so its enemy and land aren't known yet.
void Screen_ClanWarList::showNextWar(const Place& place, std::string_view name, std::string_view action) {
  replaceClanWarPicture(place.slot, "asset_btn_clanwar_default");
  place.wg_clan1.visible = false;
  place.wg_clan2.visible = false;
  place.lbl_name.setText(name);
  place.btn_action.setText(action);
}

}  // namespace lobby
