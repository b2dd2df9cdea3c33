// Pictures that clients on Steam have uploaded for other players to see. They aren't saved, since each of
// these clients uploads its player's picture again when it starts.
#pragma once

#include <deque>
#include <map>
#include <string>

namespace server {

class ImageCache {
 public:
  // Keeps a small JPEG in memory. Returns false if it isn't one, or if the name is invalid. Existing pictures
  // are never replaced.
  bool upload(const std::string& name, std::string picture);
  const std::string* find(const std::string& name) const;  // null if there is none

 private:
  std::map<std::string, std::string> pictures_;
  std::deque<std::string> names_;  // the oldest first, which is removed to make room
};

}  // namespace server
