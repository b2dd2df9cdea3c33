// The best players and clans of this season and of earlier ones. Opened by `Navigator::showRanking`.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "runtime/record.h"

namespace lobby {

class Client;
struct TopRankTabCategoryInfo;

class Ranking {
 public:
  explicit Ranking(Client& client);
  void showRanking();

 private:
  void showHelp();
  void selectCategory(std::string_view id);
  void showSeason(std::int32_t id);
  void showNewSeasonWhenItBegins();  // called once a frame
  void loadTable();
  void showTable(const runtime::RecordPtr& answer);
  std::optional<std::string> readTable(const runtime::RecordPtr& answer);
  std::string datesOfSeason() const;
  void updateSeasonControls();
  const TopRankTabCategoryInfo& seasons() const;  // seasons of the active category

  Client& client_;
  struct Period {
    double start, end;  // in Unix milliseconds
  };
  std::int32_t shown_season_ = 0;
  std::int32_t last_known_season_ = 0;  // the current one when the table was requested
  std::optional<Period> shown_period_;  // of the shown season; not set until its table has arrived
  double last_request_time_ = 0;        // when the next season was last requested, in Unix milliseconds
};

}  // namespace lobby
