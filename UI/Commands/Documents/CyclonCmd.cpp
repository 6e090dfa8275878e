/*
 * Supplies the argument names that commands for project items share, and gives these commands
 * their groups, their read-only mark and their sign-in check.
 */
#include "UI/Commands/Documents/CyclonCmd.h"

#include "Platform/Data/Cloud/CloudFileStore.h"

namespace Ku::Commands {

// The static pointer makes each generated function look its name up just once, on the first call.
// Later calls return the same pointer.
#define ARGUMENT_NAME(function, text)                                       \
    const Ks::UniqueString* CyclonCmdDef::function() {                      \
        static const auto* const name = Ks::UniqueString::find(text, true); \
        return name;                                                        \
    }
ARGUMENT_NAME(workspaceId, "CyclonWorkspaceId")
ARGUMENT_NAME(linkedItemId, "CyclonLinkedItemId")
ARGUMENT_NAME(linkedItemWorkspaceId, "CyclonLinkedItemWorkspaceId")
#undef ARGUMENT_NAME

CyclonCmdDef::CyclonCmdDef(Info* info) : CommandDefinition(info) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

// Asks the store on each call, so the answer follows a sign-in or sign-out.
bool CyclonCmdDef::onIsApplicable(const CommandContext*) const {
    return Ks::CloudService::CloudFileStore::get()->isSignedIn();
}

}  // namespace Ku::Commands
