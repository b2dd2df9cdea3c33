// A player's profile as a social network returns it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace platform {

struct SocialNetworkUser {
  std::string uid;  // the id on the login platform, without the platform's code
  std::string first_name, last_name;
  bool is_man = true;
  std::int32_t age = 0;                                    // 0 if unknown
  std::string pic_normal_url, pic_small_url, pic_big_url;  // "" if there is no picture
  std::string page_url;
  std::uint32_t referrer_type = 0;  // a ReferrerType
  std::optional<std::string> referrer_data, location;

  void setPicture(const std::string& url) { pic_normal_url = pic_small_url = pic_big_url = url; }
};

}  // namespace platform
