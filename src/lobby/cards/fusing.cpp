#include "lobby/cards/fusing.h"

#include <nlohmann/json.hpp>

#include "lobby/cards/answers.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_fusing.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;

namespace {

// The laboratory, in which one new card is made. Exists as long as its screen, whose handlers own it.
class Laboratory : public std::enable_shared_from_this<Laboratory> {
 public:
  Laboratory(Client& client, const InventoryUnitCardSKU& new_card, FuseRecipe recipe)
      : client_(client), new_card_(new_card), recipe_(std::move(recipe)) {}

  // Opens the screen. `on_card_fused` is called when the player leaves it with the new card.
  void open(std::function<void()> on_card_fused);

 private:
  void fill();
  void confirmPrice();
  void fuse(const Requests::Price& agreed_price);
  void onCardMade(const runtime::Record& answer);
  void useUpGoldenCards();
  void offerPost();
  runtime::PicturePtr drawPost();

  Client& client_;
  Screen_Fusing& screen_ = client_.screens.get<Screen_Fusing>();
  const InventoryUnitCardSKU& new_card_;
  const FuseRecipe recipe_;
  const std::uint32_t price_ = fusingPrice(client_.session->server_vars, new_card_);  // coins
  bool is_card_made_ = false;
};

void Laboratory::open(std::function<void()> on_card_fused) {
  client_.track.CustomEvent(Metric::VISIT_FUSING);
  client_.track.ScreenView("card_fuse");
  const auto self = shared_from_this();
  client_.frame.onClick(screen_.btn_fuse, [self] { self->confirmPrice(); });

  const auto announce = [self] {  // lessons wait for this
    self->client_.frame.announce("the laboratory is open", self->screen_.btn_fuse);
  };
  const auto on_closed = [self, on_card_fused = std::move(on_card_fused)] {
    if (self->is_card_made_ && on_card_fused) on_card_fused();
  };
  client_.frame.showScreen(
      screen_,
      {.fill = [self] { self->fill(); }, .onOpen = announce, .onClosed = {client_.completion(on_closed)}});
}

// Called when the screen opens, and when the player's data may have changed
void Laboratory::fill() {
  // If the answer to the fusion was lost, only the player's cards show that it has succeeded.
  const InventoryCard* owned_card = client_.session->user.inventoryCard(new_card_.id);
  if (owned_card) is_card_made_ = true;

  // These two are what the recipe needs: the player's own cards may have other levels and amounts.
  InventoryUnitCard base(*client_.items.find<InventoryUnitCardSKU>(recipe_.base));
  base.setLevel(recipe_.base_level);
  InventorySpecialCard special(*client_.items.find<InventorySpecialCardSKU>(recipe_.special));
  special.amount = recipe_.special_amount;
  special.black = !recipe_.specials_owned;  // copies are only counted for golden cards

  screen_.fillup(client_.icons, base, special, new_card_, price_, owned_card);
  if (is_card_made_) screen_.onFusingComplete();
}

// Called when the player clicks the button that makes the card.
void Laboratory::confirmPrice() {
  const auto on_confirmed = [self = shared_from_this()](bool yes, const Requests::Price& agreed) {
    if (yes) self->fuse(agreed);
  };
  client_.purchases.showPurchaseConfirmation(
      price_, CurrencyType::CURRENCY_COINS, on_confirmed,
      {.purchased = Metric::PURCHASEINTENT_FUSE_SUCCESS, .skipped = Metric::PURCHASEINTENT_FUSE_FAILED});
}

// Asks the server to make the new card. `agreed_price` is what the player has agreed to pay.
void Laboratory::fuse(const Requests::Price& agreed_price) {
  const std::string recipe = recipe_.base + "+" + recipe_.special;  // "c_red_monk+sp_red_suicide"
  const runtime::Record params{{"recipe", recipe},
                               {"desired_sku", new_card_.id},
                               {"tier", new_card_.tier},
                               {"subtier", new_card_.subtier}};
  const auto on_answer = [self = shared_from_this()](const runtime::RecordPtr& answer) {
    const bool is_made = succeeded(self->client_, "fuse.card", answer, /*expected_fields=*/{"coins"});
    if (is_made) self->onCardMade(*answer);
  };
  client_.requests.modalServerRequest("fuse.card", params, agreed_price, on_answer);
}

// Gives the new card to the player and shows it. This uses up the recipe's golden cards, but not its unit.
void Laboratory::onCardMade(const runtime::Record& answer) {
  is_card_made_ = true;
  User& user = client_.session->user;
  client_.gui.sounds.Play("gui_purchase_complete");
  user.putInventoryUnitCard(new_card_);
  useUpGoldenCards();
  // In this answer, the new total of coins has a different name than in all others.
  if (answer.contains("coins")) user.adjustSoftCurrency(runtime::toUnsigned(answer["coins"]));
  client_.track.Purchase("fuse_unit", "coins", price_);
  screen_.onFusingComplete();
  ++user.stats.cards_fused;
  client_.gui.sounds.Play("win");
  client_.navigator.showCardInfo({.sku = &new_card_, .item = user.inventoryCard(new_card_.id)});
  offerPost();
  client_.track.CustomEvent(Metric::CARD_FUSED);
}

// Removes the golden cards that the recipe has used up from the player's record.
void Laboratory::useUpGoldenCards() {
  User& user = client_.session->user;
  const auto* golden_card = dynamic_cast<const InventorySpecialCard*>(user.inventoryCard(recipe_.special));
  const bool is_used_up = golden_card && !golden_card->black;  // black ones can be used any number of times
  if (!is_used_up) return;
  for (std::uint32_t i = 0; i < recipe_.special_amount; ++i) {
    const bool has_more_copies = user.decreaseCardAmount(recipe_.special);
    if (!has_more_copies) return;
  }
}

// Offers to post a picture of the new card, if the player's social network accepts pictures.
void Laboratory::offerPost() {
  const auto network = client_.launcher.currentAccount()->social_api;
  const bool takes_pictures =
      network->capabilities() & platform::SocialNetworkCapabilities::STORY_SUPPORTS_PICTURE_ATTACHMENT;
  if (!takes_pictures || client_.frame.tutorialRuns()) return;

  const auto on_result = [&client = client_](bool published) {
    client.track.CustomEvent(published ? Metric::FUSED_CARD_PUBLISHED : Metric::FUSED_CARD_NOTPUBLISHED);
  };
  const std::string title(client_.language.tr("Новая карта", "New card"));
  const std::string text = client_.language.tr("У меня новая карта — «%1».", "I've got a new card '%1'.",
                                               {runtime::toUpper(new_card_.name)});
  network->showFeedPublishDialog(on_result, title, text, {.img_url = "", .bd_image = drawPost()});
}

// Returns a picture of the new card with its name and description.
runtime::PicturePtr Laboratory::drawPost() {
  const auto poster = std::make_shared<gui::Symbol>(client_.gui, "asset_mc_fused_card_post");
  poster->textField("lbl_title").setText(runtime::toUpper(new_card_.name));
  poster->textField("lbl_text").setText(new_card_.description);

  const runtime::Rectangle frame = poster->displayObject("wg_frame").getBounds(poster.get());
  const InventoryCard* item = client_.session->user.inventoryCard(new_card_.id);
  const auto icon = client_.icons.createIcon(new_card_, frame.width, frame.height, item);
  poster->addChild(icon, "wg_icon", frame.center().x, frame.center().y);

  const auto width = static_cast<int>(poster->bounds().width);
  const auto height = static_cast<int>(poster->bounds().height);
  return client_.application.draw(*poster, width, height);
}

}  // namespace

void showFusing(Client& client, const InventoryUnitCardSKU& card, const FuseRecipe& recipe,
                std::function<void()> on_card_fused) {
  std::make_shared<Laboratory>(client, card, recipe)->open(std::move(on_card_fused));
}

}  // namespace lobby
