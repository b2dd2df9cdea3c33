#include "server/pictures.h"

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <nlohmann/json.hpp>

#include "lobby/rules/player_records.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/rules.h"

using runtime::Record, runtime::toText;

namespace server {

static constexpr const char* unknown = lobby::UserPersonalData::EMPTY;

// The host in lowercase; "" if there is none. Uses the same parser as clients, since others find a different
// host in "http://one\\@two".
static std::string hostOf(const std::string& address) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parts(curl_url(), curl_url_cleanup);
  char* found = nullptr;
  if (curl_url_set(parts.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK ||
      curl_url_get(parts.get(), CURLUPART_HOST, &found, 0) != CURLUE_OK) {
    return "";
  }
  const std::unique_ptr<char, void (*)(void*)> host(found, curl_free);
  const std::string name = runtime::toLower(host.get());
  return name.substr(0, name.find_last_not_of('.') + 1);
}

static bool liesBelow(const std::string& address, const std::string& place) {
  return !place.empty() && address.starts_with(place.ends_with('/') ? place : place + "/");
}

// Hosts of networks are listed in the rules, and include their subdomains.
bool Pictures::isKnown(const std::string& address) const {
  if (liesBelow(address, server) || liesBelow(address, toText(rules_.value("rules.pictures.server"))))
    return true;
  const std::string host = "." + hostOf(address);
  return std::ranges::any_of(rules_.value("rules.pictures.hosts"),
                             [&](const Record& known) { return host.ends_with("." + toText(known)); });
}

std::string Pictures::shown(const std::string& address) const {
  static constexpr std::size_t longest = 300, mostTold = 1000;
  static constexpr char own[] = "default://";
  if (address.size() > longest) return unknown;
  if (address.starts_with(own)) {
    return address.find_first_of("/\\", sizeof own - 1) == std::string::npos ? address : unknown;
  }
  if (!address.starts_with("https://") && !address.starts_with("http://")) return unknown;
  if (isKnown(address)) return address;
  const std::string host = hostOf(address);
  if (refused_.size() < mostTold && refused_.insert(host).second) {
    log_.write("Players' pictures from " + quote(host) +
               " aren't shown: rules.pictures.hosts doesn't name it");
  }
  return unknown;
}

}  // namespace server
