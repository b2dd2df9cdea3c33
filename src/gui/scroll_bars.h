// Shows beside a scrolled list which part of it is visible. The bars appear while the player drags the list,
// stay for a moment when it has come to rest, and then fade out.
#pragma once

#include <memory>
#include <optional>

#include "gui/scrolled_content.h"
#include "runtime/application.h"
#include "runtime/shape.h"

namespace gui {

class ScrollBars {
 public:
  // The bars are added to the container, and are scaled and coloured like the content.
  ScrollBars(runtime::Application& application, const runtime::Container& content,
             runtime::Container& container);
  ~ScrollBars();
  ScrollBars(const ScrollBars&) = delete;

  // What is visible of the content in one direction. The sizes are in units of the content.
  struct Extent {
    double contentSize, visibleSize;
    double position;  // 0 at the start, 1 at the end; the content can be dragged further than that
  };
  // Places the bars at the right and lower edge of the viewport, which is an area of the container. There is
  // no bar for a direction that isn't set.
  void update(const runtime::Rectangle& viewport, const std::optional<Extent>& vertical,
              const std::optional<Extent>& horizontal);

  void showScrollBars();
  void hideScrollBars();  // they stay for a moment, and then fade out

 private:
  void updateBar(runtime::Shape& bar, const ScrollAxis& along, const ScrollAxis& across,
                 const runtime::Rectangle& viewport, const std::optional<Extent>& extent) const;
  void startFading();

  runtime::Application& application_;
  const runtime::Container& content_;
  runtime::Container& container_;
  const std::shared_ptr<runtime::Shape> vertical_, horizontal_;
  runtime::DelayedCall fadeDelay_;
  runtime::Listener fading_;
};

}  // namespace gui
