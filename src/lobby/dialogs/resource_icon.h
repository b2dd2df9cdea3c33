// One resource with its amount, wherever something is won, sent or sold.
#pragma once

#include <memory>

#include "lobby/dialogs/view.h"

namespace lobby {

// The type is a ResourceType; for another one only frame and amount show. An amount of 1 isn't told.
//   mail.replaceChild(createResourceIcon(gui, ResourceType::COINS, "wg_attachment", 500, 90, 90, true), ...);
std::shared_ptr<Symbol> createResourceIcon(Gui& gui, std::string_view type, const std::string& widget_name,
                                           std::uint32_t amount, double width, double height,
                                           bool enable_frame);

}  // namespace lobby
