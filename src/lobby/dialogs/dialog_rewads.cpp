/*
 * Fills the offer with the resource's icon and an amount such as "x5".
 */
#include "lobby/dialogs/dialog_rewads.h"

#include "lobby/dialogs/resource_icon.h"

namespace lobby {

void Dialog_Rewads::fillup(std::string_view type, std::uint32_t reward) {
  showResource(*this, type);  // shows its icon
  textField("lbl_amount").setText("x" + std::to_string(reward));
}

}  // namespace lobby
