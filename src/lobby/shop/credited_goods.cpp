/*
 * Turns the record of a transaction into a list of goods, which can then be added to the player
 * and shown one after another. The constructor picks the fields that are present and creates a
 * `Goods` object for each kind it finds. `addToPlayer` runs through the list at once, while `show`
 * goes on to the next kind when the player has closed the one before. Adding has to come before
 * showing, since the dialog for a gift card reads the player's inventory. The goods don't change
 * after construction, so copies of the list can share them.
 */
#include "lobby/shop/credited_goods.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_lootbox_result.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

using Callback = std::function<void()>;

// One kind of goods in a transaction
class Goods {
 public:
  virtual ~Goods() = default;
  // Changes the session's user and shows nothing. The goods don't remember that they were added: a
  // second call would add coins, tickets or emeralds again, so call this once per transaction.
  virtual void addToPlayer(Client& client) const = 0;
  // Calls `next` when the player has closed what this shows.
  virtual void show(Client& client, const Callback& next) const = 0;
};

namespace {

// Coins, catalysts and a booster, which are sold together once
class StarterPackGoods : public Goods {
 public:
  explicit StarterPackGoods(const Record& transaction)
      : coins_(toUnsigned(member(transaction, "starterpack_coins"))),
        catalysts_(toUnsigned(member(transaction, "starterpack_catalysts"))),
        scrolls_(toUnsigned(member(transaction, "starterpack_scrolls"))) {
    // The ids come as one text, separated by commas: "a,b" becomes two cards. `addToPlayer` and
    // `show` both use this list, so that the booster reveals the cards that were added.
    const std::string ids = toText(member(transaction, "starterpack_special_cards"));
    booster_cards_ = runtime::split(ids, ",");
  }

  void addToPlayer(Client& client) const override {
    client.track.CustomEvent(Metric::TOTAL_STARTERPACKS_PURCHASED);
    User& user = client.session->user;
    user.increasePaidSoftCurrency(coins_);
    user.increaseCatalysts(catalysts_);

    // This item marks players who have bought the pack.
    const InventorySKU* mark = client.items.find(platform::StaticConfig::STARTER_PACK_SKU_ID);
    // Null means that the player doesn't have the item yet. Thanks to this check, another pack
    // doesn't put a second mark into the inventory.
    const bool is_marked = user.inventoryGenericItem(mark->id) != nullptr;
    if (!is_marked) user.putGenericItem(std::make_unique<InventoryItem>(*mark));

    addSpecialCards(client, booster_cards_);
    user.increase(ResourceType::SCROLLS, scrolls_);
  }

  void show(Client& client, const Callback& next) const override {
    client.gui.sounds.Play("income");
    // The steps are written in reverse, since each one needs the callback that follows it. The
    // player sees the thanks first, then the offer closes, the booster opens, the scrolls appear,
    // and `next` runs last. The amounts and cards are copied into the callbacks, which therefore
    // don't need this object when they run.
    const auto show_scrolls = [&client, scrolls = scrolls_, next] {
      showScrollsForCopies(client, scrolls, next);
    };
    const auto open_booster = [&client, cards = booster_cards_, show_scrolls] {
      const std::string& booster_id = client.session->server_vars.STARTERPACK_BOOSTER;
      const auto* booster = client.items.find<InventoryBoosterSKU>(booster_id);
      showSpecialCards(client, booster, cards, show_scrolls);
    };
    const auto on_read = [&client, open_booster] { closeOffer(client, open_booster); };
    client.messages.showNoticeBox(client.language.tr(captions::success), thanks(client.language), on_read);
  }

 private:
  std::string thanks(const core::Language& language) const {
    const std::string coins =
        core::FormatVerbalPrice(language, CurrencyType::CURRENCY_COINS, static_cast<std::int32_t>(coins_),
                                core::GrammaticalCase::accusative);
    // Russian needs three plural forms, as in 1 катализатор, 3 катализатора, 5 катализаторов.
    // English has just two, so its last two entries are the same.
    const std::string catalysts = language.trCount(static_cast<std::int32_t>(catalysts_),
                                                   {"катализатор", "катализатора", "катализаторов"},
                                                   {"catalyst", "catalysts", "catalysts"});
    return language.tr("Спасибо за покупку! Вы получили %1 и %2. Теперь откроем Бустер!",
                       "Thanks for your purchase! You've got %1 and %2. Now let's open the Booster!",
                       {coins, catalysts});
  }

  // Closes the dialog in which the player has bought the pack, if it is open. Then calls `next`.
  static void closeOffer(Client& client, const Callback& next) {
    gui::Symbol* dialog = client.frame.modalDialog();
    // Other dialogs stay open: just the one with this name is closed. `dialog` is null if there is
    // none, so it has to be tested before its name.
    const bool is_offer_open = dialog && dialog->name == "asset_dlg_starterpack";
    if (is_offer_open) {
      // `next` is handed over here and called directly in the other branch, so that the booster
      // opens in both cases.
      client.frame.closeModalDialog(*dialog, next, Frame::instantly);
    } else {
      next();
    }
  }

  std::uint32_t coins_, catalysts_;
  std::uint32_t scrolls_;  // in place of superfluous copies of black cards
  std::vector<std::string> booster_cards_;
};

// Tickets are credited by their new total and not by the difference, unlike the other goods. The
// total is computed from what the user holds at that moment.
class LotteryTickets : public Goods {
 public:
  explicit LotteryTickets(std::uint32_t amount) : amount_(amount) {}

  void addToPlayer(Client& client) const override {
    User& user = client.session->user;
    // With 3 tickets in hand and 5 bought, this passes 8.
    user.adjustLotteryTickets(/*total=*/user.lotteryTickets() + amount_);
  }

  void show(Client& client, const Callback& next) const override {
    client.gui.sounds.Play("income");
    const std::string_view text = client.language.tr("Спасибо за покупку! Пусть удача сопутствует вам.",
                                                     "Many thanks for your purchase! May luck be with you.");
    const std::string_view title = client.language.tr("ВАШИ БИЛЕТЫ", "YOUR LOTTERY TICKETS");
    showCollectedResources(client, text, ResourceType::LOTTERYTICKETS, amount_, next, title);
  }

 private:
  std::uint32_t amount_;
};

// Emeralds from the bank
class EmeraldPackage : public Goods {
 public:
  explicit EmeraldPackage(std::uint32_t emeralds) : emeralds_(emeralds) {}

  void addToPlayer(Client& client) const override {
    // Two events, as one counts packages and the other sums up emeralds: a package of 500 sends
    // the first without an amount and the second with 500.
    client.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PACKAGES_PURCHASED);
    client.track.CustomEvent(Metric::TOTAL_HARDCURRENCY_PURCHASED, static_cast<std::int32_t>(emeralds_));
    client.session->user.increasePaidHardCurrency(emeralds_);
  }

  void show(Client& client, const Callback& next) const override {
    const std::string_view text =
        client.language.tr("Спасибо за покупку! Ваши изумруды:", "Thanks for the purchase! Your emeralds:");
    showPurchasedEmeralds(client, emeralds_, text, next);
  }

 private:
  std::uint32_t emeralds_;
};

// The gift that comes with a package of emeralds: a conquest card, or shards that the card is made of
class GiftCard : public Goods {
 public:
  // Keeps a reference to the card, which must therefore come from the catalogue and not from a
  // temporary copy.
  GiftCard(const InventoryUnitCardSKU& card, const Record& transaction)
      : card_(card),
        shards_(toUnsigned(member(transaction, "lootbox_card_shards"))),
        is_complete_(member(transaction, "lootbox_card_complete") == true),
        gift_size_(toUnsigned(member(transaction, "lootbox_type"))) {}

  void addToPlayer(Client& client) const override {
    User& user = client.session->user;
    const bool is_owned = user.inventoryCard(card_.id) != nullptr;
    // A player who has the card already gets neither a second one nor more shards.
    if (is_owned) return;
    // The last shards turn into the card itself, so their number isn't added in this case. If a
    // player lacks 5 shards and gets these 5, the card goes into the inventory; with 3 of them,
    // the shards do.
    if (is_complete_) {
      user.putInventoryConquestUnitCard(card_);
    } else {
      user.appendConquestCardShards(card_.id, shards_);
    }
  }

  // Shows the card, or its shards if the player doesn't have all of them yet.
  void show(Client& client, const Callback& next) const override {
    // Looks the card up at the click and not before, so the details match the inventory at that
    // time. `item` is null while the player has nothing but shards. Both callbacks refer to the
    // card in the catalogue and not to this object.
    const auto show_details = [&client, &card = card_] {
      const InventoryCard* owned_card = client.session->user.inventoryCard(card.id);
      client.navigator.showCardInfo({.sku = &card, .item = owned_card, .disable_upgrade = true});
    };
    const auto explain_shards = [&client, &card = card_] {
      const std::string message = client.language.tr(
          "Эти осколки необходимы для получения Карты Завоеваний «%1».",
          "These shards are needed for the Conquest Card '%1'.", {runtime::capitalized(card.name)});
      client.messages.showNoticeBox(client.language.tr(captions::help), message);
    };

    Dialog_LootboxResult& dialog = client.dialogs.get<Dialog_LootboxResult>();
    // Reads what the player has now, including this gift, so `addToPlayer` must have run.
    // Otherwise the dialog would show the count from before the gift.
    const InventoryItem* shards = shardsOf(client, card_.id);  // null if the card is complete
    const std::uint32_t shards_required = client.session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
    dialog.fillup(client.icons, gift_size_, &card_, shards, shards_required, show_details);
    // The next goods wait for this button. The info button leaves the dialog open and just puts a
    // message on top.
    client.frame.closeOnClick(dialog.btn_close, dialog, next);
    client.frame.onClick(dialog.btn_info, explain_shards);
    client.gui.sounds.Play("win");
    client.frame.showModalDialog(dialog);
  }

 private:
  const InventoryUnitCardSKU& card_;  // in the catalogue of all items
  std::uint32_t shards_;
  bool is_complete_;         // whether these shards are the last ones that the player lacked
  std::uint32_t gift_size_;  // 0 small, 1 medium, 2 big
};

// The gift for players who have all conquest cards
class GiftEmeralds : public Goods {
 public:
  explicit GiftEmeralds(std::uint32_t emeralds) : emeralds_(emeralds) {}

  void addToPlayer(Client& client) const override {
    // Counts as paid currency, like the package that it came with, but sends none of the package's
    // events, because the player didn't buy these emeralds separately.
    client.session->user.increasePaidHardCurrency(emeralds_);
  }

  void show(Client& client, const Callback& next) const override {
    const std::string_view text =
        client.language.tr("Подарок содержал горсть изумрудов!", "The gift contained a pile of emeralds!");
    showPurchasedEmeralds(client, emeralds_, text, next);
  }

 private:
  std::uint32_t emeralds_;
};

// A resource that the player gets for having watched a video
class VideoReward : public Goods {
 public:
  // All that differs between the rewards. A new one needs just another row in `kinds`, provided
  // that `User::increase` knows its resource: the constructor of `CreditedGoods` looks for each
  // key, and the methods below read the rest from the row.
  struct Kind {
    const char* key;  // of the amount in the transaction
    const char* resource;
    Metric::Id event;
    core::Text text;
  };
  static constexpr Kind kinds[] = {
      {.key = "rv_emeralds",
       .resource = ResourceType::EMERALDS,
       .event = Metric::TOTAL_REWARDS_HARDCURRENCY_GAINED,
       .text = {"Спасибо за просмотр! Ваши изумруды:", "Thanks for watching! Your emeralds:"}},
      {.key = "rv_catalysts",
       .resource = ResourceType::CATALYSTS,
       .event = Metric::TOTAL_REWARDS_CATALYSTS_GAINED,
       .text = {"Спасибо за просмотр! Ваши катализаторы:", "Thanks for watching! Your catalysts:"}},
      {.key = "rv_scrolls",
       .resource = ResourceType::SCROLLS,
       .event = Metric::TOTAL_REWARDS_SCROLLS_GAINED,
       .text = {"Спасибо за просмотр! Ваши древние свитки:", "Thanks for watching! Your ancient scrolls:"}},
      {.key = "rv_coins",
       .resource = ResourceType::COINS,
       .event = Metric::TOTAL_REWARDS_SOFTCURRENCY_GAINED,
       .text = {"Спасибо за просмотр! Ваши монеты:", "Thanks for watching! Your coins:"}}};

  // `kind` has to be a row of `kinds`, as just the reference is kept. The table is static and so
  // outlives the goods.
  VideoReward(const Kind& kind, std::uint32_t amount) : kind_(kind), amount_(amount) {}

  void addToPlayer(Client& client) const override {
    client.track.CustomEvent(Metric::TOTAL_REWADS_WATCHED);
    // For 200 coins, this sends the event of the coins with the value 200, after the one that
    // counts the video.
    client.track.CustomEvent(kind_.event, static_cast<std::int32_t>(amount_));
    client.session->user.increase(kind_.resource, amount_);
  }

  void show(Client& client, const Callback& next) const override {
    const std::string_view text = client.language.tr(kind_.text);
    // Both sides are C strings, for which `==` would compare addresses. The `string_view` makes it
    // compare the text.
    const bool is_emeralds = kind_.resource == std::string_view(ResourceType::EMERALDS);
    if (is_emeralds) {
      showPurchasedEmeralds(client, amount_, text, next);
    } else {
      const std::string_view title = client.language.tr(captions::reward);
      showCollectedResources(client, text, kind_.resource, amount_, next, title);
    }
  }

 private:
  const Kind& kind_;
  std::uint32_t amount_;
};

// New raid attempts, which players also get for having watched a video
class RaidRenewal : public Goods {
 public:
  // Holds no amount, since the attempts are renewed as a whole.
  void addToPlayer(Client& client) const override {
    client.track.CustomEvent(Metric::TOTAL_REWADS_WATCHED);
    client.track.CustomEvent(Metric::TOTAL_REWARDS_RAIDS_RESETTED, 1);
    client.session->user.renewRaidTrials();
  }

  void show(Client& client, const Callback& next) const override {
    const std::string_view text = client.language.tr("Спасибо за просмотр! Попытки рейдов восстановлены!",
                                                     "Thanks for watching! Your raid attempts are restored.");
    client.messages.showNoticeBox(client.language.tr(captions::reward), text, next);
  }
};

// Returns the gift of an emerald package; null if it has none.
std::shared_ptr<const Goods> readGift(const Record& transaction, const AllItemsDatabase& items) {
  // The card takes precedence over emeralds. An id that isn't in the catalogue counts as no card,
  // and the emeralds are tried next.
  const std::string card_id = toText(member(transaction, "lootbox_card_id"));
  const auto* card = items.find<InventoryUnitCardSKU>(card_id);
  if (card) return std::make_shared<GiftCard>(*card, transaction);

  const std::uint32_t emeralds = toUnsigned(member(transaction, "lootbox_hardcurrency"));
  if (emeralds > 0) return std::make_shared<GiftEmeralds>(emeralds);
  return nullptr;
}

}  // namespace

// The order of these blocks is the order in which the goods are added and shown. `items` has to
// outlive this object, as a gift card refers to its entry there.
CreditedGoods::CreditedGoods(const Record& transaction, const AllItemsDatabase& items) {
  const bool has_starter_pack = member(transaction, "starterpack") == true;
  if (has_starter_pack) kinds_.push_back(std::make_shared<StarterPackGoods>(transaction));

  // An amount of 0 creates no goods here or below, so the player doesn't see an empty reward.
  const std::uint32_t tickets = toUnsigned(member(transaction, "lottery_tickets"));
  if (tickets > 0) kinds_.push_back(std::make_shared<LotteryTickets>(tickets));

  const std::uint32_t emeralds = toUnsigned(member(transaction, "pkg_emeralds"));
  if (emeralds > 0) {
    kinds_.push_back(std::make_shared<EmeraldPackage>(emeralds));
    // Read just for a package with emeralds, and added after it, so that the player sees the gift
    // second.
    const auto gift = readGift(transaction, items);
    if (gift) kinds_.push_back(gift);
  }

  for (const VideoReward::Kind& reward : VideoReward::kinds) {
    const std::uint32_t amount = toUnsigned(member(transaction, reward.key));
    if (amount > 0) kinds_.push_back(std::make_shared<VideoReward>(reward, amount));
  }
  // Just tells whether to renew the attempts: 1 and 3 have the same effect.
  const bool renews_raids = toUnsigned(member(transaction, "raid_trials")) > 0;
  if (renews_raids) kinds_.push_back(std::make_shared<RaidRenewal>());
}

void CreditedGoods::addToPlayer(Client& client) const {
  for (const auto& goods : kinds_) goods->addToPlayer(client);
}

void CreditedGoods::show(Client& client, const Callback& on_close) const {
  showFrom(/*index=*/0, client, on_close);
}

// Shows the kinds of goods from this index on, one after another.
void CreditedGoods::showFrom(std::size_t index, Client& client, const Callback& on_close) const {
  // Also true at once for an empty list, so a transaction without known goods calls `on_close`
  // without showing anything. With two kinds, the calls go through index 0 and 1, and index 2 ends
  // the chain.
  const bool are_all_shown = index == kinds_.size();
  if (are_all_shown) return on_close();
  // Copies the whole list, since the player may close a dialog long after the caller has dropped
  // this object. The copy shares the goods and doesn't duplicate them. The client is held by
  // reference and has to outlive the chain.
  const auto show_next = [goods = *this, &client, next_index = index + 1, on_close] {
    goods.showFrom(next_index, client, on_close);
  };
  kinds_[index]->show(client, show_next);
}

}  // namespace lobby
