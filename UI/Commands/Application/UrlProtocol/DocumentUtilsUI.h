#pragma once

#include "Platform/Base/Text.h"

#include <map>

namespace Ku {

/// Opens a file, or handles a link, as soon as the program can: it waits for a sign-in that is under way, and
/// for open dialogs.
void queueEditFileFromUrlTask(const Ks::IString& url);

namespace Commands::Utils {

/// Links from outside: "veltra://[host/?]key=value&…", or a bare "urn:…".
class DocumentUtilsUI {
public:
    /// Returns false when the link is refused.
    static bool openFromNimbo(const Ks::IString& url);
};

/// Every key of a link but "command", with its decoded value.
using LinkArguments = std::map<Ks::IString, Ks::IString>;

bool handleOpenCommand(const LinkArguments& arguments);
bool handleInsertCommand(const LinkArguments& arguments);
/// Offers to upload a design or an archive.
bool handleOpenAssemblyCommand(const LinkArguments& arguments);

}  // namespace Commands::Utils
}  // namespace Ku
