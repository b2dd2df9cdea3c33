#include "lobby/cards/fusing.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_fusing.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;

// Returns a picture of the card with its name and description, for a post in a social network.
static runtime::PicturePtr drawPost(Client& client, const InventoryUnitCardSKU& card) {
  const auto poster = std::make_shared<gui::Symbol>(client.gui, "asset_mc_fused_card_post");
  poster->textField("lbl_title").setText(runtime::toUpper(card.name));
  poster->textField("lbl_text").setText(card.description);

  const runtime::Rectangle frame = poster->displayObject("wg_frame").getBounds(poster.get());
  const InventoryCard* item = client.session->user.inventoryCard(card.id);
  const auto icon = client.icons.createIcon(card, frame.width, frame.height, item);
  poster->addChild(icon, "wg_icon", frame.center().x, frame.center().y);

  const auto width = static_cast<int>(poster->bounds().width);
  const auto height = static_cast<int>(poster->bounds().height);
  return client.application.draw(*poster, width, height);
}

// Offers to post a picture of the new card, if the social network accepts pictures.
static void offerPost(Client& client, const InventoryUnitCardSKU& card) {
  const auto network = client.launcher.currentAccount()->social_api;
  const bool takes_pictures =
      network->capabilities() & platform::SocialNetworkCapabilities::STORY_SUPPORTS_PICTURE_ATTACHMENT;
  if (!takes_pictures || client.frame.tutorialRuns()) return;

  const auto on_result = [&client](bool published) {
    client.track.CustomEvent(published ? Metric::FUSED_CARD_PUBLISHED : Metric::FUSED_CARD_NOTPUBLISHED);
  };
  const std::string title(client.language.tr("Новая карта", "New card"));
  const std::string text = client.language.tr("У меня новая карта — «%1».", "I've got a new card '%1'.",
                                              {runtime::toUpper(card.name)});
  const runtime::PicturePtr picture = drawPost(client, card);
  network->showFeedPublishDialog(on_result, title, text, {.img_url = "", .bd_image = picture});
}

// What the laboratory's screen offers. Shared by its callbacks.
struct Fusion {
  Client& client;
  const InventoryUnitCardSKU& card;  // the new card
  const User::FuseRecipe recipe;
  const std::uint32_t price = fusingPrice(client.session->server_vars, card);  // coins
  bool is_done = false;
};

// Removes the golden cards that the recipe has used up from the player's record.
static void useUpGoldenCards(User& user, const User::FuseRecipe& recipe) {
  const auto* golden_card = dynamic_cast<const InventorySpecialCard*>(user.inventoryCard(recipe.special));
  const bool is_used_up = golden_card && !golden_card->black;  // black ones can be used any number of times
  if (!is_used_up) return;
  for (std::uint32_t i = 0; i < recipe.special_amount; ++i) {
    const bool has_more_copies = user.decreaseCardAmount(recipe.special);
    if (!has_more_copies) return;
  }
}

// Gives the new card to the player and shows it. This uses up the recipe's golden cards, but not its unit.
static void finishFusion(Fusion& fusion, const runtime::Record& answer) {
  auto& [client, card, recipe, price, is_done] = fusion;
  is_done = true;
  User& user = client.session->user;
  client.gui.sounds.Play("gui_purchase_complete");
  user.putInventoryUnitCard(card);
  useUpGoldenCards(user, recipe);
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

// Asks the server to make the new card. `price` is what the player has agreed to pay.
static void requestFusion(const std::shared_ptr<Fusion>& fusion, const Requests::Price& price) {
  const std::string recipe =
      fusion->recipe.base + "+" + fusion->recipe.special;  // "c_red_monk+sp_red_suicide"
  const runtime::Record params{{"recipe", recipe},
                               {"desired_sku", fusion->card.id},
                               {"tier", fusion->card.tier},
                               {"subtier", fusion->card.subtier}};
  const auto on_answer = [fusion](const runtime::RecordPtr& answer) {
    if (!succeeded(fusion->client, "fuse.card", answer, /*expected_fields=*/{"coins"})) return;
    finishFusion(*fusion, *answer);
  };
  fusion->client.requests.modalServerRequest("fuse.card", params, price, on_answer);
}

// Called when the player clicks the button that makes the card. Checks first whether the player can pay.
static void confirmFusion(const std::shared_ptr<Fusion>& fusion) {
  const auto on_confirmed = [fusion](bool yes, const Requests::Price& agreed) {
    if (yes) requestFusion(fusion, agreed);
  };
  fusion->client.purchases.showPurchaseConfirmation(
      fusion->price, CurrencyType::CURRENCY_COINS, on_confirmed,
      {.purchased = Metric::PURCHASEINTENT_FUSE_SUCCESS, .skipped = Metric::PURCHASEINTENT_FUSE_FAILED});
}

// Called when the screen opens, and when the player's data may have changed
static void fillFusingScreen(Fusion& fusion) {
  auto& [client, card, recipe, price, is_done] = fusion;
  // If the answer to the fusion was lost, only the player's cards show that it has succeeded.
  const InventoryCard* new_card = client.session->user.inventoryCard(card.id);
  if (new_card) is_done = true;

  // These two are what the recipe needs: the player's own cards may have other levels and amounts.
  InventoryUnitCard base(*client.items.find<InventoryUnitCardSKU>(recipe.base));
  base.setLevel(recipe.base_level);
  InventorySpecialCard special(*client.items.find<InventorySpecialCardSKU>(recipe.special));
  special.amount = recipe.special_amount;

  Screen_Fusing& screen = client.screens.get<Screen_Fusing>();
  screen.fillup(client.icons, base, special, card, price, new_card);
  if (is_done) screen.onFusingComplete();
}

void showFusing(Client& client, const InventoryUnitCardSKU& card, const User::FuseRecipe& recipe,
                std::function<void()> on_card_fused) {
  client.track.CustomEvent(Metric::VISIT_FUSING);
  client.track.ScreenView("card_fuse");
  const std::shared_ptr<Fusion> fusion(new Fusion{client, card, recipe});
  Screen_Fusing& screen = client.screens.get<Screen_Fusing>();
  client.frame.onClick(screen.btn_fuse, [fusion] { confirmFusion(fusion); });

  const auto fill = [fusion] { fillFusingScreen(*fusion); };
  const auto announce = [&client, &screen] {  // lessons wait for this
    client.frame.announce("the laboratory is open", screen.btn_fuse);
  };
  const auto on_closed = [fusion, on_card_fused = std::move(on_card_fused)] {
    if (fusion->is_done && on_card_fused) on_card_fused();
  };
  client.frame.showScreen(screen,
                          {.fill = fill, .on_open = announce, .onClosed = {client.completion(on_closed)}});
}

}  // namespace lobby
