// Shows a stack of dialogs or screens, of which only the top one is visible.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "gui/click_handler.h"
#include "gui/dark_background.h"
#include "gui/stack_motion.h"
#include "runtime/container.h"
#include "runtime/done.h"

namespace gui {

// Only the top element of the stack is shown. Every change is a transition on the game clock. With a duration
// of 0, `show` and `hide` complete the transition and call all its callbacks before they return.
// The caller owns the elements. Each call of `show` adds an entry with its own callbacks to the stack. So an
// element may be on the stack more than once. The callbacks of a covered entry are only called if
// `endCovered` ends it.
class DisplayObjectStackController {
 public:
  using Element = runtime::Container;
  using Callback = std::function<void()>;
  using Clicks = std::map<runtime::DisplayObject*, Callback>;
  static constexpr int none = DarkBackground::none;

  struct ViewCallbacks {
    Callback fill = {};     // fills the element; also called whenever it returns to the top
    Callback on_open = {};  // called when the element has fully appeared
    Callback on_tick = {};  // called in every frame while the element is on top
    // Called before the element closes, for example to save something. It has to call `go` to continue.
    std::function<void(Callback go)> leave = {};
    Callback on_end = {};                      // called when the entry ends, for whatever reason
    std::vector<runtime::Done> onClosed = {};  // called after `on_end`, when the element has disappeared
    Clicks clicks = {};                        // click handlers of the element's controls
  };

  // Elements are displayed at the z-order `layer`; one that is appearing is at `layer` + 1. If there is a
  // tint layer, a darkened background in that layer covers everything below and blocks the pointer while the
  // stack isn't empty. Taps are then ignored for a moment after a sudden change. On a large stage, a picture
  // of the stage replaces the object at the content layer while the background is fading.
  DisplayObjectStackController(Gui& gui, InterstitialEffect effect, double duration, int layer,
                               int tintLayer = none, int contentLayer = none);

  // Puts an element on top of the stack. Mustn't be called during a transition, whose usual duration is
  // multiplied by `timescale`. If `fill` throws, the element isn't shown.
  void show(Element& element, ViewCallbacks callbacks, double timescale = 1);
  // Ends the top entry, and replaces it by a new one of the same element. The `onClosed` callbacks are kept,
  // and so are the click handlers that the new entry doesn't replace.
  void replace(ViewCallbacks callbacks);
  // Removes the top element from the stack, and shows the one below it again. `onFinish` is called when the
  // transition has ended. Mustn't be called during another transition.
  void hide(Callback onFinish = {}, double timescale = 1);
  void refill();  // calls the top element's `fill` again, as if the element had just returned to the top
  // Ends an entry of this element that isn't on top of the stack. If there are several, only the uppermost
  // of them ends.
  void endCovered(const Element& element);
  // Calls back when the running transition has ended, or immediately if there is none. An empty callback
  // cancels the previous call.
  void waitInterstateFinish(Callback onReady);
  void update();  // has to be called once a frame; moves the elements during a transition

  bool on() const { return state_ != State::off; }
  bool inTransition() const { return state_ == State::show || state_ == State::hide; }
  bool isFilling() const { return beingFilled_ != nullptr; }  // whether the `fill` of an entry is running
  // Returns the top element. During a transition, it is the element that will be on top afterwards.
  Element* objectOnTop() const;
  // Returns the elements from bottom to top, except one that is still appearing or already disappearing.
  std::vector<Element*> objectsStack() const;
  bool hasObject(const Element& element) const;  // whether the element is on the stack, or appearing

  ViewCallbacks& top();  // those of the top entry; mustn't be called during a transition

  // Adds a click handler to the entry whose `fill` is running, otherwise to the top one. Returns false if the
  // control isn't in the entry's element.
  bool addClickHandler(runtime::DisplayObject& control, Callback handler);
  // Returns the handler of a control in the top element, or null.
  const ClickHandler* findClickHandler(const runtime::DisplayObject& control) const;

  void onResize(int width, int height);
  double globalScale() const { return globalScale_; }
  void setGlobalScale(double scale);  // changes the size of all elements, as far as they fit on the stage

 private:
  enum class State { off, show, on, hide };
  // An entry of the stack. Hold a shared pointer to it while you call one of its callbacks, since the
  // callback may end the entry.
  struct StackElement : ViewCallbacks {
    StackElement(std::shared_ptr<Element> element, ViewCallbacks callbacks)
        : ViewCallbacks(std::move(callbacks)), element(std::move(element)) {}
    const std::shared_ptr<Element> element;
    // Empty while the element is covered
    std::map<const runtime::DisplayObject*, ClickHandler> activeHandlers;
  };
  using StackElementPtr = std::shared_ptr<StackElement>;

  void beginTransition(State state);
  void endTransition(State state);
  void startMotion(Element& element, StackMotion::Kind kind);
  void fadeBackground(double progress);
  void coverTop();
  void finishShow();
  void finishHide();
  void callFill(const StackElementPtr& entry);
  void callOnTick();
  void activateClicks(StackElement& entry);
  void endEntry(const StackElementPtr& entry);

  Gui& gui_;
  const InterstitialEffect effect_;
  const double duration_;
  const int layer_;
  double globalScale_ = 1;

  std::vector<StackElementPtr> stack_;
  StackElementPtr beingFilled_;  // the entry whose `fill` is running

  // The running transition, or the last one
  State state_ = State::off;
  StackElementPtr changing_;  // the entry that appears or disappears; during this time, it isn't in `stack_`
  std::optional<StackMotion> zooming_, sliding_;
  double timescale_ = 1;
  double stateChangedAt_ = 0;           // on the game clock
  double transitionStartRealTime_ = 0;  // milliseconds
  // Whether the background stays dark instead of fading in. This is so if the last element was hidden in the
  // same frame, without a transition.
  bool staysDark_ = false;
  Callback afterHide_, afterTransition_;

  std::unique_ptr<DarkBackground> background_;  // null without a tint layer
};

}  // namespace gui
