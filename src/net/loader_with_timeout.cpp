#include "net/loader_with_timeout.h"

#include <algorithm>

#include "runtime/application.h"

namespace net {

static constexpr int longestSide = 2048;  // pixels; such a picture is never unpacked

LoaderWithTimeout::LoaderWithTimeout(runtime::Application& application, runtime::HttpClient& client,
                                     double timeout_ms)
    : application_(application), client_(client), timeout_ms_(timeout_ms) {}

void LoaderWithTimeout::load(const std::string& url) {
  ASSERT(!loading(), "a picture is being loaded already");
  timeout_ = runtime::DelayedCall(application_.timers, timeout_ms_, [this] { end(nullptr); });
  call_ = client_.send({.url = url}, [this, url](const runtime::HttpAnswer& answer) {
    runtime::PicturePtr picture;
    try {
      if (answer.error.empty()) picture = runtime::Picture::decode(answer.body, url);
      if (picture && std::max(picture->width(), picture->height()) > longestSide) picture = nullptr;
    } catch (const std::runtime_error&) {  // a server's error page, for example
    }
    end(picture);
  });
}

void LoaderWithTimeout::close() {
  call_.cancel();
  timeout_.cancel();
}

void LoaderWithTimeout::end(const runtime::PicturePtr& picture) {
  close();
  ended.dispatch(application_.errors, picture);
}

}  // namespace net
