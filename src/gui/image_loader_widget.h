// A picture from the net, fitted into an area that shows a progress wheel while it loads.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "net/loader_with_timeout.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace gui {

// The picture of one address, or the failure to load it. All widgets that show it share this object.
class RemotePicture {
 public:
  RemotePicture(runtime::Application& application, runtime::HttpClient& client, const std::string& url);
  RemotePicture(runtime::Application& application, runtime::HttpClient& client, runtime::PicturePtr picture);

  bool ended() const { return ended_; }
  const runtime::TexturePtr& texture() const { return texture_; }  // null if the load failed
  net::LoaderWithTimeout loader;

 private:
  void end(const runtime::PicturePtr& picture);
  bool ended_ = false;
  runtime::TexturePtr texture_;
  runtime::Listener listener_;
};

class ImageLoaderWidget : public runtime::Container {
 public:
  // Diameters of the wheel; 0: no wheel
  ImageLoaderWidget(runtime::Application& application, std::shared_ptr<RemotePicture> picture,
                    runtime::Point size, double outer_diameter = 0, double inner_diameter = 0);

  // Calls back with the picture, or with null if it can't be loaded. If that is already known, the callback
  // is called immediately, and onLoad returns true.
  using LoadCallback = std::function<void(const runtime::PicturePtr&)>;
  bool onLoad(LoadCallback callback);
  bool ended() const { return picture_ && picture_->ended(); }

  // Shows another picture. Callbacks that are still waiting are called when this one has loaded or failed.
  void load(std::shared_ptr<RemotePicture> picture);
  void stop();  // stops waiting for a picture that hasn't loaded yet, and shows nothing

  bool smoothing = true;  // for pictures that load from now on

  // The area that the picture fills. A tall picture gets the area's height, a wide one its width; the other
  // dimension may exceed that of the area.
  void setTargetSize(double width, double height);

  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;  // the area

 private:
  void end();
  void fit();

  runtime::Application& application_;
  std::shared_ptr<RemotePicture> picture_;  // null once it was stopped
  runtime::Point size_;
  const double outerDiameter_, innerDiameter_;
  runtime::DisplayObject* wheel_ = nullptr;
  runtime::Image* image_ = nullptr;
  std::vector<LoadCallback> waiting_;
  runtime::Listener listener_;
};

}  // namespace gui
