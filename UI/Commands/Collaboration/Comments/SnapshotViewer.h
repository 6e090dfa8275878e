#pragma once

#include "Platform/Base/Option.h"
#include "Platform/Data/Comments/CommentRequest.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"

class QDialog;

namespace Ku::Commands {

/// Shows the picture of a comment in a separate window, where the user can save it.
class SnapshotViewer : public IJavaScriptHandler, private Ks::OptionEventSite, private WorkspaceEventSite {
public:
    explicit SnapshotViewer(std::shared_ptr<Ks::CloudBrowser::Comments::ServiceHelper> helper);
    ~SnapshotViewer() override;

    /// The members are "id", "thumbnailUrn", "originalUrn", "author", "versionStr" and "creationTime".
    void setSnapshotInfo(const Ks::JSONRef& info) { info_ = Ks::JSONNode(info); }
    void setVisible(bool visible);
    void loadPage();

private:
    Ks::JSONNode queryActiveInfo() const;
    bool downloadImage(const Ks::JSONNode& arguments) const;
    bool saveImage(const Ks::JSONNode& arguments) const;
    void optionValueChanged(Ks::OptionEvent& event) override;
    void workspaceDefaultShell(WorkspaceShellEvent&) override { setVisible(false); }

    const std::shared_ptr<Ks::CloudBrowser::Comments::ServiceHelper> helper_;
    Ks::JSONNode info_;
    QPointer<QDialog> window_;
    std::unique_ptr<SingleTabBrowser> browser_;
};

}  // namespace Ku::Commands
