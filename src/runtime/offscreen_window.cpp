#include "runtime/offscreen_window.h"

#include <GLES3/gl3.h>

#include <cstring>
#include <stdexcept>
#include <vector>

#include "runtime/renderer.h"

namespace runtime {

// All graphics devices. Mesa's software driver is one of them.
static std::vector<EGLDeviceEXT> graphicsDevices() {
  const auto queryDevices =
      reinterpret_cast<PFNEGLQUERYDEVICESEXTPROC>(eglGetProcAddress("eglQueryDevicesEXT"));
  if (!queryDevices) return {};
  std::vector<EGLDeviceEXT> devices(16);
  EGLint numDevices = 0;
  queryDevices(static_cast<EGLint>(devices.size()), devices.data(), &numDevices);
  devices.resize(numDevices);
  return devices;
}

static bool isSoftwareDriver(EGLDeviceEXT device) {
  const auto queryDevice =
      reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(eglGetProcAddress("eglQueryDeviceStringEXT"));
  if (!queryDevice) return false;
  const char* const extensions = queryDevice(device, EGL_EXTENSIONS);
  return extensions && std::strstr(extensions, "EGL_MESA_device_software");
}

OffscreenWindow::OffscreenWindow() {
  for (const EGLDeviceEXT device : graphicsDevices()) {
    if (isSoftwareDriver(device)) open(device);  // sets `context_`, unless it fails
    if (context_) break;
  }
  if (!context_) throw std::runtime_error("cannot draw off-screen: Mesa's software driver is missing");
  makeCurrent();
  renderer_ = std::make_unique<Renderer>();
}

OffscreenWindow::~OffscreenWindow() {
  makeCurrent();
  renderer_.reset();
  destroyContext();  // the display stays open, since the whole process shares it
}

// Creates an OpenGL context without a window. If that fails, `context_` stays null.
void OffscreenWindow::open(EGLDeviceEXT device) {
  display_ = eglGetPlatformDisplay(EGL_PLATFORM_DEVICE_EXT, device, /*attributes=*/nullptr);
  const bool isOpened = eglInitialize(display_, /*major=*/nullptr, /*minor=*/nullptr);
  if (!isOpened) return;
  eglBindAPI(EGL_OPENGL_ES_API);
  createContext();
}

void OffscreenWindow::createContext() {
  constexpr EGLint anySurface = 0;  // none is used, since the renderer only draws into frame buffers
  const EGLint wanted[] = {EGL_SURFACE_TYPE, anySurface, EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_NONE};
  const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
  EGLConfig config = nullptr;
  EGLint numConfigs = 0;
  const bool hasSucceeded = eglChooseConfig(display_, wanted, &config, /*most=*/1, &numConfigs);
  if (hasSucceeded && numConfigs > 0) {
    context_ = eglCreateContext(display_, config, /*shared with=*/EGL_NO_CONTEXT, version);
  }
}

void OffscreenWindow::destroyContext() {
  eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  eglDestroyContext(display_, context_);
}

void OffscreenWindow::renewContext() {
  destroyContext();
  createContext();
  makeCurrent();
}

void OffscreenWindow::makeCurrent() { eglMakeCurrent(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, context_); }

void OffscreenWindow::showFrame() { glFinish(); }  // waits until it is drawn, otherwise frames would pile up

}  // namespace runtime
