#include "lobby/dialogs/dialog_rewads.h"

#include "lobby/rules/enums.h"

namespace lobby {

void Dialog_Rewads::fillup(std::string_view type, std::uint32_t reward) {
  static constexpr std::pair<const char*, const char*> icons[] = {
      {RewardedVideoType::CATALYSTS, "wg_catalyst_icon"},
      {RewardedVideoType::EMERALDS, "wg_emeralds_icon"},
      {RewardedVideoType::SCROLLS, "wg_scroll_icon"},
      {RewardedVideoType::COINS, "wg_coin_icon"},
      {RewardedVideoType::RAIDS, "wg_raids_icon"}};
  for (const auto& [resource, icon] : icons) displayObject(icon).visible = resource == type;
  textField("lbl_amount").setText("x" + std::to_string(reward));
}

}  // namespace lobby
