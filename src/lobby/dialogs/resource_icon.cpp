#include "lobby/dialogs/resource_icon.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/resources.h"
#include "runtime/image.h"

namespace lobby {

void showResource(Symbol& view, std::string_view type) {
  runtime::Image& wg_icon = view.child("wg_icon");
  const char* picture = resourceIcon(type);
  wg_icon.visible = picture != nullptr;
  if (picture) wg_icon.texture = view.gui.picture(picture);
}

std::shared_ptr<Symbol> createResourceIcon(Gui& gui, std::string_view type, const std::string& widget_name,
                                           std::uint32_t amount, double width, double height,
                                           bool enable_frame) {
  const auto icon = std::make_shared<Symbol>(gui, "asset_mc_resource_icon");
  icon->name = widget_name;
  showResource(*icon, type);
  TextField& lbl_amount = icon->child("lbl_amount");
  const bool is_amount_shown = amount > 1;
  lbl_amount.visible = is_amount_shown;
  icon->displayObject("wg_amount").visible = is_amount_shown;
  if (amount < 100) {
    lbl_amount.setText("x" + std::to_string(amount));
  } else {
    constexpr std::size_t most_characters = 4;
    lbl_amount.setText(core::FormatAndFitValue(amount, most_characters));  // such as "500"
  }
  icon->displayObject("wg_frame").visible = enable_frame;
  icon->setWidth(width);
  icon->setHeight(height);
  return icon;
}

}  // namespace lobby
