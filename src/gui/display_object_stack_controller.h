// Shows dialogs above dialogs, and screens above screens.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "gui/click_handler.h"
#include "runtime/container.h"
#include "runtime/done.h"

namespace gui {

class BlockerWidget;

// How an element appears and disappears.
enum class InterstitialEffect {
  fade,                      // zooms in the middle of the stage, and slides to its corner when it is covered
  instantSwapWithCentering,  // appears in the middle of the stage immediately
  instantSwap                // stays where its owner has put it
};

// Only the top element of the stack is shown. Every change is a transition on the game clock. If its duration
// is 0, it has ended, and all its callbacks were called, when show or hide returns. The caller owns the
// elements. An element may be on the stack more than once: each showing has its own callbacks, which aren't
// called while it is covered.
class DisplayObjectStackController {
 public:
  using Element = runtime::Container;
  using Callback = std::function<void()>;
  using Clicks = std::map<runtime::DisplayObject*, Callback>;
  static constexpr int none = -1;

  struct Showing {
    Callback fill = {};     // fills the element; also called whenever it returns to the top
    Callback on_open = {};  // when it has appeared
    Callback on_tick = {};  // in every frame while it is on top
    std::function<void(Callback go)> leave = {};  // work before it closes, such as saving; has to call `go`
    Callback on_end = {};                         // however it ends
    std::vector<runtime::Done> waiting = {};      // called after its end
    Clicks clicks = {};                           // click handlers of its controls, until it begins to close
  };

  // Elements are displayed at the z-order `layer`; during a transition, the upper one is at `layer` + 1. With
  // a tint layer, a shade at that layer covers everything below and blocks the pointer while the stack isn't
  // empty, and taps are ignored for a moment after a sudden change. On a large stage, a picture of the stage
  // then replaces the object at the content layer.
  DisplayObjectStackController(Gui& gui, InterstitialEffect effect, double duration, int layer,
                               int tintLayer = none, int contentLayer = none);
  ~DisplayObjectStackController();

  // Mustn't be called during a transition. If `fill` throws, the element isn't shown.
  void show(Element& element, Showing showing, double timescale = 1);
  // Replaces the top showing by another one of the same element. Its `waiting` callbacks are kept, and so are
  // the click handlers that the new one doesn't replace.
  void replace(Showing showing);
  void hide(Callback onFinish = {}, double timescale = 1);
  void refill();                            // fills the top element again, as if it had just returned there
  void endCovered(const Element& element);  // ends the element's topmost covered showing
  // Calls back after the transition, or immediately if there is none. An empty callback cancels the call.
  void waitInterstateFinish(Callback onReady);
  void update();  // has to be called once a frame

  bool on() const { return state_ != State::off; }
  bool inTransition() const { return state_ == State::show || state_ == State::hide; }
  Element* objectOnTop() const;  // during a transition, the element that will be on top afterwards
  std::vector<Element*> objectsStack() const;  // from bottom to top, without one that appears or disappears
  bool hasObject(const Element& element) const;

  Showing& top();  // mustn't be called during a transition

  // Adds a click handler to the showing whose `fill` is running, otherwise to the top one. Returns false if
  // the control isn't in the showing's element.
  bool addClickHandler(runtime::DisplayObject& control, Callback handler);
  const ClickHandler* findClickHandler(const runtime::DisplayObject& control) const;

  void onResize(int width, int height);
  double globalScale() const { return globalScale_; }
  void setGlobalScale(double scale);

 private:
  enum class State { off, show, on, hide };
  // Hold a shared pointer to it while you call one of its callbacks, since the callback may end the showing.
  struct StackElement : Showing {
    StackElement(std::shared_ptr<Element> content, Showing showing);
    const std::shared_ptr<Element> content;
    std::map<const runtime::DisplayObject*, ClickHandler> handlers;  // empty while it is covered
  };
  using Entry = std::shared_ptr<StackElement>;
  // An element's part in a transition: the upper one zooms, the lower one slides.
  struct Role {
    std::shared_ptr<Element> element;
    bool upper, reverse;
    runtime::Point size, center;  // measured when the role was created
  };

  Role makeRole(Element& element, bool upper, bool reverse) const;
  void takeRole(Element& element, bool upper, bool backwards);
  void pose(const Role& role, double t) const;
  void enter(State state);
  void fill(const Entry& entry);
  void enableClicks(StackElement& element);
  void end(const Entry& entry);
  void finishShow();
  void finishHide();
  void raiseTint();
  void updateTint(double strength);
  void lowerTint();

  Gui& gui_;
  const InterstitialEffect effect_;
  const double duration_;
  const int layer_, contentLayer_;
  std::shared_ptr<BlockerWidget> tint_;  // null without a tint layer

  std::vector<Entry> stack_;
  State state_ = State::off;
  double changedAt_ = 0, timescale_ = 1, globalScale_ = 1;
  // The shade stays opaque, since the last element was hidden in the same frame, without a transition.
  bool keepsShade_ = false;
  // In milliseconds of real time, since the game clock runs fast after standby.
  double transitionBeganAt_ = 0;
  std::optional<Role> upper_, lower_;
  Entry coming_, leaving_;  // during a transition
  std::shared_ptr<Element> covered_, returning_;
  Entry filled_;  // whose `fill` is running
  Callback onClose_, onReady_;
};

}  // namespace gui
