#include "lobby/cards/recipe.h"

#include "lobby/cards/fusing.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_recipe.h"

namespace lobby {

// Shows which cards this one is made of, with a button that leads to the screen where it is made.
void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused) {
  client.track.CustomEvent(platform::Metric::OPENED_RECIPE);
  const auto* fused_card = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  std::optional<User::FuseRecipe> recipe;
  if (fused_card) recipe = client.session->user.fuseRecipe(*fused_card);
  ASSERT(recipe, card.id.c_str());

  Dialog_Recipe& dialog = client.dialogs.get<Dialog_Recipe>();
  const auto open_fusing = [&client, fused_card, recipe, on_card_fused] {
    showFusing(client, *fused_card, *recipe, on_card_fused);
  };
  const auto close_and_open_fusing = [&client, &dialog, open_fusing] {
    client.frame.closeModalDialog(dialog, open_fusing, Frame::instantly);
  };
  const auto show_card = [&client, fused_card] {
    client.navigator.showCardInfo({.sku = fused_card, .disable_dissipation = true, .disable_upgrade = true});
  };
  client.frame.closeOnClick(dialog.btn_close, dialog);
  client.frame.onClick(dialog.btn_goto_fuse, close_and_open_fusing);
  client.frame.onClick(dialog.btn_result_card, show_card);

  const auto is_owned = [&client, fused_card] {
    return client.session->user.inventoryCard(fused_card->id) != nullptr;
  };
  // Also called when the server has sent newer data of the player. The recipe closes if the card was made
  // in the meantime, such as on another device. It stays open if the player had owned the card before.
  const auto refill = [&client, &dialog, fused_card, recipe, is_owned, was_owned = is_owned()] {
    const bool has_been_made = !was_owned && is_owned();
    if (has_been_made) return client.frame.closeModalDialog(dialog);
    dialog.fillup(client.icons, client.items, *fused_card, *recipe);
  };
  const auto announce = [&client, &dialog] {  // lessons wait for this
    client.frame.announce("a recipe is shown", dialog.btn_goto_fuse);
  };
  client.frame.showModalDialog(dialog, {.fill = refill, .on_open = announce});
}

}  // namespace lobby
