#include "gui/remote_picture.h"

namespace gui {

RemotePicture::RemotePicture(runtime::Application& application, runtime::HttpClient& client,
                             const std::string& url) {
  constexpr double timeout = 5500;  // milliseconds until the load counts as failed
  loader_ = std::make_unique<net::LoaderWithTimeout>(application, client, timeout);
  listener_ = loader_->ended.add([this](const runtime::PicturePtr& picture) { end(picture); });
  loader_->load(url);
}

// The picture is null if it couldn't be loaded.
void RemotePicture::end(const runtime::PicturePtr& picture) {
  ended_ = true;
  if (picture) texture_ = std::make_shared<runtime::Texture>(picture, /*scale=*/1, /*mipmaps=*/true);
}

runtime::Listener RemotePicture::onEnd(std::function<void()> call) {
  ASSERT(!ended_);
  return loader_->ended.add([call = std::move(call)](const runtime::PicturePtr& /*picture*/) { call(); });
}

}  // namespace gui
