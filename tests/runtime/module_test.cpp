#include "runtime/module.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include "runtime/application.h"
#include "tests/folders.h"

struct Guest;

namespace runtime {

struct ModuleTest : testing::Test {
  static Application::Options options() {
    Application::Options options;
    // Draws off-screen, because the renderer also stores objects that it has drawn.
    options.display = Application::Display::offscreen;
    options.folder = applicationFolder() / "tests";
    return options;
  }
  bool libraryIsLoaded() const {
    void* library = dlopen(application.file("libguest.so").c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library;
  }

  Application application{options()};
};

TEST_F(ModuleTest, ModuleCanBeOpenedAndClosedRepeatedly) {
  for (int round = 0; round < 3; ++round) {
    auto module = std::make_unique<Module>(application, "guest");
    Guest* guest = module->function<Guest*(Application&)>("createGuest")(application);
    // The library counts the guests that it has created. It was unloaded after each round, so its count began
    // at 0 again.
    const int numGuests = module->function<int()>("countGuests")();
    EXPECT_EQ(numGuests, 1);
    application.turn();
    module->function<void(Guest*)>("destroyGuest")(guest);
    module.reset();
    EXPECT_TRUE(libraryIsLoaded()) << "it may only be unloaded at the end of the turn";
    application.turn();
    EXPECT_FALSE(libraryIsLoaded());
    application.turn();  // would crash if the application still used an object of the library
  }
}

TEST_F(ModuleTest, InvalidModuleNamesAndMissingFunctionsThrow) {
  for (const char* name : {"", "absent", "../tests/guest", "/usr/lib/guest"}) {
    EXPECT_THROW(Module(application, name), std::runtime_error) << name;
  }
  const Module module(application, "guest");
  EXPECT_THROW(module.function<void()>("absent"), std::runtime_error);
}

}  // namespace runtime
