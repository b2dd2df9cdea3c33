// The views of a lobby, filled with what a player of assets/data/server.json has.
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

  std::vector<std::string> names() const;  // of all views and their states
  // Makes it when it is new, and fills it anew. Screens are laid out for a display of that height.
  gui::Symbol& show(const std::string& name, double height = 720);

  // As long and wide as players may call themselves and their clans; and he is rich.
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

// One row for each view that has anything to fill: the name of its getter, and what fills it. Other states of
// a view follow a point: "screen_warlock.cups".
using Samples = std::map<std::string, std::function<void(SampleLobby& lobby)>>;
extern const Samples dialogSamples, screenSamples;
