// A module for tests. It adds its objects to every part of the application that stores objects of others.
#include "runtime/application.h"

using namespace runtime;

// Without the compiler option -fno-gnu-unique, g++ marks this static variable of a template as unique in the
// process, which prevents unloading the library. So the module's test fails if the option is missing.
template <class Owner>
struct Count {
  static inline int value = 0;
};

struct Guest {
  explicit Guest(Application& application)
      : application(application),
        image(std::make_shared<Image>(std::make_shared<Texture>(std::make_shared<Picture>(8, 8, ~0u)))),
        frame(application.stage.frame.add([this](double) { ++turns; })),
        timer(application.timers, 1, 0, [this] { ++turns; }) {
    application.stage.addChild(image);
    timer.start();
  }
  ~Guest() {
    image->removeFromParent();
    application.destroyLater(std::move(image));
  }

  Application& application;
  std::shared_ptr<Image> image;
  Listener frame;
  Timer timer;
  int turns = 0;
};

extern "C" Guest* createGuest(Application& application) {
  ++Count<Guest>::value;
  return new Guest(application);
}
extern "C" int countGuests() { return Count<Guest>::value; }
extern "C" void destroyGuest(Guest* guest) { delete guest; }
