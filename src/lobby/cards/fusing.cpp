#include "lobby/cards/fusing.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_fusing.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;

// Offers to post a picture of the new card, if the social network accepts pictures.
static void offerPost(Client& client, const InventoryUnitCardSKU& card) {
  const auto network = client.launcher.currentAccount()->social_api;
  const bool takes_pictures =
      network->capabilities() & platform::SocialNetworkCapabilities::STORY_SUPPORTS_PICTURE_ATTACHMENT;
  if (!takes_pictures || client.frame.tutorialRuns()) return;

  const std::string name = runtime::toUpper(card.name);
  const auto poster = std::make_shared<gui::Symbol>(client.gui, "asset_mc_fused_card_post");
  poster->textField("lbl_title").setText(name);
  poster->textField("lbl_text").setText(card.description);
  const runtime::Rectangle frame = poster->displayObject("wg_frame").getBounds(poster.get());
  const InventoryCard* item = client.session->user.inventoryCard(card.id);
  poster->addChild(client.icons.createIcon(card, frame.width, frame.height, item), "wg_icon",
                   frame.center().x, frame.center().y);
  const runtime::Rectangle& size = poster->bounds();
  network->showFeedPublishDialog(
      [&client](bool published) {
        client.track.CustomEvent(published ? Metric::FUSED_CARD_PUBLISHED : Metric::FUSED_CARD_NOTPUBLISHED);
      },
      std::string(client.language.tr("Новая карта", "New card")),
      client.language.tr("У меня новая карта — «%1».", "I've got a new card '%1'.", {name}),
      {.img_url = "",
       .bd_image =
           client.application.draw(*poster, static_cast<int>(size.width), static_cast<int>(size.height))});
}

// Replaces the fused cards by the new one, and shows it.
static void onFused(Client& client, const InventoryUnitCardSKU& card, const User::FuseRecipe& recipe,
                    const runtime::Record& answer, std::uint32_t price) {
  User& user = client.session->user;
  client.gui.sounds.Play("gui_purchase_complete");
  user.putInventoryUnitCard(card);
  const auto* special = dynamic_cast<const InventorySpecialCard*>(user.inventoryCard(recipe.special));
  const bool is_used_up = special && !special->black;  // black cards can be used any number of times
  if (is_used_up) {
    for (std::uint32_t i = 0; i < recipe.special_amount; ++i) {
      if (!user.decreaseCardAmount(recipe.special)) break;
    }
  }
  // In this answer, the new total of coins has a different name than in all others.
  if (answer.contains("coins")) user.adjustSoftCurrency(runtime::toUnsigned(answer["coins"]));
  client.track.Purchase("fuse_unit", "coins", price);
  client.screens.get<Screen_Fusing>().onFusingComplete();
  ++user.stats.cards_fused;
  client.gui.sounds.Play("win");
  client.navigator.showCardInfo({.sku = &card, .item = user.inventoryCard(card.id)});
  offerPost(client, card);
  client.track.CustomEvent(Metric::CARD_FUSED);
}

// Sets `is_fused` if the card has been made.
static void fuse(Client& client, const InventoryUnitCardSKU& card, const User::FuseRecipe& recipe,
                 const Requests::Price& price, const std::shared_ptr<bool>& is_fused) {
  const runtime::Record params{{"recipe", recipe.base + "+" + recipe.special},
                               {"desired_sku", card.id},
                               {"tier", card.tier},
                               {"subtier", card.subtier}};
  const auto on_answer = [&client, &card, recipe, price, is_fused](const runtime::RecordPtr& answer) {
    if (!succeeded(client, "fuse.card", answer, {"coins"})) return;
    *is_fused = true;
    onFused(client, card, recipe, *answer, price.at(ResourceType::COINS));
  };
  client.requests.modalServerRequest("fuse.card", params, price, on_answer);
}

void showFusing(Client& client, const InventoryUnitCardSKU& card, const User::FuseRecipe& recipe,
                std::function<void()> on_card_fused) {
  client.track.CustomEvent(Metric::VISIT_FUSING);
  client.track.ScreenView("card_fuse");
  const std::uint32_t price = fusingPrice(client.session->server_vars, card);
  const auto is_fused = std::make_shared<bool>(false);  // whether the card has been made
  Screen_Fusing& screen = client.screens.get<Screen_Fusing>();
  client.frame.onClick(screen.btn_fuse, [&client, &card, recipe, price, is_fused] {
    client.purchases.showPurchaseConfirmation(
        price, CurrencyType::CURRENCY_COINS,
        [&client, &card, recipe, is_fused](bool yes, const Requests::Price& agreed) {
          if (yes) fuse(client, card, recipe, agreed, is_fused);
        },
        {.purchased = Metric::PURCHASEINTENT_FUSE_SUCCESS, .skipped = Metric::PURCHASEINTENT_FUSE_FAILED});
  });

  const auto fill = [&client, &screen, &card, recipe, price, is_fused] {
    // If the answer to the fusion was lost, only the player's cards show that it has succeeded.
    if (client.session->user.inventoryCard(card.id)) *is_fused = true;
    InventoryUnitCard base(*client.items.find<InventoryUnitCardSKU>(recipe.base));
    base.setLevel(recipe.base_level);
    InventorySpecialCard special(*client.items.find<InventorySpecialCardSKU>(recipe.special));
    special.amount = recipe.special_amount;
    screen.fillup(client.icons, base, special, card, price, client.session->user.inventoryCard(card.id));
    if (*is_fused) screen.onFusingComplete();
  };
  const auto on_closed = [is_fused, on_card_fused = std::move(on_card_fused)] {
    if (*is_fused && on_card_fused) on_card_fused();
  };
  client.frame.showScreen(
      screen,
      {.fill = fill,
       .on_open = [&client, &screen] { client.frame.announce("the laboratory is open", screen.btn_fuse); },
       .on_closed = {client.completion(on_closed)}});
}

}  // namespace lobby
