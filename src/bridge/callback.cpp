#include "bridge/callback.h"

#include <utility>

namespace bridge {

struct Given {
  runtime::Errors& errors;
  std::function<void(void*)> function;  // freed when it is revoked, but never while it is running
  int calls = 0;
  bool revoked = false;
};

std::shared_ptr<Given> Callbacks::add(std::function<void(void*)> function) {
  std::erase_if(given_, [](const auto& given) { return given.expired(); });
  auto given = std::make_shared<Given>(errors_, std::move(function));
  given_.push_back(given);
  return given;
}

void Callbacks::revoke() {
  for (const auto& known : std::exchange(given_, {})) {
    const auto given = known.lock();
    if (!given) continue;
    given->revoked = true;
    if (given->calls == 0) given->function = nullptr;
  }
}

void call(const std::shared_ptr<Given>& kept, void* arguments) {
  const auto given = kept;  // a copy, because the callback may be destroyed during the call
  if (!given || given->revoked) return;
  ++given->calls;
  given->errors.guard([&] { given->function(arguments); });
  if (--given->calls == 0 && given->revoked) given->function = nullptr;
}

}  // namespace bridge
