#include "runtime/window.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES3/gl3.h>
#include <SDL.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

#include "runtime/keys.h"
#include "runtime/renderer.h"
#include "runtime/stage.h"

namespace runtime {

// An OpenGL context with its surface, and the renderer that uses it.
struct Window::Surface {
  virtual ~Surface() = default;
  virtual void makeCurrent() = 0;
  virtual bool pollEvents(Stage&) { return false; }
  virtual bool hasEvents() { return false; }
  virtual bool visible() const { return true; }
  virtual void setIcon(const PicturePtr&) {}
  virtual void show() {}  // shows what has been drawn
  virtual void renewContext() = 0;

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
  const bool isForeign = key > 0x7F && !(key & SDLK_SCANCODE_MASK);
  if (isForeign && place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z) return place - SDL_SCANCODE_A + 'A';
  return key >= 'a' && key <= 'z' ? key - 'a' + 'A' : key;
}

// Whether the modifiers make a key a shortcut. Some keyboards report AltGr, for typing, as Ctrl and Alt.
bool isCommand(unsigned modifiers) { return (modifiers & (KMOD_CTRL | KMOD_GUI)) && !(modifiers & KMOD_ALT); }

// Limits Mesa's software driver to four threads. It wakes all in every frame, so more would take longer.
void limitSoftwareDriver() { setenv("LP_NUM_THREADS", "4", false); }

std::string takeText(char* text) {
  const std::unique_ptr<char, decltype(&SDL_free)> owner(text, SDL_free);
  return text ? text : "";
}

}  // namespace

struct Window::Screen : Window::Surface {
  Screen(const std::string& title, int width, int height) {
    limitSoftwareDriver();
    startVideo();
    openWindow(title, width, height);
    SDL_GL_SetSwapInterval(0);  // the loop has its own frame rate
    SDL_StopTextInput();        // text input starts again when an input field gets the focus
    renderer = std::make_unique<Renderer>(Renderer::Target::window);
    handCursor.reset(SDL_CreateSystemCursor(SDL_SYSTEM_CURSOR_HAND));
  }
  ~Screen() override {
    makeCurrent();
    renderer.reset();
    close();
  }

  void startVideo() {
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");   // otherwise SDL reports fingers as a mouse, too
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");  // otherwise SDL prefers GLX, made for desktop OpenGL
    // Without this variable, there can't be a Wayland server, and its library would log an error.
    if (!std::getenv("XDG_RUNTIME_DIR")) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,KMSDRM");
    const bool isStarted = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
    // Without a display, SDL still starts, but with a driver whose windows are invisible.
    const std::string driver = isStarted ? SDL_GetCurrentVideoDriver() : "dummy";
    const bool hasDisplay = driver != "offscreen" && driver != "dummy";
    if (hasDisplay) return;
    if (isStarted) SDL_QuitSubSystem(SDL_INIT_VIDEO);
    throw NoDisplay("no display to open a window on");
  }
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
  bool visible() const override {
    return !(SDL_GetWindowFlags(window) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED));
  }
  void setIcon(const PicturePtr& icon) override {
    constexpr int bitsPerPixel = 32;
    const int bytesPerRow = icon->width() * static_cast<int>(sizeof(Picture::Pixel));
    const std::unique_ptr<SDL_Surface, decltype(&SDL_FreeSurface)> surface(
        SDL_CreateRGBSurfaceWithFormatFrom(icon->pixels(), icon->width(), icon->height(), bitsPerPixel,
                                           bytesPerRow, SDL_PIXELFORMAT_ARGB8888),
        SDL_FreeSurface);
    SDL_SetWindowIcon(window, surface.get());
  }
  void show() override { SDL_GL_SwapWindow(window); }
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
  bool pollEvents(Stage& stage) override {
    int width = 0, height = 0;
    SDL_GetWindowSize(window, &width, &height);
    SDL_GL_GetDrawableSize(window, &pixelWidth, &pixelHeight);
    stage.resize(pixelWidth, pixelHeight);
    pixelsPerUnit = width > 0 ? static_cast<double>(pixelWidth) / width : 1;
    if (systemClipboard != stage.clipboard) {  // a shortcut has copied a text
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
    const auto inPixels = [this](int x, int y) { return Point{double(x), double(y)} * pixelsPerUnit; };
    const auto fingerPosition = [&] {  // SDL reports it as a share of the window's size
      return Point{event.tfinger.x * pixelWidth, event.tfinger.y * pixelHeight};
    };
    const bool isLeftButton = event.button.button == SDL_BUTTON_LEFT;  // only valid for buttons
    switch (event.type) {
      case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_EXPOSED) renderer->requestRedraw();
        if (event.window.event == SDL_WINDOWEVENT_LEAVE) stage.leave();
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED) stage.setActive(true);
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) stage.setActive(false);
        if (event.window.event == SDL_WINDOWEVENT_MINIMIZED) stage.setActive(false);
        break;
      case SDL_RENDER_DEVICE_RESET:  // SDL has already created a new context
        context = SDL_GL_GetCurrentContext();
        renewRenderer(Renderer::Target::window);
        break;
      case SDL_MOUSEMOTION:
        stage.move(inPixels(event.motion.x, event.motion.y));
        break;
      case SDL_MOUSEBUTTONDOWN:
        if (isLeftButton) stage.press(inPixels(event.button.x, event.button.y));
        break;
      case SDL_MOUSEBUTTONUP:
        if (isLeftButton) stage.release(inPixels(event.button.x, event.button.y));
        break;
      case SDL_MOUSEWHEEL:
        stage.wheel(event.wheel.preciseY);
        break;
      case SDL_FINGERDOWN:
        stage.press(fingerPosition(), touchOf(event.tfinger));
        break;
      case SDL_FINGERMOTION:
        stage.move(fingerPosition(), touchOf(event.tfinger));
        break;
      case SDL_FINGERUP:
        stage.release(fingerPosition(), touchOf(event.tfinger));
        break;
      case SDL_KEYDOWN:
      case SDL_KEYUP:
        deliverKey(event.key, stage);
        break;
      case SDL_TEXTINPUT:
        if (!isCommandHeld) stage.type(event.text.text);
        break;
      default:
        break;
    }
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
    const auto field = stage.focus.lock();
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
    const auto queryDevices =
        reinterpret_cast<PFNEGLQUERYDEVICESEXTPROC>(eglGetProcAddress("eglQueryDevicesEXT"));
    const auto queryDevice =
        reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(eglGetProcAddress("eglQueryDeviceStringEXT"));
    std::array<EGLDeviceEXT, 16> devices{};
    EGLint numDevices = 0;
    if (queryDevices && queryDevice) queryDevices(devices.size(), devices.data(), &numDevices);
    for (int i = 0; i < numDevices && !context; ++i) {
      const char* extensions = queryDevice(devices[i], EGL_EXTENSIONS);
      const bool isSoftware = extensions && std::strstr(extensions, "EGL_MESA_device_software");
      if (isSoftware) open(devices[i]);  // sets `context`, unless it fails
    }
    if (!context) throw std::runtime_error("cannot draw off-screen: Mesa's software driver is missing");
    makeCurrent();
    renderer = std::make_unique<Renderer>(Renderer::Target::memory);
  }
  ~Memory() override {
    makeCurrent();
    renderer.reset();
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, context);  // the display stays open, since the whole process shares it
  }

  void renewContext() override {
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, context);
    createContext();
    makeCurrent();
    renewRenderer(Renderer::Target::memory);
  }

  void open(EGLDeviceEXT device) {
    display = eglGetPlatformDisplay(EGL_PLATFORM_DEVICE_EXT, device, nullptr);
    if (!eglInitialize(display, nullptr, nullptr)) return;  // `context` stays null
    eglBindAPI(EGL_OPENGL_ES_API);
    createContext();
  }
  void createContext() {
    constexpr EGLint anySurface = 0;  // none is used, since the renderer only draws into frame buffers
    const EGLint wanted[] = {EGL_SURFACE_TYPE, anySurface, EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_NONE};
    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    EGLConfig config = nullptr;
    EGLint numConfigs = 0;
    if (eglChooseConfig(display, wanted, &config, 1, &numConfigs) && numConfigs > 0) {
      context = eglCreateContext(display, config, EGL_NO_CONTEXT, version);
    }
  }

  void makeCurrent() override { eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context); }
  void show() override { glFinish(); }  // waits until the frame is drawn, otherwise frames would pile up

  EGLDisplay display = EGL_NO_DISPLAY;
  EGLContext context = EGL_NO_CONTEXT;
};

Window::Window(const std::string& title, int width, int height)
    : surface_(std::make_unique<Screen>(title, width, height)) {}
Window::Window() : surface_(std::make_unique<Memory>()) {}
Window::~Window() = default;

bool Window::pollEvents(Stage& stage) { return surface_->pollEvents(stage); }

bool Window::hasEvents() { return surface_->hasEvents(); }

bool Window::isVisible() const { return surface_->visible(); }

void Window::setIcon(const PicturePtr& icon) { surface_->setIcon(icon); }

bool Window::draw(const Stage& stage, double now) {
  if (!isVisible()) return false;
  surface_->makeCurrent();
  if (!surface_->renderer->draw(stage, now, pictureMemory)) return false;  // nothing has changed
  surface_->show();
  return true;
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
