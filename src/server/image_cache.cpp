/*
 * Keeps up to 200 JPEGs in memory: a map finds them by name, and a queue holds the same names in
 * order of upload, to know which one to drop.
 */
#include "server/image_cache.h"

#include <algorithm>
#include <cctype>

namespace server {

// Names of pictures have up to 32 letters and digits.
static bool isValidPictureName(const std::string& name) {
  static constexpr std::size_t longestName = 32;
  if (name.empty() || name.size() > longestName) return false;
  return std::ranges::all_of(name, [](unsigned char character) { return std::isalnum(character); });
}

bool ImageCache::upload(const std::string& name, std::string picture) {
  static constexpr std::size_t largestPicture = 64 << 10;  // bytes
  static constexpr std::size_t mostPictures = 200;
  const bool isJpeg = picture.starts_with("\xFF\xD8\xFF");  // each JPEG file begins with these bytes
  if (!isValidPictureName(name) || !isJpeg || picture.size() > largestPicture) return false;

  const bool existsAlready = pictures_.contains(name);
  // Without this return, the name would be queued twice, and its first entry would later remove
  // the picture too early.
  if (existsAlready) return true;
  pictures_[name] = std::move(picture);
  names_.push_back(name);

  if (names_.size() > mostPictures) {
    // The 201st picture pushes out the first. This reference points into the queue, so the name
    // must be popped last.
    const std::string& oldest = names_.front();
    pictures_.erase(oldest);
    names_.pop_front();
  }
  return true;
}

const std::string* ImageCache::find(const std::string& name) const {
  const auto known = pictures_.find(name);
  return known == pictures_.end() ? nullptr : &known->second;
}

}  // namespace server
