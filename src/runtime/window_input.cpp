#include "runtime/window_input.h"

#include <memory>

#include "runtime/keys.h"
#include "runtime/stage.h"

namespace runtime {

namespace {

// The mouse is touch 0; fingers are numbered from 1.
int touchOf(const SDL_TouchFingerEvent& finger) { return 1 + static_cast<int>(finger.fingerId); }

// Returns the code of a pressed key. If the key has a non-Latin letter, returns the Latin letter that other
// keyboards have in its place, so that shortcuts work.
int codeOf(const SDL_Keysym& pressed) {
  const SDL_Keycode key = pressed.sym;
  if (key == SDLK_ESCAPE || key == SDLK_AC_BACK) return keyBack;
  if (key == SDLK_KP_ENTER) return keyEnter;

  const SDL_Scancode place = pressed.scancode;
  const bool hasCharacter = !(key & SDLK_SCANCODE_MASK);  // unlike arrows, for example
  const bool isForeign = hasCharacter && key > 0x7F;
  const bool isPlaceOfLetter = place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z;
  if (isForeign && isPlaceOfLetter) return place - SDL_SCANCODE_A + 'A';

  const bool isLowercase = key >= 'a' && key <= 'z';
  if (isLowercase) return key - 'a' + 'A';
  return key;
}

// Whether the modifiers make a key a shortcut. Some keyboards report AltGr, for typing, as Ctrl and Alt.
bool isCommand(unsigned modifiers) {
  const bool isCtrlHeld = modifiers & (KMOD_CTRL | KMOD_GUI);
  const bool isAltHeld = modifiers & KMOD_ALT;
  return isCtrlHeld && !isAltHeld;
}

// Copies a text from SDL, and frees the original. Null becomes "".
std::string takeText(char* text) {
  const std::unique_ptr<char, decltype(&SDL_free)> owner(text, SDL_free);
  return text ? text : "";
}

}  // namespace

void WindowInput::updateSize(SDL_Window& window, Stage& stage) {
  int width = 0;
  int height = 0;
  SDL_GetWindowSize(&window, &width, &height);
  SDL_GL_GetDrawableSize(&window, &pixelWidth_, &pixelHeight_);
  stage.resize(pixelWidth_, pixelHeight_);
  pixelsPerUnit_ = width > 0 ? static_cast<double>(pixelWidth_) / width : 1;
}

void WindowInput::shareCopiedText(const Stage& stage) {
  const bool hasCopiedText = systemClipboard_ != stage.clipboard;  // by a shortcut
  if (hasCopiedText) {
    systemClipboard_ = stage.clipboard;
    SDL_SetClipboardText(systemClipboard_.c_str());
  }
}

void WindowInput::deliver(const SDL_Event& event, Stage& stage) {
  switch (event.type) {
    case SDL_MOUSEMOTION:
      stage.move(inPixels(event.motion.x, event.motion.y));
      break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
      deliverButton(event.button, stage);
      break;
    case SDL_MOUSEWHEEL:
      if (event.wheel.preciseY != 0) stage.wheel(event.wheel.preciseY);  // 0: a touchpad scrolls sideways
      break;
    case SDL_FINGERDOWN:
    case SDL_FINGERMOTION:
    case SDL_FINGERUP:
      deliverFinger(event.tfinger, stage);
      break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
      deliverKey(event.key, stage);
      break;
    case SDL_TEXTINPUT:
      if (!isCommandHeld_) stage.type(event.text.text);  // the letter of a shortcut isn't text
      break;
    default:
      break;
  }
}

// SDL measures the position in units of the window, which may have several pixels.
Point WindowInput::inPixels(int x, int y) const { return Point{double(x), double(y)} * pixelsPerUnit_; }

void WindowInput::deliverButton(const SDL_MouseButtonEvent& event, Stage& stage) const {
  if (event.button != SDL_BUTTON_LEFT) return;
  const Point position = inPixels(event.x, event.y);
  if (event.type == SDL_MOUSEBUTTONDOWN) {
    stage.press(position);
  } else {
    stage.release(position);
  }
}

void WindowInput::deliverFinger(const SDL_TouchFingerEvent& event, Stage& stage) const {
  // SDL reports a finger's position as shares of the window's width and height.
  const Point position{event.x * pixelWidth_, event.y * pixelHeight_};
  const int touch = touchOf(event);
  if (event.type == SDL_FINGERDOWN) stage.press(position, touch);
  if (event.type == SDL_FINGERMOTION) stage.move(position, touch);
  if (event.type == SDL_FINGERUP) stage.release(position, touch);
}

void WindowInput::deliverKey(const SDL_KeyboardEvent& event, Stage& stage) {
  const int code = codeOf(event.keysym);
  const bool isShiftHeld = event.keysym.mod & KMOD_SHIFT;
  isCommandHeld_ = isCommand(event.keysym.mod);
  if (event.type == SDL_KEYUP) {
    stage.releaseKey(code, isShiftHeld, isCommandHeld_);
    return;
  }

  // Pasting reads the stage's clipboard, and copying changes it. Both need the system's text there first:
  // `shareCopiedText` recognises a copied text because it differs from that of the system.
  const bool usesClipboard = isCommandHeld_ && (code == 'C' || code == 'X' || code == 'V');
  if (usesClipboard) {
    systemClipboard_ = takeText(SDL_GetClipboardText());
    stage.clipboard = systemClipboard_;
  }
  stage.pressKey(code, isShiftHeld, isCommandHeld_);
}

void WindowInput::updateKeyboard(Stage& stage) {
  const bool isClosedByUser = editedField_ && SDL_IsTextInputActive() == SDL_FALSE;
  if (isClosedByUser) stage.focus.reset();
  const auto field = stage.focus.lock();  // null if no field has the focus
  if (field.get() == editedField_) return;

  // Closing the keyboard moves the view, so that a tap that has already begun would miss its target.
  const bool mustWaitForRelease = !field && stage.pointerTracker().mayTap();
  if (mustWaitForRelease) return;
  editedField_ = field.get();  // only compared, since the field may be destroyed
  if (!field) return SDL_StopTextInput();

  const Rectangle box = field->globalBounds();
  const auto inUnits = [this](double pixels) { return static_cast<int>(pixels / pixelsPerUnit_); };
  const SDL_Rect place{inUnits(box.x), inUnits(box.y), inUnits(box.width), inUnits(box.height)};
  SDL_SetTextInputRect(&place);
  SDL_StartTextInput();
}

}  // namespace runtime
