#include "lobby/battles/portal.h"

#include <nlohmann/json.hpp>

#include "lobby/battles/battle_host.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_portal_results.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_portal.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

static constexpr std::uint32_t numTrials = 3, trialOfWhiteSeal = 0, lastTrial = numTrials - 1;
static const struct {
  BattleData (*prepare)(GameSession&, runtime::PRNG&);
  // Items: each attempt uses up the `seal`, and a victory brings a piece of the seal for the next trial.
  const char *seal, *next_seal;
  std::uint32_t tried_metric, won_metric;
  core::Text help;
} trials[numTrials] = {
    {titanTrial,
     nullptr,
     platform::StaticConfig::PORTAL_SEAL2_ID,
     Metric::PORTAL_STAGE1_TRIED,
     Metric::PORTAL_STAGE1_VICTORY,
     {"Проверьте благосклонность госпожи удачи. Поразите случайных врагов гневом самой мощной карты, "
      "остерегайтесь заминированных ячеек. Количество попыток ограничено.",
      "Test your luck. Strike random enemies with the wrath of the mighty Titan. Beware of mines. The "
      "number of attempts is limited."}},
    {mortalTrial,
     platform::StaticConfig::PORTAL_SEAL2_ID,
     platform::StaticConfig::PORTAL_SEAL3_ID,
     Metric::PORTAL_STAGE2_TRIED,
     Metric::PORTAL_STAGE2_VICTORY,
     {"Аккуратно и с умом выкладывайте карты заклятий, чтобы одержать верх в этом режиме. Победа "
      "присуждается игроку с наибольшим показателем здоровья.",
      "Test your skill. Use powerful spell cards to weaken your opponent's cards, but keep an eye on yours. "
      "Whoever has more health left wins."}},
    {powerTrial,
     platform::StaticConfig::PORTAL_SEAL3_ID,
     nullptr,
     Metric::PORTAL_STAGE3_TRIED,
     Metric::PORTAL_STAGE3_VICTORY,
     {"Бойцы вашей колоды по очереди выходят против 20 врагов. Награда зависит от того, насколько далеко "
      "вы пройдете по тропе испытаний.",
      "Test your might. Use 20 unit cards from your deck to match enemy cards on the Path of Trials. Your "
      "reward depends on how far you get."}},
};

// Explain how the trials are unlocked
static constexpr core::Text whiteSeal{
    "Осколки белой печати регенерируются автоматически. Когда их количество будет равно 4, вы попадете в "
    "первую стадию испытаний.",
    "White seal shards are generated automatically. By collecting 4 shards you get a complete seal, which "
    "opens the first challenge."};
static constexpr core::Text otherSeals{
    "Это испытание откроет печать из 4 осколков. Каждая победа в предыдущем испытании приносит один.",
    "A seal of 4 shards opens this challenge. Each victory in the one before brings one."};

Portal::Portal(Client& client) : client_(client) {
  client.navigator.showPortal = [this] { showPortal(); };
}

void Portal::showPortal() {
  client_.track.CustomEvent(Metric::VISIT_PORTAL);
  client_.track.ScreenView("portal");
  Screen_Portal& screen = client_.screens.get<Screen_Portal>();
  const auto explain = [this](const core::Text& text) {
    client_.requests.showNoticeBox(client_.language.tr(captions::help), client_.language.tr(text));
  };
  client_.frame.onClick(screen.btn_speedup, [this] { completeWhiteSeal(); });
  client_.frame.onClick(screen.btn_overall_info, [explain] { explain(whiteSeal); });
  for (std::uint32_t i = 0; i < numTrials; ++i) {
    client_.frame.onClick(*screen.btn_stages[i], [this, explain, &screen, i] {
      if (screen.isOpen(i)) return launch(i);
      explain(i == trialOfWhiteSeal ? whiteSeal : otherSeals);
    });
    client_.frame.onClick(*screen.btn_infos[i], [explain, i] { explain(trials[i].help); });
  }
  const auto fill = [this, &screen] {
    screen.fillup(client_.session->server_vars.PORTAL_WHITE_SHARD_SPEEDUP_PRICE);
    for (std::uint32_t i = 0; i < numTrials; ++i) showSeal(i);
  };
  client_.frame.showScreen(
      screen, {.fill = fill, .on_tick = [this, &screen] { screen.update(client_.session->user); }});
}

void Portal::showSeal(std::uint32_t trial) {
  client_.screens.get<Screen_Portal>().setSealProgress(trial,
                                                       client_.session->user.getPortalSealProgress(trial));
}

void Portal::completeWhiteSeal() {
  const std::uint32_t emeralds = client_.session->server_vars.PORTAL_WHITE_SHARD_SPEEDUP_PRICE;
  client_.purchases.showPurchaseConfirmation(emeralds, CurrencyType::CURRENCY_EMERALDS,
                                             [this, emeralds](bool yes, const Requests::Price& agreed_price) {
                                               if (yes) buyWhiteSeal(emeralds, agreed_price);
                                             });
}

void Portal::buyWhiteSeal(std::uint32_t emeralds, const Requests::Price& agreed_price) {
  client_.requests.modalCommand("portal", "speedup_white_seal", Record::object(), agreed_price,
                                [this, emeralds](const runtime::RecordPtr& answer) {
                                  const bool isPaid = answer && answer->contains("hardcurrency");
                                  if (!isPaid) return;
                                  client_.track.CustomEvent(Metric::PORTAL_WHITE_SHARD_SPEEDUP);
                                  client_.gui.sounds.Play("gui_purchase_complete");
                                  client_.requests.applyTotals(*answer);
                                  client_.track.Purchase("portal_speedup", "emeralds", emeralds);
                                  client_.session->user.speedupWhitePortalSeal();
                                  showSeal(trialOfWhiteSeal);
                                });
}

// Each attempt uses up the seal that has opened the trial.
void Portal::launch(std::uint32_t trial) {
  if (client_.requests.waitForSync()) return;  // an attempt that isn't reported yet may have used up the seal
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const auto reportIfLoaded = [this, trial](const BattleEnd& end) {
    if (end.has_loaded) report(trial, end);  // a battle that never loaded doesn't use up the seal
  };
  client_.battles.bootstrapGameplayModule(trials[trial].prepare(*client_.session, chance), reportIfLoaded);
}

void Portal::report(std::uint32_t trial, const BattleEnd& end) {
  Record progress;  // how far the player has got; null except for the last trial
  if (trial == lastTrial) progress = end.extra ? toUnsigned(member(*end.extra, "progress")) : 0;
  client_.requests.modalReport("portal", "challenge_result",
                               {{"victory", end.victory}, {"challenge_idx", trial}, {"extra", progress}},
                               [this, trial, end](const runtime::RecordPtr& answer) {
                                 if (!answer || answer->contains("error")) return;
                                 useSeal(trial);
                                 if (!end.victory) return showDefeat();
                                 client_.track.CustomEvent(trials[trial].won_metric);
                                 takeReward(trial, *answer);
                               });
}

void Portal::useSeal(std::uint32_t trial) {
  User& user = client_.session->user;
  if (const char* seal = trials[trial].seal) {
    user.removeInventoryItem(seal);
  } else {
    user.consumeWhitePortalSeal();
  }
  showSeal(trial);
  client_.track.CustomEvent(trials[trial].tried_metric);
}

void Portal::takeReward(std::uint32_t trial, const Record& answer) {
  User& user = client_.session->user;
  if (trial == lastTrial) {
    ++user.stats.portals_completed;
  } else {
    user.increasePortalSealProgress(trials[trial].next_seal);  // by one of four pieces
    showSeal(trial + 1);
  }
  const std::uint32_t coins = toUnsigned(member(answer, "softcurrency_gain"));
  const auto* card = client_.items.find<InventoryUnitCardSKU>(toText(member(answer, "reward_card_id")));
  const bool isCardComplete = member(answer, "reward_shard_id").is_null();
  const InventoryItem* shards = nullptr;
  if (card && isCardComplete) user.putInventoryConquestUnitCard(*card);
  if (card && !isCardComplete)
    shards = user.appendConquestCardShards(card->id, toUnsigned(member(answer, "reward_shards")));
  client_.requests.applyTotals(answer);
  client_.gui.sounds.Play("win");
  if (card) {
    showCardReward(trial, {.card = card, .shards = shards, .coins = coins});
  } else {
    showCoins(trial, coins);
  }
}

void Portal::showCoins(std::uint32_t trial, std::uint32_t coins) {
  Dialog_PortalResults& dialog = client_.dialogs.get<Dialog_PortalResults>();
  client_.frame.showInTurn(dialog, [this, &dialog, coins, trial] {
    dialog.fillup(coins, trial);
    client_.frame.closeOnClick(dialog.btn_close, dialog);
    client_.frame.showModalDialog(dialog);
  });
}

void Portal::showCardReward(std::uint32_t trial, const CardReward& reward) {
  Dialog_BossResults& dialog = client_.dialogs.get<Dialog_BossResults>();
  client_.frame.showInTurn(dialog, [this, &dialog, trial, reward] {
    const core::Language& language = client_.language;
    const InventoryUnitCardSKU* card = reward.card;
    const bool isCardComplete = !reward.shards;  // otherwise the player is still collecting shards
    dialog.fillup(
        client_.icons,
        {.victory = true,
         .text = trial == lastTrial
                     ? language.tr("Испытание позади. Чем дальше вы прошли, тем больше награда!",
                                   "The challenge is over. The farther you got, the greater your reward!")
                     : language.tr("Вы успешно прошли часть испытания и получаете небольшую награду.",
                                   "You've passed a part of the challenge and get a small reward."),
         .coins_amount = reward.coins,
         .boss_card_sku = card,
         .boss_card_shards_container = reward.shards,
         .shards_required = client_.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED,
         .enable_info_btn = !isCardComplete},
        [this, card] { client_.navigator.showCardInfo({.sku = card, .disable_upgrade = true}); });
    client_.frame.onClick(dialog.btn_info, [this] {
      client_.requests.showNoticeBox(
          client_.language.tr("СПРАВКА", "INFO"),
          client_.language.tr("Эти осколки необходимы для получения одной из Карт Портала.",
                              "These shards are required to collect a Portal Card."));
    });
    const auto showNewCard = [this, card] {
      client_.gui.sounds.Play("prize_mystery");
      client_.navigator.showCardInfo({.sku = card,
                                      .item = client_.session->user.inventoryCard(card->id),
                                      .disable_dissipation = true,
                                      .disable_upgrade = true});
    };
    if (isCardComplete) {
      client_.frame.closeOnClick(dialog.btn_close, dialog, showNewCard);
    } else {
      client_.frame.closeOnClick(dialog.btn_close, dialog);
    }
    client_.frame.showModalDialog(dialog);
  });
}

void Portal::showDefeat() {
  Dialog_BossResults& dialog = client_.dialogs.get<Dialog_BossResults>();
  client_.frame.showInTurn(dialog, [this, &dialog] {
    dialog.fillup(client_.icons,
                  {.text = client_.language.tr(
                       "Безжалостный портал испытаний на этот раз не сделал снисхождения.",
                       "Unfortunately, the challenge was too hard to handle. Better luck next time!"),
                   .disable_advice = true});
    client_.frame.closeOnClick(dialog.btn_close, dialog);
    client_.frame.showModalDialog(dialog);
  });
}

}  // namespace lobby
