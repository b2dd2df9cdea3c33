// Pictures that players' games have uploaded, for others to see. They last as long as the server runs: each
// start of a game brings its player's again.
#pragma once

#include <deque>
#include <map>
#include <string>

namespace server {

class ImageCache {
 public:
  // A small JPEG; false: it isn't one, or the name is of no use. Nobody replaces a picture.
  bool upload(const std::string& name, std::string picture);
  const std::string* find(const std::string& name) const;  // none: nobody has brought it

 private:
  std::map<std::string, std::string> pictures_;
  std::deque<std::string> names_;  // the oldest first, which makes room
};

}  // namespace server
