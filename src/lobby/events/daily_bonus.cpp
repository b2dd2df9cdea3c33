#include "lobby/events/daily_bonus.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rewards.h"

namespace lobby {

using runtime::member, runtime::toText, runtime::toUnsigned;

static void collectBonus(Client& client, const runtime::Done& on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.get<Dialog_DailyBonus>();
  const auto on_answer = [&client, &dialog, on_end](const runtime::RecordPtr& answer) {
    client.session->dailybonus_unanswered = !answer;
    if (!answer) return client.frame.closeModalDialog(dialog, on_end);
    client.session->dailybonus_stage.reset();
    client.gui.sounds.Play("income");
    client.requests.applyTotals(*answer);
    const std::string card_id = toText(member(*answer, "card_id"));
    if (card_id.empty()) return client.frame.closeModalDialog(dialog, on_end);
    client.session->user.appendConquestCardShards(card_id, toUnsigned(member(*answer, "shards_gain")));
    client.frame.closeModalDialog(
        dialog, [&client, card_id, on_end] { showShards(client, card_id, on_end); }, Frame::instantly);
  };
  client.requests.modalCommand("misc", "collect_dailybonus", runtime::Record::object(), on_answer);
}

void showDailyBonus(Client& client, runtime::Done on_end) {
  Dialog_DailyBonus& dialog = client.dialogs.get<Dialog_DailyBonus>();
  client.frame.onClick(dialog.btn_take, [&client, on_end] { collectBonus(client, on_end); });
  client.frame.onClick(dialog.btn_shards_info, [&client] {
    client.requests.showNoticeBox(
        client.language.tr(captions::help),
        client.language.tr(
            "Эти осколки позволят собрать одну из Карт Лояльности (в колоде они на вкладке РЕДКИЕ).",
            "These shards make up a Loyalty Card (RARE UNITS in your deck)."));
  });
  const auto fill = [&client, &dialog, on_end] {
    const auto& stage = client.session->dailybonus_stage;  // not set if there is no bonus to collect
    if (!stage) return client.frame.closeModalDialog(dialog, on_end);
    dialog.fillup(client.session->server_vars.dailybonus_tab, *stage);
  };
  client.frame.showModalDialog(dialog, {.fill = fill});
}

}  // namespace lobby
