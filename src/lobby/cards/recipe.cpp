#include "lobby/cards/recipe.h"

#include <memory>
#include <optional>

#include "lobby/cards/fusing.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_recipe.h"

namespace lobby {

namespace {

// An open recipe. Exists as long as its dialog, whose handlers own it.
class OpenRecipe : public std::enable_shared_from_this<OpenRecipe> {
 public:
  OpenRecipe(Client& client, const InventoryUnitCardSKU& card, FuseRecipe recipe,
             std::function<void()> on_card_fused)
      : client_(client), card_(card), recipe_(std::move(recipe)), on_card_fused_(std::move(on_card_fused)) {}
  void show();

 private:
  void fill();
  void showCard();
  void goToLaboratory();
  bool isOwned() const { return client_.session->user.inventoryCard(card_.id) != nullptr; }

  Client& client_;
  Dialog_Recipe& dialog_ = client_.dialogs.get<Dialog_Recipe>();
  const InventoryUnitCardSKU& card_;  // the one that the recipe makes
  const FuseRecipe recipe_;
  const std::function<void()> on_card_fused_;
  const bool was_owned_ = isOwned();  // before the recipe was opened
};

void OpenRecipe::show() {
  const auto self = shared_from_this();
  client_.frame.closeOnClick(dialog_.btn_close, dialog_);
  client_.frame.onClick(dialog_.btn_goto_fuse, [self] { self->goToLaboratory(); });
  client_.frame.onClick(dialog_.btn_result_card, [self] { self->showCard(); });

  const auto announce = [self] {  // lessons wait for this
    self->client_.frame.announce("a recipe is shown", self->dialog_.btn_goto_fuse);
  };
  client_.frame.showModalDialog(dialog_, {.fill = [self] { self->fill(); }, .onOpen = announce});
}

// Also called when the server has sent newer data of the player. The recipe closes if the card was made in
// the meantime, such as on another device. It stays open if the player had owned the card before.
void OpenRecipe::fill() {
  const bool has_been_made = !was_owned_ && isOwned();
  if (has_been_made) return client_.frame.closeModalDialog(dialog_);
  dialog_.fillup(client_.icons, client_.items, card_, recipe_);
}

// Called when the player clicks the card that the recipe makes.
void OpenRecipe::showCard() {
  client_.navigator.showCardInfo({.sku = &card_, .disable_dissipation = true, .disable_upgrade = true});
}

void OpenRecipe::goToLaboratory() {
  const auto open_laboratory = [self = shared_from_this()] {
    showFusing(self->client_, self->card_, self->recipe_, self->on_card_fused_);
  };
  client_.frame.closeModalDialog(dialog_, open_laboratory, Frame::instantly);
}

}  // namespace

void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused) {
  client.track.CustomEvent(platform::Metric::OPENED_RECIPE);
  const auto* fused_card = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  std::optional<FuseRecipe> recipe;
  if (fused_card) recipe = fuseRecipe(client.session->user, client.session->server_vars, *fused_card);
  ASSERT(recipe, card.id.c_str());
  std::make_shared<OpenRecipe>(client, *fused_card, *recipe, std::move(on_card_fused))->show();
}

}  // namespace lobby
