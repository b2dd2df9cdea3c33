#include "lobby/screens/notification_bar.h"

#include <algorithm>

#include "gui/gui.h"
#include "runtime/filter.h"

namespace lobby {

static constexpr double notification_size = 80, notification_step = 88;  // with the gap below it

// Returns a soft shadow that an object casts on what is below it.
static std::shared_ptr<runtime::Filter> shadowBelow() {
  const auto shadow = std::make_shared<runtime::Glow>();
  shadow->color = 0;
  shadow->alpha = 0.3;
  shadow->offset = {0, 10};
  return shadow;
}

NotificationBar::NotificationBar(Gui& gui) : gui_(gui), icon_shadow_(shadowBelow()) {
  const auto on_click = [this](const runtime::PointerEvent& event) {
    constexpr std::nullptr_t usual_sound = nullptr;
    gui_.ClickHandlerShim(usual_sound, [&] { open(*event.target); });
  };
  clicks_ = gui::addClickListener(gui, *this, on_click);
}

void NotificationBar::clearNotifications() {
  entries_.clear();
  reconstructNotificationBar();
}

void NotificationBar::appendNotification(std::shared_ptr<LobbyNotification> notification) {
  entries_.push_back({std::move(notification), /*state=*/{}});
}

void NotificationBar::fitInto(double height) {
  // The first icon needs `notification_size`, each further one `notification_step`.
  const double further_icons = std::max(0., (height - notification_size) / notification_step);
  const auto room = static_cast<std::size_t>(1 + further_icons);
  if (room == room_) return;
  room_ = room;
  reconstructNotificationBar();
}

// Does nothing if the icon's notification has just disappeared.
void NotificationBar::open(const runtime::DisplayObject& icon) {
  for (const Entry* entry : entriesInBar()) {
    const auto notification = entry->notification;  // a copy, since the callback may clear the list
    const bool is_clicked = notification->getIcon(notification_size).get() == &icon;
    if (is_clicked) return notification_click_fn(*notification);
  }
}

// Removes notifications that are finished, and changes the bar if any state has changed.
void NotificationBar::update() {
  bool is_changed = false;
  for (Entry& entry : entries_) {
    const State state = entry.notification->evalState();
    if (entry.state != state) is_changed = true;
    entry.state = state;
  }
  if (!is_changed) return;

  std::erase_if(entries_, [](const Entry& entry) { return entry.state == State::finished; });
  reconstructNotificationBar();
}

// Puts the icons of the notifications into the bar.
void NotificationBar::reconstructNotificationBar() {
  removeChildren();
  double y = 0;
  for (const Entry* entry : entriesInBar()) {
    const auto icon = entry->notification->getIcon(notification_size);  // the same icon each time
    icon->y = y;
    icon->filters = {icon_shadow_};
    addChild(icon);
    y += notification_step;
  }
}

// Returns the notifications for which the bar has room.
std::vector<const NotificationBar::Entry*> NotificationBar::entriesInBar() const {
  std::vector<const Entry*> entries;
  for (const Entry& entry : entries_) {
    const bool is_visible = entry.state && LobbyNotification::isVisible(*entry.state);
    if (is_visible) entries.push_back(&entry);
  }
  while (entries.size() > room_) {
    const std::size_t dropped = leastImportant(entries);
    entries.erase(entries.begin() + static_cast<std::ptrdiff_t>(dropped));
  }
  return entries;
}

// Returns the index of the last notification that isn't urgent. If all are urgent, returns the last index.
std::size_t NotificationBar::leastImportant(const std::vector<const Entry*>& entries) {
  std::size_t found = entries.size() - 1;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (entries[i]->state != State::urgent) found = i;
  }
  return found;
}

std::vector<std::string> NotificationBar::shownNotifications() const {
  std::vector<std::string> ids;
  for (const Entry* entry : entriesInBar()) ids.push_back(entry->notification->id());
  return ids;
}

}  // namespace lobby
