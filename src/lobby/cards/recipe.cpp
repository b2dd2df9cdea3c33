#include "lobby/cards/recipe.h"

#include "lobby/cards/fusing.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_recipe.h"

namespace lobby {

void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused) {
  client.track.CustomEvent(platform::Metric::OPENED_RECIPE);
  const auto* fused = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  const auto recipe = fused ? client.session->user.fuseRecipe(*fused) : std::nullopt;
  ASSERT(recipe, card.id.c_str());

  Dialog_Recipe& dialog = client.dialogs.get<Dialog_Recipe>();
  client.frame.closeOnClick(dialog.btn_close, dialog);
  client.frame.onClick(dialog.btn_goto_fuse, [&client, &dialog, fused, recipe, on_card_fused] {
    client.frame.closeModalDialog(
        dialog,
        [&client, fused, recipe, on_card_fused] { showFusing(client, *fused, *recipe, on_card_fused); },
        Frame::instantly);
  });
  client.frame.onClick(dialog.btn_result_card, [&client, fused] {
    client.navigator.showCardInfo({.sku = fused, .disable_dissipation = true, .disable_upgrade = true});
  });
  // The player may already own the card, for instance from a package.
  const bool isHis = client.session->user.inventoryCard(fused->id) != nullptr;
  const auto fill = [&client, &dialog, fused, recipe, isHis] {
    if (!isHis && client.session->user.inventoryCard(fused->id)) return client.frame.closeModalDialog(dialog);
    dialog.fillup(client.icons, client.items, *fused, *recipe);
  };
  client.frame.showModalDialog(dialog, {.fill = fill, .on_open = [&client, &dialog] {
                                          client.frame.announce("a recipe is shown", dialog.btn_goto_fuse);
                                        }});
}

}  // namespace lobby
