#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

bool findBrowserEntry(const Ks::IString& text) {
    BrowserModel browser(nullptr);
    browser.asset(ActiveAssetUtils::asset());
    return !browser
                .match(browser.index(0, 0), Qt::DisplayRole, Ks::toQString(text), 1,
                       Qt::MatchExactly | Qt::MatchRecursive)
                .isEmpty();
}

void play(const Ks::IString& line) {
    Ks::TextCommandMgr::get()->executeCommandWithoutOutput(line);
}

class TestCommands_Smoke_NamedView : public Ks::UnitTest {
public:
    TestCommands_Smoke_NamedView() : UnitTest("BuildAcceptance | Acceptance", "Commands_Smoke_NamedView") {}

protected:
    void run() override {
        if (!Ks::AssetTypeMgr::get()->assetType("VeltraAssetType"))
            return;
        const Ks::StrongRef<Ks::Document> former = ActiveAssetUtils::getActiveDocument();
        play(L"KuCommands.NewDocumentCmd VeltraAssetType 6932dc1a-3cac-439a-8d42-ffc804c967c5");
        const Ks::StrongRef<Ks::Document> made = ActiveAssetUtils::getActiveDocument();
        const auto close = qScopeGuard([&] {
            if (!made || made == former)
                return;
            made->close();
            if (DocumentSession* const session = SessionMgr::documentSession(former.get()))
                session->activateDocument();
        });
        play(L"KuCommands.AddNamedViewCmd");
        const Ks::IString name = localizedString("NewNamedViewNamePrefix", "NamedView");
        Assert(findBrowserEntry(name), "findBrowserEntry(name)");
        play(L"KuCommands.UpdateNamedViewNameCmd \"" + name + L"\" UnitTest");
        Assert(findBrowserEntry(L"UnitTest"), "findBrowserEntry(_DNGI(\"UnitTest\"))");
        updateLeavesTheCameraAlone();
        play(L"KuCommands.RemoveNamedViewCmd UnitTest");
        Assert(!findBrowserEntry(L"UnitTest"), "!findBrowserEntry(_DNGI(\"UnitTest\"))");
    }

private:
    void updateLeavesTheCameraAlone() {
        const auto camera = NamedViewsUtils::getActiveCamera();
        Assert(bool(camera), "!rActiveCamera.isNull()");
        if (!camera)
            return;
        const auto original = camera->parameters();
        play(L"KuCommands.UpdateNamedViewCameraCmd UnitTest");
        const auto& current = camera->parameters();
        Assert(original.position == current.position,
               "originalCamera->position().isEqualTo(currentCamera->position())");
        Assert(original.target == current.target,
               "originalCamera->target().isEqualTo(currentCamera->target())");
        Assert(original.up == current.up, "originalCamera->up().isEqualTo(currentCamera->up())");
        Assert(original.extentsWidth == current.extentsWidth,
               "originalCamera->extentsWidth() == currentCamera->extentsWidth()");
        Assert(original.extentsHeight == current.extentsHeight,
               "originalCamera->extentsHeight() == currentCamera->extentsHeight()");
    }
} smokeTest;

}  // namespace
}  // namespace Ku::Commands
