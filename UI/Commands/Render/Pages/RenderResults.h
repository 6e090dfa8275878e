#pragma once

#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Render/Pages/RenderPage.h"

#include <QtCore/QTemporaryFile>

namespace Ku::Commands {

/// The dialog that shows a rendering and lets the user save, stop or delete it.
class NimboThumbnailPreviewer : public RenderDialogPage {
public:
    explicit NimboThumbnailPreviewer(const RenderPage& gallery);
    /// Shows the rendering that is selected in the gallery. The members of `selection` are "jobId",
    /// "previousJobId", "nextJobId" and "groupBy".
    void show(Payload selection);

private:
    void pageEvent(const Ks::HString& event, Payload message) override;
    void completeContext(Payload context) override;
    void tearDown() override;
    Ks::HString getImage(const Ks::HString& jobId);
    bool getSuggestedDownloadDestination(const Ks::IString& name, Ks::IString& destination) override;
    bool downloadFinished(const Ks::IString& path) override;
    void batchRenderJobUpdateEvent(Ks::BatchRender::BatchRenderJobUpdateEvent& event) override {
        send("updateJobInfo", event.jobInfo());
    }

    const RenderPage& gallery_;
    Ks::JSONNode selection_;
    /// The copy of the picture that the page shows.
    std::unique_ptr<QTemporaryFile> image_;
};

/// The panel with the renderings of the active design. It is visible while the design is in the render
/// workspace.
class NimboRenderGalleryFactoryImpl : public RenderPage,
                                      private WebControlFactory,
                                      private CommandEventSite,
                                      private EnvironmentEventSite,
                                      private SessionEventSite {
public:
    NimboRenderGalleryFactoryImpl();
    ~NimboRenderGalleryFactoryImpl() override;
    SingleTabBrowser* browser() const override { return getWebBrowser(); }

private:
    bool canCreateWebControl(Area*, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;
    void commandResetToDefaultLayout(CommandManagerEvent&) override { followSoon(); }
    void environmentActivated(EnvironmentEvent&) override { followSoon(); }
    void sessionPostActivateForAsset(SessionEvent&) override { followSoon(); }
    void sessionDeactivateForAsset(SessionEvent&) override { followSoon(); }
    void fileUploaded(Ks::CloudFileStoreEvent&) override { followSoon(); }
    void followSoon() { followTimer_.start(0); }
    void follow();

    void pageEvent(const Ks::HString& event, Payload message) override;
    void tearDown() override;
    void batchRenderJobUpdateEvent(Ks::BatchRender::BatchRenderJobUpdateEvent& event) override;
    void batchRenderGalleryCreatedEvent(Ks::BatchRender::BatchRenderGalleryCreatedEvent& event) override;

    NimboThumbnailPreviewer viewer_{*this};
    /// The lineage of the design whose renderings the page shows; empty if the design isn't in a project.
    Ks::HString designId_;
    QTimer followTimer_;
};

}  // namespace Ku::Commands
