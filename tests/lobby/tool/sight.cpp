#include "sight.h"

#include <algorithm>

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

// Whether the player waits for the server's answer, or reads that a request has failed.
static bool isRequestDialogOpen(Client& client) {
  return client.gui.displayList.has(client.dialogs.get<Dialog_Process>());
}

std::string openViews(Client& client) {
  const Screen* screen = client.frame.screen();
  const gui::Symbol* dialog = client.frame.modalDialog();
  std::string views = screen ? screen->name : "nowhere";
  if (dialog) views += " > " + dialog->name;
  if (isRequestDialogOpen(client)) views += " > waiting";
  return views;
}

// Controls

// Whether a tap on the control's middle would reach it. Otherwise something else covers it.
static bool isReachable(Client& client, const DisplayObject& control) {
  const Point middle = control.globalBounds().center();
  const DisplayObject* touched = client.application.stage.hit(middle);
  if (!touched) return false;
  if (touched == &control) return true;

  const auto* container = dynamic_cast<const Container*>(&control);
  return container && container->contains(*touched);  // a part of the control, such as its caption
}

static Control describeControl(Client& client, const DisplayObject& control) {
  std::string name = control.name;
  const auto* button = dynamic_cast<const gui::Button*>(&control);
  if (button) name += " " + button->text();

  std::string key = name;
  const Container& topPanel = client.screens.get<Panel_LobbyTop>();
  const bool isOnAllScreens = topPanel.contains(control);
  if (!isOnAllScreens) key = openViews(client) + ": " + name;
  std::erase_if(key, [](char letter) { return letter >= '0' && letter <= '9'; });
  return {control.globalBounds().center(), name, key};
}

// Adds the controls in this container that a tap would reach, until there are `most`.
static void addControls(Client& client, const Container& container, std::size_t most,
                        std::vector<Control>& controls) {
  if (!container.touchableChildren) return;
  for (const auto& child : container.children()) {
    if (controls.size() >= most) return;
    const bool mayRespond = child->visible && child->touchable;
    if (!mayRespond) continue;

    const bool isControl = child->handCursor;
    const auto* inner = dynamic_cast<const Container*>(child.get());
    if (isControl) {
      if (isReachable(client, *child)) controls.push_back(describeControl(client, *child));
    } else if (inner) {
      addControls(client, *inner, most, controls);
    }
  }
}

std::vector<Control> controlsOf(Client& client, std::size_t most) {
  std::vector<Control> controls;
  if (isRequestDialogOpen(client)) {
    // Only this dialog responds then.
    addControls(client, client.dialogs.get<Dialog_Process>(), most, controls);
  } else {
    addControls(client, client.application.stage, most, controls);
  }
  // This button opens a page in the browser.
  std::erase_if(controls,
                [](const Control& control) { return control.name.starts_with("btn_goto_community"); });
  return controls;
}

// Texts

// Adds a line for each control and each text in this container.
static void addHomeText(const Container& container, std::string& lines) {
  for (const auto& child : container.children()) {
    const bool isTimer = child->name.ends_with("_timer");
    const bool isPriceForSkipping = child->name == "lbl_price";  // falls with the remaining time
    if (!child->visible || isTimer || isPriceForSkipping) continue;

    if (child->handCursor) lines += child->name + "\n";
    const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
    if (field) {
      const bool isTime = field->text().find(':') != std::string::npos;  // such as "01:02:05"
      if (!isTime) lines += child->name + " " + field->text() + "\n";
    }
    const auto* inner = dynamic_cast<const Container*>(child.get());
    if (inner) addHomeText(*inner, lines);
  }
}

std::string homeText(Client& client) {
  std::string lines;
  addHomeText(client.screens.get<Panel_LobbyTop>(), lines);
  addHomeText(client.screens.get<Screen_Lobby>(), lines);
  return lines;
}

// Returns the first text in this container that is a battle's result, in lower case; "" if there is none.
static std::string findResult(const Container& container) {
  for (const auto& child : container.children()) {
    if (!child->visible) continue;
    const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
    if (field) {
      const std::string text = runtime::toLower(field->text());
      const bool isResult = text == "victory" || text == "defeat" || text == "draw";
      if (isResult) return text;
    }
    const auto* inner = dynamic_cast<const Container*>(child.get());
    if (inner) {
      const std::string result = findResult(*inner);
      if (!result.empty()) return result;
    }
  }
  return "";
}

std::string resultOnBoard(const Client& client) {
  const bool isLobbyShown = client.gui.displayList.container().visible;
  const bool isBoardShown = client.battles.running() && !isLobbyShown;
  if (!isBoardShown) return "";
  return findResult(client.application.stage);
}

// The world map

// Gives access to the widget's protected map.
struct OpenMap : WorldMapWidget {
  static const WorldMap* of(const WorldMapWidget& widget) {
    const auto map = &OpenMap::map_;  // a pointer to the member, which only derived classes can name
    return (widget.*map).get();
  }
};

// Returns the map of the first map widget in this container; null if there is none.
static const WorldMap* findMap(const Container& container) {
  for (const auto& child : container.children()) {
    const auto* widget = dynamic_cast<const WorldMapWidget*>(child.get());
    if (widget) return OpenMap::of(*widget);
    const auto* inner = dynamic_cast<const Container*>(child.get());
    const WorldMap* map = inner ? findMap(*inner) : nullptr;
    if (map) return map;
  }
  return nullptr;
}

std::optional<Places> exploredOnMap(Client& client) {
  const bool isMapOpen = client.frame.isOpen(client.screens.get<Screen_WorldMap>());
  if (!isMapOpen) return std::nullopt;
  const WorldMap* map = findMap(client.application.stage);
  if (!map) return std::nullopt;

  Places explored;
  for (int y = 0; y < map->size(); ++y) {
    for (int x = 0; x < map->size(); ++x) {
      const core::Cell cell = core::Cell::Decode(map->storageCell(x, y));
      const bool isExplored = cell.state == core::Cell::STATE_DISCOVERED;
      const bool isCastle = cell.content == core::Cell::CONTENT_CASTLE;  // known from the start, so not saved
      if (!isExplored || isCastle) continue;
      explored.insert(core::CellWord::PackCoords(std::uint32_t(x), std::uint32_t(y)));
    }
  }
  return explored;
}

}  // namespace lobby
