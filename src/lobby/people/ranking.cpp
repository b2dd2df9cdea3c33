#include "lobby/people/ranking.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/dates.h"
#include "core/formats.h"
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
  frame.onClick(screen.btn_season_prev, [this] { changeSeason(-1); });
  frame.onClick(screen.btn_season_next, [this] { changeSeason(1); });
  frame.onClick(screen.btn_info, [this] {
    client_.requests.showNoticeBox(
        client_.language.tr(captions::help),
        client_.language.tr(
            "После окончания сезона меняются лишь таблицы "
            "ТОП-100, все предметы и достижения остаются при вас.",
            "After the end of the season only the TOP-100 tables change. All your items and achievements "
            "stay yours."));
  });
  for (std::size_t i = 0; i < ScoreTableType::all.size(); ++i) {
    frame.onClick(*screen.btn_categories[i], [this, i] { selectCategory(ScoreTableType::all[i].id); });
  }
  shown_period_.reset();
  selectCategory(ScoreTableType::RATING_CURRENT);
  frame.showScreen(screen, {.fill = [this] { updateSeasonControls(); },
                            .on_tick = [this] { showNewSeasonWhenItBegins(); }});
}

const TopRankTabCategoryInfo& Ranking::seasons() const {
  const std::string& category = client_.screens.get<Screen_Ranking>().activeCategory();
  const auto info = client_.session->login->toprank_tab_info.find(category);
  ASSERT(info != client_.session->login->toprank_tab_info.end(), category.c_str());
  return info->second;
}

void Ranking::selectCategory(std::string_view id) {
  client_.screens.get<Screen_Ranking>().setActiveCategory(id);
  shown_season_ = seasons().current_season_id;
  updateSeasonControls();
  loadTable();
}

void Ranking::changeSeason(int step) {
  shown_season_ += step;
  updateSeasonControls();
  loadTable();
}

// If the current season ends while it is shown, asks the server for the next one and shows that.
void Ranking::showNewSeasonWhenItBegins() {
  static constexpr double msUntilNextIsKnown = 2000, msBetweenRequests = 10000;
  const bool showsEarlierSeason = shown_season_ != last_known_season_;
  if (showsEarlierSeason) return;
  const double now = client_.session->serverTime();
  const bool hasSeasonEnded = shown_period_ && now >= shown_period_->end + msUntilNextIsKnown;
  const bool mayAskAgain = now >= last_request_time_ + msBetweenRequests;
  const bool hasNewSeason = seasons().current_season_id != last_known_season_;
  if (hasNewSeason) {
    // Selecting a category, even the same one, shows its current season.
    if (client_.frame.isIdle()) selectCategory(client_.screens.get<Screen_Ranking>().activeCategory());
  } else if (hasSeasonEnded && mayAskAgain) {
    last_request_time_ = now;
    client_.requests.renewSession();  // the answer updates `seasons()`
  }
}

void Ranking::loadTable() {
  last_known_season_ = seasons().current_season_id;
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  screen.setLoadingState(true);
  client_.requests.modalServerRequest("ranktable.fetch",
                                      {{"season_id", shown_season_}, {"table_type", screen.activeCategory()}},
                                      [this](const RecordPtr& answer) { showTable(answer); });
}

void Ranking::showTable(const RecordPtr& answer) {
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  screen.setLoadingState(false);
  std::optional<std::string> table;
  if (answer && member(*answer, "table").is_string()) {
    try {
      table = core::DecompressString(toText((*answer)["table"]));
    } catch (const std::exception& error) {
      client_.application.log.write("invalid ranking: " + std::string(error.what()));
    }
  }
  const bool listsClans = screen.activeCategory() == ScoreTableType::CLAN;
  screen.fillup(table, client_.session->user.qvuid(), [this, listsClans](const std::string& id) {
    if (listsClans) return client_.navigator.fetchAndShowClanInfo(id);
    client_.navigator.fetchAndShowPlayerLookup(id, /*on_close=*/{});
  });
  shown_period_.reset();
  if (answer) {
    shown_period_ = {.start = toNumber(member(*answer, "period_start")),
                     .end = toNumber(member(*answer, "period_end"))};
  }
  updateSeasonControls();
}

void Ranking::updateSeasonControls() {
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  const TopRankTabCategoryInfo& info = seasons();
  screen.btn_season_prev.setEnabled(shown_season_ > info.first_season_id);
  screen.btn_season_next.setEnabled(shown_season_ < info.current_season_id);
  const std::int32_t number = 1 + shown_season_ - info.first_season_id;
  screen.lbl_season.setText(client_.language.tr("Сезон #%1", "Season #%1", {number}));
  const auto format = [&](double date) { return core::FormatMediumDate(client_.language, date); };
  screen.lbl_season_info.setText(
      shown_period_ ? format(shown_period_->start) + " –\n" + format(shown_period_->end) : "");
}

}  // namespace lobby
