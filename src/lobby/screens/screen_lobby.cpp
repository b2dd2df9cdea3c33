#include "lobby/screens/screen_lobby.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "gui/tools.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "platform/social_network.h"
#include "platform/static_config.h"
#include "runtime/filter.h"
#include "runtime/lists.h"

namespace lobby {

using platform::SocialNetworkCapabilities;
using runtime::PointerEvent;

static constexpr double icon_size = 80, icon_step = 88;  // of the notification bar
static constexpr int ribbon_slots = 7;                   // places for friends at the bottom of the screen

// Returns a soft shadow that an object casts on what is below it.
static std::shared_ptr<runtime::Filter> shadowBelow() {
  const auto shadow = std::make_shared<runtime::Glow>();
  shadow->color = 0;
  shadow->alpha = 0.3;
  shadow->offset = {0, 10};
  return shadow;
}

Screen_Lobby::Screen_Lobby(Gui& gui) : Screen(gui, "asset_dlg_lobby"), filter_shadow_(shadowBelow()) {
  addSites();
  wg_portal.setClickable(true);
  // The exclamation marks partly cover the buttons that they belong to, so clicks have to pass through them.
  wg_play_exclamation.touchable = false;
  wg_deck_exclamation.touchable = false;
  wg_portal_exclamation.touchable = false;

  const bool is_russian = gui.language.index() == core::Language::russian;
  wg_title_ru_.visible = is_russian;
  wg_title_en_.visible = !is_russian;

  const auto invite = [this](const PointerEvent&) {
    if (invite_fn) invite_fn();
  };
  for (int i = 1; i <= ribbon_slots; ++i) {
    DisplayObject& slot = displayObject("wg_appfriends.wg_slot" + std::to_string(i));
    listenToClicks(slot, invite);
  }

  const double near_right_edge = 0.95 * bounds().width;
  wg_notifications_.setPosition({near_right_edge, 170});
  listenToClicks(wg_notifications_, [this](const PointerEvent& event) { openNotification(*event.target); });
}

// Finds the controls of each building in the layout.
void Screen_Lobby::addSites() {
  for (const BuildingKind& kind : BuildingKind::all) {
    if (kind.is(BuildingKind::CLAN)) continue;  // the clan hall shows these
    const std::string id(kind.id);              // such as "bld_smith"
    const std::string place(kind.place);        // such as "smith"
    Symbol& cell = child("wg_map.wg_" + place);
    Button* btn_build = find<Button>("wg_map.btn_selector_" + place);
    Symbol& speedup = child("wg_map.wg_speedup_" + place);

    cell.setClickable(true);
    speedup.displayObject("wg_icon_chestkey").visible = false;  // the price is in emeralds
    sites_.push_back({id, cell, btn_build, speedup});
  }
}

// Calls the handler for each click on the object, with the usual sound of a click.
void Screen_Lobby::listenToClicks(DisplayObject& object, std::function<void(const PointerEvent&)> handler) {
  const auto with_sound = [this, handler = std::move(handler)](const PointerEvent& event) {
    constexpr std::nullptr_t usual_sound = nullptr;
    gui.ClickHandlerShim(usual_sound, [&] { handler(event); });
  };
  listeners_.push_back(gui::addClickListener(gui, object, with_sound));
}

std::optional<std::string_view> Screen_Lobby::title() const {
  return gui.language.tr("КОРОЛЕВСТВО", "KINGDOM");
}

// Called when the screen opens, and when the display's size has changed. The higher the display, the more
// notifications it shows.
void Screen_Lobby::layoutControls(double height) {
  Screen::layoutControls(height);
  const double title_top = height - 42;
  wg_title_ru_.y = title_top;
  wg_title_en_.y = title_top;
  wg_appfriends_.y = height;  // its slots are above its position

  constexpr double bottom_margin = 20;
  const double bar_height = height - wg_notifications_.y - bottom_margin;
  if (bar_height == max_notificationbar_height_) return;
  max_notificationbar_height_ = bar_height;
  reconstructNotificationBar();
}

// Buildings

void Screen_Lobby::fillup(GameSession& session, std::uint32_t social_capabilities) {
  social_capabilities_ = social_capabilities;
  for (Site& site : sites_) {
    const InventoryBuilding* building = session.user.inventoryBuilding(site.building);
    showBuilding(site, building);
  }

  const bool can_invite = SocialNetworkCapabilities::canInviteFriends(social_capabilities);
  wg_appfriends_.visible = can_invite;

  // The last slot leads to the referral program until the player has got its prize.
  const bool has_prize = session.user.inventoryGenericItem(platform::StaticConfig::REFPROG_PRIZE_ID);
  const bool offers_prize = can_invite && !has_prize;
  wg_slot_refprog.visible = offers_prize;
  wg_slot7_.visible = !offers_prize;
  reconstructNotificationBar();
}

// Shows the building with its level, or the button that builds it if `building` is null.
void Screen_Lobby::showBuilding(Site& site, const InventoryBuilding* building) {
  site.speedup.visible = false;  // during an upgrade, `update` shows it again, with new texts
  site.cell.visible = building != nullptr;
  if (site.btn_build) site.btn_build->visible = !building;
  if (!building) return;

  const std::uint32_t shown_level = building->level() + 1;  // players count levels from 1
  site.lbl_title.setText(building->sku().name + " " + std::to_string(shown_level));
}

void Screen_Lobby::update(GameSession& session, bool tutorial_runs) {
  const bool can_invite = SocialNetworkCapabilities::canInviteFriends(social_capabilities_);
  wg_appfriends_.visible = can_invite && !tutorial_runs;

  // Shows the new levels of buildings whose upgrade has just been completed.
  bool has_new_level = false;
  for (const Site& site : sites_) {
    InventoryBuilding* building = session.user.inventoryBuilding(site.building);
    if (!building || !building->upgrade_complete) continue;
    building->upgrade_complete = false;
    has_new_level = true;
  }
  if (has_new_level) fillup(session, social_capabilities_);

  for (Site& site : sites_) updateSite(site, session);
  updateNotifications(session.user);
}

// Shows whether the building is being upgraded, and whether the player can collect something there.
void Screen_Lobby::updateSite(Site& site, GameSession& session) {
  const InventoryBuilding* building = session.user.inventoryBuilding(site.building);
  const bool is_upgrading = building && building->upgrading();
  // showBuilding hides the block with the upgrade's time, but leaves the building as it was. So both are
  // checked.
  const bool is_time_up_to_date = site.speedup.visible == is_upgrading;
  const bool is_building_up_to_date = site.cell.touchable == !is_upgrading;
  if (!is_time_up_to_date || !is_building_up_to_date) setUpgrading(site, is_upgrading);

  if (site.wg_exclamation) {
    const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building);
    if (mine) {
      site.wg_exclamation->visible = mine->canCollectResources();
    } else {  // the warehouse; or a mine that isn't built, but its mark is hidden together with the mine
      site.wg_exclamation->visible = session.user.hasTrophiesReadyToOpen();
    }
  }
  if (is_upgrading) showRemainingTime(site, session, *building);
}

// During an upgrade, the building is grey and can't be clicked, but it has a button that ends the upgrade.
void Screen_Lobby::setUpgrading(Site& site, bool is_upgrading) {
  site.speedup.visible = is_upgrading;
  site.cell.setUnaffectedByInteractions(is_upgrading);
  site.wg_image.filters.clear();
  if (is_upgrading) site.wg_image.filters.push_back(gui.looks.filter_desat100);
  site.shown_seconds.reset();
}

// Shows the remaining time of an upgrade, and the price for ending it at once. Both only change when a second
// has passed.
void Screen_Lobby::showRemainingTime(Site& site, const GameSession& session,
                                     const InventoryBuilding& building) {
  const double now = gui.loop.clock.now();
  const double seconds_left = *building.upgrade_end_time - now;
  const long whole_seconds = std::lround(std::floor(seconds_left));
  if (site.shown_seconds == whole_seconds) return;

  site.shown_seconds = whole_seconds;
  site.lbl_timer.setText(core::FormatClockTimeInterval(seconds_left * 1000));
  const std::uint32_t price = session.server_vars.buildingUpgradeSpeedupPrice(building, now);
  site.lbl_price.setText(std::to_string(price));
}

// Friends

// Shows the player's friends. The remaining slots show a cross, and invite more friends.
void Screen_Lobby::reconstructAppfriendsRibbon(const GameSession& session) {
  const int num_friends = static_cast<int>(session.appfriends.size());
  for (int i = 0; i < ribbon_slots; ++i) {
    Symbol& slot = wg_appfriends_.symbol("wg_slot" + std::to_string(i + 1));
    const bool is_last = i + 1 == ribbon_slots;  // always invites
    const bool has_friend = !is_last && i < num_friends;
    slot.setClickable(!has_friend);
    slot.displayObject("wg_cross").visible = !has_friend;
    slot.removeChild("avatar");
    if (!has_friend) continue;

    const std::string& uid = session.appfriends[i];
    addAvatar(slot, session.socialuser_map.at(uid));
  }
}

// Adds the friend's picture. A small wheel turns in its place until the picture has been loaded.
void Screen_Lobby::addAvatar(Symbol& slot, const platform::SocialNetworkUser& user) {
  constexpr double size = 68, loading_wheel_diameter = 32, loading_wheel_hole = 16;
  const auto avatar = gui.images.GetAvatarInstance(
      {user.pic_small_url, user.pic_normal_url, user.pic_big_url}, size, size, loading_wheel_diameter,
      loading_wheel_hole, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE);
  avatar->setPosition({4, 4});  // inside the slot's rim
  slot.addChildUnder(avatar, "avatar", slot.displayObject("wg_reflection"));
}

// Notifications

void Screen_Lobby::clearNotifications() {
  notifications_.clear();
  reconstructNotificationBar();
}

void Screen_Lobby::appendNotification(std::shared_ptr<LobbyNotification> notification) {
  notifications_.push_back({std::move(notification), /*state=*/{}});
}

// Called when the player clicks the notification bar. `touched` is the icon of a notification or a part of
// it.
void Screen_Lobby::openNotification(DisplayObject& touched) {
  // Finds the child of the notification bar that contains the touched part.
  const DisplayObject* touched_icon = DeepScanForParentsChild(touched, wg_notifications_);
  if (!touched_icon) return;
  for (const Notice& notice : notifications_) {
    // Each notification has only one icon, so this is the one in the bar.
    const auto icon = notice.notification->getIcon(icon_size, icon_size);
    if (icon.get() != touched_icon) continue;
    const auto clicked = notice.notification;  // keeps it, even if the callback clears the list
    if (notification_click_fn) notification_click_fn(*clicked);
    return;
  }
}

// Called once a frame. Removes notifications that are finished, and updates the bar if any state has changed.
void Screen_Lobby::updateNotifications(User& user) {
  bool is_changed = false;
  for (Notice& notice : notifications_) {
    const LobbyNotification::State state = notice.notification->evalState(user);
    if (notice.state != state) is_changed = true;
    notice.state = state;
  }
  if (!is_changed) return;

  std::erase_if(notifications_,
                [](const Notice& notice) { return notice.state == LobbyNotification::State::finished; });
  reconstructNotificationBar();
}

// Puts the icons of the notifications into the bar, one below the other.
void Screen_Lobby::reconstructNotificationBar() {
  wg_notifications_.removeChildren();
  double y = 0;
  for (const Notice* notice : noticesInBar()) {
    const auto icon = notice->notification->getIcon(icon_size, icon_size);  // the same icon each time
    icon->y = y;
    if (icon->filters.empty()) icon->filters.push_back(filter_shadow_);
    wg_notifications_.addChild(icon);
    y += icon_step;
  }
}

// Returns the notifications for which the bar has room.
std::vector<const Screen_Lobby::Notice*> Screen_Lobby::noticesInBar() const {
  using State = LobbyNotification::State;
  std::vector<const Notice*> notices;
  for (const Notice& notice : notifications_) {
    const bool is_shown = notice.state == State::shown || notice.state == State::urgent;
    if (is_shown) notices.push_back(&notice);
  }

  // The first icon needs `icon_size`, each further one `icon_step`. One icon is always shown.
  const double further_icons = std::max(0., (max_notificationbar_height_ - icon_size) / icon_step);
  const auto room = static_cast<std::size_t>(1 + further_icons);
  while (notices.size() > room) {
    const std::size_t dropped = leastImportant(notices);
    notices.erase(notices.begin() + static_cast<std::ptrdiff_t>(dropped));
  }
  return notices;
}

// Returns the index of the last notification that isn't urgent. If all are urgent, returns the last index.
std::size_t Screen_Lobby::leastImportant(const std::vector<const Notice*>& notices) {
  std::size_t found = notices.size() - 1;
  for (std::size_t i = 0; i < notices.size(); ++i) {
    const bool is_urgent = notices[i]->state == LobbyNotification::State::urgent;
    if (!is_urgent) found = i;
  }
  return found;
}

std::vector<std::string> Screen_Lobby::shownNotifications() const {
  std::vector<std::string> ids;
  for (const Notice* notice : noticesInBar()) ids.push_back(notice->notification->id());
  return ids;
}

}  // namespace lobby
