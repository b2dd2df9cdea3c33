#include "lobby/start/session_start.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using runtime::Record;

void beginSession(Client& client, const platform::SocialNetworkUser& me, const Record& data) {
  const auto session =
      std::make_shared<GameSession>(client.loop.clock, client.language, client.items, client.news,
                                    client.application.log, *client.application.clock);
  session->init(data);  // may throw
  client.replaceSession(session);
  client.loop.clock.setGametime(session->login->login_time);

  const Record& paid_purchase = runtime::member(data, "inapp_txn");  // not delivered yet; may be null
  if (paid_purchase.is_object()) session->notices.inapp_txn = runtime::share(Record(paid_purchase));
  session->user_profile = me;
  session->socialuser_map[me.uid] = me;  // profiles of known players, by uid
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
static void offerUpdate(Client& client) {
  const std::string& available = client.session->login->app_version_available;
  const std::optional<std::string> installed = client.device.appVersion();
  if (!installed) return;
  const bool is_up_to_date = versionNumber(available) <= versionNumber(*installed);
  if (is_up_to_date) return;

  const auto on_button = [&client](int button) {
    constexpr int yes = 1;  // the second button
    if (button == yes) client.device.redirectUserToStore(client.config.MARKET_URL);
  };
  const core::Language& language = client.language;
  const std::string question =
      language.tr("Доступна новая версия игры: %1. Хотите установить обновление?",
                  "A new version is available: %1. Do you want to update now?", {available});
  client.device.alertDialog(on_button, language.tr("ВНИМАНИЕ!", "ATTENTION!"), question,
                            language.tr("Не сейчас", "Not now"), language.tr("Да", "Yes"));
}

// Until the player has chosen a name, the server gets name and picture from the social network.
static void updatePersonalData(Client& client, const platform::SocialNetworkUser& me) {
  const bool has_chosen_name = client.session->login->last_pdata_set_time.has_value();
  if (has_chosen_name) return;

  User& user = client.session->user;
  std::string avatar_url = me.pic_normal_url;
  if (avatar_url.empty()) avatar_url = platform::StaticConfig::GenerateDefaultAvatarUrl(user.qvuid());
  const Record record{{"name", runtime::trimmed(me.first_name + " " + me.last_name)},
                      {"age", static_cast<std::uint32_t>(me.age)},
                      {"gender_woman", !me.is_man},
                      {"lang", client.device.language()},
                      {"profile_url", me.page_url},
                      {"avatar_url", avatar_url}};

  const UserPersonalData previous = user.personalData();
  user.initPersonalData(record);
  const bool has_changed = user.personalData() != previous;
  if (has_changed) client.server.Request("personal_data.update", record);
}

// Determines what the player can buy for money, and at which prices.
static void determinePrices(Client& client) {
  const GameSession& session = *client.session;
  const ServerVariables& variables = session.server_vars;

  // Players are divided into tiers, each with its own factor for prices. Only some stores support this.
  const std::uint32_t tier = session.user.purchasePowerTier();
  const bool has_price_tiers =
      client.store.inappCapabilities() & platform::InappPlatformCapabilities::PRICE_TIERS_SUPPORTED;
  const bool is_tier_known = tier < variables.inapp_price_tiers.size();
  double price_factor = 1;
  if (has_price_tiers && is_tier_known) price_factor = variables.inapp_price_tiers[tier];

  const auto amount_in_words = [&client](std::uint32_t amount) {  // such as "500 emeralds"
    return core::FormatVerbalPrice(client.language, CurrencyType::CURRENCY_EMERALDS,
                                   static_cast<std::int32_t>(amount), core::GrammaticalCase::nominative);
  };
  client.prices = std::make_unique<platform::HardCurrencySKUTab>(
      platform::HardCurrencySKUTab::Sources{.server = *variables.inapp_pricelist,
                                            .store = *client.store_prices,
                                            .priceTierMod = price_factor,
                                            .language = std::string(client.language.code()),
                                            .amountInWords = amount_in_words});
}

// Sends the analytics events that have waited for the player's data, and from now on all others at once.
static void startTracking(Client& client) {
  if (platform::StaticConfig::DISABLE_TRACKING) return client.track.Disable();
  const auto get_league = [&client] { return client.session->user.league(); };
  client.track.OnUserDataObtained(client.session->user.cohort(), get_league);
}

// Selects the settings of this player on this server.
static void selectSettings(Client& client) {
  const std::string uid = User::UIDFromQVUID(client.session->user.qvuid());
  client.options.setAccountId(uid, client.server.transport->serverId());

  // An older version of the game has stored these for all servers together. If the player is new on this
  // server, they are from another one.
  const bool is_new_player = client.session->login->is_first;
  if (is_new_player) {
    client.options.lesson = "";
    client.options.unanswered = "";
  }
}

void applySession(Client& client, const platform::SocialNetworkUser& me) {
  offerUpdate(client);
  const std::string& player_id = client.session->user.qvuid();
  client.device.trackAnalyticsAction("QVUID_UPDATE", {player_id});
  selectSettings(client);
  updatePersonalData(client, me);
  determinePrices(client);
  startTracking(client);
}

}  // namespace lobby
