// The lobby's views, filled with the data of a player of assets/data/server.json.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/modal_dialogs.h"
#include "lobby/screens/screens_and_panels.h"

class SampleLobby {
 public:
  SampleLobby(runtime::Application& application, core::Language::Index language,
              const std::string& player = "rich");

  // Returns the names of all views, and those of other states of a view, such as "screen_warlock.cups".
  std::vector<std::string> names() const;
  // Returns the names that contain a part of this one, such as "screen_deck" for "dlg_deck". If there are
  // none, returns all names.
  std::vector<std::string> namesLike(const std::string& name) const;
  // Fills a view with sample data, creating it on first use. Doesn't add it to the stage. Screens are laid
  // out for a display of that height.
  gui::Symbol& show(const std::string& name, double height = 720);
  // Fills a view that has several pages, and turns to the second one.
  void showSecondPage(const std::string& name);

  // The longest and widest names that players can give themselves and their clans
  static constexpr char longName[] = "WWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWWW",
                        longTag[] = "WWWWWWWWWWWWWWW";

  core::FrameLoop loop;
  const core::Language language;

 private:
  runtime::HttpClient http_;
  runtime::Listener frame_;
  lobby::AllItemsDatabase items_;
  lobby::PlayerNews news_;

 public:
  lobby::GameSession session;
  gui::Gui gui;
  lobby::ItemIcons icons{gui};
  lobby::ModalDialogs dialogs;
  lobby::ScreensAndPanels screens;
};

// One entry for each view that shows data: the name of its getter and the function that fills it. Other
// states of a view have a suffix: "screen_warlock.cups".
using Samples = std::map<std::string, std::function<void(SampleLobby& lobby)>>;
extern const Samples dialogSamples, screenSamples;
