#include "net/loader_with_timeout.h"

#include <algorithm>

#include "runtime/application.h"

namespace net {

// Limits in pixels. Other players choose these pictures, and no view shows them larger than `largestShown`.
static constexpr int longestSide = 2048;  // larger pictures are rejected before they are unpacked
static constexpr int largestShown = 512;

// Reduces a picture to the size at which it is shown. Even a small file may contain a large picture, which
// would take 16 MB of memory for each friend in a list. So it is only decoded while the small one is painted:
// when that is first shown, and again if its pixels were freed.
static runtime::PicturePtr shrunk(const runtime::PicturePtr& original) {
  const int longerSide = std::max(original->width(), original->height());
  const double factor = static_cast<double>(largestShown) / longerSide;
  const bool isSmall = factor >= 1;
  if (isSmall) return original;

  const int width = std::max(1, static_cast<int>(original->width() * factor));
  const int height = std::max(1, static_cast<int>(original->height() * factor));
  const auto paint = [original, width, height](runtime::Picture& small) {
    const runtime::PicturePtr pixels = original->scaled(width, height);  // decodes the original
    small.copy(*pixels, /*x=*/0, /*y=*/0);
    original->freePixels();
  };
  return std::make_shared<runtime::Picture>(width, height, paint, /*repaintsAfterFreeing=*/true);
}

// Returns null if the bytes are no picture, or one that is too large. `name` is for error messages.
static runtime::PicturePtr decoded(const std::string& bytes, const std::string& name) {
  try {
    const runtime::PicturePtr picture = runtime::Picture::decode(bytes, name);
    const bool isTooLarge = std::max(picture->width(), picture->height()) > longestSide;
    if (isTooLarge) return nullptr;
    return shrunk(picture);
  } catch (const std::runtime_error&) {  // not a picture, but a server's error page, for example
    return nullptr;
  }
}

LoaderWithTimeout::LoaderWithTimeout(runtime::Application& application, runtime::HttpClient& client,
                                     double timeoutMs)
    : application_(application), client_(client), timeoutMs_(timeoutMs) {}

void LoaderWithTimeout::load(const std::string& url) {
  ASSERT(!loading(), "a picture is being loaded already");
  timeout_ = runtime::DelayedCall(application_.timers, timeoutMs_, [this] { end(nullptr); });
  const auto handleAnswer = [this, url](const runtime::HttpAnswer& answer) {
    const bool hasFailed = !answer.error.empty();
    if (hasFailed) return end(nullptr);
    end(decoded(answer.body, url));
  };
  call_ = client_.send({.url = url}, handleAnswer);
}

void LoaderWithTimeout::loadBytes(std::string bytes) {
  ASSERT(!loading(), "a picture is being loaded already");
  // Delayed, since `ended` is never sent before this function returns.
  const auto decodeBytes = [this, bytes = std::move(bytes)] { end(decoded(bytes, "a picture")); };
  timeout_ = runtime::DelayedCall(application_.timers, /*delay=*/0, decodeBytes);
}

void LoaderWithTimeout::close() {
  call_.cancel();
  timeout_.cancel();
}

// Called when the load has ended. `picture` is null if it has failed.
void LoaderWithTimeout::end(const runtime::PicturePtr& picture) {
  close();
  ended.dispatch(application_.errors, picture);
}

}  // namespace net
