// layouts NAME FILE.png: draws a layout of assets/layouts/ in both languages, one below the other.
#include <cstdio>
#include <exception>

#include "gui/gui.h"
#include "gui/symbol.h"

namespace {

constexpr int margin = 40;

runtime::PicturePtr draw(const std::string& name, core::Language::Index index) {
  runtime::Application::Options options;
  options.display = runtime::Application::Display::offscreen;
  runtime::Application application(options);
  runtime::HttpClient http(application);
  core::FrameLoop loop(*application.clock, application.errors);
  const core::Language language(index);
  gui::Gui gui(application, http, loop, language);
  const auto symbol = std::make_shared<gui::Symbol>(gui, name);
  const runtime::Rectangle bounds = symbol->bounds();
  application.stage.resize(static_cast<int>(bounds.width) + 2 * margin,
                           static_cast<int>(bounds.height) + 2 * margin);
  application.stage.clearColor = 0x503C30;
  application.stage.addChild(symbol);
  symbol->setPosition({margin - bounds.x, margin - bounds.y});
  return application.snapshot();
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) return std::fputs("usage: layouts NAME FILE.png\n", stderr), 2;
  try {
    const auto russian = draw(arguments[1], core::Language::russian),
               english = draw(arguments[1], core::Language::english);
    runtime::Picture both(russian->width(), 2 * russian->height());
    both.copy(*russian, 0, 0);
    both.copy(*english, 0, russian->height());
    both.save(arguments[2]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
