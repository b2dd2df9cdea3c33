#include "platform/device_account.h"

#include <nlohmann/json.hpp>

#include "runtime/crypto.h"
#include "runtime/prng.h"
#include "runtime/text.h"

namespace platform {

AutoLoginPlatformAPI::AutoLoginPlatformAPI(std::uint32_t pid, runtime::Record authData)
    : pid_(pid), authData_(runtime::share(std::move(authData))) {}
AutoLoginPlatformAPI::~AutoLoginPlatformAPI() = default;

// Succeeds immediately, since the player doesn't have to enter anything.
void AutoLoginPlatformAPI::login(LoginCallback answer) { answer(/*logged_in=*/true, *authData_); }

SocialNetworkUser deviceUser(const std::string& uidSource, const std::string& player) {
  SocialNetworkUser user;
  const std::string digest = runtime::md5(uidSource);  // hexadecimal digits
  user.uid = runtime::toUpper(digest.substr(0, 10));

  // The last name is a random number. Its seed is derived from the uid, so that it is the same at each start.
  const unsigned long seed = std::stoul(user.uid.substr(0, 5), nullptr, /*base=*/16);
  runtime::PRNG random(static_cast<std::uint32_t>(seed));
  user.first_name = player;
  user.last_name = std::to_string(random.ExclusiveRange(10000, 500000));
  user.age = 25;
  return user;
}

runtime::Record deviceProof(const std::string& uidSource) { return {{"key", runtime::sha256(uidSource)}}; }

}  // namespace platform
