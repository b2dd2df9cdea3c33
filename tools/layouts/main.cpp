// Shows the views of the lobby with sample data, in both languages.
//   layouts                     all of them on sheets, layouts_1.png and so on
//   layouts NAME FILE.png       one: its getter, such as dlg_msgbox_notice, or a layout without its class
//   layouts --open NAME...      in a window: the space bar opens the next one above, buttons close the top
//   one
// It also takes the start options of programs with a window, such as --system Android, and says what is
// wrong.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

#include "checker.h"
#include "core/numbers.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui/tools.h"
#include "runtime/program.h"
#include "sample_lobby.h"

namespace {

constexpr int margin = 40;
constexpr runtime::Picture::Pixel ground = 0xFF503C30;

// Draws views of one lobby into pictures.
class Painter {
 public:
  explicit Painter(core::Language::Index language)
      : application_({.display = runtime::Application::Display::offscreen}), lobby_(application_, language) {}

  std::vector<std::string> names() const { return lobby_.names(); }

  runtime::PicturePtr draw(const std::string& name) {
    const auto layout =
        name.starts_with("asset_") ? std::make_shared<gui::Symbol>(lobby_.gui, name) : nullptr;
    const gui::Symbol& view = layout ? *layout : lobby_.show(name);
    for (const std::string& fault : faultsOf(view)) {
      std::printf("%s: %s\n", std::string(lobby_.language.code()).c_str(), fault.c_str());
    }
    const runtime::Rectangle bounds = view.bounds();
    const int width = static_cast<int>(bounds.width) + 2 * margin;
    const int height = static_cast<int>(bounds.height) + 2 * margin;
    const auto picture = std::make_shared<runtime::Picture>(width, height, ground);
    const runtime::Matrix place{1, 0, 0, 1, margin - bounds.x, margin - bounds.y};
    picture->draw(*application_.draw(view, width, height, place), 0, 0);
    return picture;
  }

 private:
  runtime::Application application_;
  SampleLobby lobby_;
};

class Painters {
 public:
  std::vector<std::string> names() const { return russian_.names(); }

  runtime::PicturePtr draw(const std::string& name) {
    const auto left = russian_.draw(name), right = english_.draw(name);
    const auto both = std::make_shared<runtime::Picture>(2 * left->width(), left->height());
    both->copy(*left, 0, 0);
    both->copy(*right, left->width(), 0);
    return both;
  }

 private:
  Painter russian_{core::Language::russian}, english_{core::Language::english};
};

void drawSheets() {
  constexpr int width = 1920, height = 2400;
  Painters painters;
  runtime::Picture sheet(width, height, ground);
  int y = 0, sheets = 0;
  const auto save = [&] { sheet.save("layouts_" + std::to_string(++sheets) + ".png"); };
  for (const std::string& name : painters.names()) {
    const auto both = painters.draw(name);
    const double scale = std::min(1.0, static_cast<double>(width) / both->width());
    const auto shown =
        both->scaled(static_cast<int>(both->width() * scale), static_cast<int>(both->height() * scale));
    if (y + shown->height() > height) {
      save();
      sheet.fill(ground);
      y = 0;
    }
    sheet.copy(*shown, 0, y);
    y += shown->height();
  }
  save();
  long pages = 0;
  std::ifstream("/proc/self/statm").ignore(20, ' ') >> pages;
  std::printf("%zu views in both languages take %ld MB\n", painters.names().size(),
              pages * sysconf(_SC_PAGESIZE) >> 20);
}

// Opens views as the lobby does.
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
        screens_(lobby_.gui, gui::InterstitialEffect::instantSwap, 0, gui::LAYER::GUI),
        keys_(application.stage.keyDown.add([this](runtime::KeyEvent& event) {
          if (event.code == ' ') open();
        })) {
    application.stage.clearColor = 0x6A5040;
    dialogs_.setGlobalScale(
        core::EvalGlobalScaleFactor(application.stage.stageHeight(), application.device.dotsPerInch));
    lobby_.loop.tick = [this] { dialogs_.update(); };
    open();
  }

 private:
  void open() {
    if (next_ == names_.size()) return;
    gui::Symbol& view = lobby_.show(names_[next_++]);
    auto* screen = dynamic_cast<lobby::Screen*>(&view);
    gui::DisplayObjectStackController& stack = screen ? screens_ : dialogs_;
    if (screen) {
      const runtime::Stage& stage = lobby_.gui.application.stage;
      gui::SetScreenWidthProportionally(*screen, stage.stageWidth());
      screen->layoutControls(stage.stageHeight() / screen->scaleY);
    }
    gui::DisplayObjectStackController::ClickHandlers handlers;
    for (const auto& child : view.children()) {
      auto* button = dynamic_cast<gui::Button*>(child.get());
      if (button)
        handlers.emplace(button, gui::ClickHandler(lobby_.gui, *button, [&stack] { stack.hide(); }));
    }
    stack.show(view, {}, {}, 1, std::move(handlers));
  }

  SampleLobby lobby_;
  const std::vector<std::string> names_;
  std::size_t next_ = 0;
  gui::DisplayObjectStackController dialogs_, screens_;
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
      Painters().draw(words[0])->save(words[1]);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
