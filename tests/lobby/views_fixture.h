// A player whose open views can be read and tapped. Tests compare the texts of a view with those after a new
// login, which shows what the server has stored.
#pragma once

#include "lobby/rules/resources.h"
#include "lobby/screens/screen_lobby.h"
#include "tests/lobby/bad_connection_fixture.h"

namespace lobby {

struct ViewsFixture : BadConnectionFixture {
  // Returns all texts of a view, except for remaining times and the victims of raids.
  static std::string textOf(const runtime::Container& view) {
    std::string text;
    for (const auto& child : view.children()) {
      if (!child->visible || child->alpha == 0) continue;
      const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      const auto* inner = dynamic_cast<const runtime::Container*>(child.get());
      if (field && !field->text().empty()) text += child->name + ": " + field->text() + "\n";
      if (button) text += child->name + (button->enabled() ? "\n" : " (off)\n");
      if (inner) text += textOf(*inner);
    }
    static const std::regex times("[0-9]+:[0-9:]+"), victims("lbl_name: [^\n]*\nlbl_rating: [^\n]*");
    return std::regex_replace(std::regex_replace(text, times, "(time)"), victims, "(victim)");
  }
  // Returns the open dialog, or the screen if there is none.
  const runtime::Container& topView() const {
    const gui::Symbol* dialog = client->frame.modalDialog();
    return dialog ? *dialog : static_cast<const runtime::Container&>(*client->frame.screen());
  }
  bool homeIsShown() const { return &topView() == &client->screens.get<Screen_Lobby>(); }
  // Returns the first control of this name that a tap would reach.
  runtime::DisplayObject* findControl(const runtime::Container& in, const std::string& name) const {
    for (const auto& child : in.children()) {
      const auto* inner = dynamic_cast<const runtime::Container*>(child.get());
      if (!child->visible) continue;
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      if (child->name == name && (!button || button->enabled())) {
        const runtime::DisplayObject* met = device->application->stage.hit(child->globalBounds().center());
        if (met == child.get() || (met && inner && inner->contains(*met))) return child.get();
      }
      if (inner) {
        if (runtime::DisplayObject* found = findControl(*inner, name)) return found;
      }
    }
    return nullptr;
  }
  using LobbyFixture::tap;
  // Taps the control of this name, such as "btn_buy", in the open dialog or screen.
  void tap(const std::string& name) {
    runtime::DisplayObject* control = findControl(topView(), name);
    ASSERT_TRUE(control) << name << " in\n" << textOf(topView());
    tap(*device, *control);
  }
  // Logs in a player who can pay for every offer, in a week with the warlock's event.
  void logInWithPlenty(const std::string& name) {
    closeGame();
    clock->startedAt = 1.7e12 + 7 * 24 * 3600e3;
    logIn(name);
    const std::string player = user().qvuid();
    closeGame();
    editPlayerOnServer(player, [](server::Player& rich) {
      for (const char* resource : {"free_hard_currency", "honor", "runes", "scrolls", "catalysts"}) {
        rich.user()[resource] = 20000;
      }
      rich.user()["portal_shard_regen_start_ms"] = rich.now;
      rich.user()["bonus_hp"] = 0;
      rich.user()["secret_end_time_ms"] = 0;
      rich.user()["referrer"] = "oleg";
      setUpgradeTimeLeft(rich, "bld_arsenal", /*seconds=*/24 * 3600);
    });
    logIn(name);
  }
  // Returns the amount of each resource.
  std::map<std::string, std::uint32_t> balancesOnServer() {
    std::map<std::string, std::uint32_t> all;
    server->game().runTransaction([&] {
      const server::Player& player = server->game().player(user().qvuid());
      for (const Resource& resource : resources)
        all[std::string(resource.name)] = player.total(resource.name);
    });
    return all;
  }
  std::uint32_t coinsOnServer() { return balancesOnServer()[ResourceType::COINS]; }
};

}  // namespace lobby
