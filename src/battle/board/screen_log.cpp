#include "battle/board/screen_log.h"

#include "runtime/text.h"

namespace battle {

ScreenLog::ScreenLog(runtime::FontPtr font) : TextField(std::move(font), "", {.size = 16}) {
  touchable = false;  // taps reach what is behind the log
  x = 100;
}

void ScreenLog::Log(const std::vector<std::string>& values) {
  constexpr std::size_t maxLines = 5;
  ++calls_;
  const std::string number = std::to_string(calls_);
  lines_.push_back("LOG " + number + ": " + runtime::join(values, ","));
  if (lines_.size() > maxLines) lines_.pop_front();
  setText(runtime::join({lines_.begin(), lines_.end()}, "\n"));
  PlaceAbove(bottom_);  // the text may have become higher
}

void ScreenLog::PlaceAbove(double bottom) {
  constexpr double margin = 50;
  bottom_ = bottom;
  y = bottom - margin - textSize().y;
}

}  // namespace battle
