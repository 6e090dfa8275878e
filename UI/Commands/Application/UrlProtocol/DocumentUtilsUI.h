#pragma once

#include "Platform/Base/Text.h"

#include <map>

namespace Ku {

/// Opens a file or a link as soon as the program is ready. Waits until dialogs are closed, but at most two
/// minutes for a running sign-in.
void queueEditFileFromUrlTask(const Ks::IString& url);

namespace Commands::Utils {

/// Handles links from outside the program: "veltra://[host/?]key=value&…", or only "urn:…".
class DocumentUtilsUI {
public:
    /// Returns false if no user with a team is signed in, if the text is no link, if the user is moving the
    /// view or signs out first to change the account, if a shared design to which he has access can't be
    /// opened, or if a file can't be uploaded. Returns true for all other links, even if they are refused
    /// with a message or ignored.
    static bool openFromNimbo(const Ks::IString& url);
};

/// All keys of a link except "command", with their decoded values.
using LinkArguments = std::map<Ks::IString, Ks::IString>;

bool handleOpenCommand(const LinkArguments& arguments);
bool handleInsertCommand(const LinkArguments& arguments);
/// Uploads the design or archive that the link names, if the user agrees.
bool handleOpenAssemblyCommand(const LinkArguments& arguments);

}  // namespace Commands::Utils
}  // namespace Ku
