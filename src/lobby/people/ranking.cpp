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
  dates_.reset();
  selectCategory(ScoreTableType::RATING_CURRENT);
  frame.showScreen(screen,
                   {.fill = [this] { updateSeasonControls(); }, .on_tick = [this] { followSeason(); }});
}

const TopRankTabCategoryInfo& Ranking::seasons() const {
  const std::string& category = client_.screens.get<Screen_Ranking>().activeCategory();
  const auto info = client_.session->login->toprank_tab_info.find(category);
  ASSERT(info != client_.session->login->toprank_tab_info.end(), category.c_str());
  return info->second;
}

void Ranking::selectCategory(std::string_view id) {
  client_.screens.get<Screen_Ranking>().setActiveCategory(id);
  season_ = seasons().current_season_id;
  updateSeasonControls();
  loadTable();
}

void Ranking::changeSeason(int step) {
  season_ += step;
  updateSeasonControls();
  loadTable();
}

// If the current season ends while it is shown, asks the server for the next one and shows that.
void Ranking::followSeason() {
  static constexpr double untilNextIsKnown = 2000, betweenQuestions = 10000;  // milliseconds
  if (season_ != present_) return;
  const double now = client_.session->serverTime();
  if (seasons().current_season_id != present_) {
    if (client_.frame.isIdle()) selectCategory(client_.screens.get<Screen_Ranking>().activeCategory());
  } else if (dates_ && now >= std::max(dates_->second + untilNextIsKnown, asked_at_ + betweenQuestions)) {
    asked_at_ = now;
    client_.requests.renewSession();
  }
}

void Ranking::loadTable() {
  present_ = seasons().current_season_id;
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  screen.setLoadingState(true);
  client_.requests.modalServerRequest("ranktable.fetch",
                                      {{"season_id", season_}, {"table_type", screen.activeCategory()}},
                                      [this](const RecordPtr& answer) { loaded(answer); });
}

void Ranking::loaded(const RecordPtr& answer) {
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
  const bool clans = screen.activeCategory() == ScoreTableType::CLAN;
  screen.fillup(table, client_.session->user.qvuid(), [this, clans](const std::string& id) {
    if (clans) return client_.navigator.fetchAndShowClanInfo(id);
    client_.navigator.fetchAndShowPlayerLookup(id, client_.completion([] {}));
  });
  dates_.reset();
  if (answer) dates_ = {toNumber(member(*answer, "period_start")), toNumber(member(*answer, "period_end"))};
  updateSeasonControls();
}

void Ranking::updateSeasonControls() {
  Screen_Ranking& screen = client_.screens.get<Screen_Ranking>();
  const TopRankTabCategoryInfo& info = seasons();
  screen.btn_season_prev.setEnabled(season_ > info.first_season_id);
  screen.btn_season_next.setEnabled(season_ < info.current_season_id);
  screen.lbl_season.setText(
      client_.language.tr("Сезон #%1", "Season #%1", {1 + season_ - info.first_season_id}));
  const auto format = [&](double date) { return core::FormatMediumDate(client_.language, date); };
  screen.lbl_season_info.setText(dates_ ? format(dates_->first) + " –\n" + format(dates_->second) : "");
}

}  // namespace lobby
