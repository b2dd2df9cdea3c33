// The icons of resources that are won, sent or sold.
#pragma once

#include <memory>

#include "lobby/dialogs/view.h"

namespace lobby {

// Shows a ResourceType in the view's picture "wg_icon", which is hidden if the type is unknown
void showResource(Symbol& view, std::string_view type);

// An icon with its amount. An amount of 1 isn't shown.
//   mail.replaceChild(createResourceIcon(gui, ResourceType::COINS, "wg_attachment", 500, 90, 90, true), ...);
std::shared_ptr<Symbol> createResourceIcon(Gui& gui, std::string_view type, const std::string& widget_name,
                                           std::uint32_t amount, double width, double height,
                                           bool enable_frame);

}  // namespace lobby
