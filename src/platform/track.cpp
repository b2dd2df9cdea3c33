#include "platform/track.h"

#include <nlohmann/json.hpp>
#include <utility>

namespace platform {

void Track::OnUserDataObtained(unsigned cohort, std::function<unsigned()> level) {
  if (disabled_) return;
  level_ = std::move(level);
  cohort_ = cohort == 0 ? std::optional("A") : cohort == 1 ? std::optional("B") : std::nullopt;
  for (const Event& event : std::exchange(events_, {})) send(event);
  for (const std::string& id : std::exchange(screenViews_, {})) backend_.trackAnalyticsScreenView(id);
}

void Track::CustomEvent(std::uint32_t metric, std::optional<std::int32_t> value) {
  report({Metric::name(metric), true, value});
}

void Track::FunnelEvent(const std::string& stage, std::int32_t duration_ms) {
  report({"Funnel_" + stage, false, duration_ms});
}

void Track::NewLevelEvent(unsigned level) { FunnelEvent("Level_" + std::to_string(level), 0); }

void Track::report(Event event) {
  if (disabled_) return;
  if (level_) {
    send(event);
  } else {
    events_.push_back(std::move(event));
  }
}

void Track::send(const Event& event) {
  const std::string level = std::to_string(event.leveled ? level_() : 0);
  const auto value = event.value ? std::optional(std::to_string(*event.value)) : std::nullopt;
  backend_.trackAnalyticsEvent({}, event.name, level, value);
  if (cohort_) backend_.trackAnalyticsEvent(cohort_, event.name, level, value);
}

void Track::ScreenView(const std::string& id) {
  if (disabled_) return;
  if (level_) {
    backend_.trackAnalyticsScreenView(id);
  } else {
    screenViews_.push_back(id);
  }
}

void Track::reportAction(const std::string& type, const NativeExtension::Arguments& values) {
  if (!disabled_) backend_.trackAnalyticsAction(type, values);
}

void Track::Purchase(const std::string& item, const std::string& currency, std::uint32_t price) {
  reportAction("SPEND_VIRTUAL_CURRENCY", {item, currency, price});
}
void Track::CurrencyEarning(const std::string& currency, std::uint32_t amount) {
  reportAction("EARN_VIRTUAL_CURRENCY", {currency, amount});
}
void Track::TutorialBegin() { reportAction("TUTORIAL_BEGIN"); }
void Track::TutorialComplete() { reportAction("TUTORIAL_COMPLETE"); }
void Track::AchievementUnlock(const std::string& achievement) {
  reportAction("UNLOCK_ACHIEVEMENT", {achievement});
}
void Track::RatingGained(std::uint32_t rating, std::uint32_t league) {
  reportAction("POST_SCORE", {rating, league});
}
void Track::GameplayModeChosen(const std::string& mode) {
  reportAction("SELECT_CONTENT", {"gameplay_mode", mode});
}

}  // namespace platform
