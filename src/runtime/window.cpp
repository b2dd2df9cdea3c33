#include "runtime/window.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES3/gl3.h>
#include <SDL.h>

#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "runtime/keys.h"
#include "runtime/renderer.h"
#include "runtime/stage.h"

namespace runtime {

// An OpenGL context with its surface, and the renderer that uses it. The functions are those of Window.
struct Window::Surface {
  virtual ~Surface() = default;
  virtual void makeCurrent() = 0;
  virtual bool pollEvents(Stage&) { return false; }
  virtual bool hasEvents() { return false; }
  virtual bool isVisible() const { return true; }
  virtual void setIcon(const PicturePtr&) {}
  virtual void showFrame() {}       // called when a frame has been drawn
  virtual void renewContext() = 0;  // replaces the OpenGL context, see Window::loseDevice

  // Destroys the old renderer first: the new context may reuse the OpenGL names of the old one, so the old
  // renderer would delete objects of the new one.
  void renewRenderer(Renderer::Target target) {
    renderer.reset();
    renderer = std::make_unique<Renderer>(target);
    ++deviceNumber;  // shows other code that its OpenGL objects are lost
  }

  std::unique_ptr<Renderer> renderer;  // must be destroyed before the context
  int deviceNumber = 0;
};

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

// Limits Mesa's software driver to four threads. It wakes all in every frame, so more would take longer.
void limitSoftwareDriver() { setenv("LP_NUM_THREADS", "4", false); }

// Copies a text from SDL, and frees the original. Null becomes "".
std::string takeText(char* text) {
  const std::unique_ptr<char, decltype(&SDL_free)> owner(text, SDL_free);
  return text ? text : "";
}

// All graphics devices. Mesa's software driver is one of them.
std::vector<EGLDeviceEXT> graphicsDevices() {
  const auto queryDevices =
      reinterpret_cast<PFNEGLQUERYDEVICESEXTPROC>(eglGetProcAddress("eglQueryDevicesEXT"));
  if (!queryDevices) return {};
  std::vector<EGLDeviceEXT> devices(16);
  EGLint numDevices = 0;
  queryDevices(static_cast<EGLint>(devices.size()), devices.data(), &numDevices);
  devices.resize(numDevices);
  return devices;
}

bool isSoftwareDriver(EGLDeviceEXT device) {
  const auto queryDevice =
      reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(eglGetProcAddress("eglQueryDeviceStringEXT"));
  if (!queryDevice) return false;
  const char* const extensions = queryDevice(device, EGL_EXTENSIONS);
  return extensions && std::strstr(extensions, "EGL_MESA_device_software");
}

}  // namespace

// A window on the screen, opened by SDL.
struct Window::Screen : Window::Surface {
  Screen(const std::string& title, int width, int height) {
    limitSoftwareDriver();  // to four threads, if there is no graphics card
    startVideo();
    openWindow(title, width, height);
    SDL_GL_SetSwapInterval(0);  // the loop has its own frame rate
    SDL_StopTextInput();        // text input starts again when an input field gets the focus
    renderer = std::make_unique<Renderer>(Renderer::Target::window);
    handCursor.reset(SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_HAND));
  }
  ~Screen() override {
    makeCurrent();
    renderer.reset();  // before `close` destroys the context, which the renderer still uses
    close();
  }

  // Throws NoDisplay without a display.
  void startVideo() {
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");   // otherwise SDL reports fingers as a mouse, too
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");  // otherwise SDL prefers GLX, made for desktop OpenGL
    // Without this variable, there can't be a Wayland server, and its library would log an error.
    if (!std::getenv("XDG_RUNTIME_DIR")) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,KMSDRM");

    const bool isStarted = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
    if (isStarted) {
      // Without a display, SDL still starts, but with a driver whose windows are invisible.
      const std::string driver = SDL_GetCurrentVideoDriver();
      const bool hasDisplay = driver != "offscreen" && driver != "dummy";
      if (hasDisplay) return;
      SDL_QuitSubSystem(SDL_INIT_VIDEO);
    }
    throw NoDisplay("no display to open a window on");
  }

  // Throws an error if the window can't be drawn.
  void openWindow(const std::string& title, int width, int height) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);  // the game needs no depth buffer
    window = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                              SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
    if (window) context = SDL_GL_CreateContext(window);
    if (context) return;

    const std::string error = SDL_GetError();
    close();
    throw std::runtime_error("the game needs OpenGL ES 3, which the graphics driver doesn't support: " +
                             error);
  }

  void close() {
    handCursor.reset();
    if (context) SDL_GL_DeleteContext(context);
    if (window) SDL_DestroyWindow(window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }

  void makeCurrent() override { SDL_GL_MakeCurrent(window, context); }
  bool isVisible() const override {
    const bool isHidden = SDL_GetWindowFlags(window) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED);
    return !isHidden;
  }
  void setIcon(const PicturePtr& icon) override {
    constexpr int bitsPerPixel = 32;
    const int bytesPerRow = icon->width() * static_cast<int>(sizeof(Picture::Pixel));
    SDL_Surface* const surface = SDL_CreateRGBSurfaceWithFormatFrom(
        icon->pixels(), icon->width(), icon->height(), bitsPerPixel, bytesPerRow, SDL_PIXELFORMAT_ARGB8888);
    SDL_SetWindowIcon(window, surface);
    SDL_FreeSurface(surface);
  }
  void showFrame() override { SDL_GL_SwapWindow(window); }
  // Replaces the OpenGL context, as a phone may do at any time. Only for tests.
  void renewContext() override {
    SDL_GL_DeleteContext(context);
    context = SDL_GL_CreateContext(window);
    SDL_GL_SetSwapInterval(0);  // the loop has its own frame rate
    renewRenderer(Renderer::Target::window);
  }

  bool hasEvents() override {
    SDL_PumpEvents();
    return SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT) == SDL_TRUE;
  }

  // Called in each turn of the loop, to pass size and input to the stage.
  bool pollEvents(Stage& stage) override {
    int width = 0;
    int height = 0;
    SDL_GetWindowSize(window, &width, &height);
    SDL_GL_GetDrawableSize(window, &pixelWidth, &pixelHeight);
    stage.resize(pixelWidth, pixelHeight);
    pixelsPerUnit = width > 0 ? static_cast<double>(pixelWidth) / width : 1;

    const bool hasCopiedText = systemClipboard != stage.clipboard;  // by a shortcut
    if (hasCopiedText) {
      systemClipboard = stage.clipboard;
      SDL_SetClipboardText(systemClipboard.c_str());
    }

    bool isClosedByUser = false;
    for (SDL_Event event; SDL_PollEvent(&event);) {
      if (event.type == SDL_QUIT) isClosedByUser = true;
      deliver(event, stage);
    }
    updateKeyboard(stage);
    applySettings(stage);
    return isClosedByUser;
  }

  void deliver(const SDL_Event& event, Stage& stage) {
    switch (event.type) {
      case SDL_WINDOWEVENT:
        deliverWindowEvent(event.window, stage);
        break;
      case SDL_RENDER_DEVICE_RESET:  // SDL has already created a new context
        context = SDL_GL_GetCurrentContext();
        renewRenderer(Renderer::Target::window);
        break;
      case SDL_MOUSEMOTION:
        stage.move(inPixels(event.motion.x, event.motion.y));
        break;
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        deliverButton(event.button, stage);
        break;
      case SDL_MOUSEWHEEL:
        stage.wheel(event.wheel.preciseY);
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
        if (!isCommandHeld) stage.type(event.text.text);  // the letter of a shortcut isn't text
        break;
      default:
        break;
    }
  }

  void deliverWindowEvent(const SDL_WindowEvent& event, Stage& stage) {
    switch (event.event) {
      case SDL_WINDOWEVENT_EXPOSED:  // the window may have lost its content
        renderer->requestRedraw();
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

  // SDL measures the position in units of the window, which may have several pixels.
  Point inPixels(int x, int y) const { return Point{double(x), double(y)} * pixelsPerUnit; }

  void deliverButton(const SDL_MouseButtonEvent& event, Stage& stage) {
    if (event.button != SDL_BUTTON_LEFT) return;
    const Point position = inPixels(event.x, event.y);
    if (event.type == SDL_MOUSEBUTTONDOWN) {
      stage.press(position);
    } else {
      stage.release(position);
    }
  }

  void deliverFinger(const SDL_TouchFingerEvent& event, Stage& stage) {
    // SDL reports a finger's position as shares of the window's width and height.
    const Point position{event.x * pixelWidth, event.y * pixelHeight};
    const int touch = touchOf(event);
    if (event.type == SDL_FINGERDOWN) stage.press(position, touch);
    if (event.type == SDL_FINGERMOTION) stage.move(position, touch);
    if (event.type == SDL_FINGERUP) stage.release(position, touch);
  }

  void deliverKey(const SDL_KeyboardEvent& event, Stage& stage) {
    const int code = codeOf(event.keysym);
    const bool isShiftHeld = event.keysym.mod & KMOD_SHIFT;
    isCommandHeld = isCommand(event.keysym.mod);
    if (event.type == SDL_KEYUP) {
      stage.releaseKey(code, isShiftHeld, isCommandHeld);
      return;
    }

    // Pasting reads the stage's clipboard, and copying changes it. Both need the system's text there first:
    // `pollEvents` recognises a copied text because it differs from that of the system.
    const bool usesClipboard = isCommandHeld && (code == 'C' || code == 'X' || code == 'V');
    if (usesClipboard) {
      systemClipboard = takeText(SDL_GetClipboardText());
      stage.clipboard = systemClipboard;
    }
    stage.pressKey(code, isShiftHeld, isCommandHeld);
  }

  // Opens and closes a phone's on-screen keyboard, which keeps the edited field visible.
  void updateKeyboard(Stage& stage) {
    const bool isClosedByUser = editedField && SDL_IsTextInputActive() == SDL_FALSE;
    if (isClosedByUser) stage.focus.reset();
    const auto field = stage.focus.lock();  // null if no field has the focus
    if (field.get() == editedField) return;

    // Closing the keyboard moves the view, so that a tap that has already begun would miss its target.
    const bool mustWaitForRelease = !field && stage.pointerTracker().mayTap();
    if (mustWaitForRelease) return;
    editedField = field.get();  // only compared, since the field may be destroyed
    if (!field) return SDL_StopTextInput();

    const Rectangle box = field->globalBounds();
    const auto inUnits = [this](double pixels) { return static_cast<int>(pixels / pixelsPerUnit); };
    const SDL_Rect place{inUnits(box.x), inUnits(box.y), inUnits(box.width), inUnits(box.height)};
    SDL_SetTextInputRect(&place);
    SDL_StartTextInput();
  }

  // Applies what the stage wants the window to be like.
  void applySettings(const Stage& stage) {
    if (isFullScreen != stage.fullScreen) {
      isFullScreen = stage.fullScreen;
      SDL_SetWindowFullscreen(window, isFullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    }
    if (isHandShown != stage.pointerTracker().showsHand()) {
      isHandShown = !isHandShown;
      SDL_SetCursor(isHandShown ? handCursor.get() : SDL_GetDefaultCursor());
    }
    const bool mayScreenTurnOff = SDL_IsScreenSaverEnabled() == SDL_TRUE;
    if (stage.keepsScreenOn && mayScreenTurnOff) SDL_DisableScreenSaver();
    if (!stage.keepsScreenOn && !mayScreenTurnOff) SDL_EnableScreenSaver();
  }

  int pixelWidth = 0, pixelHeight = 0;         // size of the window
  double pixelsPerUnit = 1;                    // per unit in which SDL measures positions in the window
  const DisplayObject* editedField = nullptr;  // the field that the keyboard is open for
  std::string systemClipboard;                 // the system's text when it was last read or written
  bool isCommandHeld = false;  // whether Ctrl is held, so that keys are shortcuts and not text
  bool isFullScreen = false, isHandShown = false;
  std::unique_ptr<SDL_Cursor, decltype(&SDL_FreeCursor)> handCursor{nullptr, SDL_FreeCursor};
  SDL_Window* window = nullptr;
  SDL_GLContext context = nullptr;
};

// Mesa's software driver, which draws the same pixels on every machine.
struct Window::Memory : Window::Surface {
  Memory() {
    limitSoftwareDriver();
    for (const EGLDeviceEXT device : graphicsDevices()) {
      if (isSoftwareDriver(device)) open(device);  // sets `context`, unless it fails
      if (context) break;
    }
    if (!context) throw std::runtime_error("cannot draw off-screen: Mesa's software driver is missing");
    makeCurrent();
    renderer = std::make_unique<Renderer>(Renderer::Target::memory);
  }
  ~Memory() override {
    makeCurrent();
    renderer.reset();
    destroyContext();  // the display stays open, since the whole process shares it
  }

  // Creates an OpenGL context without a window. If that fails, `context` stays null.
  void open(EGLDeviceEXT device) {
    display = eglGetPlatformDisplay(EGL_PLATFORM_DEVICE_EXT, device, /*attributes=*/nullptr);
    const bool isOpened = eglInitialize(display, /*major=*/nullptr, /*minor=*/nullptr);
    if (!isOpened) return;
    eglBindAPI(EGL_OPENGL_ES_API);
    createContext();
  }

  void createContext() {
    constexpr EGLint anySurface = 0;  // none is used, since the renderer only draws into frame buffers
    const EGLint wanted[] = {EGL_SURFACE_TYPE, anySurface, EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_NONE};
    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    EGLConfig config = nullptr;
    EGLint numConfigs = 0;
    const bool hasSucceeded = eglChooseConfig(display, wanted, &config, /*most=*/1, &numConfigs);
    if (hasSucceeded && numConfigs > 0) {
      context = eglCreateContext(display, config, /*shared with=*/EGL_NO_CONTEXT, version);
    }
  }

  void destroyContext() {
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, context);
  }

  // Replaces the OpenGL context, as a phone may do at any time. Only for tests.
  void renewContext() override {
    destroyContext();
    createContext();
    makeCurrent();
    renewRenderer(Renderer::Target::memory);
  }

  void makeCurrent() override { eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context); }
  void showFrame() override { glFinish(); }  // waits until it is drawn, otherwise frames would pile up

  EGLDisplay display = EGL_NO_DISPLAY;
  EGLContext context = EGL_NO_CONTEXT;
};

Window::Window(const std::string& title, int width, int height)
    : surface_(std::make_unique<Screen>(title, width, height)) {}
Window::Window() : surface_(std::make_unique<Memory>()) {}
Window::~Window() = default;

bool Window::pollEvents(Stage& stage) { return surface_->pollEvents(stage); }

bool Window::hasEvents() { return surface_->hasEvents(); }

bool Window::isVisible() const { return surface_->isVisible(); }

void Window::setIcon(const PicturePtr& icon) { surface_->setIcon(icon); }

bool Window::draw(const Stage& stage, double now) {
  if (!isVisible()) return false;
  surface_->makeCurrent();
  const bool hasDrawn = surface_->renderer->draw(stage, now, pictureMemory);
  if (hasDrawn) surface_->showFrame();
  return hasDrawn;
}

PicturePtr Window::draw(const DisplayObject& object, int width, int height, const Matrix& place) {
  surface_->makeCurrent();
  return surface_->renderer->draw(object, width, height, place);
}

void Window::setBackdrop(unsigned texture, int left, int top) {
  surface_->makeCurrent();
  surface_->renderer->setBackdrop(texture, left, top);
}

void Window::makeCurrent() { surface_->makeCurrent(); }

int Window::deviceNumber() const { return surface_->deviceNumber; }

void Window::loseDevice() {
  surface_->makeCurrent();
  surface_->renewContext();
}

}  // namespace runtime
