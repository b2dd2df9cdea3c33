/*
 * Lists the calls that the device understands, with the event codes that answer them later.
 * NativeRequests looks up the name of a pending request here to decide whether an incoming event
 * means success or failure. "VK_share", for example, succeeds with "vkShareSuccess" and fails with
 * "vkShareError" or "vkShareCancel".
 */
#include "platform/native_extension.h"

#include <nlohmann/json.hpp>

namespace platform {

// One shared empty list, to which the default arguments can refer.
const NativeExtension::Arguments NativeExtension::none;

// "FB_api" and "OK_request" return an id; their result arrives later as an event with this code.
static constexpr NativeCall calls[] = {
    // name, events of success, failure and cancellation
    {"Initialize"},
    {"GetPlatformID"},
    {"GetUIDSource"},
    {"GetVersion"},
    {"GetInstallSourceReferrer"},
    {"GetPushNotificationID"},
    {"AlertDialog", "alertDialogResponse"},
    {"TryRateApp"},
    {"OpenURL"},
    {"RedirectUserToStore"},
    {"AnalyticsTrackEvent"},
    {"AnalyticsTrackScreenView"},
    {"AnalyticsTrackAction"},
    {"iOS_GetSafeAreaInsets"},
    {"iOS_ProcessPendingInappTransactions"},
    {"InitializeInappPurchaseSystem", "iabInitSuccess", "iabInitError"},
    {"PurchaseItem", "iabPurchaseSuccess", "iabPurchaseError"},
    {"Login", "loginSuccess", "loginFailure"},
    {"Logout"},
    {"UserLoggedIn"},
    {"FB_login", "fbLoggedIn", "fbLoggedFailed"},
    {"FB_logout"},
    {"FB_userloggedin"},
    {"FB_share", "fbShareSuccess", "fbShareFailure"},
    {"FB_appinvite", "fbAppinviteSuccess", "fbAppinviteError"},
    {"FB_apprequest", "fbApprequestSuccess", "fbApprequestError"},
    {"FB_api"},
    {"FB_startuprequestids"},
    {"VK_login", "vkLoginSuccess", "vkLoginFailure"},
    {"VK_logout"},
    {"VK_userloggedin"},
    {"VK_request", "vkRequestSuccess", "vkRequestError"},
    {"VK_share", "vkShareSuccess", "vkShareError", "vkShareCancel"},
    {"OK_login", "okLoggedIn", "okLoggedFailed"},
    {"OK_request"},
    {"Steam_GetGameLanguage"},
    {"Steam_RunCallbacks"},
    {"Steam_SetAchievement"},
    {"Steam_InviteUser"},
    {"Steam_GetUserAvatarByteArray"},
};

// Compares the whole name, including case. Ids such as "result1" aren't in the table, and the null
// returned for them makes NativeRequests compare the event's code with the id itself. The pointer
// refers to a static table, so it stays valid.
const NativeCall* NativeCall::find(const std::string& name) {
  for (const NativeCall& call : calls) {
    if (name == call.name) return &call;
  }
  return nullptr;
}

}  // namespace platform
