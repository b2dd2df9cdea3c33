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
  client_.frame.onClick(screen.btn_dragonegg_info, [this] {
    client_.requests.showNoticeBox(
        client_.language.tr("ЯЙЦО ДРАКОНА", "DRAGON EGG"),
        client_.language.tr(
            "Иногда здесь появляется новое яйцо Спящего Дракона, которое можно открыть и получить приз.",
            "Now and then a new egg of the Sleeping Dragon appears here. Open it to get a prize."));
  });
  client_.frame.onClick(screen.wg_dragonegg, [this] { crackEgg(); });
  const auto bought = std::make_shared<bool>(false);
  const auto fill = [this, &screen, bought] {
    screen.fillup(
        *client_.session, client_.prices->category("emeralds"),
        [this, bought](const platform::InappSKU& sku) {
          store_.inappPurchase(sku, [this, bought](const RecordPtr& txn) {
            *bought = false;
            if (txn) store_.applyAndShowInappTransactionResult(txn, [bought] { *bought = true; });
          });
        },
        [this](std::uint32_t size) { describeGift(size); });
  };
  const auto left = [this, bought, events] {
    if (const auto event = *bought ? events.purchased : events.skipped) client_.track.CustomEvent(*event);
  };
  for (gui::Button* button : {&screen.btn_rewads, &screen.btn_rewads_x2}) {
    client_.frame.onClick(*button, [this] {
      client_.videos->showRewardedVideo(RewardedVideoType::EMERALDS, ResourceType::EMERALDS,
                                        client_.session->server_vars.REWADS_EMERALDS_REWARD);
    });
  }
  const auto tick = [this, &screen] {
    screen.btn_rewads.visible = screen.btn_rewads_x2.visible = client_.videos && client_.videos->ready();
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = tick, .on_end = left, .waiting = {on_close}});
}

void Bank::crackEgg() {
  client_.requests.modalCommand(
      "misc", "pickup_dragonegg", runtime::Record::object(), [this](const RecordPtr& answer) {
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
        Screen_Bank& screen = client_.screens.get<Screen_Bank>();
        auto block = client_.application.stage.blockInput();  // blocks the top panel, too
        screen.startDragonEggAnim(client_.completion([this, &screen, answer, block]() mutable {
          block.reset();
          showCollectedResources(
              client_,
              client_.language.tr("Яйцо Дракона наконец треснуло и обнажило несметные сокровища!",
                                  "The egg cracks with a loud noise. The treasure is yours now!"),
              ResourceType::COINS, toUnsigned(member(*answer, "softcurrency_gain")),
              [&screen] { screen.hideDragonEggPrize(); });
        }));
      });
}

void Bank::describeGift(std::uint32_t size) {
  static constexpr core::Text texts[] = {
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
  const auto of = [size](const ServerVariables::Amounts& amounts) {
    return static_cast<std::int32_t>(size < amounts.size() ? amounts[size] : 0);
  };
  const core::Language& language = client_.language;
  client_.requests.showNoticeBox(
      language.tr("ПОДАРОК", "GIFT"),
      language.tr(
          texts[size],
          {language.trCount(of(variables.LOOTBOX_SHARDS), {"осколок", "осколка", "осколков"},
                            {"collectible Conquest Card shard", "collectible Conquest Card shards",
                             "collectible Conquest Card shards"}),
           core::FormatVerbalPrice(language, CurrencyType::CURRENCY_EMERALDS, of(variables.LOOTBOX_EMERALDS),
                                   core::GrammaticalCase::accusative)}));
}

}  // namespace lobby
