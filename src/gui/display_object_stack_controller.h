// Dialogs over dialogs, screens over screens.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "gui/click_handler.h"
#include "runtime/container.h"

namespace gui {

class BlockerWidget;

// How an element appears and leaves.
enum class InterstitialEffect {
  fade,                      // zooms at the middle of the stage, and slides away to its corner
  instantSwapWithCentering,  // stands in the middle of the stage at once
  instantSwap                // stays where its owner has put it
};

// A stack of which only the top is shown. Every change is a timed transition on the game clock; one without a
// duration is complete, call-backs included, when show or hide returns. Elements belong to the caller.
class DisplayObjectStackController {
 public:
  using Element = runtime::Container;
  using Callback = std::function<void()>;
  // The handlers of an element's controls. They end when the element begins to leave.
  using ClickHandlers = std::map<const runtime::DisplayObject*, ClickHandler>;
  static constexpr int none = -1;

  // Lies at `layer`, and one above during a transition. With a tint layer, a shade there covers everything
  // below and takes the pointer while the stack holds anything. On a large stage, what stands at the content
  // layer is then hidden behind a picture of the stage.
  DisplayObjectStackController(Gui& gui, InterstitialEffect effect, double duration, int layer,
                               int tintLayer = none, int contentLayer = none);
  ~DisplayObjectStackController();

  // Show only at rest, hide only at rest and with something to hide. The ticker is called in every frame
  // while its element is on top.
  void show(Element& element, Callback onShow = {}, Callback ticker = {}, double timescale = 1,
            ClickHandlers clickHandlers = {});
  void hide(Callback onFinish = {}, double timescale = 1);
  void waitInterstateFinish(Callback onReady);  // at once at rest; none forgets whoever waits
  void update();                                // once a frame

  bool on() const { return state_ != State::off; }
  bool inTransition() const { return state_ == State::show || state_ == State::hide; }
  Element* objectOnTop() const;                // or about to be
  std::vector<Element*> objectsStack() const;  // from the lowest; not the one that comes or leaves
  bool hasObject(const Element& element) const;

  void addClickHandler(runtime::DisplayObject& control, Callback handler);  // to the element on top
  const ClickHandler* findClickHandler(const runtime::DisplayObject& control) const;

  void onResize(int width, int height);
  double globalScale() const { return globalScale_; }
  void setGlobalScale(double scale);

 private:
  enum class State { off, show, on, hide };
  struct StackElement {
    std::shared_ptr<Element> content;
    std::shared_ptr<const Callback> ticker;  // it may end its element
    ClickHandlers clickHandlers;
  };
  // What moves during a transition: the upper role zooms, the lower one slides.
  struct Role {
    std::shared_ptr<Element> element;
    bool upper, reverse;
    runtime::Point size, center;  // as the element was when it took the role
  };

  Role makeRole(Element& element, bool upper, bool reverse) const;
  void takeRole(Element& element, bool upper, bool backwards);
  void pose(const Role& role, double t) const;
  void enter(State state);
  void finishShow();
  void finishHide();
  void raiseTint();
  void updateTint(double strength);
  void lowerTint();

  Gui& gui_;
  const InterstitialEffect effect_;
  const double duration_;
  const int layer_, contentLayer_;
  std::shared_ptr<BlockerWidget> tint_;  // none without a tint layer

  std::vector<StackElement> stack_;
  State state_ = State::off;
  double changedAt_ = 0, timescale_ = 1, globalScale_ = 1;
  std::optional<Role> upper_, lower_;
  StackElement coming_;  // during a show
  std::shared_ptr<Element> leaving_, covered_, returning_;
  Callback onShow_, onClose_, onReady_;
};

}  // namespace gui
