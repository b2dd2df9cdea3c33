#include "platform/device_account.h"

#include <nlohmann/json.hpp>

#include "runtime/bytes.h"
#include "runtime/prng.h"
#include "runtime/text.h"

namespace platform {

AutoLoginPlatformAPI::AutoLoginPlatformAPI(std::uint32_t pid, runtime::Record auth_data)
    : pid_(pid), authData_(runtime::share(std::move(auth_data))) {}
AutoLoginPlatformAPI::~AutoLoginPlatformAPI() = default;

void AutoLoginPlatformAPI::login(LoginCallback answer) { answer(true, *authData_); }

SocialNetworkUser deviceUser(const std::string& uidSource, const std::string& player) {
  SocialNetworkUser user;
  user.uid = runtime::toUpper(runtime::md5(uidSource).substr(0, 10));  // hexadecimal digits
  const auto seed = static_cast<std::uint32_t>(std::stoul(user.uid.substr(0, 5), nullptr, 16));
  runtime::PRNG random(seed);
  user.first_name = player;
  user.last_name = std::to_string(random.ExclusiveRange(10000, 500000));
  user.age = 25;
  return user;
}

runtime::Record deviceProof(const std::string& uidSource) { return {{"key", runtime::sha256(uidSource)}}; }

}  // namespace platform
