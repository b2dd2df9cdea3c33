#include "server/image_cache.h"

#include <algorithm>
#include <cctype>

namespace server {

bool ImageCache::upload(const std::string& name, std::string picture) {
  static constexpr std::size_t largest = 64 << 10, mostPictures = 200, longestName = 32;
  const bool isValidName =
      !name.empty() && name.size() <= longestName &&
      std::ranges::all_of(name, [](unsigned char character) { return std::isalnum(character); });
  const bool isJpeg = picture.starts_with("\xFF\xD8\xFF");
  if (!isValidName || !isJpeg || picture.size() > largest) return false;

  if (!pictures_.try_emplace(name, std::move(picture)).second) return true;  // it exists already
  names_.push_back(name);
  if (names_.size() > mostPictures) {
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
