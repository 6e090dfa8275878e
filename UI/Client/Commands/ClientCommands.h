#pragma once

#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Framework/CommandTextCommand.h"

namespace Ks {
class ImageSetResource;
}

/// Helpers for the commands of this library, such as Undo and Paste. The add-in defines all others.
namespace Ku::ClientCommands {

class Resources {
public:
    static Ks::ImageSetResource* Close();
    /// A picture by its name in `UI/Client/Resources/icons.json`.
    static Ks::ImageSetResource* picture(const Ks::IString& name);
};

inline Ks::IString text(const Ks::HString& key, const Ks::HString& english) {
    return Ks::StringTable::getLocalizedString("KuClientCommands", key, english);
}

/// A text command, called as `KuClientCommands.<name>`, that runs the command `commandId`.
class TextCommand : public TranscriptedCommandTextCommand {
public:
    TextCommand(Ks::HString name, Ks::HString help, Ks::IString commandId, Ks::HString format = {})
        : TranscriptedCommandTextCommand("KuClientCommands", std::move(name), std::move(help),
                                         std::move(format), std::move(commandId)) {}
};

}  // namespace Ku::ClientCommands

/// Makes the command when the program loads its first module. The static objects of all files exist by then,
/// so the command can use them.
#define KU_CLIENT_COMMAND(Class)                         \
    static const Ks::Initializer initializer##Class([] { \
        static const auto* const definition = new Class; \
        (void)definition;                                \
    })
