// A picture from the net. All widgets that show it share this object, so that it is only loaded once, even if
// that fails.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "net/loader_with_timeout.h"
#include "runtime/texture.h"

namespace gui {

class RemotePicture {
 public:
  // Begins to load the picture of this address.
  RemotePicture(runtime::Application& application, runtime::HttpClient& client, const std::string& url);
  // For a picture that the caller already has
  explicit RemotePicture(const runtime::PicturePtr& picture) { end(picture); }

  bool ended() const { return ended_; }                            // whether it has loaded or failed
  const runtime::TexturePtr& texture() const { return texture_; }  // null if it failed
  // Calls back when the picture has loaded or failed. Only for one that hasn't ended yet.
  [[nodiscard]] runtime::Listener onEnd(std::function<void()> call);

 private:
  void end(const runtime::PicturePtr& picture);

  bool ended_ = false;
  runtime::TexturePtr texture_;
  std::unique_ptr<net::LoaderWithTimeout> loader_;  // null if there was nothing to load
  runtime::Listener listener_;
};

}  // namespace gui
