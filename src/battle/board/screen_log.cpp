#include "battle/board/screen_log.h"

#include "runtime/text.h"

namespace battle {

ScreenLog::ScreenLog(runtime::FontPtr font) : TextField(std::move(font), "", {.size = 16}) {
  touchable = false;
  x = 100;
}

void ScreenLog::Log(const std::vector<std::string>& values) {
  constexpr std::size_t shown = 5;
  lines_.push_back("LOG " + std::to_string(++calls_) + ": " + runtime::join(values, ","));
  if (lines_.size() > shown) lines_.pop_front();
  setText(runtime::join({lines_.begin(), lines_.end()}, "\n"));
  PlaceAbove(bottom_);
}

void ScreenLog::PlaceAbove(double bottom) {
  constexpr double margin = 50;
  bottom_ = bottom;
  y = bottom - margin - textSize().y;
}

}  // namespace battle
