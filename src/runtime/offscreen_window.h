// Draws without a screen, into memory.
#pragma once

#include <EGL/egl.h>
#include <EGL/eglext.h>

#include "runtime/window.h"

namespace runtime {

// Uses Mesa's software driver, which draws the same pixels on every machine.
class OffscreenWindow : public Window {
 public:
  OffscreenWindow();  // throws std::runtime_error if the driver is missing
  ~OffscreenWindow() override;

  void makeCurrent() override;

 private:
  void open(EGLDeviceEXT device);
  void createContext();
  void destroyContext();
  void renewContext() override;
  void showFrame() override;

  EGLDisplay display_ = EGL_NO_DISPLAY;
  EGLContext context_ = EGL_NO_CONTEXT;
};

}  // namespace runtime
