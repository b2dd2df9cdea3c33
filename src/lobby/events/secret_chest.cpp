#include "lobby/events/secret_chest.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/data/records.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/rewards.h"
#include "lobby/rules/login_keys.h"

namespace lobby {

using runtime::member, runtime::toUnsigned;

SecretChest::SecretChest(Client& client) : client_(client) {
  client.navigator.showSecretChest = [this] { showSecretChest(); };
}

void SecretChest::showSecretChest() {
  Dialog_SecretChest& dialog = client_.dialogs.get<Dialog_SecretChest>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_open, [this] { open(); });

  const auto update = [this, &dialog] {
    const std::optional<double>& unlock_time = client_.session->login->secret_chest_unlock_time;
    std::optional<double> seconds_left;  // not set if there is no chest
    if (unlock_time) seconds_left = *unlock_time - client_.loop.clock.now();
    dialog.update(seconds_left);
  };
  update();  // so that the dialog doesn't appear with old values

  // Also called when the server has sent newer data of the player, which may no longer contain the chest.
  const auto refill = [this, &dialog] {
    const bool has_chest = client_.session->login->secret_chest_unlock_time.has_value();
    if (!has_chest) client_.frame.closeModalDialog(dialog);
  };
  client_.frame.showModalDialog(dialog, {.fill = refill, .onTick = update});
}

// Called when the player opens the chest.
void SecretChest::open() {
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    if (answer) takeCoins(answer);
  };
  client_.requests.modalCommand("misc", "consume_secret_chest", runtime::Record::object(), on_answer);
}

// Called when the server has opened the chest.
void SecretChest::takeCoins(const runtime::RecordPtr& answer) {
  // If the opened chest is from an earlier week, this week's chest follows at once.
  client_.session->login->secret_chest_unlock_time = secondsFromMs(*answer, LoginKey::SECRET_END_TIME_MS);
  client_.requests.applyTotals(*answer);  // sets the player's coins
  client_.gui.sounds.Play("chest_opening");

  const auto show_coins = [this, answer] {
    client_.gui.sounds.Play("income");
    const std::string_view text = client_.language.tr("В хрустальном сундуке лежала гора сверкающих монет!",
                                                      "The crystal chest held a pile of sparkling coins!");
    const std::uint32_t coins = toUnsigned(member(*answer, "softcurrency_gain"));
    showCollectedResources(client_, text, ResourceType::COINS, coins);
  };
  Dialog_SecretChest& dialog = client_.dialogs.get<Dialog_SecretChest>();
  client_.frame.closeModalDialog(dialog, show_coins, Frame::instantly);
}

}  // namespace lobby
