#include "sample_lobby.h"

#include <algorithm>
#include <stdexcept>

SampleLobby::SampleLobby(runtime::Application& application, core::Language::Index language)
    : loop(*application.clock, application.errors),
      language(language),
      http_(application),
      frame_(application.stage.frame.add([this](double) { loop.frame(); })),
      gui(application, http_, loop, this->language),
      dialogs(gui) {
  loop.clock.setGametime(0);
}

std::vector<std::string> SampleLobby::names() const {
  std::vector<std::string> names;
  for (const gui::AnyView* view : dialogs.views()) names.push_back(view->name);
  return names;
}

gui::Symbol& SampleLobby::show(const std::string& name) {
  const auto view = std::ranges::find(dialogs.views(), name, &gui::AnyView::name);
  if (view == dialogs.views().end()) throw std::runtime_error("there is no view '" + name + "'");
  gui::Symbol& symbol = (*view)->get();
  if (const auto sample = dialogSamples.find(name); sample != dialogSamples.end()) sample->second(*this);
  return symbol;
}
