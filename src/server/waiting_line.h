// Whose request comes next: each asker has the same share of the server. So whoever asks without end, over
// however many connections, keeps only himself waiting.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <tuple>

namespace server {

class WaitingLine {
 public:
  using Request = std::function<void()>;

  void add(const std::string& asker, Request request);
  void serve();  // for a moment, in which others can't join
  bool isEmpty() const { return next_.empty(); }

 private:
  // Who joins stands where the line is now. What his request costs moves his next one back.
  struct Asker {
    std::deque<Request> requests;
    double place = 0;
  };
  void queue(Asker& asker);

  std::map<std::string, Asker> askers_;             // since the line was empty
  std::set<std::tuple<double, int, Asker*>> next_;  // by their places; who came first is first among equals
  double place_ = 0;                                // of who was served last
  int number_ = 0;
};

}  // namespace server
