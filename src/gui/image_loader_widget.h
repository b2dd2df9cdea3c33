// A picture from the net, fitted into an area. A wheel turns there until it has come.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "net/loader_with_timeout.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace gui {

// One address and how its load ended. All widgets that show its picture hold it.
class RemotePicture {
 public:
  RemotePicture(runtime::Application& application, runtime::HttpClient& client, const std::string& url);
  RemotePicture(runtime::Application& application, runtime::HttpClient& client, runtime::PicturePtr picture);

  bool ended() const { return ended_; }
  const runtime::TexturePtr& texture() const { return texture_; }  // none when the load failed
  net::LoaderWithTimeout loader;

 private:
  void end(const runtime::PicturePtr& picture);
  bool ended_ = false;
  runtime::TexturePtr texture_;
  runtime::Listener listener_;
};

class ImageLoaderWidget : public runtime::Container {
 public:
  // Diameters of the wheel; 0: none turns
  ImageLoaderWidget(runtime::Application& application, std::shared_ptr<RemotePicture> picture,
                    runtime::Point size, double outer_diameter = 0, double inner_diameter = 0);

  // Calls with the picture, or with none when it can't be had: at once if that is known (true), or later.
  using LoadCallback = std::function<void(const runtime::PicturePtr&)>;
  bool onLoad(LoadCallback callback);
  bool ended() const { return picture_ && picture_->ended(); }

  // Another picture instead: of an address, or one that is there already. Whoever waits now hears of it.
  void load(std::shared_ptr<RemotePicture> picture);
  void stop();  // shows nothing if its picture hasn't come by now

  bool smoothing = true;  // of pictures that come from now on

  // What it fills. A tall picture takes the height of it, a wide one the width, and may reach beyond the
  // rest.
  void setTargetSize(double width, double height);

  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;  // the area

 private:
  void end();
  void fit();

  runtime::Application& application_;
  std::shared_ptr<RemotePicture> picture_;  // none once it was stopped
  runtime::Point size_;
  const double outerDiameter_, innerDiameter_;
  runtime::DisplayObject* wheel_ = nullptr;
  runtime::Image* image_ = nullptr;
  std::vector<LoadCallback> waiting_;
  runtime::Listener listener_;
};

}  // namespace gui
