// The seasons of one ranking. Each lasts some calendar months, and they are numbered from 0.
//
// The system clock may be wrong for a while. If it is set back from season 5 to 3, season 3 continues, and 5
// is interrupted until the clock reaches it again. So no season ends twice.
#pragma once

namespace server {

class Seasons {
 public:
  struct State {  // is saved
    int current = 0;
    int interrupted = 0;  // a later season, to which the clock may return; 0 if there is none
  };
  struct TimeSpan {
    double start, end;  // Unix times in milliseconds
  };
  // `firstMonth`, in which season 0 begins, is counted like the result of `monthOf`.
  Seasons(int firstMonth, int monthsPerSeason, State state);
  static int monthOf(double unixTime);  // the months since the year 0

  TimeSpan spanOf(int season) const;
  int current() const { return state_.current; }
  const State& state() const { return state_; }

  // Corrects the current season if the clock was set. Call it before `isCurrentOver`.
  void followClock(double now);
  bool isCurrentOver(double now) const { return now >= spanOf(state_.current).end; }
  void beginNext();

 private:
  bool hasBegun(int season, double now) const { return now >= spanOf(season).start; }

  int firstMonth_, monthsPerSeason_;
  State state_;
};

}  // namespace server
