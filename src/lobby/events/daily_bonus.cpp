#include "lobby/events/daily_bonus.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rewards.h"

namespace lobby {

using runtime::member, runtime::toText, runtime::toUnsigned;

// Called when the player takes today's bonus.
static void collectBonus(Client& client, const runtime::Done& on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.get<Dialog_DailyBonus>();
  const auto on_answer = [&client, &dialog, on_end](const runtime::RecordPtr& answer) {
    client.session->dailybonus_unanswered = !answer;  // if so, the next update of the session offers it again
    if (!answer) return client.frame.closeModalDialog(dialog, on_end);

    client.session->dailybonus_stage.reset();  // there is no bonus to collect any more
    client.gui.sounds.Play("income");
    client.requests.applyTotals(*answer);  // sets the new balance of coins or emeralds

    const std::string card_id = toText(member(*answer, "card_id"));  // only set if the bonus contains shards
    if (card_id.empty()) return client.frame.closeModalDialog(dialog, on_end);
    const std::uint32_t shards_gain = toUnsigned(member(*answer, "shards_gain"));
    client.session->user.appendConquestCardShards(card_id, shards_gain);
    const auto show_new_shards = [&client, card_id, on_end] { showShards(client, card_id, on_end); };
    client.frame.closeModalDialog(dialog, show_new_shards, Frame::instantly);
  };
  client.requests.modalCommand("misc", "collect_dailybonus", runtime::Record::object(), on_answer);
}

static void explainLoyaltyShards(Client& client) {
  const std::string_view explanation = client.language.tr(
      "Эти осколки позволят собрать одну из Карт Лояльности (в колоде они на вкладке РЕДКИЕ).",
      "These shards make up a Loyalty Card (RARE UNITS in your deck).");
  client.messages.showNoticeBox(client.language.tr(captions::help), explanation);
}

void showDailyBonus(Client& client, runtime::Done on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.get<Dialog_DailyBonus>();
  client.frame.onClick(dialog.btn_take, [&client, on_end] { collectBonus(client, on_end); });
  client.frame.onClick(dialog.btn_shards_info, [&client] { explainLoyaltyShards(client); });

  // Also called when the server has sent newer data of the player, which may no longer contain the bonus.
  const auto fill = [&client, &dialog, on_end] {
    const std::optional<std::uint32_t>& day = client.session->dailybonus_stage;
    if (!day) return client.frame.closeModalDialog(dialog, on_end);
    dialog.fillup(client.session->server_vars.dailybonus_tab, *day);
  };
  client.frame.showModalDialog(dialog, {.fill = fill});
}

}  // namespace lobby
