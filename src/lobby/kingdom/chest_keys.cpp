#include "lobby/kingdom/chest_keys.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_chestkeys.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/trophy_slot.h"

namespace lobby {

using platform::Metric, platform::SocialNetworkCapabilities;
using runtime::Record, runtime::RecordPtr;

// Returns flags of SocialNetworkCapabilities.
std::uint32_t ChestKeys::networkCapabilities() const {
  return client_.launcher.currentAccount()->social_api->capabilities();
}

bool ChestKeys::canAskFriends() const {
  return SocialNetworkCapabilities::canAskForChestkeys(networkCapabilities());
}

// Offers to open a locked chest at once, for keys.
void ChestKeys::offer(const std::string& id) {
  if (!client_.session->user.inventoryTrophy(id)) return;
  Dialog_Chestkeys& dialog = client_.dialogs.get<Dialog_Chestkeys>();
  client_.frame.closeOnClick(dialog.btn_no, dialog);
  client_.frame.onClick(dialog.btn_yes, [this, &dialog, id] {
    // If the chest has been opened in the meantime, the server rejects the request and takes no keys.
    const std::uint32_t keys = keysFor(id);
    client_.frame.closeModalDialog(dialog, [this, id, keys] { speedUp(id, keys); });
  });
  client_.frame.onClick(dialog.btn_ask_friends, [this] { askFriends(); });

  const auto fill = [this, &dialog, id] {
    if (isLocked(id)) {
      dialog.fillup(client_.session->user.chestkeys(), keysFor(id), canAskFriends());
    } else {
      client_.frame.closeModalDialog(dialog);
    }
  };
  const auto close_if_unlocked = [this, &dialog, id] {
    if (!isLocked(id)) client_.frame.closeModalDialog(dialog);
  };
  client_.frame.showModalDialog(dialog, {.fill = fill, .onTick = close_if_unlocked});
}

// Chests can only be opened some time after they were won.
bool ChestKeys::isLocked(const std::string& id) const {
  const InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (!chest) return false;
  const double unlock_time = chest->timer_end_time.value_or(0);
  return unlock_time > client_.loop.clock.now();
}

// Returns how many keys it costs to open the chest now; 0 if there is no such chest.
std::uint32_t ChestKeys::keysFor(const std::string& id) const {
  const InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (!chest) return 0;
  return chestSpeedupPrice(*client_.session, *chest);
}

void ChestKeys::speedUp(const std::string& id, std::uint32_t keys) {
  const auto on_answer = [this, id](const RecordPtr& answer) {
    const bool is_paid = answer && answer->contains("chestkeys");
    if (is_paid) onSpedUp(id, *answer);
  };
  client_.requests.modalServerRequest("trophy.speedup", {{"sku_id", id}}, {{ResourceType::CHESTKEYS, keys}},
                                      on_answer);
}

// Called when the player has paid keys to open the chest without waiting.
void ChestKeys::onSpedUp(const std::string& id, const Record& answer) {
  client_.gui.sounds.Play("gui_purchase_complete");
  InventoryTrophy* chest = client_.session->user.inventoryTrophy(id);
  if (chest) chest->timer_end_time.reset();
  client_.requests.applyTotals(answer);  // sets the player's keys
  const std::string_view message = client_.language.tr("Ваш ларец готов к открытию. Желаем удачи!",
                                                       "Your trophy chest is ready to open now. Good luck!");
  client_.messages.showNoticeBox(client_.language.tr(captions::success), message);
  client_.track.CustomEvent(Metric::SPEEDUP_TROPHY);
}

// Called when the player wants more keys.
void ChestKeys::explainOrRequest() {
  if (canAskFriends()) return askFriends();
  const std::string_view message =
      client_.language.tr("Ключи от трофейных ларцов вы можете найти на Карте Мира.",
                          "Trophy keys can be found on the World Map.");
  client_.messages.showNoticeBox(client_.language.tr(captions::help), message);
}

// Lets the player choose a friend, in the social network's own dialog if it has one, and asks for a key.
void ChestKeys::askFriends() {
  const bool has_network_dialog = networkCapabilities() & SocialNetworkCapabilities::USER_REQUEST_UI;
  if (has_network_dialog) return showKeyRequest(/*target_uid=*/{});
  const auto on_chosen = [this](const platform::SocialNetworkUser* chosen) {
    if (chosen) showKeyRequest(chosen->uid);
  };
  client_.navigator.showUserSelector(FriendFilter::players, on_chosen);
}

void ChestKeys::showKeyRequest(const std::optional<std::string>& target_uid) {
  platform::ISocialNetworkAPI::Uids targets;
  if (target_uid) targets.push_back(*target_uid);
  const std::string text(client_.language.tr("Вышли мне, пожалуйста, ключ от трофейного ларца.",
                                             "Please send me a trophy key to open a trophy chest."));
  const std::string& own_uid = client_.session->user_profile.uid;
  const auto on_closed = [this](bool sent) {
    if (sent) client_.track.CustomEvent(Metric::KEY_REQUEST_SENT);
  };
  client_.launcher.currentAccount()->social_api->showRequestDialog(on_closed, targets, text,
                                                                   /*id=*/"key_req", /*value=*/own_uid);
}

}  // namespace lobby
