#include "lobby/shop/bank.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/shop/store_purchases.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::RecordPtr, runtime::toUnsigned;

Bank::Bank(Client& client, StorePurchases& store) : client_(client), store_(store) {
  client.navigator.showBank = [this](const Navigator::Done& on_close, const BankEvents& events) {
    showBank(on_close, events);
  };
}

void Bank::showBank(const Navigator::Done& on_close, const BankEvents& events) {
  client_.track.CustomEvent(Metric::VISIT_BANK);
  client_.track.ScreenView("bank");
  Screen_Bank& screen = client_.screens.get<Screen_Bank>();
  client_.frame.onClick(screen.btn_dragonegg_info, [this] { explainEgg(); });
  client_.frame.onClick(screen.wg_dragonegg, [this] { crackEgg(); });
  // "Rewads" are rewarded ads: videos that bring emeralds.
  for (gui::Button* button : {&screen.btn_rewads, &screen.btn_rewads_x2}) {
    client_.frame.onClick(*button, [this] {
      client_.videos->showRewardedVideo(RewardedVideoType::EMERALDS, ResourceType::EMERALDS,
                                        client_.session->server_vars.REWADS_EMERALDS_REWARD);
    });
  }

  const auto has_bought = std::make_shared<bool>(false);  // whether the last purchase was successful
  const auto on_store_closed = [this, has_bought](const RecordPtr& txn) {
    *has_bought = false;  // even if an earlier purchase was successful
    if (txn) store_.applyAndShowInappTransactionResult(txn, [has_bought] { *has_bought = true; });
  };
  const auto purchase = [=, this](const auto& sku) { store_.inappPurchase(sku, on_store_closed); };
  const auto fill = [this, &screen, purchase] {
    screen.fillup(*client_.session, client_.prices->category("emeralds"), purchase,
                  [this](std::uint32_t gift_size) { describeGift(gift_size); });
  };
  const auto showVideoButtons = [this, &screen] {
    const bool has_video = client_.videos && client_.videos->ready();
    screen.btn_rewads.visible = has_video;
    screen.btn_rewads_x2.visible = has_video;
  };
  const auto reportEvent = [this, events, has_bought] {
    const std::optional<Metric::Id> event = *has_bought ? events.purchased : events.skipped;
    if (event) client_.track.CustomEvent(*event);
  };
  client_.frame.showScreen(
      screen, {.fill = fill, .on_tick = showVideoButtons, .on_end = reportEvent, .on_closed = {on_close}});
}

void Bank::explainEgg() {
  client_.requests.showNoticeBox(
      client_.language.tr("ЯЙЦО ДРАКОНА", "DRAGON EGG"),
      client_.language.tr(
          "Иногда здесь появляется новое яйцо Спящего Дракона, которое можно открыть и получить приз.",
          "Now and then a new egg of the Sleeping Dragon appears here. Open it to get a prize."));
}

void Bank::crackEgg() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return;
    if (answer->contains("error")) {
      return client_.requests.showNoticeBox(
          client_.language.tr(captions::error),
          client_.language.tr("Яйцо оказалось слишком твердым, попробуйте открыть его чуть позже.",
                              "The egg is too hard to crack. Try again later."));
    }
    client_.requests.applyTotals(*answer);
    client_.session->login->dragonegg_regen_time =
        runtime::toNumber(member(*answer, "next_regen_time_ms")) * 0.001;
    showCrackingEgg(/*coins=*/toUnsigned(member(*answer, "softcurrency_gain")));
  };
  client_.requests.modalCommand("misc", "pickup_dragonegg", runtime::Record::object(), on_answer);
}

// Shows the egg's animation, and then the coins that it contained.
void Bank::showCrackingEgg(std::uint32_t coins) {
  Screen_Bank& screen = client_.screens.get<Screen_Bank>();
  const auto showCoins = [this, &screen, coins] {
    showCollectedResources(
        client_,
        client_.language.tr("Яйцо Дракона наконец треснуло и обнажило несметные сокровища!",
                            "The egg cracks with a loud noise. The treasure is yours now!"),
        ResourceType::COINS, coins, [&screen] { screen.hideDragonEggPrize(); });
  };
  // Blocks the top panel, too
  std::shared_ptr<void> input_block = client_.application.stage.blockInput();
  screen.startDragonEggAnim(client_.completion([showCoins, input_block]() mutable {
    input_block.reset();
    showCoins();
  }));
}

void Bank::describeGift(std::uint32_t gift_size) {
  static constexpr core::Text texts_by_size[] = {
      {"Малый подарок содержит %1 любой из Карт Завоеваний или %2, если все карты уже "
       "получены.",
       "A small gift contains %1, or %2 if you have all such cards."},
      {"Добротный подарок содержит %1 любой из Карт Завоеваний или %2, если все карты уже "
       "получены.",
       "A medium gift contains %1, or %2 if you have all such cards."},
      {"Богатый подарок содержит %1 любой из Карт Завоеваний или %2, если все карты уже "
       "получены.",
       "A huge gift contains %1, or %2 if you have all such cards."}};
  const ServerVariables& variables = client_.session->server_vars;
  const std::uint32_t shards = ServerVariables::itemOrZero(variables.LOOTBOX_SHARDS, gift_size);
  const std::uint32_t emeralds = ServerVariables::itemOrZero(variables.LOOTBOX_EMERALDS, gift_size);
  const core::Language& language = client_.language;
  const std::string shards_text =
      language.trCount(static_cast<std::int32_t>(shards), {"осколок", "осколка", "осколков"},
                       {"collectible Conquest Card shard", "collectible Conquest Card shards",
                        "collectible Conquest Card shards"});
  const std::string emeralds_text =
      core::FormatVerbalPrice(language, CurrencyType::CURRENCY_EMERALDS, static_cast<std::int32_t>(emeralds),
                              core::GrammaticalCase::accusative);
  client_.requests.showNoticeBox(language.tr("ПОДАРОК", "GIFT"),
                                 language.tr(texts_by_size[gift_size], {shards_text, emeralds_text}));
}

}  // namespace lobby
