#include "lobby/kingdom/home.h"

#include "lobby/client.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/screens/notifications.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/idle_frame_rate.h"
#include "runtime/lists.h"

namespace lobby {

// Frames are only drawn if something has changed. A single one may only update a countdown, but two in a row
// mean that something moves.
struct MotionDetector {
  int drawn_before = 0, drawn_in_a_row = 0;

  // Called once a frame, with the number of frames that have been drawn since the game's start.
  bool detectMotion(int drawn_in_total) {
    drawn_in_a_row = drawn_in_total == drawn_before ? 0 : drawn_in_a_row + 1;
    drawn_before = drawn_in_total;
    return drawn_in_a_row >= 2;
  }
};

void Home::showLobbyScreen() {
  Screen_Lobby& screen = client_.screens.get<Screen_Lobby>();
  Frame& frame = client_.frame;
  Navigator& go = client_.navigator;
  client_.track.ScreenView("lobby");

  frame.onClick(screen.btn_quick_match, [&go, &frame] {
    if (frame.tutorial == TutorialStages::STAGE_FIRST_DUEL) return go.launchTutorialDuel();
    go.showGameModeSelection();
  });
  frame.onClick(screen.btn_deck_builder, [&go] { go.showDeck(DeckCategory::UNIT, {}); });
  frame.onClick(screen.btn_shop, [&go] { go.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); });
  frame.onClick(screen.btn_workshop, [&go] { go.showRanking(); });  // in spite of its name
  frame.onClick(screen.wg_portal, [&go] { go.showPortal(); });
  frame.onClick(screen.wg_slot_refprog, [&go] { go.showReferralProgram(); });
  for (const Screen_Lobby::Site& site : screen.sites()) {
    const std::string& type = site.building;
    frame.onClick(site.cell, [this, type] { onBuildingClick(type); });
    if (site.btn_build) frame.onClick(*site.btn_build, [this, type] { onMissingBuildingClick(type); });
    frame.onClick(site.btn_speedup, [&go, type] { go.speedUpBuilding(type); });
  }
  screen.notification_click_fn = [this](const LobbyNotification& item) { onLobbyNotificationClick(item); };
  screen.invite_fn = [&go] { go.onInviteFriendsClick(); };

  constexpr double idleFrameRate = 10;  // frames per second, enough for countdowns
  const auto idle_rate = std::make_shared<runtime::IdleFrameRate>(client_.application, idleFrameRate);
  const auto tick = [this, &screen, idle_rate, detector = MotionDetector()]() mutable {
    updateMarks();
    screen.update(*client_.session, client_.frame.tutorialRuns());
    const bool is_moving = detector.detectMotion(client_.application.framesDrawn());
    const bool is_battle_running = !client_.gui.displayList.container().visible;  // battles hide the lobby
    idle_rate->lowerWhileCalm(/*isCalm=*/!is_moving && !is_battle_running);
  };
  frame.showScreen(screen, {.fill = [this] { updateLobby(); }, .on_tick = tick});
}

void Home::updateLobby() {
  client_.screens.get<Screen_Lobby>().fillup(*client_.session,
                                             client_.launcher.currentAccount()->social_api->capabilities());
}

void Home::updateMarks() {
  Screen_Lobby& screen = client_.screens.get<Screen_Lobby>();
  User& user = client_.session->user;
  const Clan* clan = client_.session->user_clan();
  screen.wg_play_exclamation.visible =
      user.explorationPoints() > 0 || user.raidPossible() || user.firstDuelVictoryRewardAvailable();
  screen.wg_portal_exclamation.visible = user.whitePortalSealReady();
  const bool has_honor = user.pendingHonor() >= platform::StaticConfig::PENDING_HONOR_EXCLAMATION_THRESHOLD;
  const bool can_enter_war = !user.activeClanWar && !user.activeClanWarRegistration;
  screen.wg_clanhall_exclamation.visible = clan && clan->readyForClanWars() && (has_honor || can_enter_war);
  screen.wg_deck_exclamation.visible = user.hasAnyFuseRecipesApplicable();
}

// Buildings

void Home::onBuildingClick(const std::string& type) {
  const User& user = client_.session->user;
  const InventoryBuilding* building = user.inventoryBuilding(type);
  Navigator& go = client_.navigator;
  if (!building || building->upgrading()) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }
  const auto* mine = dynamic_cast<const InventoryBuildingMine*>(building);
  if (mine && mine->canCollectResources()) return go.showMine(type);
  if (type == BuildingType::WAREHOUSE && user.hasTrophiesReadyToOpen()) return go.showTrophies({});
  if (type == BuildingType::CLANHALL)
    return client_.session->user_clan() ? go.showClanHall() : go.showClanSearch();

  // What the dialog's button for entering opens
  std::function<void()> on_enter;
  if (mine) on_enter = [&go, type] { go.showMine(type); };
  if (type == BuildingType::WAREHOUSE) on_enter = [&go] { go.showTrophies({}); };
  if (type == BuildingType::LIBRARY) on_enter = [&go] { go.showLibrary(); };
  if (type == BuildingType::ARSENAL) on_enter = [&go] { go.showDeck(DeckCategory::WEAPON, {}); };
  if (type == BuildingType::ALCHEMYLAB || type == BuildingType::SMITH)
    on_enter = [&go] { go.showDeck(DeckCategory::UNIT, {}); };
  go.showBuilding(type, on_enter);
}

void Home::onMissingBuildingClick(const std::string& type) {
  client_.navigator.showMissingBuilding(type, client_.completion([this, type] {
    if (client_.session->user.inventoryBuilding(type)) updateLobby();
  }));
}

// Notifications of offers, events and lessons

void Home::refillNotifications() {
  Screen_Lobby& screen = client_.screens.get<Screen_Lobby>();
  screen.clearNotifications();
  const bool with_lottery = client_.device.appPlatform() != platform::ApplicationPlatform::APPLEAPPSTORE;
  for (auto& notification :
       lobbyNotifications(client_.gui, client_.session, with_lottery, client_.frame.tutorial)) {
    screen.appendNotification(std::move(notification));
  }
}

void Home::onLobbyNotificationClick(const LobbyNotification& item) {
  Navigator& go = client_.navigator;
  const std::string& id = item.id();  // of an offer, an event, a daily quest or a lesson
  const std::pair<std::string_view, std::function<void()>&> events[] = {
      {platform::StaticConfig::STARTER_PACK_SKU_ID, go.showStarterPack},
      {platform::StaticConfig::EVENT_LOTTERY, go.showLottery},
      {platform::StaticConfig::EVENT_SECRETCHEST, go.showSecretChest},
      {WeeklyEventType::WARLOCK, go.showWarlock},
      {WeeklyEventType::GOBLINS, go.showGoblins}};
  for (const auto& [event, show] : events) {
    if (id == event) return show();
  }
  if (QuestType::find(id)) return go.showQuestTracker(id);
  go.tryToLaunchTutorial(id);
}

}  // namespace lobby
