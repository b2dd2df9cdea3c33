#include "runtime/screen_window.h"

#include <cstdlib>
#include <stdexcept>

#include "runtime/renderer.h"
#include "runtime/stage.h"

namespace runtime {

// Throws NoDisplay without a display, unless SDL_VIDEODRIVER=offscreen asks for an invisible window.
static void startVideo() {
  SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");   // otherwise SDL reports fingers as a mouse, too
  SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "0");   // otherwise phones report the mouse as a finger, too
  SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");  // otherwise SDL prefers GLX, made for desktop OpenGL
  // Without this variable, there can't be a Wayland server, and its library would log an error.
  if (!std::getenv("XDG_RUNTIME_DIR")) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,KMSDRM");

  const bool isStarted = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
  if (isStarted) {
    // Without a display, SDL still starts, but with a driver whose windows are invisible.
    const std::string driver = SDL_GetCurrentVideoDriver();
    const bool hasDisplay = driver != "offscreen" && driver != "dummy";
    const char* const wantedDriver = std::getenv("SDL_VIDEODRIVER");  // null if the user leaves it to SDL
    const bool mayBeInvisible = wantedDriver && std::string(wantedDriver) == "offscreen";
    if (hasDisplay || mayBeInvisible) return;
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }
  throw NoDisplay("no display to open a window on");
}

ScreenWindow::ScreenWindow(const std::string& title, int width, int height) {
  startVideo();
  open(title, width, height);
  SDL_GL_SetSwapInterval(0);  // the loop has its own frame rate
  SDL_StopTextInput();        // text input starts again when an input field gets the focus
  renderer_ = std::make_unique<Renderer>();
  handCursor_.reset(SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_HAND));
}

ScreenWindow::~ScreenWindow() {
  makeCurrent();
  renderer_.reset();  // before `close` destroys the context, which the renderer still uses
  close();
}

// Throws an error if the window can't be drawn.
void ScreenWindow::open(const std::string& title, int width, int height) {
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
  SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
  SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);  // the game needs no depth buffer
  window_ = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                             SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
  if (window_) context_ = SDL_GL_CreateContext(window_);
  if (context_) return;

  const std::string error = SDL_GetError();
  close();
  throw std::runtime_error(
      "the game needs OpenGL ES 3, which the graphics driver doesn't support: " + error +
      ". You can play without the graphics card, but slowly: LIBGL_ALWAYS_SOFTWARE=1 ./run");
}

void ScreenWindow::close() {
  handCursor_.reset();
  if (context_) SDL_GL_DeleteContext(context_);
  if (window_) SDL_DestroyWindow(window_);
  SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

void ScreenWindow::makeCurrent() { SDL_GL_MakeCurrent(window_, context_); }

void ScreenWindow::showFrame() {
  renderer_->copyToWindow();
  SDL_GL_SwapWindow(window_);
}

void ScreenWindow::renewContext() {
  const SDL_GLContext newContext = SDL_GL_CreateContext(window_);  // null if the driver can't create one now
  if (!newContext) return makeCurrent();                           // the old one, which may still work
  SDL_GL_DeleteContext(context_);
  context_ = newContext;
  SDL_GL_SetSwapInterval(0);  // the loop has its own frame rate
}

bool ScreenWindow::isVisible() const {
  const bool isHidden = SDL_GetWindowFlags(window_) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED);
  return !isHidden;
}

void ScreenWindow::setIcon(const PicturePtr& icon) {
  constexpr int bitsPerPixel = 32;
  const int bytesPerRow = icon->width() * static_cast<int>(sizeof(Picture::Pixel));
  SDL_Surface* const surface = SDL_CreateRGBSurfaceWithFormatFrom(
      icon->pixels(), icon->width(), icon->height(), bitsPerPixel, bytesPerRow, SDL_PIXELFORMAT_ARGB8888);
  SDL_SetWindowIcon(window_, surface);
  SDL_FreeSurface(surface);
}

bool ScreenWindow::hasEvents() {
  SDL_PumpEvents();
  return SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT) == SDL_TRUE;
}

bool ScreenWindow::pollEvents(Stage& stage) {
  input_.updateSize(*window_, stage);
  input_.shareCopiedText(stage);
  bool isClosedByUser = false;
  for (SDL_Event event; SDL_PollEvent(&event);) {
    switch (event.type) {
      case SDL_QUIT:
        isClosedByUser = true;
        break;
      case SDL_WINDOWEVENT:
        deliverWindowEvent(event.window, stage);
        break;
      case SDL_RENDER_DEVICE_RESET:  // SDL has already created a new context
        context_ = SDL_GL_GetCurrentContext();
        renewRenderer();
        break;
      default:
        input_.deliver(event, stage);
    }
  }
  input_.updateKeyboard(stage);
  applySettings(stage);
  return isClosedByUser;
}

void ScreenWindow::deliverWindowEvent(const SDL_WindowEvent& event, Stage& stage) {
  switch (event.event) {
    case SDL_WINDOWEVENT_EXPOSED:  // the window may have lost its content
      renderer_->requestRedraw();
      break;
    case SDL_WINDOWEVENT_LEAVE:
      stage.leave();
      break;
    case SDL_WINDOWEVENT_FOCUS_GAINED:
      stage.setActive(true);
      break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
    case SDL_WINDOWEVENT_MINIMIZED:
      stage.setActive(false);
      break;
    default:
      break;
  }
}

// Applies what the stage wants the window to be like.
void ScreenWindow::applySettings(const Stage& stage) {
  if (isFullScreen_ != stage.fullScreen) {
    isFullScreen_ = stage.fullScreen;
    SDL_SetWindowFullscreen(window_, isFullScreen_ ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
  }
  if (isHandShown_ != stage.pointerTracker().showsHand()) {
    isHandShown_ = !isHandShown_;
    SDL_SetCursor(isHandShown_ ? handCursor_.get() : SDL_GetDefaultCursor());
  }
  const bool keepsScreenOn = stage.keepsScreenOn && stage.isActive();  // not while it is in the background
  const bool mayScreenTurnOff = SDL_IsScreenSaverEnabled() == SDL_TRUE;
  if (keepsScreenOn && mayScreenTurnOff) SDL_DisableScreenSaver();
  if (!keepsScreenOn && !mayScreenTurnOff) SDL_EnableScreenSaver();
}

}  // namespace runtime
