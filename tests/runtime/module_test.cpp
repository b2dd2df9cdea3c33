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
    void* library = dlopen(application.files.path("libguest.so").c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (library) dlclose(library);
    return library;
  }

  Application application{options()};
};

// The module's library creates an object, a guest, and counts how many it has created. The guest adds an
// image, a listener and a timer to the application. Once the library is unloaded, their code no longer
// exists.
TEST_F(ModuleTest, ModuleCanBeOpenedAndClosedRepeatedly) {
  for (int round = 0; round < 3; ++round) {
    auto module = std::make_unique<Module>(application, "guest");
    const auto createGuest = module->function<Guest*(Application&)>("createGuest");
    const auto countGuests = module->function<int()>("countGuests");
    const auto destroyGuest = module->function<void(Guest*)>("destroyGuest");
    Guest* guest = createGuest(application);
    const int numGuests = countGuests();
    EXPECT_EQ(numGuests, 1) << "the count should begin at 0 again, since the library was unloaded";
    application.turn();  // uses what the guest has added

    destroyGuest(guest);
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
