// A lesson in the lobby, told by a table. Capabilities say what has just happened (Frame::moment) and know
// nothing of it.
#pragma once

#include <map>
#include <span>
#include <string_view>

#include "lobby/lessons/tutorial.h"

namespace lobby {

class Lesson {
 public:
  struct Step {
    enum Kind { press, highlight, read };
    std::string_view moment = {};  // it waits for that one, and shows its control; "": it follows at once
    Kind kind = press;
    double arrow = 0;                                       // see Tutorial::ClickButtonTask
    core::Text tip = {};                                    // it lies where the control isn't
    bool atTop = false;                                     // the tip, wherever the control is
    runtime::DisplayObject* (*control)(Client&) = nullptr;  // another one; it waits while there is none
    bool (*ready)(Client&) = nullptr;
    void (*before)(Client&) = nullptr;
  };
  // With a prefix, each call for a step goes to the funnel: also by a moment for which several steps wait.
  Lesson(Client& client, const char* id, std::span<const Step> steps, const char* funnel = nullptr);

  void begin();

 private:
  void hear(std::string_view moment, runtime::DisplayObject& control);
  void goOn();
  void start(const Step& step, unsigned number, runtime::DisplayObject* control);
  bool canBePressed(runtime::DisplayObject& control) const;
  void count(std::size_t calls);

  Client& client_;
  const char *const id_, *const funnel_;
  const std::span<const Step> steps_;
  unsigned calls_ = 0;
  // Since the last step has begun
  std::map<std::string_view, std::weak_ptr<runtime::DisplayObject>> heard_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
