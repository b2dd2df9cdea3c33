// Dialogs over dialogs, screens over screens.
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

// How an element appears and leaves.
enum class InterstitialEffect {
  fade,                      // zooms at the middle of the stage, and slides away to its corner
  instantSwapWithCentering,  // stands in the middle of the stage at once
  instantSwap                // stays where its owner has put it
};

// A stack of which only the top is shown. Every change is a timed transition on the game clock; one without a
// duration is complete, call-backs included, when show or hide returns. Elements belong to the caller, and
// one may lie on the stack more than once: what belongs to each showing of it rests while it is covered.
class DisplayObjectStackController {
 public:
  using Element = runtime::Container;
  using Callback = std::function<void()>;
  using Clicks = std::map<runtime::DisplayObject*, Callback>;
  static constexpr int none = -1;

  struct Showing {
    Callback fill = {};     // all that the element shows; again whenever it comes back to the top
    Callback on_open = {};  // once it has appeared
    Callback on_tick = {};  // in every frame while it is on top
    std::function<void(Callback go)> leave = {};  // what comes before its end, such as saving; none: nothing
    Callback on_end = {};                         // however it ends
    std::vector<runtime::Done> waiting = {};      // for its end
    Clicks clicks = {};                           // what presses of its controls do, until it begins to leave
  };

  // Lies at `layer`, and one above during a transition. With a tint layer, a shade there covers everything
  // below and takes the pointer while the stack holds anything, and taps pause after a sudden change. On a
  // large stage, what stands at the content layer is then hidden behind a picture of the stage.
  DisplayObjectStackController(Gui& gui, InterstitialEffect effect, double duration, int layer,
                               int tintLayer = none, int contentLayer = none);
  ~DisplayObjectStackController();

  // Only at rest. An element that can't be filled isn't shown.
  void show(Element& element, Showing showing, double timescale = 1);
  // The one on top, by another of its element. Who waits goes on waiting, and a press that isn't said anew
  // does what it did.
  void replace(Showing showing);
  void hide(Callback onFinish = {}, double timescale = 1);
  void refill();                                // the one on top, as if it had just come back there
  void endCovered(const Element& element);      // its topmost showing beneath others
  void waitInterstateFinish(Callback onReady);  // at once at rest; none forgets whoever waits
  void update();                                // once a frame

  bool on() const { return state_ != State::off; }
  bool inTransition() const { return state_ == State::show || state_ == State::hide; }
  Element* objectOnTop() const;                // or about to be
  std::vector<Element*> objectsStack() const;  // from the lowest; not the one that comes or leaves
  bool hasObject(const Element& element) const;

  Showing& top();  // only at rest

  // To the showing that is being filled, or on top; false: the control isn't in its element
  bool addClickHandler(runtime::DisplayObject& control, Callback handler);
  const ClickHandler* findClickHandler(const runtime::DisplayObject& control) const;

  void onResize(int width, int height);
  double globalScale() const { return globalScale_; }
  void setGlobalScale(double scale);

 private:
  enum class State { off, show, on, hide };
  // Whoever calls one of its functions holds it: the call may end it.
  struct StackElement : Showing {
    StackElement(std::shared_ptr<Element> content, Showing showing);
    const std::shared_ptr<Element> content;
    std::map<const runtime::DisplayObject*, ClickHandler> handlers;  // none while it is covered
  };
  using Entry = std::shared_ptr<StackElement>;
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
  std::shared_ptr<BlockerWidget> tint_;  // none without a tint layer

  std::vector<Entry> stack_;
  State state_ = State::off;
  double changedAt_ = 0, timescale_ = 1, globalScale_ = 1;
  bool keepsShade_ = false;       // since the last element was hidden in this frame, without a transition
  double transitionBeganAt_ = 0;  // milliseconds of the program's clock: after a sleep the game's runs fast
  std::optional<Role> upper_, lower_;
  Entry coming_, leaving_;  // during a transition
  std::shared_ptr<Element> covered_, returning_;
  Entry filled_;  // whose fill runs
  Callback onClose_, onReady_;
};

}  // namespace gui
