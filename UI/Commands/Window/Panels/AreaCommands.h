/*
 * Declares commands that set the visibility of one named layout area. A definition fixes the name
 * and the direction for its lifetime, and creates an `AreaCmd` that reads them back from it.
 */
#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// Hides or shows an area of the window's layout. Derived definitions say when, and may do more.
class AreaCmdDef : public CommandDefinition {
public:
    const Ks::UniqueString* areaName() const { return areaName_; }
    bool shows() const { return shows_; }

protected:
    AreaCmdDef(Info* info, const Ks::UniqueString* areaName, bool shows);
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    // Only the pointer is kept, so the name must outlive the definition.
    const Ks::UniqueString* const areaName_;
    const bool shows_;
};

class HideAreaCmdDef : public AreaCmdDef {
public:
    HideAreaCmdDef(Info* info, const Ks::UniqueString* areaName) : AreaCmdDef(info, areaName, false) {}
};

class ShowAreaCmdDef : public AreaCmdDef {
public:
    ShowAreaCmdDef(Info* info, const Ks::UniqueString* areaName) : AreaCmdDef(info, areaName, true) {}
};

class AreaCmd : public Command {
public:
    // Takes an `AreaCmdDef`, since `onExecute` casts the definition back to that type.
    AreaCmd(AreaCmdDef* definition, const CommandContext& context) : Command(definition, context) {}

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status& status) override;
};

}  // namespace Ku::Commands
