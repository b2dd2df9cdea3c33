// Shows developers the latest log lines at the bottom of the screen.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "runtime/text_field.h"

namespace battle {

class ScreenLog : public runtime::TextField {
 public:
  explicit ScreenLog(runtime::FontPtr font);
  void Log(const std::vector<std::string>& values);
  void PlaceAbove(double bottom);  // the log ends a little above `bottom`

 private:
  std::deque<std::string> lines_;
  int calls_ = 0;
  double bottom_ = 0;
};

}  // namespace battle
