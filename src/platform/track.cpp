#include "platform/track.h"

#include <nlohmann/json.hpp>
#include <utility>

namespace platform {

// Called after each login, when the player is known. `level` returns the player's current level.
void Track::OnUserDataObtained(unsigned cohort, std::function<unsigned()> level) {
  if (disabled_) return;
  level_ = std::move(level);
  cohort_.reset();
  if (cohort == 0) cohort_.emplace("A");
  if (cohort == 1) cohort_.emplace("B");

  // Sends what was held back until now.
  const std::vector<Event> events = std::exchange(waitingEvents_, {});
  for (const Event& event : events) send(event);
  const std::vector<std::string> screenViews = std::exchange(waitingScreenViews_, {});
  for (const std::string& id : screenViews) backend_.trackAnalyticsScreenView(id);
}

// Reports an event of the list in `metrics.inc`. `metric` is a Metric::Id.
void Track::CustomEvent(std::uint32_t metric, std::optional<std::int32_t> value) {
  report({.name = Metric::name(metric), .containsLevel = true, .value = value});
}

// Reports that a new player has reached a stage, and how long that took since the previous one.
void Track::FunnelEvent(const std::string& stage, std::int32_t durationMs) {
  report({.name = "Funnel_" + stage, .containsLevel = false, .value = durationMs});
}

void Track::NewLevelEvent(unsigned level) {
  FunnelEvent("Level_" + std::to_string(level), /*duration_ms=*/0);
}

// Sends an event, or holds it back until `OnUserDataObtained` is called.
void Track::report(Event event) {
  if (disabled_) return;
  const bool isPlayerKnown = level_ != nullptr;  // the function that returns the player's level
  if (isPlayerKnown) {
    send(event);
  } else {
    waitingEvents_.push_back(std::move(event));
  }
}

// Sends an event without a category, and then once more with the player's cohort as the category.
void Track::send(const Event& event) {
  const unsigned level = event.containsLevel ? level_() : 0;
  std::optional<std::string> value;
  if (event.value) value = std::to_string(*event.value);
  backend_.trackAnalyticsEvent(/*category=*/{}, event.name, std::to_string(level), value);
  if (cohort_) backend_.trackAnalyticsEvent(cohort_, event.name, std::to_string(level), value);
}

// Reports that the player has opened a screen, or holds this back until `OnUserDataObtained` is called.
void Track::ScreenView(const std::string& id) {
  if (disabled_) return;
  const bool isPlayerKnown = level_ != nullptr;  // `OnUserDataObtained` sets this function
  if (isPlayerKnown) {
    backend_.trackAnalyticsScreenView(id);
  } else {
    waitingScreenViews_.push_back(id);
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
