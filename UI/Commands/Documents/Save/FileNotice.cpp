/*
 * Tells the user where a file was written, in a success toast that doesn't stay.
 */
#include "UI/Commands/Documents/Save/FileNotice.h"

#include "Platform/Base/Text.h"
#include "Platform/Data/Session/Notifications.h"

namespace Ku::Commands {

// All notices share one id, whichever command wrote the file. The path goes through sanitizeName
// before it becomes the message.
void showFileNotice(const Ks::IString& heading, const Ks::IString& path) {
    Ks::NotificationStore::get()->createNotification({.type = Ks::NotificationInfo::success,
                                                      .presentation = Ks::NotificationInfo::unstickyToast,
                                                      .id = L"FileWritten",
                                                      .heading = heading,
                                                      .message = Ks::Strings::sanitizeName(path)});
}

}  // namespace Ku::Commands
