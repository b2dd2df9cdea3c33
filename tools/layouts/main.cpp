// Shows the views of the lobby with sample data, in both languages.
//   layouts                     all of them on sheets, layouts_1.png and so on
//   layouts NAME FILE.png       one: its getter, such as dlg_msgbox_notice, or a layout without its class
//   layouts --open NAME...      in a window: the space bar opens the next one above, buttons close the top
//   one
// It also takes the start options of programs with a window, such as --system Android, and says what is
// wrong.
#include <cstdio>

#include "checker.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "runtime/program.h"
#include "sample_lobby.h"

namespace {

constexpr int margin = 40;

runtime::PicturePtr draw(const std::string& name, core::Language::Index language) {
  runtime::Application::Options options;
  options.display = runtime::Application::Display::offscreen;
  runtime::Application application(options);
  SampleLobby lobby(application, language);
  const auto layout = name.starts_with("asset_") ? std::make_shared<gui::Symbol>(lobby.gui, name) : nullptr;
  const gui::Symbol& view = layout ? *layout : lobby.show(name);
  for (const std::string& fault : faultsOf(view))
    std::printf("%s: %s\n", lobby.language.code().data(), fault.c_str());
  const runtime::Rectangle bounds = view.bounds();
  const int width = static_cast<int>(bounds.width) + 2 * margin;
  const int height = static_cast<int>(bounds.height) + 2 * margin;
  runtime::Picture ground(width, height, 0xFF503C30);
  ground.draw(*application.draw(view, width, height, {1, 0, 0, 1, margin - bounds.x, margin - bounds.y}), 0,
              0);
  return std::make_shared<runtime::Picture>(std::move(ground));
}

// Both languages side by side
runtime::PicturePtr draw(const std::string& name) {
  const auto russian = draw(name, core::Language::russian), english = draw(name, core::Language::english);
  const auto both = std::make_shared<runtime::Picture>(2 * russian->width(), russian->height());
  both->copy(*russian, 0, 0);
  both->copy(*english, russian->width(), 0);
  return both;
}

void drawSheets() {
  constexpr int width = 1920, height = 2400;
  runtime::Application application({});
  const std::vector<std::string> names = SampleLobby(application, core::Language::english).names();
  runtime::Picture sheet(width, height, 0xFF503C30);
  int y = 0, sheets = 0;
  const auto save = [&] { sheet.save("layouts_" + std::to_string(++sheets) + ".png"); };
  for (const std::string& name : names) {
    const auto both = draw(name);
    const auto small = both->scaled(width, both->height() * width / both->width());
    if (y + small->height() > height) {
      save();
      sheet.fill(0xFF503C30);
      y = 0;
    }
    sheet.copy(*small, 0, y);
    y += small->height();
  }
  save();
}

// Opens dialogs as the lobby does.
class Window {
 public:
  Window(runtime::Application& application, std::vector<std::string> names)
      : lobby_(application, core::Language::of(application.device.language).index()),
        names_(std::move(names)),
        dialogs_(lobby_.gui,
                 lobby_.gui.mobile ? gui::InterstitialEffect::instantSwapWithCentering
                                   : gui::InterstitialEffect::fade,
                 lobby_.gui.mobile ? 0 : 0.7, gui::LAYER::GUI_MODAL_DIALOG,
                 gui::LAYER::GUI_MODAL_DIALOG_TINT),
        keys_(application.stage.keyDown.add([this](runtime::KeyEvent& event) {
          if (event.code == ' ') open();
        })) {
    application.stage.clearColor = 0x6A5040;
    lobby_.loop.tick = [this] { dialogs_.update(); };
    open();
  }

 private:
  void open() {
    if (next_ == names_.size()) return;
    gui::Symbol& view = lobby_.show(names_[next_++]);
    gui::DisplayObjectStackController::ClickHandlers handlers;
    for (const auto& child : view.children()) {
      auto* button = dynamic_cast<gui::Button*>(child.get());
      if (button)
        handlers.emplace(button, gui::ClickHandler(lobby_.gui, *button, [this] { dialogs_.hide(); }));
    }
    dialogs_.show(view, {}, {}, 1, std::move(handlers));
  }

  SampleLobby lobby_;
  const std::vector<std::string> names_;
  std::size_t next_ = 0;
  gui::DisplayObjectStackController dialogs_;
  runtime::Listener keys_;
};

}  // namespace

int main(int count, char** arguments) {
  const std::vector<std::string> words(arguments + 1, arguments + count);
  if (words.size() > 1 && words[0] == "--open") {
    return runtime::runProgram(count, arguments, "layouts",
                               [](runtime::Application& application, const std::vector<std::string>& names) {
                                 return std::make_shared<Window>(application,
                                                                 std::vector(names.begin() + 1, names.end()));
                               });
  }
  if (!words.empty() && words.size() != 2) return std::fputs("usage: layouts [NAME FILE.png]\n", stderr), 2;
  try {
    if (words.empty()) {
      drawSheets();
    } else {
      draw(words[0])->save(words[1]);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
