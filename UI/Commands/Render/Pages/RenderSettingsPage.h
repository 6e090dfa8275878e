#pragma once

#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Commands/Render/Pages/RenderPage.h"

namespace Ku::Commands {

/// The dialog in which the user chooses the size, format and quality of a rendering, and starts it on this
/// computer or in the service. The choices are kept until the program ends, the size only until the size of
/// the view changes.
class implNimboRenderCmdDef : public RenderDialogPage,
                              private CommandEventSite,
                              private Ks::OnlineStatusEventSite {
public:
    implNimboRenderCmdDef();
    /// Opens the dialog, or tells the user why the active design can't be rendered.
    void startToRender();

private:
    void commandPreBegin(CommandEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent& event) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { send("updateConnection"); }
    void completeContext(Payload context) override;
    void storeState(Payload state);
    void noteCloudRender(Payload answer) const;
    Ks::HString startLocalRender(Payload job) const;
    void batchRenderJobUpdateEvent(Ks::BatchRender::BatchRenderJobUpdateEvent& event) override;
    /// Returns the user's choices for usage reports.
    std::map<Ks::HString, Ks::HString> choices() const;
    const char* noiseReductionMode() const { return noiseReductionFinalFrame_ ? "finalframe" : "none"; }

    QSize imageSize_, lastViewSize_;
    bool finalQuality_ = true, cloudKernel_ = true, localAdvancedSelected_ = false,
         noiseReductionFinalFrame_ = true;
    int localQuality_ = 75, noiseReductionPercent_ = 100;
    Ks::HString imageFormat_ = "PNG";
};

}  // namespace Ku::Commands
