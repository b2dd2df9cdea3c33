// Shows a stack of dialogs or screens, of which only the top one is visible.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "gui/dark_background.h"
#include "gui/stack_motion.h"
#include "gui/view_clicks.h"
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
  using Clicks = ViewClicks::Callbacks;
  static constexpr int none = DarkBackground::none;

  struct ViewCallbacks {
    Callback fill = {};    // fills the element; also called whenever it returns to the top
    Callback onOpen = {};  // called when the element has fully appeared
    Callback onTick = {};  // called in every frame while the element is on top
    // Isn't called by this class, but by its owner, before `hide`. It can save something, for example, and
    // has to call `go` to continue.
    std::function<void(Callback go)> beforeClose = {};
    Callback onEnd = {};                       // called when the entry ends, for whatever reason
    std::vector<runtime::Done> onClosed = {};  // called when the element has disappeared
    Clicks clicks = {};                        // called when the element's controls are clicked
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

  bool on() const { return inTransition() || !stack_.empty(); }  // whether any element is visible
  bool inTransition() const { return transition_.has_value(); }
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
  // An entry of the stack. Hold a shared pointer to it while you call one of its callbacks, since the
  // callback may end the entry.
  struct StackElement {
    StackElement(Gui& gui, std::shared_ptr<Element> element, ViewCallbacks callbacks);
    const std::shared_ptr<Element> element;
    ViewClicks clicks;
    ViewCallbacks callbacks;  // `clicks` have been moved from here
  };
  using StackElementPtr = std::shared_ptr<StackElement>;

  // An entry appears at the top of the stack, or disappears from there.
  struct Transition {
    enum Kind { show, hide } kind;
    StackElementPtr entry;  // isn't in `stack_` during this time
    double duration;        // in seconds of the game clock
    Callback afterHide = {};
    Callback whenFinished = {};  // see `waitInterstateFinish`

    std::optional<StackMotion> zooming = {}, sliding = {};
    bool staysDark = false;    // whether the background is dark from the beginning, instead of fading in
    double startTime = 0;      // on the game clock
    double startRealTime = 0;  // milliseconds
  };

  bool isTopShown() const { return !inTransition() && !stack_.empty(); }
  void startMotion(Transition& transition, Element& element, StackMotion::Kind kind);
  void begin(Transition transition);
  void fadeBackground(double progress);
  void finishShow();
  void finishHide();
  Callback endTransition();
  void callFill(const StackElementPtr& entry);
  void callOnTick();
  void endEntry(const StackElementPtr& entry);

  Gui& gui_;
  const InterstitialEffect effect_;
  const double duration_;
  const int layer_;
  double globalScale_ = 1;
  const std::unique_ptr<DarkBackground> background_;  // null without a tint layer

  std::vector<StackElementPtr> stack_;
  std::optional<Transition> transition_;  // the running one
  StackElementPtr beingFilled_;           // the entry whose `fill` is running
  // When the last entry was hidden without a transition, on the game clock. Not set if it was hidden with
  // one.
  std::optional<double> suddenlyEmptiedAt_;
};

}  // namespace gui
