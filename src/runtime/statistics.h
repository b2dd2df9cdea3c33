// A text for developers: turns and drawn frames per second.
#pragma once

#include "runtime/signal.h"
#include "runtime/text_field.h"

namespace runtime {

class Application;

class Statistics : public TextField {
 public:
  Statistics(Application& application, FontPtr font);

 private:
  void countTurn(const Application& application, double seconds);

  double seconds_ = 0;         // since the text was last updated
  int turns_ = 0;              // since then
  int framesDrawnBefore_ = 0;  // before then
  Listener frame_;
};

}  // namespace runtime
