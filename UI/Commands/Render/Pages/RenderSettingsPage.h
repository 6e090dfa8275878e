#pragma once

#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Commands/Render/Pages/RenderPage.h"

namespace Ku::Commands {

/// The dialog in which the user chooses size, format and quality, and starts a rendering here or in the
/// service. The choices last until the program ends.
class implNimboRenderCmdDef : public RenderDialogPage,
                              private CommandEventSite,
                              private Ks::OnlineStatusEventSite {
public:
    implNimboRenderCmdDef();
    /// Opens the dialog, or says why the active design can't be rendered.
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
    /// For analytics.
    std::map<Ks::HString, Ks::HString> choices() const;
    const char* noiseReductionMode() const { return noiseReductionFinalFrame_ ? "finalframe" : "none"; }

    QSize imageSize_, lastViewSize_;
    bool finalQuality_ = true, cloudKernel_ = true, localAdvancedSelected_ = false,
         noiseReductionFinalFrame_ = true;
    int localQuality_ = 75, noiseReductionPercent_ = 100;
    Ks::HString imageFormat_ = "PNG";
};

}  // namespace Ku::Commands
