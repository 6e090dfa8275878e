#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/Environments.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

namespace {

/// When a design or another workspace is shown, restores the design's viewports and its setting "Perspective
/// with Ortho Faces", and hides the grid in the Render workspace. When the user changes the projection,
/// stores it for the viewports.
class ViewFollower : public SessionEventSite,
                     public Ku::EnvironmentEventSite,
                     public Ks::Scene::EnvironmentEventSite {
public:
    ViewFollower() {
        SessionEventSource::get()->subscribe(this);
        EnvironmentEventSource::get()->subscribe(this);
        Ks::Scene::EnvironmentEventSource::get()->subscribe(this);
    }

private:
    void sessionPostActivateForAsset(SessionEvent& event) override { follow(event.assetSession()); }
    void environmentActivated(EnvironmentEvent& event) override {
        follow(event.environmentState()->assetSession());
    }
    void cameraProjectionChanged(Ks::Event&) override {
        SplitViewUtil::get()->cacheSplitViewDisplaySettings();
    }

    static void follow(AssetSession* session) {
        if (!session || session != ActiveAssetUtils::assetSession() ||
            !SceneUtilities::getActiveAssetGraphicView())
            return;
        Ks::Scene::GridOptionsGroup::get()->enableLayoutGrid(!isRenderWorkspace(*session));
        const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(session->asset());
        if (settings && settings->get<std::int64_t>("currentProjection"))
            Ks::Scene::GraphicsOptionGroup::get()->cameraPerspWithOrthoFaces(
                settings->get<bool>("perspWithOrthoFaces"));
        SplitViewUtil::get()->showViewPortsOf(*session);
    }
};

[[maybe_unused]] const auto* const follower = new ViewFollower;

}  // namespace
}  // namespace Ku
