// A line for developers: how often the loop turns and how often it has to draw.
#pragma once

#include "runtime/signal.h"
#include "runtime/text_field.h"

namespace runtime {

class Application;

class Statistics : public TextField {
 public:
  Statistics(Application& application, FontPtr font);

 private:
  void count(const Application& application, double seconds);

  double seconds_ = 0;  // since the text was written
  int turns_ = 0, drawnBefore_ = 0;
  Listener frame_;
};

}  // namespace runtime
