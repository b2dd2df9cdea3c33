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

static constexpr double iconSize = 80, iconStep = 88;
static constexpr int ribbonSlots = 7;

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
  for (DisplayObject* mark : {&wg_play_exclamation, &wg_deck_exclamation, &wg_portal_exclamation}) {
    mark->touchable = false;
  }
  const bool russian = gui.language.index() == core::Language::russian;
  wg_title_ru_.visible = russian;
  wg_title_en_.visible = !russian;

  wg_notifications_.setPosition({0.95 * bounds().width, 170});
  for (int i = 1; i <= ribbonSlots; ++i) {
    listenToClicks(displayObject("wg_appfriends.wg_slot" + std::to_string(i)), [this](const PointerEvent&) {
      if (invite_fn) invite_fn();
    });
  }
  listenToClicks(wg_notifications_, [this](const PointerEvent& event) { openNotification(*event.target); });
}

void Screen_Lobby::addSites() {
  for (const BuildingKind& kind : BuildingKind::all) {
    if (kind.is(BuildingKind::CLAN)) continue;
    const std::string place(kind.place);
    sites_.push_back({std::string(kind.id), child("wg_map.wg_" + place),
                      find<Button>("wg_map.btn_selector_" + place), child("wg_map.wg_speedup_" + place)});
    const Site& site = sites_.back();
    site.cell.setClickable(true);
    site.speedup.displayObject("wg_icon_chestkey").visible = false;
  }
}

// Plays the usual sound of a click, and calls the handler.
void Screen_Lobby::listenToClicks(DisplayObject& object, std::function<void(const PointerEvent&)> handler) {
  const auto withSound = [this, handler = std::move(handler)](const PointerEvent& event) {
    constexpr std::nullptr_t usualSound = nullptr;
    gui.ClickHandlerShim(usualSound, [&] { handler(event); });
  };
  listeners_.push_back(gui::addClickListener(gui, object, withSound));
}

std::optional<std::string_view> Screen_Lobby::title() const {
  return gui.language.tr("КОРОЛЕВСТВО", "KINGDOM");
}

void Screen_Lobby::layoutControls(double height) {
  Screen::layoutControls(height);
  wg_title_ru_.y = wg_title_en_.y = height - 42;
  wg_appfriends_.y = height;

  const double barHeight = height - wg_notifications_.y - 20;
  if (barHeight == max_notificationbar_height_) return;
  max_notificationbar_height_ = barHeight;
  reconstructNotificationBar();
}

// Buildings

void Screen_Lobby::fillup(GameSession& session, std::uint32_t social_capabilities) {
  social_capabilities_ = social_capabilities;
  for (Site& site : sites_) {
    const InventoryBuilding* building = session.user.inventoryBuilding(site.building);
    site.speedup.visible = false;
    site.cell.visible = building != nullptr;
    if (site.btn_build) site.btn_build->visible = !building;
    if (!building) continue;
    const std::uint32_t shownLevel = building->level() + 1;  // players count levels from 1
    site.lbl_title.setText(building->sku().name + " " + std::to_string(shownLevel));
  }

  const bool canInvite = SocialNetworkCapabilities::canInviteFriends(social_capabilities);
  wg_appfriends_.visible = canInvite;
  // The last slot leads to the referral program until the player has got its prize.
  const bool offersPrize =
      canInvite && !session.user.inventoryGenericItem(platform::StaticConfig::REFPROG_PRIZE_ID);
  wg_slot_refprog.visible = offersPrize;
  wg_slot7_.visible = !offersPrize;
  reconstructNotificationBar();
}

void Screen_Lobby::update(GameSession& session, bool tutorialRuns) {
  wg_appfriends_.visible = !tutorialRuns && SocialNetworkCapabilities::canInviteFriends(social_capabilities_);

  bool hasNewLevel = false;
  for (Site& site : sites_) {
    InventoryBuilding* building = session.user.inventoryBuilding(site.building);
    if (!building || !building->upgrade_complete) continue;
    building->upgrade_complete = false;
    hasNewLevel = true;
  }
  if (hasNewLevel) fillup(session, social_capabilities_);

  for (Site& site : sites_) updateSite(site, session);
  updateNotifications(session.user);
}

void Screen_Lobby::updateSite(Site& site, GameSession& session) {
  const InventoryBuilding* building = session.user.inventoryBuilding(site.building);
  const bool isUpgrading = building && building->upgrading();
  const bool isUpToDate = site.speedup.visible == isUpgrading && site.cell.touchable == !isUpgrading;
  if (!isUpToDate) {
    site.speedup.visible = isUpgrading;
    site.cell.setUnaffectedByInteractions(isUpgrading);  // also changes `touchable`
    site.wg_image.filters.clear();
    if (isUpgrading) site.wg_image.filters.push_back(gui.looks.filter_desat100);
    site.shown_seconds.reset();
  }

  if (site.wg_exclamation) {  // only mines and the warehouse have one
    const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building);
    site.wg_exclamation->visible = mine ? mine->canCollectResources() : session.user.hasTrophiesReadyToOpen();
  }
  if (isUpgrading) showUpgrade(site, session, *building);
}

// Updates the remaining time of an upgrade, and the price for ending it at once, when a second has passed.
void Screen_Lobby::showUpgrade(Site& site, const GameSession& session, const InventoryBuilding& building) {
  const double now = gui.loop.clock.now();
  const double secondsLeft = *building.upgrade_end_time - now;
  const long wholeSeconds = std::lround(std::floor(secondsLeft));
  if (site.shown_seconds == wholeSeconds) return;
  site.shown_seconds = wholeSeconds;
  site.lbl_timer.setText(core::FormatClockTimeInterval(secondsLeft * 1000));
  site.lbl_price.setText(std::to_string(session.server_vars.buildingUpgradeSpeedupPrice(building, now)));
}

// Friends

void Screen_Lobby::reconstructAppfriendsRibbon(const GameSession& session) {
  for (int i = 0; i < ribbonSlots; ++i) {
    Symbol& slot = wg_appfriends_.symbol("wg_slot" + std::to_string(i + 1));
    const bool isLast = i + 1 == ribbonSlots;  // always invites
    const bool hasFriend = !isLast && i < static_cast<int>(session.appfriends.size());
    slot.setClickable(!hasFriend);
    slot.displayObject("wg_cross").visible = !hasFriend;
    slot.removeChild("avatar");
    if (!hasFriend) continue;

    const platform::SocialNetworkUser& user = session.socialuser_map.at(session.appfriends[i]);
    constexpr double size = 68, loadingWheelDiameter = 32, loadingWheelHole = 16;
    const auto avatar = gui.images.GetAvatarInstance(
        {user.pic_small_url, user.pic_normal_url, user.pic_big_url}, size, size, loadingWheelDiameter,
        loadingWheelHole, gui::ImageLoaderCache::AVATAR_NORMAL_SIZE);
    avatar->setPosition({4, 4});  // inside the slot's rim
    slot.addChildUnder(avatar, "avatar", slot.displayObject("wg_reflection"));
  }
}

// Notifications

void Screen_Lobby::clearNotifications() {
  notifications_.clear();
  reconstructNotificationBar();
}

void Screen_Lobby::appendNotification(std::shared_ptr<LobbyNotification> notification) {
  notifications_.push_back({std::move(notification), {}});
}

// `touched` is the icon of a notification or a part of it.
void Screen_Lobby::openNotification(DisplayObject& touched) {
  // Finds the child of the notification bar that contains the touched part.
  const DisplayObject* touchedIcon = DeepScanForParentsChild(touched, wg_notifications_);
  if (!touchedIcon) return;
  for (const Notice& notice : notifications_) {
    // Each notification has only one icon, so this is the one in the bar.
    const auto icon = notice.notification->getIcon(iconSize, iconSize);
    if (icon.get() != touchedIcon) continue;
    const auto clicked = notice.notification;  // keeps it, even if the callback clears the list
    if (notification_click_fn) notification_click_fn(*clicked);
    return;
  }
}

void Screen_Lobby::updateNotifications(User& user) {
  bool isChanged = false;
  for (Notice& notice : notifications_) {
    const LobbyNotification::State state = notice.notification->evalState(user);
    if (notice.state != state) isChanged = true;
    notice.state = state;
  }
  if (!isChanged) return;

  std::erase_if(notifications_,
                [](const Notice& notice) { return notice.state == LobbyNotification::State::finished; });
  reconstructNotificationBar();
}

void Screen_Lobby::reconstructNotificationBar() {
  wg_notifications_.removeChildren();
  double y = 0;
  for (const Notice* notice : noticesInBar()) {
    const auto icon = notice->notification->getIcon(iconSize, iconSize);
    icon->y = y;
    if (icon->filters.empty()) icon->filters.push_back(filter_shadow_);
    wg_notifications_.addChild(icon);
    y += iconStep;
  }
}

std::vector<const Screen_Lobby::Notice*> Screen_Lobby::noticesInBar() const {
  using State = LobbyNotification::State;
  std::vector<const Notice*> notices;
  for (const Notice& notice : notifications_) {
    if (notice.state == State::shown || notice.state == State::urgent) notices.push_back(&notice);
  }

  // If there isn't enough room, drops notifications from the end. Urgent ones are only dropped if no others
  // are left.
  const double room = 1 + std::max(0., (max_notificationbar_height_ - iconSize) / iconStep);
  while (notices.size() > static_cast<std::size_t>(room)) {
    const auto lastNotUrgent = std::find_if(notices.rbegin(), notices.rend(),
                                            [](const Notice* one) { return one->state == State::shown; });
    const auto dropped = lastNotUrgent == notices.rend() ? notices.rbegin() : lastNotUrgent;
    notices.erase(dropped.base() - 1);  // the same element, as a forward iterator
  }
  return notices;
}

std::vector<std::string> Screen_Lobby::shownNotifications() const {
  std::vector<std::string> ids;
  for (const Notice* notice : noticesInBar()) ids.push_back(notice->notification->id());
  return ids;
}

}  // namespace lobby
