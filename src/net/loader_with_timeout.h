// A picture from the net that comes in time or not at all.
#pragma once

#include <string>

#include "runtime/picture.h"
#include "runtime/signal.h"

namespace runtime {
class Application;
class HttpClient;
}  // namespace runtime

namespace net {

class LoaderWithTimeout {
 public:
  LoaderWithTimeout(runtime::Application& application, runtime::HttpClient& client, double timeout_ms);

  void load(const std::string& url);  // one at a time
  void close();                       // nobody hears of that load any more
  bool loading() const;

  // Once for each load, never inside load. None: it failed, took too long, or was no picture.
  runtime::Signal<const runtime::PicturePtr&> ended;
};

}  // namespace net
