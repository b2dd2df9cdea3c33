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
  world_map_visit_.guest = {.find = std::bind_front(&Goblins::chooseGoblin, &goblins_),
                            .touched = std::bind_front(&Goblins::requestRiddle, &goblins_)};
}

void Controller::init(const platform::SocialNetworkUser& me, const runtime::RecordPtr& data,
                      bool is_account_switch) {
  const bool is_first_login = !is_account_switch;
  beginSession(me, *data);
  if (is_first_login) client_.funnel.NewStage(MainFunnelStages::INIT);
  offerUpdate();

  const std::string& player_id = client_.session->user.qvuid();
  client_.device.trackAnalyticsAction("QVUID_UPDATE", {player_id});
  client_.options.setAccountId(User::UIDFromQVUID(player_id));
  updatePersonalData(me);
  readPrices();
  startTracking();
  if (!has_gui_) {
    initGUI();
    has_gui_ = true;  // even if a later step fails, since the next attempt mustn't build the GUI again
  }

  news_.initServerCallbacks();
  news_.loadSocialUsermaps();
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
    checklist_.dealWithStartupParams();  // `account_` does this after switching accounts
  }
}

// Sends both subscriptions in one request, because the player's first request has to wait for them.
void Controller::subscribeToChannels() {
  client_.server.transport->sendTogether([this] {
    if (client_.session->user.league() == LeagueType::VETERANS) arena_.subscribeToArenaOffers();
    chat_.subscribeAndAhowChat(Chat::only_subscribe);  // shows nothing
  });
}

// Replaces the session of the previous login, unless the data are invalid.
void Controller::beginSession(const platform::SocialNetworkUser& me, const Record& data) {
  const auto session =
      std::make_shared<GameSession>(client_.loop.clock, client_.language, client_.items, client_,
                                    client_.application.log, *client_.application.clock);
  session->init(data);  // may throw
  client_.replaceSession(session);
  client_.loop.clock.setGametime(session->login->login_time);

  const Record& paid_purchase = runtime::member(data, "inapp_txn");
  if (paid_purchase.is_object()) session->inapp_txn = runtime::share(Record(paid_purchase));
  session->user_profile = me;
  session->socialuser_map[me.uid] = me;
}

void Controller::startTracking() {
  if (platform::StaticConfig::DISABLE_TRACKING) return client_.track.Disable();
  client_.track.OnUserDataObtained(client_.session->user.cohort(),
                                   [this] { return client_.session->user.league(); });
}

void Controller::renew(const Record& data) {
  const bool is_new_day = client_.session->renew(data);
  store_purchases_.receiveTransaction(data);
  world_map_visit_.deductUnsentPoints();
  client_.session->mailbox.needs_fetch = true;
  top_panel_.refill();
  home_.refillNotifications();
  client_.session_renewed.dispatch(client_.application.errors);
  client_.frame.refill();
  // A bonus whose answer got lost is offered again, unless the server has credited it.
  const bool has_missed_bonus = std::exchange(client_.session->dailybonus_unanswered, false);
  if (is_new_day || has_missed_bonus) checklist_.greetNewDay();
}

void Controller::initGUI() {
  applySoundSettings();
  const runtime::Stage& stage = client_.application.stage;
  const runtime::Device& device = client_.application.device;
  client_.frame.initGUI();
  client_.frame.layoutGUI(stage.stageWidth(), stage.stageHeight());
  const bool is_screen_small = device.screenWidth < platform::StaticConfig::DESIGNTIME_WIDTH ||
                               device.screenHeight < platform::StaticConfig::DESIGNTIME_HEIGHT;
  if (is_screen_small) client_.frame.turnFullscreenOn();
  if (client_.adverts) initAdverts();
  top_panel_.wireButtons();
  home_.showLobbyScreen();
  if (client_.frame.dev_console) developer_commands_.bindConsoleCommands();
}

void Controller::applySoundSettings() {
  platform::OptionsManager& options = client_.options;
  // The first lesson switches music on. If the player has completed it on another device, this is done here.
  if (!options.music_on.isSet() && client_.session->user.tutorialStagePassed(Tutorial::STAGE_FIRST_DUEL)) {
    options.music_on = options.sound_on.get();
  }
  client_.gui.sounds.set_master_sound_volume(options.sound_on ? 1 : 0);
  client_.gui.sounds.set_master_music_volume(options.music_on ? 1 : 0);
}

void Controller::initAdverts() {
  const platform::SocialNetworkUser& me = client_.session->user_profile;
  std::optional<std::string> age;
  if (me.age > 0) age = std::to_string(me.age);
  client_.adverts->init(/*player_id=*/client_.session->user.qvuid(), me.is_man ? "male" : "female", age);
}

void Controller::tick() {
  if (!client_.session) return;
  if (client_.loop.clock.now() >= client_.session->login->next_day_time) {
    client_.session->beginNewDay();
    // The day ends for all players at once, so their requests are spread over this time.
    constexpr double max_delay = 60;  // seconds
    client_.requests.renewSessionWhenFree(max_delay);
  }
  renewAfterVip();
  achievements_.checkAndPopupLatestAchievements();
  top_panel_.update();
  client_.frame.update();
}

// When VIP has expired, asks the server whether a subscription has extended it. Waits for a second first,
// because the server's clock may be behind.
void Controller::renewAfterVip() {
  constexpr double waiting_time = 1, max_delay = 1;  // seconds
  const double now = client_.loop.clock.now();
  if (client_.session->user.vipAccountActive()) {
    had_vip_at_ = now;
  } else if (had_vip_at_ && now > *had_vip_at_ + waiting_time) {
    had_vip_at_.reset();
    client_.requests.renewSessionWhenFree(max_delay);
  }
}

// Saves everything before the game closes, but waits for the server for a second at most.
void Controller::quit() {
  constexpr int max_turns = 100, turn_duration = 10;  // milliseconds
  const Frame& frame = client_.frame;
  bool are_screens_closed = false;
  for (int turn = 0; turn < max_turns; ++turn) {
    if (!are_screens_closed && !frame.player_waits) {
      are_screens_closed = true;
      client_.frame.closeScreensAbove(client_.screens.get<Screen_Lobby>());  // saves what they contain
    }
    // Doesn't wait until the lobby screen is on top, because a screen that can't be saved stays open.
    if (are_screens_closed && !frame.player_waits && client_.requests.trySync()) break;
    client_.application.network.wait(turn_duration);
    client_.application.turn();
  }
}

// Converts "1.2.3" to 1002003, for comparisons.
static std::uint32_t versionNumber(const std::string& version) {
  std::uint32_t number = 0;
  for (const std::string& part : runtime::split(version, ".")) {
    number = number * 1000 + runtime::toUnsigned(Record(part));
  }
  return number;
}

void Controller::offerUpdate() {
  const std::string& available = client_.session->login->app_version_available;
  const std::optional<std::string> installed = client_.device.appVersion();
  if (!installed || versionNumber(available) <= versionNumber(*installed)) return;
  const core::Language& language = client_.language;
  client_.device.alertDialog(
      [this](int button) {
        constexpr int yes = 1;  // the second button
        if (button == yes) client_.device.redirectUserToStore(client_.config.MARKET_URL);
      },
      language.tr("ВНИМАНИЕ!", "ATTENTION!"),
      language.tr("Доступна новая версия игры: %1. Хотите установить обновление?",
                  "A new version is available: %1. Do you want to update now?", {available}),
      language.tr("Не сейчас", "Not now"), language.tr("Да", "Yes"));
}

// Until the player has chosen a name, the server gets name and picture from the social network.
void Controller::updatePersonalData(const platform::SocialNetworkUser& me) {
  User& user = client_.session->user;
  const bool has_chosen_name = client_.session->login->last_pdata_set_time.has_value();
  if (has_chosen_name) return;
  const Record record{{"name", runtime::trimmed(me.first_name + " " + me.last_name)},
                      {"age", static_cast<std::uint32_t>(me.age)},
                      {"gender_woman", !me.is_man},
                      {"lang", client_.device.language()},
                      {"profile_url", me.page_url},
                      {"avatar_url", me.pic_normal_url.empty()
                                         ? platform::StaticConfig::GenerateDefaultAvatarUrl(user.qvuid())
                                         : me.pic_normal_url}};
  const UserPersonalData previous = user.personalData();
  user.initPersonalData(record);
  if (user.personalData() != previous) client_.server.Request("personal_data.update", record);
}

void Controller::readPrices() {
  const GameSession& session = *client_.session;
  const ServerVariables& variables = session.server_vars;
  const std::uint32_t tier = session.user.purchasePowerTier();
  const bool has_price_tiers =
      client_.device.inappCapabilities() & platform::InappPlatformCapabilities::PRICE_TIERS_SUPPORTED;
  const bool is_tier_known = tier < variables.inapp_price_tiers.size();
  client_.prices = std::make_unique<platform::HardCurrencySKUTab>(platform::HardCurrencySKUTab::Sources{
      .server = *variables.inapp_pricelist,
      .store = *client_.store_prices,
      .priceTierMod = has_price_tiers && is_tier_known ? variables.inapp_price_tiers[tier] : 1,
      .language = std::string(client_.language.code()),
      .amountInWords = [this](std::uint32_t amount) {
        return core::FormatVerbalPrice(client_.language, CurrencyType::CURRENCY_EMERALDS,
                                       static_cast<std::int32_t>(amount), core::GrammaticalCase::nominative);
      }});
}

}  // namespace lobby
