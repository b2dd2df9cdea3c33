#include "lobby/controller.h"

#include <cstdio>
#include <nlohmann/json.hpp>
#include <utility>

#include "core/formats.h"
#include "lobby/cards/recipe.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/text.h"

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
  beginSession(me, *data);
  if (is_first_login) client_.funnel.NewStage(MainFunnelStages::INIT);
  offerUpdate();

  const std::string& player_id = client_.session->user.qvuid();
  client_.device.trackAnalyticsAction("QVUID_UPDATE", {player_id});
  client_.options.setAccountId(User::UIDFromQVUID(player_id));  // selects this player's settings
  updatePersonalData(me);
  readPrices();
  startTracking();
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
  had_vip_at_.reset();  // may be about the previous account
  tick();               // updates the views now, not only in the next frame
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

// Replaces the session of the previous login, unless the data are invalid.
void Controller::beginSession(const platform::SocialNetworkUser& me, const Record& data) {
  const auto session =
      std::make_shared<GameSession>(client_.loop.clock, client_.language, client_.items, client_.news,
                                    client_.application.log, *client_.application.clock);
  session->init(data);  // may throw
  client_.replaceSession(session);
  client_.loop.clock.setGametime(session->login->login_time);

  const Record& paid_purchase = runtime::member(data, "inapp_txn");  // not delivered yet; may be null
  if (paid_purchase.is_object()) session->notices.inapp_txn = runtime::share(Record(paid_purchase));
  session->user_profile = me;
  session->socialuser_map[me.uid] = me;  // profiles of known players, by uid
}

// Sends the analytics events that have waited for the player's data, and from now on all others at once.
void Controller::startTracking() {
  if (platform::StaticConfig::DISABLE_TRACKING) return client_.track.Disable();
  const auto get_league = [this] { return client_.session->user.league(); };
  client_.track.OnUserDataObtained(client_.session->user.cohort(), get_league);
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
  const bool has_day_ended = client_.loop.clock.now() >= client_.session->login->next_day_time;
  if (has_day_ended) {
    client_.session->beginNewDay();
    // The day ends for all players at once, so their requests are spread over this time.
    constexpr double max_delay = 60;  // seconds
    client_.requests.renewSessionWhenFree(max_delay);
  }
  renewAfterVip();
  new_achievements_.checkAndPopupLatestAchievements();
  top_panel_.update();
  client_.frame.update();
}

// When VIP has expired, asks the server whether a subscription has extended it. Waits for a second first,
// because the server's clock may be behind.
void Controller::renewAfterVip() {
  const double now = client_.loop.clock.now();
  if (client_.session->user.vipAccountActive()) {
    had_vip_at_ = now;
    return;
  }
  if (!had_vip_at_) return;  // the player had no VIP, or the server has been asked already

  constexpr double waiting_time = 1;  // seconds
  const bool has_waited = now > *had_vip_at_ + waiting_time;
  if (!has_waited) return;
  had_vip_at_.reset();
  constexpr double max_delay = 1;  // seconds
  client_.requests.renewSessionWhenFree(max_delay);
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

// Converts "1.2.3" to 1002003, for comparisons.
static std::uint32_t versionNumber(const std::string& version) {
  std::uint32_t number = 0;
  for (const std::string& part : runtime::split(version, ".")) {
    const std::uint32_t part_number = runtime::toUnsigned(Record(part));
    number = number * 1000 + part_number;
  }
  return number;
}

// Asks the player to update the game if the server knows a newer version.
void Controller::offerUpdate() {
  const std::string& available = client_.session->login->app_version_available;
  const std::optional<std::string> installed = client_.device.appVersion();
  if (!installed) return;
  const bool is_up_to_date = versionNumber(available) <= versionNumber(*installed);
  if (is_up_to_date) return;

  const auto on_button = [this](int button) {
    constexpr int yes = 1;  // the second button
    if (button == yes) client_.device.redirectUserToStore(client_.config.MARKET_URL);
  };
  const core::Language& language = client_.language;
  const std::string question =
      language.tr("Доступна новая версия игры: %1. Хотите установить обновление?",
                  "A new version is available: %1. Do you want to update now?", {available});
  client_.device.alertDialog(on_button, language.tr("ВНИМАНИЕ!", "ATTENTION!"), question,
                             language.tr("Не сейчас", "Not now"), language.tr("Да", "Yes"));
}

// Until the player has chosen a name, the server gets name and picture from the social network.
void Controller::updatePersonalData(const platform::SocialNetworkUser& me) {
  const bool has_chosen_name = client_.session->login->last_pdata_set_time.has_value();
  if (has_chosen_name) return;

  User& user = client_.session->user;
  std::string avatar_url = me.pic_normal_url;
  if (avatar_url.empty()) avatar_url = platform::StaticConfig::GenerateDefaultAvatarUrl(user.qvuid());
  const Record record{{"name", runtime::trimmed(me.first_name + " " + me.last_name)},
                      {"age", static_cast<std::uint32_t>(me.age)},
                      {"gender_woman", !me.is_man},
                      {"lang", client_.device.language()},
                      {"profile_url", me.page_url},
                      {"avatar_url", avatar_url}};

  const UserPersonalData previous = user.personalData();
  user.initPersonalData(record);
  const bool has_changed = user.personalData() != previous;
  if (has_changed) client_.server.Request("personal_data.update", record);
}

// Determines what the player can buy for money, and at which prices.
void Controller::readPrices() {
  const GameSession& session = *client_.session;
  const ServerVariables& variables = session.server_vars;

  // Players are divided into tiers, each with its own factor for prices. Only some stores support this.
  const std::uint32_t tier = session.user.purchasePowerTier();
  const bool has_price_tiers =
      client_.store.inappCapabilities() & platform::InappPlatformCapabilities::PRICE_TIERS_SUPPORTED;
  const bool is_tier_known = tier < variables.inapp_price_tiers.size();
  double price_factor = 1;
  if (has_price_tiers && is_tier_known) price_factor = variables.inapp_price_tiers[tier];

  const auto amount_in_words = [this](std::uint32_t amount) {  // such as "500 emeralds"
    return core::FormatVerbalPrice(client_.language, CurrencyType::CURRENCY_EMERALDS,
                                   static_cast<std::int32_t>(amount), core::GrammaticalCase::nominative);
  };
  client_.prices = std::make_unique<platform::HardCurrencySKUTab>(
      platform::HardCurrencySKUTab::Sources{.server = *variables.inapp_pricelist,
                                            .store = *client_.store_prices,
                                            .priceTierMod = price_factor,
                                            .language = std::string(client_.language.code()),
                                            .amountInWords = amount_in_words});
}

}  // namespace lobby
