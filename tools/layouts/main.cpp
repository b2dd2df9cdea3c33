// Shows the views of the lobby with sample data, in both languages. `help` below lists the commands.
// The sheets are layouts_1.png and so on with all views on three displays, styles.png with the styles of
// theme.xml, and kingdoms.png with a new player's kingdom and a rich one's, during an upgrade and after it.
// NAME is that of a view's getter, such as dlg_msgbox_notice, or of a layout without its class. In a window,
// the space bar opens the next view above the first one, and buttons close the top one.
// Also takes the start options of programs with a window, such as --system Android. Prints faults, and how
// many pixels of pictures each view loads in addition.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <set>

#include "checker.h"
#include "core/screen_lengths.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui/placement.h"
#include "lobby/data/login_data.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen.h"
#include "runtime/program.h"
#include "sample_lobby.h"
#include "style_sheet.h"
#include "view_words.h"

namespace {

constexpr int margin = 40;  // around a view that is drawn by itself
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

  // Draws a view by itself. Names that begin with "asset_" are those of layouts without their class.
  runtime::PicturePtr draw(const std::string& name) {
    const bool isLayout = name.starts_with("asset_");
    if (isLayout) return draw(gui::Symbol(lobby_.gui, name));
    return draw(lobby_.show(name));
  }

  // Draws a view as players see it: on the lobby's background, with a screen below the top panel, or a dialog
  // in the middle.
  runtime::PicturePtr drawOnDisplay(const std::string& name, const Display& display) {
    const auto picture = std::make_shared<runtime::Picture>(display.width, display.height, ground);
    addBackground(*picture);

    // Screens are 1280 wide and are scaled to the display. If it is wider than 16:9, they don't fill its
    // whole width.
    const double widestScreen = display.height * 16 / 9.0;
    const double screenWidth = std::min<double>(display.width, widestScreen);
    const double scale = screenWidth / 1280;
    const double heightBeforeScaling = display.height / scale;
    gui::Symbol& view = lobby_.show(name, heightBeforeScaling);
    printNewFaults(view, heightBeforeScaling);

    if (const auto* screen = dynamic_cast<lobby::Screen*>(&view)) {
      const double left = (display.width - screenWidth) / 2;
      addScreen(*picture, *screen, scale, left);
    } else if (name.starts_with("panel_")) {
      addTopPanel(*picture, dynamic_cast<lobby::Panel_LobbyTop&>(view), scale);
    } else {
      placeDialog(view, display);
      add(*picture, view, {view.x, view.y, view.scaleX, view.scaleY});
    }
    return picture;
  }

  void setTimeSinceLogin(double seconds) {
    const double loginTime = lobby_.session.login->login_time;
    lobby_.loop.clock.setGametime(loginTime + seconds);
  }
  // Returns how many pixels of pictures the views have loaded so far.
  long loadedTexturePixels() const { return lobby_.gui.pictures.loadedPixels(); }

 private:
  runtime::PicturePtr draw(const gui::Symbol& view) {
    printNewFaults(view);
    const runtime::Rectangle bounds = view.bounds();
    const int width = static_cast<int>(bounds.width) + 2 * margin;
    const int height = static_cast<int>(bounds.height) + 2 * margin;
    const auto picture = std::make_shared<runtime::Picture>(width, height, ground);
    // The view's bounds needn't begin at 0, 0.
    add(*picture, view, {.x = margin - bounds.x, .y = margin - bounds.y});
    return picture;
  }

  struct Place {
    double x = 0, y = 0, scaleX = 1, scaleY = 1;
  };
  // Draws the object onto the picture.
  void add(runtime::Picture& picture, const runtime::DisplayObject& object, const Place& place) {
    const runtime::Matrix matrix{place.scaleX, 0, 0, place.scaleY, place.x, place.y};
    const runtime::PicturePtr drawn = application_.draw(object, picture.width(), picture.height(), matrix);
    picture.draw(*drawn, 0, 0);
  }

  // Adds the lobby's background, stretched to the size of the picture.
  void addBackground(runtime::Picture& picture) {
    const runtime::Image background(lobby_.gui.picture("asset_morvane_background_jpg"));
    const double scaleX = picture.width() / background.width();
    const double scaleY = picture.height() / background.height();
    add(picture, background, {.scaleX = scaleX, .scaleY = scaleY});
  }

  // Adds a screen and the top panel, which maps don't have.
  void addScreen(runtime::Picture& picture, const lobby::Screen& screen, double scale, double x) {
    add(picture, screen, {.x = x, .scaleX = scale, .scaleY = scale});
    auto& panel = dynamic_cast<lobby::Panel_LobbyTop&>(lobby_.show("panel_lobby_top"));
    const bool hasPanel = screen.title() != "";
    if (!hasPanel) return;
    panel.setScreenName(screen.title());
    addTopPanel(picture, panel, scale);
  }

  // Adds the top panel, which is as wide as the picture.
  void addTopPanel(runtime::Picture& picture, lobby::Panel_LobbyTop& panel, double scale) {
    const double widthBeforeScaling = picture.width() / scale;
    panel.stretch(widthBeforeScaling, /*left=*/0, /*display=*/widthBeforeScaling);
    add(picture, panel, {.scaleX = scale, .scaleY = scale});
  }

  // Places and scales a dialog as the lobby does, so that it fits into the display.
  void placeDialog(gui::Symbol& dialog, const Display& display) {
    application_.stage.resize(display.width, display.height);
    gui::DisplayObjectStackController dialogs(lobby_.gui, gui::InterstitialEffect::instantSwapWithCentering,
                                              /*duration=*/0, gui::LAYER::GUI_MODAL_DIALOG);
    const double scale = core::EvalGlobalScaleFactor(display.height, application_.device.dotsPerInch);
    dialogs.setGlobalScale(scale);
    dialogs.show(dialog, {});
    dialogs.hide();  // takes the dialog off the stage, but leaves its place and scale
  }

  void printNewFaults(const gui::Symbol& view, double height = 720) {
    const std::string language(lobby_.language.code());
    for (const std::string& fault : faultsOf(view, height)) {
      const bool isNew = printed_.insert(fault).second;
      if (isNew) std::printf("%s: %s\n", language.c_str(), fault.c_str());
    }
  }

  runtime::Application application_;
  SampleLobby lobby_;
  std::set<std::string> printed_;  // faults already printed; most are the same on all displays
};

// Joins pictures side by side.
runtime::PicturePtr inRow(const std::vector<runtime::PicturePtr>& pictures) {
  int width = 0;
  int height = 0;
  for (const auto& picture : pictures) {
    width += picture->width();
    height = std::max(height, picture->height());
  }

  const auto row = std::make_shared<runtime::Picture>(width, height, ground);
  int x = 0;
  for (const auto& picture : pictures) {
    row->copy(*picture, x, 0);
    x += picture->width();
  }
  return row;
}

// A picture with many views, each in a row with one picture for each display
class Sheet {
 public:
  void add(Painter& painter, const std::string& view) {
    std::vector<runtime::PicturePtr> pictures;
    for (const Display& display : displays) {
      const runtime::PicturePtr picture = painter.drawOnDisplay(view, display);
      const int width = display.width * rowHeight / display.height;  // keeps the display's proportions
      pictures.push_back(picture->scaled(width, rowHeight));
    }
    rows_.push_back(inRow(pictures));
  }

  // Saves the rows, and begins a new sheet.
  void saveAndClear(const std::string& file) {
    const int width = rows_[0]->width();  // all rows have the same
    const int height = static_cast<int>(rows_.size()) * rowHeight;
    runtime::Picture sheet(width, height);
    int y = 0;
    for (const auto& row : rows_) {
      sheet.copy(*row, 0, y);
      y += rowHeight;
    }
    sheet.save(file);
    rows_.clear();
  }

  std::size_t rows() const { return rows_.size(); }

 private:
  static constexpr int rowHeight = 360;
  std::vector<runtime::PicturePtr> rows_;
};

// Draws each view in both languages, four views on a sheet: layouts_1.png and so on.
void drawAllViews(Painter& russian, Painter& english) {
  constexpr std::size_t mostRows = 8;
  Sheet sheet;
  int numSheets = 0;
  const auto save = [&] {
    ++numSheets;
    sheet.saveAndClear("layouts_" + std::to_string(numSheets) + ".png");
  };

  for (const std::string& name : russian.names()) {
    const long pixelsBefore = russian.loadedTexturePixels();
    sheet.add(russian, name);  // loads the pictures that no earlier view has used
    const long addedPixels = russian.loadedTexturePixels() - pixelsBefore;
    std::printf("%-28s adds %4.1f million pixels\n", name.c_str(), addedPixels / 1e6);

    sheet.add(english, name);
    if (sheet.rows() == mostRows) save();
  }
  if (sheet.rows() > 0) save();
}

void printMemory() {
  // The file contains numbers of memory pages, such as "52133 20871 ...": first those that are reserved, then
  // those that are really in memory.
  std::ifstream statistics("/proc/self/statm");
  long reservedPages = 0;
  long usedPages = 0;
  statistics >> reservedPages >> usedPages;

  const long bytes = usedPages * sysconf(_SC_PAGESIZE);
  const long megabytes = bytes >> 20;
  std::printf("All views in both languages take %ld MB of memory.\n", megabytes);
}

void drawSheets() {
  Painter russian(core::Language::russian);
  Painter english(core::Language::english);
  drawAllViews(russian, english);
  printMemory();
  english.styles()->save("styles.png");

  // A new player's kingdom and a rich one's
  Sheet kingdoms;
  Painter poor(core::Language::english, "new");
  Painter rich(core::Language::english);
  kingdoms.add(poor, "screen_lobby");
  kingdoms.add(rich, "screen_lobby");  // during the upgrade of a building
  rich.setTimeSinceLogin(3600);        // the upgrade is finished by then
  kingdoms.add(rich, "screen_lobby");
  kingdoms.saveAndClear("kingdoms.png");
}

// Opens views as the lobby does. The space bar opens the next one.
class Window {
 public:
  Window(runtime::Application& application, std::vector<std::string> names)
      : lobby_(application, core::Language::of(application.device.language).index()),
        names_(std::move(names)),
        // On phones and tablets, dialogs appear at once; elsewhere they fade in.
        dialogStack_(lobby_.gui,
                     lobby_.gui.mobile ? gui::InterstitialEffect::instantSwapWithCentering
                                       : gui::InterstitialEffect::fade,
                     /*duration=*/lobby_.gui.mobile ? 0 : 0.7, gui::LAYER::GUI_MODAL_DIALOG,
                     gui::LAYER::GUI_MODAL_DIALOG_TINT),
        screenStack_(lobby_.gui, gui::InterstitialEffect::instantSwap, /*duration=*/0, gui::LAYER::GUI),
        keys_(application.stage.keyDown.add([this](runtime::KeyEvent& event) {
          if (event.code == ' ') openNext();
        })) {
    application.stage.clearColor = 0x6A5040;
    dialogStack_.setGlobalScale(
        core::EvalGlobalScaleFactor(application.stage.stageHeight(), application.device.dotsPerInch));
    lobby_.loop.tick = [this] { dialogStack_.update(); };
    openNext();
  }

 private:
  // Opens the next view above those that are already open. Does nothing after the last one.
  void openNext() {
    if (numOpened_ == names_.size()) return;
    const std::string& name = names_[numOpened_];
    ++numOpened_;

    gui::Symbol& view = lobby_.show(name);
    auto* screen = dynamic_cast<lobby::Screen*>(&view);
    if (!screen) {
      showWithClosingButtons(view, dialogStack_);
      return;
    }
    const runtime::Stage& stage = lobby_.gui.application.stage;
    gui::SetScreenWidthProportionally(*screen, stage.stageWidth());
    const double heightBeforeScaling = stage.stageHeight() / screen->scaleY;
    screen->layoutControls(heightBeforeScaling);
    showWithClosingButtons(view, screenStack_);
  }

  // Shows a view above those that the stack already shows. All its buttons close it.
  static void showWithClosingButtons(gui::Symbol& view, gui::DisplayObjectStackController& stack) {
    const auto close = [&stack] { stack.hide(); };
    gui::DisplayObjectStackController::Clicks clicks;  // what each button does
    for (const auto& child : view.children()) {
      auto* button = dynamic_cast<gui::Button*>(child.get());
      if (button) clicks[button] = close;
    }
    stack.show(view, {.clicks = clicks});
  }

  SampleLobby lobby_;
  const std::vector<std::string> names_;
  std::size_t numOpened_ = 0;
  gui::DisplayObjectStackController dialogStack_, screenStack_;
  runtime::Listener keys_;
};

// Draws a view in both languages. Without a display, draws it by itself.
void drawView(const std::string& name, const std::string& file, const std::optional<Display>& display) {
  std::vector<runtime::PicturePtr> pictures;
  for (const core::Language::Index language : {core::Language::russian, core::Language::english}) {
    Painter painter(language);
    if (display) {
      pictures.push_back(painter.drawOnDisplay(name, *display));
    } else {
      pictures.push_back(painter.draw(name));
    }
  }
  inRow(pictures)->save(file);
}

void printNamesLike(const std::string& name) {
  runtime::Application application({});
  const SampleLobby lobby(application, core::Language::english);
  const std::vector<std::string> similarNames = lobby.namesLike(name);
  for (const std::string& line : similarNames) std::puts(line.c_str());
}

// Reads a size such as "1280x720". Returns nothing if it isn't one.
std::optional<Display> displayOf(const std::string& text) {
  Display display{};
  const int numbersRead = std::sscanf(text.c_str(), "%dx%d", &display.width, &display.height);
  if (numbersRead != 2) return {};
  return display;
}

constexpr char help[] =
    "layouts                          draws all views of the lobby on sheets: layouts_1.png and so on\n"
    "layouts NAME                     lists the views whose names contain a part of this one, or all\n"
    "layouts NAME FILE.png            draws one view in both languages\n"
    "layouts NAME FILE.png 1280x720   the same as on a display of this size\n"
    "layouts --open NAME...           opens views in a window\n"
    "layouts --words                  describes what players see in each view, in English\n";

}  // namespace

static int openWindow(int count, char** arguments) {
  const auto createWindow = [](runtime::Application& application, const std::vector<std::string>& words) {
    const std::vector names(words.begin() + 1, words.end());  // without "--open"
    return std::make_shared<Window>(application, names);
  };
  return runtime::runProgram(count, arguments, "layouts", createWindow);
}

int main(int count, char** arguments) {
  const std::vector<std::string> words(arguments + 1, arguments + count);
  const bool opensWindow = words.size() > 1 && words[0] == "--open";
  if (opensWindow) return openWindow(count, arguments);

  // Otherwise the words are a view, a file and maybe a display, such as "screen_mine mine.png 1280x720".
  std::optional<Display> display;
  if (words.size() == 3) display = displayOf(words[2]);
  try {
    if (words.empty()) {
      drawSheets();
    } else if (words == std::vector<std::string>{"--words"}) {
      std::fputs(describeViews().c_str(), stdout);
    } else if (words.size() == 2 || display) {
      const std::string& view = words[0];
      const std::string& file = words[1];
      drawView(view, file, display);
    } else if (words.size() == 1 && !words[0].starts_with("-")) {
      printNamesLike(words[0]);
    } else {
      std::fputs(help, stderr);
      return 2;
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
