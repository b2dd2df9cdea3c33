// Loads a picture from the net, or gives up after a timeout.
#pragma once

#include <string>

#include "runtime/http_client.h"
#include "runtime/picture.h"
#include "runtime/signal.h"
#include "runtime/timer.h"

namespace net {

class LoaderWithTimeout {
 public:
  LoaderWithTimeout(runtime::Application& application, runtime::HttpClient& client, double timeoutMs);

  void load(const std::string& url);  // mustn't be called while a picture is loading
  void loadBytes(std::string bytes);  // decodes a picture that was received in a different way
  void close();                       // cancels the load; `ended` isn't sent for it
  bool loading() const { return timeout_.pending(); }

  // Sent once for each load, but never before `load` returns. The picture is null if the load failed or timed
  // out, or if the file wasn't a picture.
  runtime::Signal<const runtime::PicturePtr&> ended;

 private:
  void end(const runtime::PicturePtr& picture);

  runtime::Application& application_;
  runtime::HttpClient& client_;
  const double timeoutMs_;
  runtime::HttpCall call_;
  runtime::DelayedCall timeout_;
};

}  // namespace net
