#include "sight.h"

#include <algorithm>
#include <functional>

#include "lobby/battles/battle_host.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/worldmap/world_map_widget.h"
#include "runtime/text.h"
#include "runtime/text_field.h"

namespace lobby {

using runtime::Container, runtime::DisplayObject, runtime::Point;

std::string placeOf(Client& client) {
  const gui::Symbol* dialog = client.frame.modalDialog();
  const Screen* screen = client.frame.screen();
  std::string place = screen ? screen->name : "nowhere";
  if (dialog) place += " > " + dialog->name;
  if (client.gui.displayList.has(client.dialogs.get<Dialog_Process>())) place += " > waiting";
  return place;
}

std::vector<Control> controlsOf(Client& client, std::size_t most) {
  runtime::Stage& stage = client.application.stage;
  const Container& panel = client.screens.get<Panel_LobbyTop>();
  std::vector<Control> found;
  const std::function<void(const Container&)> collect = [&](const Container& in) {
    if (!in.touchableChildren) return;
    for (const auto& child : in.children()) {
      if (found.size() >= most) return;
      if (!child->visible || !child->touchable) continue;
      const auto* inner = dynamic_cast<const Container*>(child.get());
      if (!child->handCursor) {
        if (inner) collect(*inner);
        continue;
      }
      const Point middle = child->globalBounds().center();
      const DisplayObject* met = stage.hit(middle);
      if (!met || (met != child.get() && !(inner && inner->contains(*met)))) continue;
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      const std::string name = child->name + (button ? " " + button->text() : "");
      std::string place = (panel.contains(*child) ? "" : placeOf(client) + ": ") + name;
      std::erase_if(place, [](char letter) { return letter >= '0' && letter <= '9'; });
      found.push_back({middle, name, place});
    }
  };
  // While a request is pending, or a notice shows its failure, only this dialog responds.
  const gui::Symbol& waiting = client.dialogs.get<Dialog_Process>();
  client.gui.displayList.has(waiting) ? collect(waiting) : collect(stage);
  std::erase_if(found, [](const Control& control) { return control.name.starts_with("btn_goto_community"); });
  return found;
}

std::string homeText(Client& client) {
  std::string all;
  const std::function<void(const Container&)> read = [&](const Container& in) {
    for (const auto& child : in.children()) {
      if (!child->visible || child->name == "lbl_price" || child->name.ends_with("_timer")) continue;
      const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
      if (child->handCursor) all += child->name + "\n";
      if (field && field->text().find(':') == std::string::npos)
        all += child->name + " " + field->text() + "\n";
      if (const auto* inner = dynamic_cast<const Container*>(child.get())) read(*inner);
    }
  };
  read(client.screens.get<Panel_LobbyTop>());
  read(client.screens.get<Screen_Lobby>());
  return all;
}

std::string resultOnBoard(const Client& client) {
  if (!client.battles.running() || client.gui.displayList.container().visible) return "";
  static constexpr std::string_view results[] = {"victory", "defeat", "draw"};
  const std::function<std::string(const Container&)> read = [&](const Container& in) -> std::string {
    for (const auto& child : in.children()) {
      if (!child->visible) continue;
      if (const auto* field = dynamic_cast<const runtime::TextField*>(child.get())) {
        const auto* said = std::ranges::find(results, runtime::toLower(field->text()));
        if (said != std::end(results)) return std::string(*said);
      }
      const auto* inner = dynamic_cast<const Container*>(child.get());
      if (std::string said = inner ? read(*inner) : ""; !said.empty()) return said;
    }
    return "";
  };
  return read(client.application.stage);
}

// Gives access to the widget's protected map.
struct OpenMap : WorldMapWidget {
  static const WorldMap* of(const WorldMapWidget& widget) { return (widget.*(&OpenMap::map_)).get(); }
};

std::optional<Places> exploredOnMap(Client& client) {
  if (!client.frame.isOpen(client.screens.get<Screen_WorldMap>())) return {};
  const WorldMap* map = nullptr;
  const std::function<void(const Container&)> find = [&](const Container& in) {
    for (const auto& child : in.children()) {
      if (const auto* widget = dynamic_cast<const WorldMapWidget*>(child.get())) map = OpenMap::of(*widget);
      if (const auto* inner = dynamic_cast<const Container*>(child.get()); inner && !map) find(*inner);
    }
  };
  find(client.application.stage);
  if (!map) return {};
  Places explored;
  for (int y = 0; y < map->size(); ++y) {
    for (int x = 0; x < map->size(); ++x) {
      const core::Cell cell = core::Cell::Decode(map->storageCell(x, y));
      if (cell.state == core::Cell::STATE_DISCOVERED && cell.content != core::Cell::CONTENT_CASTLE)
        explored.insert(core::CellWord::PackCoords(std::uint32_t(x), std::uint32_t(y)));
    }
  }
  return explored;
}

}  // namespace lobby
