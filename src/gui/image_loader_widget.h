// A picture from the net. A progress wheel is shown in its place while it loads.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "gui/remote_picture.h"
#include "runtime/container.h"
#include "runtime/image.h"

namespace gui {

class ImageLoaderWidget : public runtime::Container {
 public:
  // The diameters are those of the progress wheel; with an outer diameter of 0 there is no wheel.
  ImageLoaderWidget(runtime::Application& application, std::shared_ptr<RemotePicture> picture,
                    runtime::Point size, double outerDiameter = 0, double innerDiameter = 0);

  using LoadCallback = std::function<void(const runtime::PicturePtr&)>;
  // `onLoad` calls back with the picture, or with null if it can't be loaded. If the load has already ended,
  // it calls back immediately and returns true.
  bool onLoad(LoadCallback callback);
  bool ended() const { return picture_ && picture_->ended(); }

  // Shows a different picture. Callbacks that are still waiting for the previous one are called when the new
  // one has loaded or failed.
  void load(std::shared_ptr<RemotePicture> picture);
  // Stops waiting for a picture that hasn't loaded yet, and shows nothing instead. A loaded picture stays.
  void stop();

  bool smoothing = true;  // smooths scaled pictures; only affects pictures that finish loading after a change

  // Sets the area in whose middle the picture is shown. A tall picture gets the area's height, a wide one its
  // width. The picture's other dimension may be larger than the area's.
  void setTargetSize(double width, double height);

  // Returns the target area, whatever the picture's size.
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;

 private:
  void clear();
  void showResult();
  void placeImage();
  void addWheel();
  void removeWheel();
  void removeImage();

  runtime::Application& application_;
  std::shared_ptr<RemotePicture> picture_;  // null after `stop`
  runtime::Point size_;
  const double outerDiameter_, innerDiameter_;
  runtime::DisplayObject* wheel_ = nullptr;
  runtime::Image* image_ = nullptr;
  std::vector<LoadCallback> waitingCallbacks_;
  runtime::Listener listener_;
};

}  // namespace gui
