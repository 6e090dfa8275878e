#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Commands/Render/Pages/RenderResults.h"
#include "UI/Commands/Render/Pages/RenderSettingsPage.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::BatchRender::BatchRenderManager;

bool isWritable(const CommandContext& context) {
    const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    // Designs in projects can always be rendered, even if their cached file is read-only.
    return !document || document->isCloud() || !document->isReadOnlyOnDisk();
}

/// Owns the three render pages. When a session begins, makes the batch renderer start those jobs of the
/// render service again that the last run has left unfinished. Shuts the renderer down before this module is
/// unloaded.
class NimboRenderCmdDef : public SimpleCommand,
                          private ApplicationEventSite,
                          private Ks::CloudFileStoreEventSite {
public:
    NimboRenderCmdDef()
        : SimpleCommand({.id = "NimboRenderCommand",
                         .name = localizedString("NimboRenderCommand", "Render"),
                         .icon = Resources::NimboRender(),
                         .readonly = false,
                         .reportable = false,
                         .undisturbing = true,
                         .applies = isWritable,
                         .run = [this](const CommandContext& context) { start(context.assetSession()); }}) {
        ApplicationEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
    }
    ~NimboRenderCmdDef() override { BatchRenderManager::get()->shutDown(); }

private:
    void start(AssetSession* session) {
        if (session)
            session->cancelActiveCommand();
        settings_.startToRender();
    }
    void applicationReady(ApplicationEvent&) override { BatchRenderManager::get(); }
    void sessionReady(Ks::CloudFileStoreEvent&) override { BatchRenderManager::get()->resume(); }

    implNimboRenderCmdDef settings_;
    NimboRenderGalleryFactoryImpl gallery_;
};
KU_ADDIN_MEMBER(NimboRenderCmdDef);

}  // namespace

}  // namespace Ku::Commands
