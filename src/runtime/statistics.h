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

  // Since the text was last updated
  double seconds_ = 0;
  int turns_ = 0;
  int framesDrawnBefore_ = 0;  // before that
  Listener frame_;
};

}  // namespace runtime
