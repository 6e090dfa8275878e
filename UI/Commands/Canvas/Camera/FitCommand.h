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

/// One button for zooming to a window and for fitting: the one that was used last, the other in its list.
class ZoomFitCmdGroupDef : public CameraCmdDef, public IListControlHandler {
public:
    ZoomFitCmdGroupDef() : CameraCmdDef(info()) {}
    ~ZoomFitCmdGroupDef() override;
    /// After the command that was used last.
    static Info* info();

    void onListSelectionChanged(Info* chosen) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return {}; }
    bool isInputControlCreated() override;

private:
    ListControl* list_ = nullptr;
};

}  // namespace Ku::Commands
