// Simulates a device on this computer, which has no store, social network or push service.
#pragma once

#include <filesystem>
#include <functional>

#include "platform/native_extension.h"
#include "runtime/application.h"

namespace platform {

// Answers calls from a table, by the name of the call. Some calls are answered by a later event: for these,
// the table contains the data of the success event, and without an entry the call fails. Results of social
// networks are listed by method or path:
//   {"Login": "", "UserLoggedIn": {"id": "g1", "name": "Anna"}, "VK_request": {"users.get": [{"id": 7}]}}
// The entry "apps.getFriendsList invite" is the answer of this method for friends of the type "invite".
// Steam's avatars are pictures in the application folder, listed by player id:
//   {"Steam_GetUserAvatarByteArray": {"76001": "assets/gui/avatar_tutor_girl.png"}}
class LocalExtension : public NativeExtension {
 public:
  LocalExtension(runtime::Application& application, const runtime::Record& answers);
  // Creates a device from the files in this folder. `device.json` replaces answers. The first start creates a
  // file with the device's identity. If a file can't be read, this throws std::runtime_error with its name.
  // It doesn't create a new identity then, since that would be a different player.
  static std::unique_ptr<LocalExtension> open(runtime::Application& application,
                                              const std::filesystem::path& folder);
  ~LocalExtension() override;

  runtime::Record call(const std::string& name, const Arguments& arguments = none) override;

  // `alert` shows a question above everything else. It isn't set if the program can't show questions.
  struct Alert {
    std::string title, text;
    std::vector<std::string> buttons;
    std::function<void(int button)> onButton;
  };
  std::function<void(const Alert&)> alert;
  using StoreCallback = std::function<void(const std::string* eventData)>;
  // Handles calls to a phone's store that the table doesn't contain. Calls back with the data of the success
  // event, or with null after a failure. Returns false if the call isn't for a store. If this function isn't
  // set, such calls fail.
  std::function<bool(const std::string& name, const Arguments&, const StoreCallback& answer)> answerStoreCall;
  // Called for every call, before it is answered
  std::function<void(const std::string& name, const Arguments&)> onCall;

 private:
  // Each of these handles calls, and returns what the device returns at once.
  runtime::Record showAlert(const NativeCall& call, const Arguments& arguments);
  runtime::Record openAddress(const NativeCall& call, const Arguments& arguments);
  runtime::Record logStorePage(const NativeCall& call, const Arguments& arguments);
  runtime::Record logRating(const NativeCall& call, const Arguments& arguments);
  runtime::Record avatarOfSteam(const NativeCall& call, const Arguments& arguments);
  runtime::Record sendResult(const NativeCall& call, const Arguments& arguments);
  runtime::Record sendVkontakteResponse(const NativeCall& call, const Arguments& arguments);
  runtime::Record sendSuccessOrFailure(const NativeCall& call, const Arguments& arguments);

  runtime::Record answerOf(const NativeCall& call) const;
  void sendEvent(const std::string& code, const std::string& eventData);

  runtime::Application& application_;
  runtime::RecordPtr answers_;
  runtime::DelayedCalls events_;
  int lastResultId_ = 0;
};

}  // namespace platform
