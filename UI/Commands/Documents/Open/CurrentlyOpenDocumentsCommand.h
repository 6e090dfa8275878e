#pragma once

#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Framework/Companion.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku::Commands {

/// Switches to another open design. On toolbars and in menus, the command is a list of the open designs.
class CurrentlyOpenDocumentsCmdDef : public CompanionedCommandDefinition<CurrentlyOpenDocumentsCmdDef>,
                                     private SessionEventSite,
                                     private Ks::DocumentEventSite {
    KS_INTERFACE("Ku::Commands::CurrentlyOpenDocumentsCmdDef", CurrentlyOpenDocumentsCmdDef,
                 CommandDefinition)
public:
    CurrentlyOpenDocumentsCmdDef();
    static Info* info();

    void updateListControl(const CommandContext& context) {
        tell(&CommandDefinitionUI::onUpdateSelectedControl, context);
    }
    /// Empties the list, so that it is built again when it is shown next.
    void clearListControl() { tell(&CommandDefinitionUI::onClearListControl); }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    void changed(const Ks::Document* document);
    void sessionPostActivateForAsset(SessionEvent& event) override;
    void documentClosed(Ks::DocumentEvent& event) override { changed(event.document()); }
    void documentRenamed(Ks::DocumentEvent& event) override { changed(event.document()); }
    void documentSaved(Ks::DocumentEvent& event) override { changed(event.document()); }
};

}  // namespace Ku::Commands
