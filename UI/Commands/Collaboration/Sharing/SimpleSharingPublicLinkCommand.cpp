#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/VeltraTeamManager.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Collaboration/Sharing/PublicLinkWorkflows.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtGui/QScreen>
#include <QtWidgets/QLayout>

namespace Ku::Commands {

using Ks::HString;
using Ks::JSONNode;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::File;
using Ks::CloudBrowser::Folder;
using Ks::CloudBrowser::Actions::SHARE_ACTION;
using Ks::Strings::sanitizeName;

namespace {

/// The version that is shared. `isOpenedDoc` is true for the active design, and false for a file that the
/// user has chosen in a list. `hasDerivedChildren` tells whether the design refers to other designs.
struct Share {
    HString versionUrn;
    bool isOpenedDoc = true;
    bool hasDerivedChildren = false;
};

/// Only shows a page, which manages the link through the workflows for public links.
class QTSimpleSharingDlg : public QTFrameWindow, private IJavaScriptHandler, private IWebBrowserObserver {
public:
    explicit QTSimpleSharingDlg(Share share)
        : QTFrameWindow(qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()))),
          IJavaScriptHandler(identifier()),
          share_(std::move(share)) {
        setObjectName("QTSimpleSharingDlg");
        setWindowTitle(localizedQString("SimpleSharingPublicLinkCommand", "Share File Link"));
        on("getInformation", this, &QTSimpleSharingDlg::getInformation);
        on("changeSize", [this](const JSONNode& size) {
            fit({size["width"].asInt(), size["height"].asInt()});
        });
        on("copy", [](const JSONNode& copied) {
            QGuiApplication::clipboard()->setText(Ks::toQString(copied["text"].asHString()));
        });
        on("getDashboardLocalizeStrings", &DataPanel::localizedStrings);
        on("closeSelf", [this] { reject(); });
        fit({550, 240});
        setupUI();
    }
    ~QTSimpleSharingDlg() override { browser_->unsubscribe(this); }

private:
    static const Ks::UniqueString* identifier() {
        return Ks::UniqueString::find("SimpleSharingPublicLinkJsObjectIdentifier");
    }

    void setupControls(QLayout* layout, const Ks::Size2&) override {
        const WebBrowserSettings settings(identifier());
        browser_ = std::make_unique<SingleTabBrowser>(&settings, this);
        browser_->subscribe(this);
        layout->addWidget(browser_->getQWidget());
        browser_->load(DataPanel::pageAddress("sharing/simple_sharing_public_link_rel.html",
                                              "ActivityFeedController/src/simple_sharing_public_link.html"));
    }
    QWidget* getQWidget() override { return browser_->getQWidget(); }

    /// The button that closes the dialog is in the page. If the page can't be loaded, the dialog closes
    /// itself.
    void loadFinished(bool succeeded) override {
        if (!succeeded)
            reject();
    }

    /// Resizes the dialog, and moves it up if it would extend below the screen.
    void fit(QSize size) {
        const QRect room = screen()->availableGeometry();
        setFixedSize(size.expandedTo({320, 120}).boundedTo(room.size()));
        if (isVisible() && geometry().bottom() > room.bottom())
            move(x(), room.bottom() - height() + 1);
    }

    JSONNode getInformation() const {
        Ks::Document* const document = share_.isOpenedDoc ? ActiveAssetUtils::getActiveDocument() : nullptr;
        if (document && document->isDirty())
            Ks::AutoSaveController::get()->forceCrashRecoveryBackup(document);
        const JSONNode json;
        json["shareAPIURL"] = createShareAPIURL(Browser::get()->currentHubId());
        json["shareEncodedUrn"] = Browser::toBase64(share_.versionUrn, true);
        json["shareUrn"] = share_.versionUrn;
        json["missing"] = Ks::CloudService::whatProjectLacks(share_.versionUrn);
        json["hasDerivedChildren"] = share_.hasDerivedChildren ? "true" : "false";
        return json;
    }

    const Share share_;
    std::unique_ptr<SingleTabBrowser> browser_;
};

void explainMissingRole(const File& file, const Folder& folder) {
    const auto project = folder.group();
    const auto owner = Ks::LocalService::get()->user(project ? project->ownerId() : HString());
    const auto shown = [](const HString& name) { return sanitizeName(Ks::ToIString(name)); };
    MessageBox::error(
        localizedString("CannotShareDesignExplanation",
                        "Cannot share <b>%1%</b> because you do not have the proper role to access "
                        "<b>%2%</b> . <br></br> <br>Contact  <b>%3%</b> to request <b>Editor</b> access so "
                        "that you can share designs in this location.</br> <br></br>",
                        shown(file.name()), shown(folder.name()), shown(owner ? owner->name() : HString())),
        localizedString("CannotShareDesignTitle", "Cannot Share Design"));
}

/// Tells the user if he may not share the file. Returns false if he cancels the search for references. If the
/// search fails, returns true, since the service checks the permission again later.
bool mayShare(const File& file, const HString& versionUrn) {
    if (const auto folder = file.parent(); folder && !folder->permission(SHARE_ACTION))
        return explainMissingRole(file, *folder), false;
    // Whoever may share a design can always end its link, also if a component is missing now.
    const bool isShared = Ks::LocalService::get()->publicLink(Ks::Store::versionId(file.id(), 1)).has_value();
    const int references = int(file.relationships().size());
    if (references == 0 || isShared)
        return true;
    Ks::CloudBrowser::BlockedReferences blocked;
    if (const Ks::Status answer = Ks::CloudBrowser::BlockedReferences::find(file.id(), blocked);
        answer.isError())
        return !Ks::LongWork::wasCancelled(answer);
    auto& questions = *Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface();
    // The role may have changed while the service looked for the references.
    if (!file.permission(SHARE_ACTION))
        return questions.showFileSharingNotAllowedDialog(), false;
    const auto isWhole = [&] { return !blocked.any() && blocked.inTrash.empty(); };
    if (isWhole())
        return true;
    constexpr int publicShare = 0;
    questions.showAccessBlockedDialog(publicShare, Ks::ToIString(versionUrn), file.id(), references,
                                      blocked.inTrash, {}, "ACTUAL");
    // Looks again, since the user may have joined the missing projects in the dialog.
    return Ks::CloudBrowser::BlockedReferences::find(file.id(), blocked).isOk() && isWhole();
}

/// Returns an empty text if the design isn't in a project yet.
HString versionOf(const Ks::Document* document) {
    const auto file = document
                          ? Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()))
                          : nullptr;
    return file ? file->versionUrn : HString();
}

void share(const CommandContext& context) {
    Share share{.isOpenedDoc = context.argumentAsString("isOpenedDoc") != L"false"};
    share.versionUrn = share.isOpenedDoc ? versionOf(ActiveAssetUtils::getActiveDocument())
                                         : Ks::ToHString(context.argumentAsString("versionUrn"));
    const auto file = share.versionUrn.empty()
                          ? nullptr
                          : Browser::get()->getFileById(Ks::Store::lineageOfVersion(share.versionUrn));
    if (!file) {
        MessageBox::information(
            localizedString("ShareNeedsProject", "A design can be shared once it has arrived in a project."));
        return;
    }
    if (!mayShare(*file, share.versionUrn))
        return;
    share.hasDerivedChildren = !file->relationships().empty();
    const auto show = [share] { QTSimpleSharingDlg(share).doModal(); };
    // Delayed, so that the page gets the answer to its call first.
    if (const Ks::IString source = context.argumentAsString("source");
        source == L"AppHome" || source == L"DataPanelDashboard")
        Ks::Application::get()->tasks()->add(show, "Show Simple Sharing Dialog");
    else
        show();
}

bool canShare(const CommandContext& context) {
    const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    if (!document || document->isReadOnly(Ks::ROType::sample) || !document->isOnDisk())
        return false;
    const auto folder = document->isCloud()
                            ? Browser::get()->getCachedFolderById(Ks::ToHString(document->parentFolderUrn()))
                            : nullptr;
    return folder ? folder->permission(SHARE_ACTION)
                  : Ks::VeltraTeamManager::get()->getPublicShareStatusCached();
}

struct SimpleSharingPublicLinkCmdDef : SimpleCommand {
    SimpleSharingPublicLinkCmdDef()
        : SimpleCommand({.id = "SimpleSharingPublicLinkCommand",
                         .name = localizedString("SimpleSharingPublicLinkCommand", "Share File Link"),
                         .icon = Resources::ViewVisibility(),
                         .textCommand = {"SimpleSharingPublicLinkCmd", "Share public link item."},
                         .requiresConnection = true,
                         .undisturbing = true,
                         .visible = [](const CommandContext& context) { return context.asset() != nullptr; },
                         .applies = canShare,
                         .run = share}) {
        RegisterWorkFlows();
    }
};

}  // namespace

KU_ADDIN_MEMBER(SimpleSharingPublicLinkCmdDef);

}  // namespace Ku::Commands
