// The best players and clans of this season and of earlier ones.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

#include "runtime/record.h"

namespace lobby {

class Client;
struct TopRankTabCategoryInfo;

class Ranking {
 public:
  explicit Ranking(Client& client);
  void showRanking();

 private:
  void selectCategory(std::string_view id);
  void changeSeason(int step);
  void followSeason();
  void loadTable();
  void loaded(const runtime::RecordPtr& answer);
  void updateSeasonControls();
  const TopRankTabCategoryInfo& seasons() const;  // seasons of the active category

  Client& client_;
  // The season that is shown, and the one that was the current season when the table was loaded
  std::int32_t season_ = 0, present_ = 0;
  std::optional<std::pair<double, double>> dates_;  // start and end of the season; Unix time
  double asked_at_ = 0;                             // when the next season was last requested; Unix time
};

}  // namespace lobby
