#include "UI/Commands/Collaboration/Comments/SnapshotViewer.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentImages.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Render/ImageFilters.h"

#include <QtGui/QScreen>
#include <QtWidgets/QDialog>
#include <QtWidgets/QVBoxLayout>

namespace Ku::Commands {

namespace fs = std::filesystem;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;

namespace {

const Ks::UniqueString* identifier() {
    return Ks::UniqueString::find("SnapshotViewerJsObjectIdentifier", true);
}

JSONNode reply(bool succeeded, const JSONNode& data = JSONNode()) {
    const JSONNode json;
    json["ret"] = succeeded;
    json["data"] = data;
    return json;
}

bool namesImage(const JSONNode& arguments) {
    return arguments["commentId"].isString() && arguments["imageUrn"].isString();
}

/// Returns an empty text for file types that aren't offered.
IString filterFor(const fs::path& file) {
    static constexpr ImageFileType jpegFiles{L".jpeg", jpgFiles.key, jpgFiles.label},
        longTiffFiles{L".tiff", tiffFiles.key, tiffFiles.label};
    for (const ImageFileType& type : {pngFiles, jpgFiles, jpegFiles, tiffFiles, longTiffFiles}) {
        if (Ks::Strings::equalIgnoringCase(Ks::ToIString(file.extension()), type.extension))
            return type.filter();
    }
    return {};
}

void reportFailure(const IString& logged) {
    Ks::appLog(Ks::LogType::error, logged);
    Ks::OldNotificationCenter::get()->sendNotification(
        localizedString("CommentSnapshotFailureTitle", "Comments Snapshot"), {},
        localizedString("CommentSnapshotSaveFailedMsg", "Snapshot save failed"), {},
        L"CommentsSnapshotViewerNotifyId",
        Ks::OldNotificationType::makeByType(Ks::OldNotificationType::failed));
}

void saveImageTask(const fs::path& file, const IString& name) {
    const auto bytes = Ks::FileUtil::readTextFile(file);
    if (!bytes)
        return reportFailure(L"WebPanel::saveImage - Source file in " + Ks::ToIString(file) +
                             L" does not exist");
    SaveQuestion question;
    question.title = localizedString("Snapshot", "Save As");
    question.name = name.empty() ? Ks::ToIString(file.stem()) : name;
    question.filters = filterFor(file);
    question.cloud.intent = question.local.intent = SaveDialogSubdialogIntent::optional;
    question.cloud.assetType = Ks::ToIString(Ks::nonCadAssetType);
    question.cloud.checkedByDefault = true;
    if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed ||
        (!question.local.enabled() && !question.cloud.enabled()))
        return;
    UIBaseOptionGroup::get()->checkSaveDialogLocal_CaptureImage(question.local.enabled());
    Ks::Status status;
    if (question.cloud.enabled())
        SaveFileDialog::importPicture(file, question, status);
    if (question.local.enabled())
        status += Ks::FileUtil::writeFile(Ks::toPath(question.local.path), *bytes);
    if (status.isError())
        reportFailure(L"WebPanel::saveImage error: " + status.toString());
}

}  // namespace

SnapshotViewer::SnapshotViewer(std::shared_ptr<Comments::ServiceHelper> helper)
    : IJavaScriptHandler(identifier()), helper_(std::move(helper)) {
    on("getDashboardLocalizeStrings", &DataPanel::localizedStrings);
    on("Comments.Snapshot.queryActiveInfo", this, &SnapshotViewer::queryActiveInfo);
    on("Comments.Snapshot.downloadImage",
       [this](const JSONNode& image) { return reply(downloadImage(image)); });
    on("Comments.Snapshot.saveImage", [this](const JSONNode& image) { return reply(saveImage(image)); });
    // Sent by the page, because the window doesn't receive keys that are pressed in the page.
    on("closeSelf", [this] { setVisible(false); });
    Ks::OptionEventSource::get()->subscribe(this);
    WorkspaceEventSource::get()->subscribe(this);
}

SnapshotViewer::~SnapshotViewer() {
    browser_.reset();
    delete window_;
}

void SnapshotViewer::setVisible(bool visible) {
    if (!visible) {
        if (window_)
            window_->reject();
        return;
    }
    if (!window_) {
        window_ = new QDialog(qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow())));
        window_->setObjectName("DialogOfCommentSnapshotViewer");
        window_->setWindowTitle(localizedQString("lclzSnapshot", "Snapshot"));
        window_->resize(QSize(800, 600).boundedTo(window_->screen()->availableSize() * 0.9));
        window_->setMinimumSize(360, 240);
        const WebBrowserSettings settings(identifier());
        browser_ = std::make_unique<SingleTabBrowser>(&settings, window_);
        auto* const column = new QVBoxLayout(window_);
        column->setContentsMargins(0, 0, 0, 0);
        column->addWidget(browser_->getQWidget());
        QObject::connect(window_, &QDialog::finished, window_, [this] {
            browser_.reset();
            std::exchange(window_, nullptr)->deleteLater();
        });
    }
    window_->show();
    window_->raise();
    browser_->setFocus();
}

void SnapshotViewer::loadPage() {
    if (window_)
        browser_->load(DataPanel::pageAddress("comments/snapshot_viewer_rel.html",
                                              "ActivityFeedController/src/snapshot_viewer.html"));
}

void SnapshotViewer::optionValueChanged(Ks::OptionEvent& event) {
    followTheme(event, window_ ? browser_->jsObject() : nullptr);
}

JSONNode SnapshotViewer::queryActiveInfo() const {
    const JSONNode data;
    data["commentId"] = info_["id"].asHString();
    for (const char* name : {"thumbnailUrn", "originalUrn", "author", "versionStr", "creationTime"})
        data[name] = info_[name].asHString();
    return reply(true, data);
}

bool SnapshotViewer::downloadImage(const JSONNode& arguments) const {
    if (!namesImage(arguments))
        return false;
    Ks::ThreadPool::sharedThreadPool()->push([helper = helper_, id = arguments["commentId"].asHString(),
                                              urn = arguments["imageUrn"].asHString(),
                                              page = QPointer(window_ ? browser_->jsObject() : nullptr)] {
        HString file;
        const HString image =
            helper->ossService({})->downloadFile(urn, file) ? imageDataUrl(file) : HString();
        const JSONNode data;
        data["imageData"] = image;
        data["imageUrn"] = urn;
        data["id"] = id;
        Ks::Application::get()->tasks()->add([page, answer = reply(!image.empty(), data).stringify()] {
            if (page)
                page->sendJavascriptEvent("Comments.Snapshot.downloadImage.asyncReturn", answer);
        });
    });
    return true;
}

bool SnapshotViewer::saveImage(const JSONNode& arguments) const {
    const auto design = CommentedDesign::active();
    HString file;
    if (!namesImage(arguments) || !design.file ||
        !helper_->ossService({})->cachedFile(arguments["imageUrn"].asHString(), file) ||
        filterFor(file).empty())
        return false;
    Ks::Application::get()->tasks()->add(
        [file, name = design.document->displayName()] { saveImageTask(file, name); });
    return true;
}

}  // namespace Ku::Commands
