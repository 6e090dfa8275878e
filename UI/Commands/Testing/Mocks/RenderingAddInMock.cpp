#include "Platform/Base/OS.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// Simulates the add-in for sharing renderings. Without it, the program doesn't offer to share them.
Ks::TextCommandResult play(const Ks::TextCommandParameters&) {
    static const SimpleCommand share(
        {.id = "ShareToVeltraGalleryCommand",
         .name = localizedString("ShareToVeltraGalleryCommand", "Share to Gallery"),
         .run = [] { Ks::OS::platformShellOpen(L"https://rendering.varn.local/myrenderings"); }});
    return {};
}

const Ks::TextCommandFunction addInText{"Store", "RenderingAddIn",
                                        "Plays the add-in that shares renderings: the viewer offers it now.",
                                        "Store.RenderingAddIn", play};

}  // namespace
}  // namespace Ku::Commands
