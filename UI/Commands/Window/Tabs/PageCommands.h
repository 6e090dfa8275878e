#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

namespace Ku::Commands {

/// Shows one of the pages that are open in tabs.
class CurrentlyOpenPagesCmdDef : public CommandDefinition {
public:
    explicit CurrentlyOpenPagesCmdDef(Info* info = nullptr);
    static Info* info();
    static const Ks::UniqueString* tabIdentifierArgumentName() {
        return Ks::UniqueString::find("TabIdentifier");
    }
    /// The browser with the tabs, as the number that its list of pages gives.
    static const Ks::UniqueString* multiTabBrowserArgumentName() {
        return Ks::UniqueString::find("MultiTabBrowser");
    }

protected:
    bool onIsVisible(const CommandContext*) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

}  // namespace Ku::Commands
