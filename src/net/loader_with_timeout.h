// A picture from the net that comes in time or not at all.
#pragma once

#include <string>

#include "runtime/http_client.h"
#include "runtime/picture.h"
#include "runtime/signal.h"
#include "runtime/timer.h"

namespace net {

class LoaderWithTimeout {
 public:
  LoaderWithTimeout(runtime::Application& application, runtime::HttpClient& client, double timeout_ms);

  void load(const std::string& url);  // one at a time
  void loadBytes(std::string bytes);  // a picture that has come another way
  void close();                       // nobody hears of that load any more
  bool loading() const { return timeout_.pending(); }

  // Once for each load, never inside load. None: it failed, took too long, or was no picture.
  runtime::Signal<const runtime::PicturePtr&> ended;

 private:
  void end(const runtime::PicturePtr& picture);

  runtime::Application& application_;
  runtime::HttpClient& client_;
  const double timeout_ms_;
  runtime::HttpCall call_;
  runtime::DelayedCall timeout_;
};

}  // namespace net
