// Shows the views of the lobby with sample data, in both languages.
//   layouts                          draws sheets: layouts_1.png and so on with all views on three displays,
//                                    styles.png with the styles of theme.xml, and kingdoms.png with a new
//                                    player's kingdom and a rich one's, during an upgrade and after it
//   layouts NAME FILE.png            draws one view by the name of its getter, such as dlg_msgbox_notice, or
//                                    a layout without its class
//   layouts NAME FILE.png 1280x720   draws it as players see it on a display of that size
//   layouts --open NAME...           opens the first view in a window. The space bar opens the next one above
//                                    it, and buttons close the top one.
// Also takes the start options of programs with a window, such as --system Android. Prints faults, and how
// many pixels of pictures each view loads in addition.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <set>

#include "checker.h"
#include "core/numbers.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui/tools.h"
#include "lobby/data/login_data.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "runtime/program.h"
#include "sample_lobby.h"
#include "style_sheet.h"

namespace {

constexpr int margin = 40;
constexpr runtime::Picture::Pixel ground = 0xFF503C30;

struct Display {
  int width, height;
};
constexpr Display displays[] = {{1024, 768}, {1280, 720}, {2400, 1080}};

// Draws views of one lobby into pictures.
class Painter {
 public:
  explicit Painter(core::Language::Index language, const std::string& player = "rich")
      : application_({.display = runtime::Application::Display::offscreen}),
        lobby_(application_, language, player) {}

  std::vector<std::string> names() const { return lobby_.names(); }
  runtime::PicturePtr styles() { return drawStyles(lobby_); }

  runtime::PicturePtr draw(const std::string& name) {
    const auto layout =
        name.starts_with("asset_") ? std::make_shared<gui::Symbol>(lobby_.gui, name) : nullptr;
    const gui::Symbol& view = layout ? *layout : lobby_.show(name);
    printNewFaults(view);
    const runtime::Rectangle bounds = view.bounds();
    const int width = static_cast<int>(bounds.width) + 2 * margin;
    const int height = static_cast<int>(bounds.height) + 2 * margin;
    const auto picture = std::make_shared<runtime::Picture>(width, height, ground);
    const runtime::Matrix place{1, 0, 0, 1, margin - bounds.x, margin - bounds.y};
    picture->draw(*application_.draw(view, width, height, place), 0, 0);
    return picture;
  }

  // Draws a view as players see it: on the lobby's background, with a screen below the top panel, or a dialog
  // in the middle.
  runtime::PicturePtr draw(const std::string& name, const Display& display) {
    const auto picture = std::make_shared<runtime::Picture>(display.width, display.height, ground);
    const auto add = [&](const runtime::DisplayObject& object, const runtime::Matrix& place) {
      picture->draw(*application_.draw(object, display.width, display.height, place), 0, 0);
    };
    const runtime::Image table(lobby_.gui.picture("asset_morvane_background_jpg"));
    add(table, {display.width / table.width(), 0, 0, display.height / table.height(), 0, 0});

    const double width = std::min<double>(display.width, display.height * 16 / 9.0), scale = width / 1280;
    gui::Symbol& view = lobby_.show(name, display.height / scale);
    printNewFaults(view, display.height / scale);
    const auto* screen = dynamic_cast<lobby::Screen*>(&view);
    if (screen) add(view, {scale, 0, 0, scale, (display.width - width) / 2, 0});
    if (screen || name.starts_with("panel_")) {
      auto& panel = dynamic_cast<lobby::Panel_LobbyTop&>(screen ? lobby_.show("panel_lobby_top") : view);
      const auto title = screen ? screen->title() : std::nullopt;
      if (title == "") return picture;  // the world map has no top panel
      if (screen) panel.setScreenName(title);
      panel.stretch(display.width / scale, 0, display.width / scale);
      add(panel, {scale, 0, 0, scale, 0, 0});
    } else {
      place(view, display);
      add(view, {view.scaleX, 0, 0, view.scaleY, view.x, view.y});
    }
    return picture;
  }

  void setTimeSinceLogin(double seconds) {
    lobby_.loop.clock.setGametime(lobby_.session.login->login_time + seconds);
  }
  long pixels() const { return lobby_.gui.loadedPixels(); }

 private:
  // Places and scales a dialog as the lobby does, so that it fits into the display.
  void place(gui::Symbol& dialog, const Display& display) {
    application_.stage.resize(display.width, display.height);
    gui::DisplayObjectStackController dialogs(lobby_.gui, gui::InterstitialEffect::instantSwapWithCentering,
                                              0, gui::LAYER::GUI_MODAL_DIALOG);
    dialogs.setGlobalScale(core::EvalGlobalScaleFactor(display.height, application_.device.dotsPerInch));
    dialogs.show(dialog, {});
    dialogs.hide();
  }

  void printNewFaults(const gui::Symbol& view, double height = 720) {
    for (const std::string& fault : faultsOf(view, height)) {
      if (printed_.insert(fault).second)
        std::printf("%s: %s\n", std::string(lobby_.language.code()).c_str(), fault.c_str());
    }
  }

  runtime::Application application_;
  SampleLobby lobby_;
  std::set<std::string> printed_;  // faults already printed; most are the same on all displays
};

// Joins pictures side by side.
runtime::PicturePtr inRow(const std::vector<runtime::PicturePtr>& pictures) {
  int width = 0, height = 0;
  for (const auto& picture : pictures) {
    width += picture->width();
    height = std::max(height, picture->height());
  }
  const auto row = std::make_shared<runtime::Picture>(width, height, ground);
  for (int x = 0; const auto& picture : pictures) {
    row->copy(*picture, x, 0);
    x += picture->width();
  }
  return row;
}

void drawSheets() {
  constexpr int rowHeight = 360, rows = 8;
  Painter russian(core::Language::russian), english(core::Language::english);
  std::vector<runtime::PicturePtr> sheet;
  int sheets = 0;
  const auto save = [&](const std::string& name) {
    const auto whole = std::make_shared<runtime::Picture>(sheet[0]->width(), int(sheet.size()) * rowHeight);
    for (int y = 0; const auto& row : sheet) whole->copy(*row, 0, rowHeight * y++);
    whole->save(name);
    sheet.clear();
  };
  const auto add = [&](Painter& painter, const std::string& view) {
    std::vector<runtime::PicturePtr> row;
    for (const Display& display : displays)
      row.push_back(
          painter.draw(view, display)->scaled(display.width * rowHeight / display.height, rowHeight));
    sheet.push_back(inRow(row));
  };
  for (const std::string& name : russian.names()) {
    const long before = russian.pixels();
    add(russian, name);
    std::printf("%-28s adds %4.1f million pixels\n", name.c_str(), (russian.pixels() - before) / 1e6);
    add(english, name);
    if (sheet.size() == rows) save("layouts_" + std::to_string(++sheets) + ".png");
  }
  if (!sheet.empty()) save("layouts_" + std::to_string(++sheets) + ".png");
  long pages = 0;
  std::ifstream("/proc/self/statm").ignore(20, ' ') >> pages;
  std::printf("All views in both languages take %ld MB of memory.\n", pages * sysconf(_SC_PAGESIZE) >> 20);

  english.styles()->save("styles.png");
  Painter poor(core::Language::english, "new"), rich(core::Language::english);
  add(poor, "screen_lobby");
  add(rich, "screen_lobby");
  rich.setTimeSinceLogin(3600);  // the upgrade is finished by then
  add(rich, "screen_lobby");
  save("kingdoms.png");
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
    gui::DisplayObjectStackController::Clicks clicks;
    for (const auto& child : view.children()) {
      if (auto* button = dynamic_cast<gui::Button*>(child.get())) clicks[button] = [&stack] { stack.hide(); };
    }
    stack.show(view, {.clicks = std::move(clicks)});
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
  Display display{};
  const bool isPlaced =
      words.size() == 3 && std::sscanf(words[2].c_str(), "%dx%d", &display.width, &display.height) == 2;
  if (!words.empty() && words.size() != 2 && !isPlaced)
    return std::fputs(
               "layouts                          draws all views of the lobby on sheets: layouts_1.png and so on\n"
               "layouts NAME FILE.png            draws one view in both languages\n"
               "layouts NAME FILE.png 1280x720   the same as on a display of this size\n"
               "layouts --open NAME...           opens views in a window\n",
               stderr),
           2;
  try {
    if (words.empty()) {
      drawSheets();
    } else {
      const auto draw = [&](core::Language::Index language) {
        Painter painter(language);
        return isPlaced ? painter.draw(words[0], display) : painter.draw(words[0]);
      };
      inRow({draw(core::Language::russian), draw(core::Language::english)})->save(words[1]);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
