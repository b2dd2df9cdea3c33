/*
 * Sets up the shared services and puts the container of the display list on the stage for as long
 * as this object lives. Clicks go through one function, which either rejects them with a sound or
 * plays the click's sound and then runs the handler.
 */
#include "gui/gui.h"

#include "gui/button.h"
#include "runtime/typeface.h"

namespace gui {

// Members are initialised in the order of their declaration in the class, so `mobile` has to be
// declared before `click`, and `displayList` before `taps`, which use them.
Gui::Gui(runtime::Application& application, runtime::HttpClient& http, core::FrameLoop& loop,
         const core::Language& language)
    : application(application),
      http(http),
      loop(loop),
      language(language),
      mobile(application.device.isPhone()),
      click(mobile ? runtime::PointerEvent::tap : runtime::PointerEvent::press),
      sounds(application),
      tween(loop),
      images(application, http),
      pictures(application),
      baked_objects(application),
      displayList(std::make_shared<runtime::Container>()),
      taps(application, displayList.container()),
      font(std::make_shared<runtime::Typeface>(application.files.path("assets/gui/typeface.ttf"))),
      layouts(*this) {
  application.stage.addChild(displayList.container());
}

Gui::~Gui() { displayList.container().removeFromParent(); }

// Returns the name of the sound that a click on this object makes.
static std::string clickSoundOf(const runtime::DisplayObject* clicked) {
  const auto* symbol = dynamic_cast<const Symbol*>(clicked);
  if (!symbol) return "gui_click_hard";
  // A sound set on the symbol itself takes precedence over the defaults for buttons and other
  // symbols.
  if (!symbol->clickSound.empty()) return symbol->clickSound;
  const bool isButton = dynamic_cast<const Button*>(clicked) != nullptr;
  return isButton ? "gui_click" : "gui_click_crisp";
}

void Gui::ClickHandlerShim(const runtime::DisplayObject* clicked, const std::function<void()>& handler) {
  const auto* symbol = dynamic_cast<const Symbol*>(clicked);
  const bool isRejected = symbol && !symbol->isClickable();
  if (isRejected) {
    sounds.Play("gui_cancel");
  } else {
    sounds.Play(clickSoundOf(clicked));
    // Comes last, and `clicked` isn't used afterwards, so the handler may remove the clicked
    // object.
    handler();
  }
}

}  // namespace gui
