#include "gui/image_loader_widget.h"

#include <utility>

#include "gui/progress_wheel_widget.h"

namespace gui {

ImageLoaderWidget::ImageLoaderWidget(runtime::Application& application,
                                     std::shared_ptr<RemotePicture> picture, runtime::Point size,
                                     double outerDiameter, double innerDiameter)
    : application_(application), size_(size), outerDiameter_(outerDiameter), innerDiameter_(innerDiameter) {
  load(std::move(picture));
}

void ImageLoaderWidget::load(std::shared_ptr<RemotePicture> picture) {
  clear();
  picture_ = std::move(picture);
  if (ended()) {
    showResult();  // its callbacks may load a different picture
    return;
  }

  if (outerDiameter_ > 0) addWheel();
  const auto onEnd = [this] {
    const auto kept = shared_from_this();  // a callback may remove this widget from its parent
    showResult();
  };
  listener_ = picture_->onEnd(onEnd);
}

void ImageLoaderWidget::stop() {
  if (!ended()) clear();
}

// Shows nothing, and no longer waits for the picture.
void ImageLoaderWidget::clear() {
  listener_.remove();
  removeWheel();
  removeImage();
  picture_ = nullptr;
}

void ImageLoaderWidget::addWheel() {
  const double radius = outerDiameter_ / 2;
  const double innerRadius = innerDiameter_ / 2;
  wheel_ = &make<ProgressWheelWidget>(application_, radius, innerRadius);
  wheel_->alpha = 0.75;
  wheel_->setPosition(size_ * 0.5);  // the middle of the area
}

void ImageLoaderWidget::removeWheel() {
  runtime::DisplayObject* const wheel = std::exchange(wheel_, nullptr);
  if (wheel) removeChild(*wheel);
}

void ImageLoaderWidget::removeImage() {
  runtime::DisplayObject* const image = std::exchange(image_, nullptr);
  if (image) removeChild(*image);
}

// Shows the picture, unless it couldn't be loaded, and calls the waiting callbacks.
void ImageLoaderWidget::showResult() {
  removeWheel();
  const runtime::TexturePtr& texture = picture_->texture();
  if (texture) {
    image_ = &make<runtime::Image>(texture);
    image_->smoothing = smoothing;
    placeImage();
  }
  // The picture has ended, so `onLoad` calls back immediately. But if a callback loads a different picture,
  // the following ones wait for that.
  const std::vector<LoadCallback> callbacks = std::exchange(waitingCallbacks_, {});
  for (const LoadCallback& callback : callbacks) onLoad(callback);
}

bool ImageLoaderWidget::onLoad(LoadCallback callback) {
  if (!ended()) {
    waitingCallbacks_.push_back(std::move(callback));
    return false;
  }

  const runtime::TexturePtr& texture = picture_->texture();
  const bool hasFailed = texture == nullptr;
  callback(hasFailed ? nullptr : texture->picture());
  return true;
}

void ImageLoaderWidget::setTargetSize(double width, double height) {
  size_ = {width, height};
  if (image_) placeImage();
}

// Scales the picture to the area's width or height, and centres it there.
void ImageLoaderWidget::placeImage() {
  const double width = image_->texture->width();
  const double height = image_->texture->height();
  const bool isWide = width > height;
  const bool isSquare = width == height;
  const bool isTallArea = size_.x < size_.y;
  const bool getsWidthOfArea = isWide || (isSquare && isTallArea);  // a square doesn't exceed the area
  if (getsWidthOfArea) {
    image_->setScale(size_.x / width);
    image_->setPosition({0, (size_.y - image_->height()) / 2});
  } else {
    image_->setScale(size_.y / height);
    image_->setPosition({(size_.x - image_->width()) / 2, 0});
  }
}

std::optional<runtime::Rectangle> ImageLoaderWidget::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({0, 0, size_.x, size_.y});
}

}  // namespace gui
