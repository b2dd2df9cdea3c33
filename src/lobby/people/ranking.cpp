#include "lobby/people/ranking.h"

#include <nlohmann/json.hpp>

#include "core/dates.h"
#include "core/packed_records.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_ranking.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toNumber, runtime::toText;

Ranking::Ranking(Client& client) : client_(client) {
  client.navigator.showRanking = [this] { showRanking(); };
}

void Ranking::showRanking() {
  client_.track.CustomEvent(platform::Metric::VISIT_RANKING);
  client_.track.ScreenView("top100");
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_season_prev, [this] { showSeason(shown_season_ - 1); });
  frame.onClick(screen.btn_season_next, [this] { showSeason(shown_season_ + 1); });
  frame.onClick(screen.btn_info, [this] { showHelp(); });
  for (std::size_t i = 0; i < ScoreTableType::all.size(); ++i) {
    const std::string_view category = ScoreTableType::all[i].id;
    frame.onClick(*screen.btn_categories[i], [this, category] { selectCategory(category); });
  }

  selectCategory(ScoreTableType::RATING_CURRENT);
  frame.showScreen(screen, {.fill = [this] { updateSeasonControls(); },
                            .onTick = [this] { showNewSeasonWhenItBegins(); }});
}

void Ranking::showHelp() {
  const std::string_view message = client_.language.tr(
      "После окончания сезона меняются лишь таблицы "
      "ТОП-100, все предметы и достижения остаются при вас.",
      "After the end of the season only the TOP-100 tables change. All your items and achievements "
      "stay yours.");
  client_.messages.showNoticeBox(client_.language.tr(captions::help), message);
}

const TopRankTabCategoryInfo& Ranking::seasons() const {
  const std::string& category = client_.screens.get<Screen_Ranking>().activeCategory();
  const auto& seasons_by_category = client_.session->login->toprank_tab_info;
  const auto found = seasons_by_category.find(category);
  ASSERT(found != seasons_by_category.end(), category.c_str());
  return found->second;
}

// Shows the category's current season.
void Ranking::selectCategory(std::string_view id) {
  client_.screens.get<Screen_Ranking>().setActiveCategory(id);
  showSeason(seasons().current_season_id);
}

void Ranking::showSeason(std::int32_t id) {
  shown_season_ = id;
  shown_period_.reset();  // not known until the table arrives
  updateSeasonControls();
  loadTable();
}

// If the current season ends while it is shown, asks the server for the next one and shows that.
void Ranking::showNewSeasonWhenItBegins() {
  const bool shows_earlier_season = shown_season_ != last_known_season_;
  if (shows_earlier_season) return;

  const bool has_new_season = seasons().current_season_id != last_known_season_;
  if (has_new_season) {
    // Selecting a category, even the same one, shows its current season.
    if (client_.frame.isIdle()) selectCategory(client_.screens.get<Screen_Ranking>().activeCategory());
    return;
  }

  constexpr double ms_until_next_is_known = 2000;  // after the end of a season
  constexpr double ms_between_requests = 10000;
  const double now = client_.session->serverTime();
  const bool has_season_ended = shown_period_ && now >= shown_period_->end + ms_until_next_is_known;
  const bool may_ask_again = now >= last_request_time_ + ms_between_requests;
  if (has_season_ended && may_ask_again) {
    last_request_time_ = now;
    client_.requests.renewSession();  // the answer updates `seasons()`
  }
}

// Requests the table of the active category and the shown season.
void Ranking::loadTable() {
  last_known_season_ = seasons().current_season_id;
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  screen.showLoading();
  const Record params = {{"season_id", shown_season_}, {"table_type", screen.activeCategory()}};
  client_.requests.modalServerRequest("ranktable.fetch", params,
                                      [this](const RecordPtr& answer) { showTable(answer); });
}

// `answer` is null if the server hasn't answered. The screen then says that there is no data.
void Ranking::showTable(const RecordPtr& answer) {
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  const bool lists_clans = screen.activeCategory() == ScoreTableType::CLAN;
  const auto on_entry_click = [this, lists_clans](const std::string& id) {
    if (lists_clans) {
      client_.navigator.fetchAndShowClanInfo(id);
    } else {
      client_.navigator.fetchAndShowPlayerLookup(id, /*on_close=*/{});
    }
  };
  screen.fillup(readTable(answer), client_.session->user.qvuid(), on_entry_click);

  shown_period_.reset();
  if (answer) {
    const double start = toNumber(member(*answer, "period_start"));
    const double end = toNumber(member(*answer, "period_end"));
    shown_period_ = Period{start, end};
  }
  updateSeasonControls();
}

// Returns nothing if there is no table, or if it is broken.
std::optional<std::string> Ranking::readTable(const RecordPtr& answer) {
  const bool has_table = answer && member(*answer, "table").is_string();
  if (!has_table) return std::nullopt;
  try {
    return core::DecompressString(toText((*answer)["table"]));
  } catch (const std::exception& error) {
    client_.application.log.write("invalid ranking: " + std::string(error.what()));
    return std::nullopt;
  }
}

// Shows the season's number and dates, and enables the buttons for the previous and the next one.
void Ranking::updateSeasonControls() {
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  const TopRankTabCategoryInfo& info = seasons();
  screen.btn_season_prev.setEnabled(shown_season_ > info.first_season_id);
  screen.btn_season_next.setEnabled(shown_season_ < info.current_season_id);

  const std::int32_t number = 1 + shown_season_ - info.first_season_id;
  screen.lbl_season.setText(client_.language.tr("Сезон #%1", "Season #%1", {number}));
  screen.lbl_season_info.setText(datesOfSeason());
}

// The start and the end of the shown season, in two lines; "" until the table has arrived
std::string Ranking::datesOfSeason() const {
  if (!shown_period_) return "";
  const std::string start = core::FormatMediumDate(client_.language, shown_period_->start);
  const std::string end = core::FormatMediumDate(client_.language, shown_period_->end);
  return start + " –\n" + end;
}

}  // namespace lobby
