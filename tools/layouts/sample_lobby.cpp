/*
 * Builds a lobby around one player's data and hands out its views by name, filled by the entries
 * of the sample tables. The constructor logs the player in, so that the session is ready before a
 * view is filled. `show` looks up the part of the name before the dot among the dialogs and then
 * the screens, and runs the sample stored under the whole name. The views share one session and
 * one clock, so what a sample changes there is still changed when the next one runs.
 */
#include "sample_lobby.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "gui/page_navigation_widget.h"
#include "lobby/data/login_data.h"
#include "lobby/screens/screen.h"
#include "runtime/text.h"
#include "server/login_record.h"
#include "server/model_players.h"

// Members are initialized in the order of their declaration in the header, whatever the order
// here. `session` takes `items_` and `news_`, and `gui` takes `http_` and `loop`, so those must
// stay declared before them.
SampleLobby::SampleLobby(runtime::Application& application, core::Language::Index language,
                         const std::string& player)
    : loop(*application.clock, application.errors),
      language(language),
      http_(application),
      frame_(application.stage.frame.add([this](double) { loop.frame(); })),
      items_(bridge::loadCardDatabase(application.files.path("assets/data/cards.json"))),
      session(loop.clock, this->language, items_, news_, application.log, *application.clock),
      gui(application, http_, loop, this->language),
      dialogs(gui),
      screens(gui) {
  const auto serverData = runtime::parse(application.files.readText("assets/data/server.json"));
  const std::string playerId = "se@" + player;  // "se" is the platform of players without a social network
  const runtime::Record playerData = server::modelPlayer(serverData, player);
  session.init(server::loginRecord(serverData, playerData, playerId, application.clock->unixTime()));
  // Game time starts at the login, the same moment from which Painter::setTimeSinceLogin counts.
  loop.clock.setGametime(session.login->login_time);
  // Views must have room for long numbers and names.
  session.user.adjustSoftCurrency(12345678);
  session.user.adjustHardCurrency(1234567);
  session.user.adjustChestkeys(1234);
  if (lobby::Clan* clan = session.user_clan()) {
    clan->tag = longTag;
    clan->softcurrency = 123456789;
    // `at` throws if the clan has fewer than two members, so the sample data must have a second
    // one.
    clan->members->at(1).name = longName;  // the second in the list of members
  }
}

std::vector<std::string> SampleLobby::names() const {
  std::vector<std::string> names = dialogs.names();
  std::ranges::copy(screens.names(), std::back_inserter(names));
  for (const Samples* samples : {&dialogSamples, &screenSamples}) {
    for (const auto& [name, fill] : *samples) {
      // Names without a dot are in the lists of dialogs and screens already and would appear
      // twice.
      const bool isOtherState = name.find('.') != std::string::npos;
      if (isOtherState) names.push_back(name);
    }
  }
  return names;
}

std::vector<std::string> SampleLobby::namesLike(const std::string& name) const {
  std::vector<std::string> parts = runtime::split(name, "_");
  // Too many views have these parts in common.
  std::erase_if(parts, [](const std::string& part) { return part == "dlg" || part == "screen"; });

  std::vector<std::string> similarNames;
  for (const std::string& existingName : names()) {
    const auto isInExistingName = [&](const std::string& part) {
      return existingName.find(part) != std::string::npos;
    };
    if (std::ranges::any_of(parts, isInExistingName)) similarNames.push_back(existingName);
  }
  // For "screen" or "dlg" no parts are left to look for, so nothing matches and the whole list is
  // returned.
  return similarNames.empty() ? names() : similarNames;
}

gui::Symbol& SampleLobby::show(const std::string& name, double height) {
  // "screen_warlock.cups" is another state of the view "screen_warlock".
  const std::string viewName = name.substr(0, name.find('.'));
  gui::Symbol* view = dialogs.find(viewName);
  if (!view) view = screens.find(viewName);
  if (!view) {
    const std::string similarNames = runtime::join(namesLike(name), "\n");
    throw std::runtime_error("there is no view '" + name + "', but there are:\n" + similarNames);
  }

  for (const Samples* samples : {&dialogSamples, &screenSamples}) {
    const auto sample = samples->find(name);
    if (sample == samples->end()) continue;  // views that show no data have no sample
    const auto& fillView = sample->second;
    fillView(*this);
  }
  // Follows the sample, because some samples lay out their screen for a height of 720 themselves.
  // The caller's height must win.
  if (auto* screen = dynamic_cast<lobby::Screen*>(view)) screen->layoutControls(height);
  return *view;
}

// Searches the view's direct children for the page control. Pages count from 0, so 1 is the
// second. Samples call this while `show` runs for a name such as "screen_ranking.page2", so `show`
// is entered twice, with different names.
void SampleLobby::showSecondPage(const std::string& name) {
  for (const auto& child : show(name).children()) {
    auto* pages = dynamic_cast<gui::PageNavigationWidget*>(child.get());
    if (pages) return pages->open(1);
  }
  throw std::runtime_error(name + " has no pages");
}
