// Everything that the lobby reports to analytics.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/metric.h"
#include "platform/native_app_backend.h"

namespace platform {

// Events contain the player's level, so events and screen views are held back until the player is known. Each
// event is sent without a category. For players in cohort A or B, it is then sent again with the cohort as
// its category.
class Track {
 public:
  explicit Track(NativeAppBackend& backend) : backend_(backend) {}

  void OnUserDataObtained(unsigned cohort, std::function<unsigned()> level);
  void Disable() { disabled_ = true; }  // stops all reports until the program ends

  void CustomEvent(std::uint32_t metric, std::optional<std::int32_t> value = {});
  void ScreenView(const std::string& id);
  void FunnelEvent(const std::string& stage, std::int32_t durationMs);
  void NewLevelEvent(unsigned level);

  // Actions are sent immediately. Unlike events, they are sent only once.
  void Purchase(const std::string& item, const std::string& currency, std::uint32_t price);
  void CurrencyEarning(const std::string& currency, std::uint32_t amount);
  void TutorialBegin();
  void TutorialComplete();
  void AchievementUnlock(const std::string& achievement);
  void RatingGained(std::uint32_t rating, std::uint32_t league);
  void GameplayModeChosen(const std::string& mode);

 private:
  struct Event {
    std::string name;
    bool containsLevel;  // the player's level; otherwise the event contains 0
    std::optional<std::int32_t> value;
  };
  void report(Event event);
  void send(const Event& event);
  void reportAction(const std::string& type,
                    const NativeExtension::Arguments& values = NativeExtension::none);

  NativeAppBackend& backend_;
  bool disabled_ = false;
  std::function<unsigned()> level_;  // empty until the player is known
  std::optional<std::string> cohort_;
  std::vector<Event> waitingEvents_;
  std::vector<std::string> waitingScreenViews_;
};

}  // namespace platform
