/*
 * Picks what the defeat of a boss brings, adds it to the player's record and shows it in a dialog.
 * choose() settles the reward, and take() receives it later together with the answer that holds
 * the amounts. The record is updated before the result for the dialog is put together, while a
 * defeat changes nothing in it. Victories and defeats share one dialog object, so it is filled
 * only when its turn comes. For a victory, its buttons get their actions at that point, and a
 * video may be offered.
 */
#include "lobby/battles/boss_rewards.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/battles/rating_proposal.h"
#include "lobby/client.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/text.h"

namespace lobby {

using core::Cell;
using platform::Metric;
using runtime::member, runtime::Record, runtime::toUnsigned;

// The order has to match the reward values, since choose() uses them as the index. A shard has no
// entry here and is handled before the lookup.
static constexpr BossRewards::Bonus bonuses[] = {
    // indexed by Cell::bossReward()
    {ResourceType::RUNES, Metric::WORLDMAP_BOSS_RUNESRECEIVED},
    {ResourceType::CHESTKEYS, Metric::WORLDMAP_BOSS_CHESTKEYRECEIVED},
    {ResourceType::TOMES, Metric::WORLDMAP_BOSS_TOMERECEIVED},
};

BossRewards::Reward BossRewards::choose(const Cell& boss, const WorldMap& map) const {
  const std::uint32_t reward = boss.bossReward();
  const bool is_shard = reward == Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD;
  // The table is static, so the pointer stays valid however long the reward is kept.
  if (!is_shard) return {.bonus = &bonuses[reward]};

  const auto card_ids = map.getPossibleBossCards(boss.setting_id);
  // Seeded by the clock, so a second call for the same boss may pick another card. The reward has
  // to be kept for take() instead of being chosen again.
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const std::uint32_t card_index = chance.Exclusive(static_cast<std::uint32_t>(card_ids.size()));
  const std::string_view id = card_ids[card_index];
  const bool needs_no_shards = client_.session->user.inventoryCard(id) != nullptr;
  if (needs_no_shards) return {.bonus = &bonuses[Cell::ENCOUNTERVALUE_BOSS_KEY]};  // a key instead
  const auto* card = client_.items.find<InventoryUnitCardSKU>(id);
  ASSERT(card, "a boss guards a card that doesn't exist");
  return {.card = card};
}

void BossRewards::take(const Reward& reward, const Record& answer) {
  User& user = client_.session->user;
  user.consumeBonusHP();  // a victory uses up the additional health point
  ++user.stats.boss_kills;
  client_.requests.applyTotals(answer);
  client_.track.CustomEvent(Metric::WORLDMAP_BOSS_CONSUMED);

  const core::Language& language = client_.language;
  Result result{.victory = true,
                .text = language.tr("Злодей повержен в честном бою. Теперь все пути открыты!",
                                    "The enemy is down. Now all roads are open to you!"),
                .coins_amount = toUnsigned(member(answer, "softcurrency_gain"))};
  // One of the two rewards is set. This branch returns, so the code after it can rely on
  // `reward.card`.
  if (reward.bonus) {
    client_.track.CustomEvent(reward.bonus->metric);
    result.bonus_type = reward.bonus->id;
    result.bonus_amount = toUnsigned(member(answer, "resource_gain"));
    const std::string_view about_bonus = language.tr(resourceOf(reward.bonus->id).help);
    return showVictory(result, std::string(about_bonus));
  }

  const InventoryItem* shards = user.appendConquestCardShards(reward.card->id, /*amount=*/1);
  result.boss_card_sku = reward.card;
  result.boss_card_shards_container = shards;
  result.shards_required = client_.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
  const bool is_card_complete = shards == nullptr;  // with the new shard
  if (is_card_complete) {
    client_.track.CustomEvent(Metric::WORLDMAP_BOSS_CARDRECEIVED);
    // Nothing is left to explain, and the empty text switches off the info button in
    // openVictory().
    return showVictory(result, /*about_reward=*/"");
  }
  const std::string card_name = runtime::capitalized(reward.card->name);
  const std::string about_shards =
      language.tr("Эти осколки необходимы для получения Карты Босса «%1».",
                  "These shards are required to collect the Boss Card '%1'.", {card_name});
  showVictory(result, about_shards);
}

void BossRewards::showDefeat() {
  Dialog_BossResults& dialog = client_.dialogs.get<Dialog_BossResults>();
  // The dialog is filled in here and not before, because until its turn comes it may still show
  // another result.
  const auto show = [this, &dialog] {
    const std::string_view text =
        client_.language.tr("Босс был слишком хитер и коварен, и вам пришлось отступить.",
                            "The boss was too cunning, and you had to retreat.");
    dialog.fillup(client_.icons, {.text = text});
    client_.frame.closeOnClick(dialog.btn_close, dialog);
    client_.frame.showModalDialog(dialog);
  };
  client_.frame.showInTurn(dialog, show);
}

// Opens the dialog as soon as it isn't used for another result.
void BossRewards::showVictory(const Result& result, const std::string& about_reward) {
  Dialog_BossResults& dialog = client_.dialogs.get<Dialog_BossResults>();
  // The result and the text are captured as copies, because this function may have returned before
  // the dialog is free.
  client_.frame.showInTurn(dialog, [this, result, about_reward] { openVictory(result, about_reward); });
}

// Runs when the dialog's turn has come. `result` is taken by value, because the state of the info
// button is still added to it.
void BossRewards::openVictory(Result result, const std::string& about_reward) {
  Dialog_BossResults& dialog = client_.dialogs.get<Dialog_BossResults>();
  const auto show_card = [this, card = result.boss_card_sku] {
    // Looked up at the click, and null as long as the player doesn't own the card.
    const InventoryCard* owned_card = client_.session->user.inventoryCard(card->id);
    client_.navigator.showCardInfo({.sku = card, .item = owned_card, .disable_upgrade = true});
  };
  const auto explain_reward = [this, about_reward] {
    client_.messages.showNoticeBox(client_.language.tr("СПРАВКА", "INFO"), about_reward);
  };
  const auto close = [this, &dialog] {
    // The proposal to rate the app belongs to closing a victory. showDefeat() closes the same
    // dialog without it.
    const auto propose_to_rate = [this] { tryProposeToRateApp(client_, /*on_close=*/{}); };
    client_.frame.closeModalDialog(dialog, propose_to_rate, Frame::instantly);
  };
  result.enable_info_btn = !about_reward.empty();
  dialog.fillup(client_.icons, result, /*on_card_click_fn=*/show_card);
  client_.frame.onClick(dialog.btn_info, explain_reward);
  client_.frame.onClick(dialog.btn_close, close);

  Frame::ViewCallbacks callbacks;
  // Without videos, their buttons get no action here and aren't updated each frame.
  if (client_.videos) {
    offerVideo(dialog);
    callbacks.onTick = [this, &dialog] { showOfferWhileVideosAreReady(dialog); };
  }
  client_.frame.showModalDialog(dialog, callbacks);
}

// Prepares the buttons for a video, which brings more coins.
void BossRewards::offerVideo(Dialog_BossResults& dialog) {
  // The same number goes on the button and to the video, so that the offer matches what is
  // requested.
  const std::uint32_t coins = client_.session->server_vars.REWADS_BOSSCOINS_REWARD;
  const std::string amount = core::FormatPrice(coins);
  dialog.btn_rewads_x2.setText(client_.language.tr("+%1", "+%1 FREE!", {amount}));
  // A video that ends without a reward leaves both buttons enabled, so the player can try again.
  // Disabling them also marks the offer as used for showOfferWhileVideosAreReady().
  const auto allow_only_one_video = [&dialog](bool rewarded) {
    if (!rewarded) return;
    dialog.btn_rewads.setEnabled(false);
    dialog.btn_rewads_x2.setEnabled(false);
  };
  const auto show_video = [this, coins, allow_only_one_video] {
    client_.videos->showRewardedVideo(RewardedVideoType::BOSSCOINS, ResourceType::COINS, coins,
                                      allow_only_one_video);
  };
  // Side by side, an icon and the number of coins; both start the video.
  client_.frame.onClick(dialog.btn_rewads, show_video);
  client_.frame.onClick(dialog.btn_rewads_x2, show_video);
}

// Called once a frame, until the player closes the dialog.
void BossRewards::showOfferWhileVideosAreReady(Dialog_BossResults& dialog) {
  // The disabled button serves as the mark of a used offer. From then on the buttons keep their
  // visibility, even if another video becomes ready.
  const bool is_video_used = !dialog.btn_rewads.enabled();
  if (is_video_used) return;
  const bool is_ready = client_.adverts->rewardedVideoReady();
  dialog.btn_rewads.visible = is_ready;
  dialog.btn_rewads_x2.visible = is_ready;
}

}  // namespace lobby
