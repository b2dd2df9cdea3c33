#include "lobby/clans/clan_search.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_clan_info.h"
#include "lobby/screens/screen_clansearch.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// Other parts of the lobby call these operations through the navigator.
ClanSearch::ClanSearch(Client& client) : client_(client) {
  client.navigator.showClanSearch = [this] { showClanSearch(); };
  client.navigator.actuallyJoinClan = [this](const std::string& tag) { actuallyJoinClan(tag); };
  client.navigator.fetchAndShowClanInfo = [this](const std::string& tag) {
    fetchClan(client_, tag, [this](const Clan& clan) { showClanInfo(clan); });
  };
}

// Shows any clan, even one that the player can't join.
void ClanSearch::showClanInfo(const Clan& clan) {
  Dialog_ClanInfo& dialog = client_.dialogs.get<Dialog_ClanInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  dialog.fillup(clan);
  client_.frame.showModalDialog(dialog);
}

// The search

static constexpr core::Text applied_already{"Вы уже подавали заявку в этот клан. Ответ приходит почтой.",
                                            "You've already applied to this clan. The answer comes by mail."};

// Opens the screen on which players without a clan search for one.
void ClanSearch::showClanSearch() {
  client_.track.CustomEvent(Metric::VISIT_CLAN_SEARCH);
  handleSearchClicks();
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  const auto price = static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE);
  screen.fillup(price, /*on_slot_chosen=*/[this](const Clan& clan) { onClanChosen(clan); });
  const auto close_if_member = [this, &screen] {  // the player may have been accepted without being notified
    const bool is_member = client_.session->user.clanTag.has_value();
    if (is_member) client_.frame.closeScreen(screen);
  };
  client_.frame.showScreen(screen, {.fill = close_if_member});
}

void ClanSearch::handleSearchClicks() {
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  Frame& frame = client_.frame;
  const auto replace_by_creation = [this, &screen] {
    client_.frame.closeScreen(screen, [this] { founding_.showClanCreate(); });
  };
  frame.onClick(screen.btn_create_clan, replace_by_creation);

  // There are two check boxes, "any clan" and "by tag", of which exactly one is ticked. A click on either
  // ticks the other one. Each consists of a ticked button ("yes") and an empty one ("no").
  const auto toggle_search_option = [&screen] {
    if (screen.searchesByTag()) {
      screen.searchOptionAnyClan();
    } else {
      screen.searchOptionByTag();
    }
  };
  frame.onClick(screen.btn_anyclan_yes, toggle_search_option);
  frame.onClick(screen.btn_anyclan_no, toggle_search_option);
  frame.onClick(screen.btn_tagclan_yes, toggle_search_option);
  frame.onClick(screen.btn_tagclan_no, toggle_search_option);

  frame.onClick(screen.btn_search, [this] { paySearch(); });
}

void ClanSearch::paySearch() {
  const auto price = static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE);
  const auto on_confirmed = [this](bool may_go_on, const Requests::Price& agreed) {
    if (may_go_on) search(agreed);
  };
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_COINS, on_confirmed);
}

// Searches for clans that the player can join. `price` is what the player has agreed to pay.
void ClanSearch::search(const Requests::Price& price) {
  const Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  const bool searches_by_tag = screen.searchesByTag();
  Record tag;  // stays null to search for any clan
  if (searches_by_tag) {
    const std::string typed_tag(runtime::trimmed(screen.lbl_tag.text()));
    if (typed_tag.empty()) {
      client_.gui.sounds.Play("gui_cancel");
      return;
    }
    tag = typed_tag;
  }
  const auto on_answer = [this, searches_by_tag](const RecordPtr& answer) {
    if (answer) showSearchResult(*answer, searches_by_tag);
  };
  client_.requests.modalCommand("clan", "search", {{"tag", tag}}, price, on_answer);
}

// Not set if the server has found no clans, or if one of their records is broken.
static std::optional<Screen_ClanSearch::Clans> readFoundClans(Client& client, const Record& answer) {
  if (!answer.contains("clans")) return std::nullopt;
  std::optional<Screen_ClanSearch::Clans> result;
  client.application.errors.guard([&] {  // logs exceptions; `result` then stays unset
    const Record records = runtime::parse(toText(answer["clans"]));
    Screen_ClanSearch::Clans clans;
    for (const Record& record : records) {
      Clan& clan = client.session->precacheClan(record);
      clans.push_back(&clan);
    }
    result = clans;
  });
  return result;
}

// Shows the clans that the server has found, or why there are none.
void ClanSearch::showSearchResult(const Record& answer, bool searched_by_tag) {
  const bool has_paid = answer.contains("softcurrency");  // a search that finds nothing is free
  if (has_paid) {
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.gui.taps.pause();  // a second click would pay again
    const std::uint32_t coins_left = runtime::toUnsigned(answer["softcurrency"]);
    client_.session->user.adjustSoftCurrency(coins_left);  // sets the balance
  }

  const std::optional<Screen_ClanSearch::Clans> clans = readFoundClans(client_, answer);
  client_.screens.get<Screen_ClanSearch>().setVariants(clans);
  if (clans) {
    client_.track.CustomEvent(Metric::CLAN_SEARCH_SUCCESS);
  } else {
    client_.track.CustomEvent(Metric::CLAN_SEARCH_ERROR);
    explainFailedSearch(answer, searched_by_tag);
  }
}

void ClanSearch::explainFailedSearch(const Record& answer, bool searched_by_tag) {
  // The server rejects a search by tag while that clan still has an application from the player.
  const bool has_applied = toText(member(answer, "error")) == "antispam_triggered";
  const bool is_tag_unknown = searched_by_tag && !answer.contains("error") && !answer.contains("clans");
  std::string reason;
  if (has_applied) {
    reason = describeApplication(/*ms_until_next=*/runtime::toNumber(member(answer, "again_in_ms")));
  } else if (is_tag_unknown) {
    reason = client_.language.tr("Клана с таким именем нет. Проверьте написание.",
                                 "There is no clan of this name. Please check the spelling.");
  } else {
    reason = client_.language.tr("К сожалению, подходящих кланов не найдено. Попробуйте поиск позже.",
                                 "No appropriate clans found. Try searching later.");
  }
  client_.messages.showNoticeBox(client_.language.tr("РЕЗУЛЬТАТ", "RESULT"), reason);
}

// Says that the player has applied already, and when the next application to the same clan is possible.
std::string ClanSearch::describeApplication(double ms_until_next) const {
  const core::Language& language = client_.language;
  const std::string text(language.tr(applied_already));
  const auto days_until_next = static_cast<std::int32_t>(std::ceil(ms_until_next / core::MS_IN_DAY));
  if (days_until_next <= 0) return text;
  const std::string days =  // such as "2 days"
      language.trCount(days_until_next, {"день", "дня", "дней"}, {"day", "days", "days"});
  return text +
         language.tr(" Вы сможете снова подать заявку через %1.", " You can apply again in %1.", {days});
}

// Joining a clan

// Called when the player clicks the button below a clan that the search has found.
void ClanSearch::onClanChosen(const Clan& clan) {
  const bool needs_approval = clan.flags & Clan::FLAG_INVITEONLY;
  if (needs_approval) {
    offerToApply(clan.tag);
  } else {
    requestToJoin(clan.tag, [this](const Record& answer) { enterJoinedClan(answer); });
  }
}

// Called when the player has chosen a clan whose leader decides about new members.
void ClanSearch::offerToApply(const std::string& tag) {
  const auto on_result = [this, tag](bool yes) {
    if (yes) requestToJoin(tag, [this](const Record&) { confirmApplication(); });
  };
  client_.messages.showConfirmationBox(
      client_.language.tr("ЗАЯВКА", "REQUEST"),
      client_.language.tr("Лидер клана определит, принимать вас или нет. Выслать ему заявку?",
                          "The clan's leader decides whom to accept. Do you want to send a request?"),
      on_result);
}

// Joins the clan, or sends an application to its leader if the clan is invite-only.
void ClanSearch::requestToJoin(const std::string& tag, std::function<void(const Record&)> on_success) {
  const auto on_answer = [this, on_success](const RecordPtr& answer) {
    if (!answer) return;
    if (!answer->contains("error")) return on_success(*answer);
    const bool has_applied = toText((*answer)["error"]) == "antispam_triggered";
    if (has_applied) return showClanError(client_, client_.language.tr(applied_already));
    showClanError(
        client_, client_.language.tr("К сожалению, не получилось вступить в этот клан, попробуйте другой.",
                                     "Unfortunately, you cannot join this clan. Try searching for another."));
  };
  client_.requests.modalCommand("clan", "join", {{"tag", tag}}, on_answer);
}

// Notifies the player that the leader has received the application.
void ClanSearch::confirmApplication() {
  const core::Language& language = client_.language;
  const double hours = client_.session->server_vars.CLAN_JOINREQUEST_EXPIRATION;
  const std::string duration = core::FormatTimeIntervalInLongForm(language, /*ms=*/hours * 3600000);
  client_.messages.showNoticeBox(
      language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
      language.tr(
          "Заявка успешно подана. Если лидер примет вас, придет письмо. Заявка действует %1",
          "Your request was successfully submitted. If the leader accepts you, a letter will come. The "
          "request stands for %1",
          {duration}));
  client_.track.CustomEvent(Metric::CLANJOIN_REQUEST_SENT);
}

// Called when the server has accepted the player. `answer` contains the clan.
void ClanSearch::enterJoinedClan(const Record& answer) {
  const Clan* clan = readClan(client_, answer);
  if (!clan) return;  // `readClan` has notified the player
  actuallyJoinClan(clan->tag);
  client_.track.CustomEvent(Metric::CLANJOIN_SUCCESS);
  client_.frame.closeScreen(client_.screens.get<Screen_ClanSearch>(),
                            [this] { client_.navigator.showClanHall(); });
}

// Updates the player's record, and shows a notice.
void ClanSearch::actuallyJoinClan(const std::string& tag) {
  client_.session->user.clanTag = tag;
  client_.messages.showNoticeBox(client_.language.tr("УРА!", "GREAT!"),
                                 client_.language.tr("Поздравляем, вы вступили в клан «%1»!",
                                                     "Congratulations, you've joined the clan '%1'!", {tag}));
}

}  // namespace lobby
