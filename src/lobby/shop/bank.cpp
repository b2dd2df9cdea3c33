/*
 * Runs a visit to the bank: shows its screen, passes purchases to the store, and handles the
 * rewarded videos and the dragon's egg. The constructor plugs `showBank` into the navigator, and
 * each opening creates a `Visit` that the screen's callbacks share. A purchase changes the visit's
 * flag, and the end of the visit turns that flag into an analytics event. The egg takes a separate
 * path: a click sends a command to the server, the answer updates the totals and the time of the
 * next egg, and an animation leads to the coins.
 */
#include "lobby/shop/bank.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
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
  // The handler keeps `this`, so the bank has to stay at its address for as long as the navigator
  // may call it.
  client.navigator.showBank = [this](const Navigator::Done& on_close, const BankEvents& events) {
    showBank(on_close, events);
  };
}

void Bank::showBank(const Navigator::Done& on_close, const BankEvents& events) {
  client_.track.CustomEvent(Metric::VISIT_BANK);
  client_.track.ScreenView("bank");
  handleClicks();

  // The events are copied, since the caller's reference may be gone when the screen closes. A new
  // object for each opening keeps the results of nested visits apart.
  const auto visit = std::make_shared<Visit>(Visit{.events = events});
  client_.frame.showScreen(client_.screens.get<Screen_Bank>(), {.fill = [this, visit] { fill(visit); },
                                                                .onTick = [this] { updateVideoButtons(); },
                                                                .onEnd = [this, visit] { report(*visit); },
                                                                .onClosed = {on_close}});
}

void Bank::fill(const std::shared_ptr<Visit>& visit) {
  // The handler carries the visit along, so that a purchase counts for the visit whose screen it
  // was made on.
  const auto on_purchase = [this, visit](const platform::InappSKU& sku) { buy(sku, visit); };
  const auto on_gift_info = [this](GiftSize gift_size) { describeGift(gift_size); };
  client_.screens.get<Screen_Bank>().fillup(*client_.session, client_.prices->category("emeralds"),
                                            on_purchase, on_gift_info);
}

void Bank::buy(const platform::InappSKU& sku, const std::shared_ptr<Visit>& visit) {
  // `txn` contains what was bought; null if nothing was.
  const auto on_store_closed = [this, visit](const RecordPtr& txn) {
    // Each purchase overwrites the result of the one before. After a purchase that was shown and
    // another that was cancelled, the flag is false and the visit counts as skipped.
    visit->was_last_purchase_successful = false;  // until the player has seen what was bought
    if (!txn) return;
    const auto on_shown = [visit] { visit->was_last_purchase_successful = true; };
    store_.applyAndShowInappTransactionResult(txn, on_shown);
  };
  store_.inappPurchase(sku, on_store_closed);
}

// Called in every frame, since it takes a while to load a video.
void Bank::updateVideoButtons() {
  const Screen_Bank& screen = client_.screens.get<Screen_Bank>();
  // `videos` can be null. `showVideo` uses it without a check, and so relies on the buttons being
  // hidden then.
  const bool has_video = client_.videos && client_.videos->ready();
  screen.btn_rewads.visible = has_video;
  screen.btn_rewads_x2.visible = has_video;
}

// Reports to analytics how the visit has ended.
void Bank::report(const Visit& visit) {
  const BankEvents& events = visit.events;
  const std::optional<Metric::Id> event =
      visit.was_last_purchase_successful ? events.purchased : events.skipped;
  if (event) client_.track.CustomEvent(*event);
}

void Bank::handleClicks() {
  const Screen_Bank& screen = client_.screens.get<Screen_Bank>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_dragonegg_info, [this] { explainEgg(); });
  frame.onClick(screen.wg_dragonegg, [this] { crackEgg(); });
  // "Rewads" are rewarded ads: videos that bring emeralds.
  frame.onClick(screen.btn_rewads, [this] { showVideo(); });
  frame.onClick(screen.btn_rewads_x2, [this] { showVideo(); });
}

void Bank::showVideo() {
  const std::uint32_t emeralds = client_.session->server_vars.REWADS_EMERALDS_REWARD;
  client_.videos->showRewardedVideo(RewardedVideoType::EMERALDS, ResourceType::EMERALDS, emeralds);
}

void Bank::explainEgg() {
  std::string message(client_.language.tr(
      "Иногда здесь появляется новое яйцо Спящего Дракона, которое можно открыть и получить приз.",
      "Now and then a new egg of the Sleeping Dragon appears here. Open it to get a prize."));
  // The egg's time and the clock are in seconds, but the formatter takes milliseconds: 90 seconds
  // left are passed as 90000. With less than a second left, or a time in the past, the message
  // does without the second sentence.
  const double seconds_to_next_egg = client_.session->login->dragonegg_regen_time - client_.loop.clock.now();
  if (seconds_to_next_egg >= 1) {
    const std::string time = core::FormatTimeIntervalInLongForm(client_.language, seconds_to_next_egg * 1000);
    message += client_.language.tr(" Следующее появится через %1", " The next one will appear in %1", {time});
  }
  client_.messages.showNoticeBox(client_.language.tr("ЯЙЦО ДРАКОНА", "DRAGON EGG"), message);
}

// Called when the player clicks on the dragon's egg.
void Bank::crackEgg() {
  const auto on_answer = [this](const RecordPtr& answer) {
    // Without an answer, the time of the next egg stays as it was.
    if (!answer) return;
    const bool is_too_early = answer->contains("error");
    if (is_too_early) {
      client_.messages.showNoticeBox(
          client_.language.tr(captions::error),
          client_.language.tr("Яйцо оказалось слишком твердым, попробуйте открыть его чуть позже.",
                              "The egg is too hard to crack. Try again later."));
    } else {
      onEggCracked(*answer);
    }
  };
  client_.requests.modalCommand("misc", "pickup_dragonegg", runtime::Record::object(), on_answer);
}

void Bank::onEggCracked(const runtime::Record& answer) {
  client_.requests.applyTotals(answer);
  const double next_egg_ms = runtime::toNumber(member(answer, "next_regen_time_ms"));
  // `explainEgg` compares this with the clock, hence the conversion: 7200000 ms are stored as
  // 7200.
  client_.session->login->dragonegg_regen_time = next_egg_ms * 0.001;           // in seconds
  const std::uint32_t coins = toUnsigned(member(answer, "softcurrency_gain"));  // added by `applyTotals`
  showCrackingEgg(coins);
}

// Shows the egg's animation, and then the coins that it contained.
void Bank::showCrackingEgg(std::uint32_t coins) {
  Screen_Bank& screen = client_.screens.get<Screen_Bank>();
  // `screen` is a reference itself, so capturing it by reference reaches the screen and not a
  // local variable. The callbacks can therefore run after this function has returned.
  const auto show_coins = [this, &screen, coins] {
    const std::string_view text =
        client_.language.tr("Яйцо Дракона наконец треснуло и обнажило несметные сокровища!",
                            "The egg cracks with a loud noise. The treasure is yours now!");
    const auto hide_prize = [&screen] { screen.hideDragonEggPrize(); };
    showCollectedResources(client_, text, ResourceType::COINS, coins, hide_prize);
  };

  // Blocks all clicks during the animation, even those on the top panel.
  std::shared_ptr<void> input_block = client_.application.stage.blockInput();
  // The callback holds a copy of the block, which keeps clicks blocked after this function
  // returns. It gives the copy up before it shows the coins, because the player has to click again
  // to close them; changing its own copy is why it is `mutable`.
  const auto on_finish = [show_coins, input_block]() mutable {
    input_block.reset();
    show_coins();
  };
  screen.startDragonEggAnim(client_.completion(on_finish));
}

// Explains the gift that comes with a package of emeralds.
void Bank::describeGift(GiftSize gift_size) {
  // Indexed by the value of `GiftSize`, so the order has to follow the enum, and a new size needs
  // an entry here.
  static constexpr core::Text sizes[] = {{"Малый", "small"}, {"Добротный", "medium"}, {"Богатый", "huge"}};
  const auto size_index = static_cast<std::size_t>(gift_size);
  const ServerVariables& variables = client_.session->server_vars;
  const std::uint32_t shards = ServerVariables::itemOrZero(variables.LOOTBOX_SHARDS, size_index);
  const std::uint32_t emeralds = ServerVariables::itemOrZero(variables.LOOTBOX_EMERALDS, size_index);

  const core::Language& language = client_.language;
  const std::string shards_text =  // such as "5 collectible Conquest Card shards"
      language.trCount(static_cast<std::int32_t>(shards), {"осколок", "осколка", "осколков"},
                       {"collectible Conquest Card shard", "collectible Conquest Card shards",
                        "collectible Conquest Card shards"});
  const std::string emeralds_text =  // such as "50 emeralds"
      core::FormatVerbalPrice(language, CurrencyType::CURRENCY_EMERALDS, static_cast<std::int32_t>(emeralds),
                              core::GrammaticalCase::accusative);
  // With size 0, 5 shards and 50 emeralds, this reads "A small gift contains 5 collectible
  // Conquest Card shards, or 50 emeralds if you have all such cards."
  const std::string message =
      language.tr("%1 подарок содержит %2 любой из Карт Завоеваний или %3, если все карты уже получены.",
                  "A %1 gift contains %2, or %3 if you have all such cards.",
                  {language.tr(sizes[size_index]), shards_text, emeralds_text});
  client_.messages.showNoticeBox(language.tr("ПОДАРОК", "GIFT"), message);
}

}  // namespace lobby
