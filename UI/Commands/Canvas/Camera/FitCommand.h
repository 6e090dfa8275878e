#pragma once

#include "UI/Client/Commands/CommandSearch.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"

namespace Ku::Commands {

/// Shows the whole design.
class FitCmdDef : public CameraCmdDef, public SearchItemEventSite {
public:
    FitCmdDef() : CameraCmdDef(info()) { SearchItemEventSource::get()->subscribe(this); }
    static Info* info();
    void onClicked() override;
    void wantToAddToSearchItems(SearchItemEvent& event) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

/// A button for Zoom Window and Fit. It runs the one that was last chosen in its list.
class ZoomFitCmdGroupDef : public CameraCmdDef, public IListControlHandler {
public:
    ZoomFitCmdGroupDef() : CameraCmdDef(info()) {}
    ~ZoomFitCmdGroupDef() override;
    /// Has the name and the icon of the command that the button runs.
    static Info* info();

    void onListSelectionChanged(Info* chosen) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return {}; }
    bool isInputControlCreated() override;

private:
    ListControl* list_ = nullptr;
};

}  // namespace Ku::Commands
