#include "server/image_cache.h"

#include <algorithm>
#include <cctype>

namespace server {

bool ImageCache::upload(const std::string& name, std::string picture) {
  static constexpr std::size_t largest = 64 << 10, most = 200, longestName = 32;
  const bool isPlain = !name.empty() && name.size() <= longestName &&
                       std::ranges::all_of(name, [](unsigned char letter) { return std::isalnum(letter); });
  if (!isPlain || picture.size() > largest || !picture.starts_with("\xFF\xD8\xFF")) return false;
  if (!pictures_.try_emplace(name, std::move(picture)).second) return true;
  names_.push_back(name);
  if (names_.size() > most) {
    pictures_.erase(names_.front());
    names_.pop_front();
  }
  return true;
}

const std::string* ImageCache::find(const std::string& name) const {
  const auto known = pictures_.find(name);
  return known == pictures_.end() ? nullptr : &known->second;
}

}  // namespace server
