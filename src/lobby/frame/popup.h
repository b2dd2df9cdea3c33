// A notice that slides in from above, stays for a while and leaves by itself.
#pragma once

#include <memory>

#include "gui/symbol.h"

namespace lobby {

class Client;

struct Slide {
  const char* job;  // name of the scheduler's task, which runs until the notice has left
  double place;     // vertical position while it stays, as a fraction of the stage's height
  double arrival_sec, stay_sec, departure_sec;
};
// Shows the notice, and removes it after `slide.stay_sec`.
void slideIn(Client& client, const std::shared_ptr<gui::Symbol>& popup, const Slide& slide);

}  // namespace lobby
