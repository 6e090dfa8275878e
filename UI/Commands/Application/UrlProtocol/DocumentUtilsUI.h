#pragma once

#include "Platform/Base/Text.h"

#include <map>

namespace Ku {

/// Opens a file or a link as soon as the program is ready. Waits for a running sign-in and for open dialogs.
void queueEditFileFromUrlTask(const Ks::IString& url);

namespace Commands::Utils {

/// Handles links from outside the program: "veltra://[host/?]key=value&…", or only "urn:…".
class DocumentUtilsUI {
public:
    /// Returns false if nothing was done, for example because nobody is signed in, or because the user signs
    /// out first to change the account. Also returns false if uploading a file fails, or if the user has
    /// access to a shared design, but it can't be opened. Other links that are refused with a message count
    /// as handled.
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
