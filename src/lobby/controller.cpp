#include "lobby/controller.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/cards/recipe.h"
#include "lobby/client.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/start/session_start.h"

namespace lobby {

using platform::MainFunnelStages;
using runtime::Record;

Controller::Controller(Client& client) : client_(client) {
  client.navigator.showRecipe = [&client](const InventorySKU& card, std::function<void()> on_card_fused) {
    showRecipe(client, card, std::move(on_card_fused));
  };
  // The guest on the world map is a goblin that asks a riddle.
  world_map_visit_.setGuest({.find = std::bind_front(&Goblins::chooseGoblin, &goblins_),
                             .touched = std::bind_front(&Goblins::requestRiddle, &goblins_)});
}

void Controller::init(const platform::SocialNetworkUser& me, const runtime::RecordPtr& data,
                      bool is_account_switch) {
  const bool is_first_login = !is_account_switch;
  beginSession(client_, me, *data);
  if (is_first_login) client_.funnel.NewStage(MainFunnelStages::INIT);
  applySession(client_, me);
  if (!has_gui_) {
    initGUI();
    has_gui_ = true;  // even if a later step fails, since the next attempt mustn't build the GUI again
  }

  news_.initServerCallbacks();
  friends_.loadSocialUsermaps();
  if (client_.adverts) client_.videos = std::make_unique<RewardedVideos>(client_, store_purchases_);

  // The views may still show the previous account.
  top_panel_.refill();
  home_.refillNotifications();
  home_.updateLobby();

  subscribeToChannels();
  tick();  // updates the views now, not only in the next frame
  if (is_first_login) {
    client_.track.CustomEvent(platform::Metric::UNIQUE_VISIT);
    client_.funnel.NewStage(MainFunnelStages::INIT_DONE);
    checklist_.dealWithStartupParams();  // `settings_` does this after switching accounts
  }
}

// Sends both subscriptions in one request, because the player's first request has to wait for them.
void Controller::subscribeToChannels() {
  client_.server.transport->sendTogether([this] {
    const bool is_veteran = client_.session->user.league() == LeagueType::VETERANS;
    if (is_veteran) arena_announcements_.subscribeToArenaOffers();
    chat_.subscribeAndAhowChat(/*only_subscribe=*/true);
  });
}

void Controller::renew(const Record& data) {
  const bool is_new_day = client_.session->renew(data);
  store_purchases_.receiveTransaction(data);  // shows a purchase that the server has credited
  world_map_visit_.deductUnsentPoints();      // exploration points used since the last report
  client_.session->mailbox.may_have_missed_mail = true;

  top_panel_.refill();
  home_.refillNotifications();
  client_.session_renewed.dispatch(client_.application.errors);  // calls the listeners
  client_.frame.refill();

  // A bonus whose answer got lost is offered again, unless the server has credited it.
  const bool has_missed_bonus = std::exchange(client_.session->dailybonus_unanswered, false);
  if (is_new_day || has_missed_bonus) checklist_.greetNewDay();
}

// Called at the first login, and again if it has thrown an error.
void Controller::initGUI() {
  applySoundSettings();
  const runtime::Stage& stage = client_.application.stage;
  client_.frame.initGUI();
  client_.frame.layoutGUI(stage.stageWidth(), stage.stageHeight());

  // The layouts are drawn for a display of this size. On smaller ones, the game uses the full screen.
  const runtime::Device& device = client_.application.device;
  const bool is_too_narrow = device.screenWidth < platform::StaticConfig::DESIGNTIME_WIDTH;
  const bool is_too_low = device.screenHeight < platform::StaticConfig::DESIGNTIME_HEIGHT;
  if (is_too_narrow || is_too_low) client_.frame.turnFullscreenOn();

  if (client_.adverts) initAdverts();
  top_panel_.wireButtons();
  home_.showLobbyScreen();
  const bool has_console = client_.frame.dev_console != nullptr;  // only for developers
  if (has_console) developer_commands_.bindConsoleCommands();
}

void Controller::applySoundSettings() {
  platform::OptionsManager& options = client_.options;
  // The first lesson switches music on. If the player has completed it on another device, this is done here.
  const bool is_lesson_completed = client_.session->user.tutorialStagePassed(Tutorial::STAGE_FIRST_DUEL);
  if (is_lesson_completed && !options.music_on.isSet()) options.music_on = options.sound_on.get();

  client_.gui.sounds.SetMasterSoundVolume(options.sound_on ? 1 : 0);
  client_.gui.sounds.SetMasterMusicVolume(options.music_on ? 1 : 0);
}

// Tells the advertisement service who the player is.
void Controller::initAdverts() {
  const platform::SocialNetworkUser& me = client_.session->user_profile;
  const std::string& player_id = client_.session->user.qvuid();
  const std::string gender = me.is_man ? "male" : "female";
  std::optional<std::string> age;
  if (me.age > 0) age = std::to_string(me.age);  // 0 if the social network doesn't know it
  client_.adverts->init(player_id, gender, age);
}

void Controller::tick() {
  if (!client_.session) return;
  news_.update();
  new_achievements_.checkAndPopupLatestAchievements();
  top_panel_.update();
  client_.frame.update();
}

// Saves everything before the game closes, but waits for the server for a second at most.
void Controller::quit() {
  constexpr int max_turns = 100;     // a second in all
  constexpr int turn_duration = 10;  // milliseconds
  const Frame& frame = client_.frame;
  bool are_screens_closed = false;
  for (int turn = 0; turn < max_turns; ++turn) {
    // Nothing can be saved while the player waits for the answer to an earlier request.
    if (!are_screens_closed && !frame.player_waits) {
      are_screens_closed = true;
      client_.frame.closeScreensAbove(client_.screens.get<Screen_Lobby>());  // saves what they contain
    }
    // Doesn't wait until the lobby screen is on top, because a screen that can't be saved stays open.
    if (are_screens_closed && !frame.player_waits) {
      const bool is_all_answered = client_.requests.trySync();
      if (is_all_answered) return;
    }
    client_.application.network.wait(turn_duration);
    client_.application.turn();
  }
}

}  // namespace lobby
