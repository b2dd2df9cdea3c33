#include "lobby/rewards.h"

#include <algorithm>
#include <deque>
#include <nlohmann/json.hpp>

#include "lobby/battles/duels.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_booster.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;
using Callback = std::function<void()>;

// Shows a dialog, after earlier ones of the same kind. If it can't be filled, `on_close` is called at once.
template <class Dialog>
static void pop(Client& client, Dialog& dialog, Callback on_close, Callback fill, Callback on_open = {}) {
  client.frame.showInTurn(dialog, [=, &client, &dialog] {
    bool filled = false;
    client.application.errors.guard([&] {
      fill();
      filled = true;
    });
    if (!filled) return on_close ? on_close() : void();
    client.frame.closeOnClick(dialog.btn_close, dialog, on_close);
    client.frame.showModalDialog(dialog, {.on_open = on_open});
  });
}

void showCollectedResources(Client& client, std::string_view text, std::string_view resource,
                            std::uint32_t gain, Callback on_close, std::optional<std::string_view> title) {
  Dialog_CollectedResources& dialog = client.dialogs.get<Dialog_CollectedResources>();
  pop(
      client, dialog, std::move(on_close),
      [&dialog, title = std::optional<std::string>(title), text = std::string(text),
       resource = std::string(resource), gain] { dialog.fillup(title, text, resource, gain); },
      [&client, &dialog] { client.frame.announce("resources are collected", dialog.btn_close); });
}

void showGainedItem(Client& client, const InventorySKU& sku, std::uint32_t amount, std::string_view title,
                    std::string_view description, Callback on_close) {
  Dialog_PurchasedItems& dialog = client.dialogs.get<Dialog_PurchasedItems>();
  pop(client, dialog, std::move(on_close),
      [&client, &dialog, title = std::string(title), description = std::string(description), &sku, amount] {
        dialog.fillup(client.icons, title, description, sku, amount);
      });
}

void showPurchasedEmeralds(Client& client, std::uint32_t amount, std::string_view text, Callback on_close) {
  Dialog_PurchasedEmeralds& dialog = client.dialogs.get<Dialog_PurchasedEmeralds>();
  pop(client, dialog, std::move(on_close), [&client, &dialog, amount, text = std::string(text)] {
    dialog.fillup(amount, text);
    client.gui.sounds.Play("win");
  });
}

void storeNewTrophyChest(Client& client, const Record& answer) {
  const Record& chest = member(answer, "trophy_chest");
  const std::string place = toText(member(answer, "trophy_sku_id"));
  if (!chest.is_object() || place.empty()) return;
  if (client.session->user.inventoryTrophy(place)) return;  // stored already; login repeats duel results
  const auto* kind = client.items.find<InventoryTrophySKU>(place);
  ASSERT(kind, place.c_str());
  auto trophy = std::make_unique<InventoryTrophy>(*kind);
  trophy->chest_type = toText(member(chest, "size"));
  trophy->content_type = toText(member(chest, "content_type"));
  trophy->content_amount = toUnsigned(member(chest, "content_amount"));
  trophy->timer_end_time = toNumber(member(chest, "timer_end_time"));
  client.session->user.putTrophy(std::move(trophy));
  client.track.CustomEvent(platform::Metric::RECEIVED_TROPHY_CHEST);
}

bool checkAndShowNewTrophyChest(Client& client, const Record& answer, Callback on_close) {
  const Record& chest = member(answer, "trophy_chest");
  if (!chest.is_object()) {
    if (on_close) on_close();
    return false;
  }
  const Record& code = member(chest, "error");
  std::optional<std::string> error;
  if (!code.is_null()) error = toText(code);
  Dialog_NewTrophy& dialog = client.dialogs.get<Dialog_NewTrophy>();
  pop(client, dialog, std::move(on_close), [&client, &dialog, answer, error] {
    const Record& chest = member(answer, "trophy_chest");
    storeNewTrophyChest(client, answer);
    dialog.fillup(toText(member(chest, "size")),
                  toNumber(member(chest, "timer_end_time")) - client.loop.clock.now(), error,
                  member(answer, "worldmap_chest") == true, client.items.find(BuildingType::WAREHOUSE)->name);
    client.gui.sounds.Play("chest_encounter");
  });
  return !error;
}

void gainAndShowShards(Client& client, const std::string& card_id, std::uint32_t shards_gain,
                       Callback on_close) {
  client.session->user.appendConquestCardShards(card_id, shards_gain);
  showShards(client, card_id, std::move(on_close));
}

const InventoryItem* shardsOf(const Client& client, const std::string& card_id) {
  const User& user = client.session->user;
  return user.inventoryCard(card_id) ? nullptr
                                     : user.inventoryGenericItem(AllItemsDatabase::ExtractShardId(card_id));
}

void showShards(Client& client, const std::string& card_id, Callback on_close) {
  Dialog_ShardsReceived& dialog = client.dialogs.get<Dialog_ShardsReceived>();
  pop(client, dialog, std::move(on_close), [&client, &dialog, card_id] {
    const auto* card = client.items.find<InventoryUnitCardSKU>(card_id);
    ASSERT(card, card_id.c_str());
    const InventoryItem* shards = shardsOf(client, card_id);
    client.frame.onClick(dialog.btn_info, [&client, card] {
      client.requests.showNoticeBox(
          client.language.tr("ОСКОЛКИ", "SHARDS"),
          client.language.tr("Собрав все осколки, вы получите карту «%1».",
                             "Collect all shards to get the card '%1'.", {runtime::capitalized(card->name)}));
    });
    dialog.fillup(client.icons, *card, shards, client.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED,
                  [&client, card] {
                    client.navigator.showCardInfo({.sku = card,
                                                   .item = client.session->user.inventoryCard(card->id),
                                                   .disable_dissipation = true,
                                                   .disable_upgrade = true});
                  });
  });
}

using SpecialCards = std::vector<const InventorySpecialCardSKU*>;

// Shows the cards, beginning with the last
static void showOneByOne(Client& client, SpecialCards cards, Callback on_close) {
  if (cards.empty()) return on_close ? on_close() : void();
  const InventorySpecialCard card(*cards.back());
  cards.pop_back();
  client.navigator.showCardInfo(
      {.sku = &card.sku(),
       .item = &card,
       .on_close = client.completion([&client, cards, on_close] { showOneByOne(client, cards, on_close); }),
       .close_instantly = true,
       .disable_dissipation = true});
}

static SpecialCards kindsOf(const Client& client, const std::vector<std::string>& ids) {
  SpecialCards cards;
  for (const std::string& id : ids) {
    if (const auto* kind = client.items.find<InventorySpecialCardSKU>(id)) cards.push_back(kind);
  }
  return cards;
}

void addSpecialCards(Client& client, const std::vector<std::string>& ids) {
  for (const InventorySpecialCardSKU* card : kindsOf(client, ids)) {
    client.session->user.putInventorySpecialCard(*card);
  }
}

void addAndShowSpecialCards(Client& client, const InventoryBoosterSKU* booster,
                            const std::vector<std::string>& cards, Callback on_close) {
  addSpecialCards(client, cards);
  showSpecialCards(client, booster, cards, std::move(on_close));
}

void showSpecialCards(Client& client, const InventoryBoosterSKU* booster, const std::vector<std::string>& ids,
                      Callback on_close) {
  SpecialCards cards = kindsOf(client, ids);
  if (!booster) return showOneByOne(client, std::move(cards), std::move(on_close));

  Screen_Booster& screen = client.screens.get<Screen_Booster>();
  const auto fill = [&client, &screen, booster, cards, lieOpen = false]() mutable {
    screen.fillup(
        client.icons, *booster, cards,
        [&client, cards](std::size_t index) {
          const InventorySpecialCard card(*cards.at(index));
          client.navigator.showCardInfo({.sku = &card.sku(), .item = &card, .disable_dissipation = true});
        },
        [&client, &screen] { client.frame.announce("the booster's cards lie open", screen.btn_back); });
    if (std::exchange(lieOpen, true)) return screen.showAll();
    client.gui.sounds.Play("booster");
  };
  // Hides the headline while a lesson's tip covers it.
  const auto tick = [&client, &screen] { screen.lbl_info.alpha = client.tutorial.speaksAbove() ? 0 : 1; };
  client.frame.showScreen(screen, {.fill = fill,
                                   .on_tick = tick,
                                   .on_end = [&screen] { screen.cleanup(); },
                                   .waiting = {client.completion([on_close = std::move(on_close)] {
                                     if (on_close) on_close();
                                   })}});
  client.frame.announce("a booster is opened", screen.wg_cloth);
}

void showScrollsForCopies(Client& client, std::uint32_t scrolls, Callback on_close) {
  if (scrolls == 0) return on_close ? on_close() : void();
  showCollectedResources(
      client,
      client.language.tr("Черная карта не расходуется, и копии ей не нужны. Вместо них вы получаете свитки:",
                         "A black card is never used up and needs no copies. You get scrolls for them:"),
      ResourceType::SCROLLS, scrolls, std::move(on_close));
}

void showUnitCardUpgradeResult(Client& client, const InventoryCardSKU& sku, const InventoryCard& card,
                               bool downgraded, Callback on_close) {
  Dialog_UpgradedUnitCardInfo& dialog = client.dialogs.get<Dialog_UpgradedUnitCardInfo>();
  pop(
      client, dialog, std::move(on_close),
      [&client, &dialog, &sku, &card, downgraded] {
        dialog.fillup2(client.icons, *client.session, sku, card, downgraded);
      },
      [&client, &dialog] { client.frame.announce("a card has changed its level", dialog.wg_card); });
}

void processAndShowQuestReward(Client& client, std::string_view title, std::string_view text,
                               const Record& answer, Callback on_close) {
  client.requests.applyTotals(answer);
  static constexpr std::pair<const char*, const char*> gains[] = {
      {"hardcurrency_gain", ResourceType::EMERALDS},
      {"softcurrency_gain", ResourceType::COINS},
      {"catalysts_gain", ResourceType::CATALYSTS},
      {"honor_gain", ResourceType::HONOR}};
  std::string_view type;
  std::uint32_t amount = 0;
  for (const auto& [field, resource] : gains) {
    if (amount > 0) break;
    amount = toUnsigned(member(answer, field));
    if (amount > 0) type = resource;
  }

  User& user = client.session->user;
  std::optional<std::string> new_league_name;
  if (const Record& rating = member(answer, "rating"); !rating.is_null()) {
    user.adjustRating(toUnsigned(rating));
    const Record& new_league = member(answer, "new_league");
    const std::uint32_t league = toUnsigned(new_league);
    if (!new_league.is_null() && league < LeagueType::NUM_LEAGUES) {
      user.adjustLeague(league);
      new_league_name = client.language.tr(LeagueType::names[league]);
    }
  }

  Dialog_QuestRewards& dialog = client.dialogs.get<Dialog_QuestRewards>();
  pop(client, dialog, std::move(on_close),
      [&dialog, title = std::string(title), text = std::string(text), amount, type,
       rating = toUnsigned(member(answer, "rating_gain")),
       new_league_name] { dialog.fillup(title, text, amount, type, rating, new_league_name); });
}

// Rewards that the player hasn't seen

using Boxes = std::deque<std::function<void(Callback next)>>;

static void showBoxes(Boxes boxes) {
  if (boxes.empty()) return;
  const auto first = runtime::takeFirst(boxes);
  first([boxes = std::move(boxes)] { showBoxes(boxes); });
}

static void addUnseenResources(Client& client, const Record& report, const Record& answer, Boxes& boxes) {
  const std::string found = toText(member(report, "resource_type")), won = toText(member(report, "reward"));
  const std::pair<std::string, const char*> gains[] = {
      {ResourceType::COINS, "softcurrency_gain"},  // from battles and lessons
      {ResourceType::COINS, "mobs_reward"},        // from the dungeon and its chest
      {toText(member(answer, "chest_reward_type")), "chest_reward_amount"},
      {ResourceType::HONOR, "honor_gain"},             // from revived bosses
      {found.empty() ? won : found, "resource_gain"},  // from mines on the map and from bosses
      {ResourceType::MINERS, "new_miners"}};
  for (const auto& [type, field] : gains) {
    const std::uint32_t gain = toUnsigned(member(answer, field));
    if (gain == 0) continue;
    boxes.push_back([&client, type, gain](Callback next) {
      showCollectedResources(client,
                             client.language.tr("Игра закрылась раньше, чем вы увидели эту награду:",
                                                "The game was closed before you saw this reward:"),
                             type, gain, std::move(next), client.language.tr(captions::reward));
    });
  }
}

void showUnseenRewards(Client& client, const Record& report, const Record& answer) {
  // The chest may have been opened since, on another device.
  const bool hasChest = client.session->user.inventoryTrophy(toText(member(answer, "trophy_sku_id")));
  if (answer.contains("rating_gain")) {
    Record results = answer;
    if (!hasChest) results.erase("trophy_chest");
    return client.duels.showUnseenResults(toText(member(report, "uuid")), runtime::share(std::move(results)));
  }
  Boxes boxes;
  addUnseenResources(client, report, answer, boxes);
  const Record cards[] = {member(answer, "card_id"), member(answer, "reward_card_id"),
                          // The answer to a boss fight only contains the card's id if the card is complete.
                          member(report, "reward")};
  const auto card = std::ranges::find_if(
      cards, [&](const Record& id) { return client.items.find<InventoryUnitCardSKU>(toText(id)); });
  if (card != std::end(cards)) {
    boxes.push_back(
        [&client, id = toText(*card)](Callback next) { showShards(client, id, std::move(next)); });
  }
  if (const InventorySKU* recipe = client.items.find(toText(member(answer, "recipe_reward")))) {
    boxes.push_back([&client, recipe](Callback next) {
      showGainedItem(
          client, *recipe, 1, client.language.tr("НОВЫЙ РЕЦЕПТ", "NEW RECIPE"),
          client.language.tr("Вы победили Босса Каземата и получили рецепт этой карты.",
                             "You have beaten the Dungeon's Boss and got the recipe of this card."),
          std::move(next));
    });
  }
  if (hasChest) {
    boxes.push_back(
        [&client, answer](Callback next) { checkAndShowNewTrophyChest(client, answer, std::move(next)); });
  }
  showBoxes(std::move(boxes));
}

}  // namespace lobby
