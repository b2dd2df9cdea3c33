#include "runtime/window.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES3/gl3.h>
#include <SDL.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <utility>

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
    ++deviceNumber;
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

// Whether the modifiers make a key a shortcut. Some keyboards report AltGr, which is used for typing, as Ctrl
// and Alt.
bool isCommand(unsigned modifiers) { return (modifiers & (KMOD_CTRL | KMOD_GUI)) && !(modifiers & KMOD_ALT); }

// Limits Mesa's software driver to four threads. It wakes all of them in every frame, so more would cost more
// time than they save.
void limitSoftwareDriver() { setenv("LP_NUM_THREADS", "4", false); }

std::string takeText(char* text) {
  const std::unique_ptr<char, decltype(&SDL_free)> owner(text, SDL_free);
  return text ? text : "";
}

}  // namespace

struct Window::Screen : Window::Surface {
  Screen(const std::string& title, int width, int height) {
    limitSoftwareDriver();
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");  // otherwise SDL reports fingers as a mouse, too
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
    // If this variable is missing, doesn't try Wayland: there can't be a server, and its library would log an
    // error.
    if (!std::getenv("XDG_RUNTIME_DIR")) SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11,KMSDRM");
    // Without a display, SDL still starts, but with a driver whose windows are invisible.
    const bool started = SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
    const std::string driver = started ? SDL_GetCurrentVideoDriver() : "dummy";
    if (driver == "offscreen" || driver == "dummy") {
      if (started) SDL_QuitSubSystem(SDL_INIT_VIDEO);
      throw NoDisplay("no display to open a window on");
    }
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);  // the game needs no depth buffer
    window = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                              SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
    if (window) context = SDL_GL_CreateContext(window);
    if (!context) {
      const std::string why = SDL_GetError();
      close();
      throw std::runtime_error("the game needs OpenGL ES 3, which the graphics driver doesn't support: " +
                               why);
    }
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
    const std::unique_ptr<SDL_Surface, decltype(&SDL_FreeSurface)> surface(
        SDL_CreateRGBSurfaceWithFormatFrom(icon->pixels(), icon->width(), icon->height(), 32,
                                           icon->width() * static_cast<int>(sizeof(Picture::Pixel)),
                                           SDL_PIXELFORMAT_ARGB8888),
        SDL_FreeSurface);
    SDL_SetWindowIcon(window, surface.get());
  }
  void show() override { SDL_GL_SwapWindow(window); }
  void renewContext() override {
    SDL_GL_DeleteContext(context);
    context = SDL_GL_CreateContext(window);
    SDL_GL_SetSwapInterval(0);
    renewRenderer(Renderer::Target::window);
  }

  bool hasEvents() override {
    SDL_PumpEvents();
    return SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT) == SDL_TRUE;
  }
  bool pollEvents(Stage& stage) override {
    int width = 0, height = 0, pixelWidth = 0, pixelHeight = 0;
    SDL_GetWindowSize(window, &width, &height);
    SDL_GL_GetDrawableSize(window, &pixelWidth, &pixelHeight);
    stage.resize(pixelWidth, pixelHeight);
    const double pixels = width > 0 ? static_cast<double>(pixelWidth) / width : 1;  // per unit of the window

    if (std::exchange(clipboard, stage.clipboard) != stage.clipboard) {
      SDL_SetClipboardText(clipboard.c_str());
    }
    bool leaving = false;
    for (SDL_Event event; SDL_PollEvent(&event);) {
      const Point mouse = Point{double(event.motion.x), double(event.motion.y)} * pixels;
      const Point button = Point{double(event.button.x), double(event.button.y)} * pixels;
      const Point finger{event.tfinger.x * pixelWidth, event.tfinger.y * pixelHeight};
      switch (event.type) {
        case SDL_QUIT:
          leaving = true;
          break;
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
          stage.move(mouse);
          break;
        case SDL_MOUSEBUTTONDOWN:
          if (event.button.button == SDL_BUTTON_LEFT) stage.press(button);
          break;
        case SDL_MOUSEBUTTONUP:
          if (event.button.button == SDL_BUTTON_LEFT) stage.release(button);
          break;
        case SDL_MOUSEWHEEL:
          stage.wheel(event.wheel.preciseY);
          break;
        case SDL_FINGERDOWN:
          stage.press(finger, touchOf(event.tfinger));
          break;
        case SDL_FINGERMOTION:
          stage.move(finger, touchOf(event.tfinger));
          break;
        case SDL_FINGERUP:
          stage.release(finger, touchOf(event.tfinger));
          break;
        case SDL_KEYDOWN:
        case SDL_KEYUP: {
          const int code = codeOf(event.key.keysym);
          control = isCommand(event.key.keysym.mod);
          // Reads the system's clipboard before pasting. This is also done before copying: if another program
          // has replaced the text, copying the same text again must count as a change.
          if (event.type == SDL_KEYDOWN && control && (code == 'C' || code == 'X' || code == 'V')) {
            stage.clipboard = clipboard = takeText(SDL_GetClipboardText());
          }
          const bool shift = event.key.keysym.mod & KMOD_SHIFT;
          if (event.type == SDL_KEYDOWN) {
            stage.pressKey(code, shift, control);
          } else {
            stage.releaseKey(code, shift, control);
          }
          break;
        }
        case SDL_TEXTINPUT:
          if (!control) stage.type(event.text.text);
          break;
        default:
          break;
      }
    }
    serveKeyboard(stage, pixels);
    if (std::exchange(fullScreen, stage.fullScreen) != stage.fullScreen) {
      SDL_SetWindowFullscreen(window, fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
    }
    if (std::exchange(hand, stage.showsHand()) != stage.showsHand()) {
      SDL_SetCursor(hand ? handCursor.get() : SDL_GetDefaultCursor());
    }
    if ((SDL_IsScreenSaverEnabled() == SDL_TRUE) == stage.keepsScreenOn) {
      stage.keepsScreenOn ? SDL_DisableScreenSaver() : SDL_EnableScreenSaver();
    }
    return leaving;
  }

  // Opens and closes a phone's on-screen keyboard, which keeps the edited field visible.
  void serveKeyboard(Stage& stage, double pixels) {
    // The user has closed the keyboard.
    if (editedField && SDL_IsTextInputActive() == SDL_FALSE) stage.focus.reset();
    const auto field = stage.focus.lock();
    if (field.get() == editedField || (!field && stage.mayTap()))
      return;  // waits for the end of a tap, because closing the keyboard moves the view
    editedField = field.get();
    if (!field) return SDL_StopTextInput();
    const Rectangle box = field->globalBounds();
    const SDL_Rect place{static_cast<int>(box.x / pixels), static_cast<int>(box.y / pixels),
                         static_cast<int>(box.width / pixels), static_cast<int>(box.height / pixels)};
    SDL_SetTextInputRect(&place);
    SDL_StartTextInput();
  }

  const DisplayObject* editedField = nullptr;  // the field that the keyboard is open for
  std::string clipboard;                       // the system clipboard's text when it was last read or written
  bool control = false;  // whether Ctrl is held, so that keys are shortcuts and not text
  bool fullScreen = false, hand = false;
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
      if (extensions && std::strstr(extensions, "EGL_MESA_device_software")) open(devices[i]);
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
    if (!eglInitialize(display, nullptr, nullptr)) return;
    eglBindAPI(EGL_OPENGL_ES_API);
    createContext();
  }
  void createContext() {
    const EGLint wanted[] = {EGL_SURFACE_TYPE, 0, EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_NONE};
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
  if (!surface_->renderer->draw(stage, now, pictureMemory)) return false;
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
