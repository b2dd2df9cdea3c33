// The notifications at the side of the home screen, one below the other. If there is too little room for all,
// urgent ones come first.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lobby/dialogs/view.h"
#include "lobby/screens/lobby_notification.h"

namespace lobby {

class NotificationBar : public runtime::Container {
 public:
  explicit NotificationBar(Gui& gui);

  void clearNotifications();
  // Adds a notification below the others. `update` then shows it.
  void appendNotification(std::shared_ptr<LobbyNotification> notification);
  void update();                // once a frame
  void fitInto(double height);  // shows as many notifications as fit, but at least one
  std::vector<std::string> shownNotifications() const;  // the ids of those for which there is room

  std::function<void(const LobbyNotification& clicked)> notification_click_fn = [](const auto&) {};

 private:
  using State = LobbyNotification::State;
  struct Entry {
    std::shared_ptr<LobbyNotification> notification;
    std::optional<State> state;  // not set before the first frame
  };
  void open(const runtime::DisplayObject& icon);
  void reconstructNotificationBar();
  std::vector<const Entry*> entriesInBar() const;
  static std::size_t leastImportant(const std::vector<const Entry*>& entries);

  Gui& gui_;
  std::vector<Entry> entries_;
  std::size_t room_ = 1;  // how many icons fit into the bar
  const std::shared_ptr<runtime::Filter> icon_shadow_;
  runtime::Listener clicks_;
};

}  // namespace lobby
