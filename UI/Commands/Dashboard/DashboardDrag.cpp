#include "UI/Commands/Dashboard/DashboardDrag.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Canvas/DragDropEvents.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QMimeData>
#include <QtCore/QScopedValueRollback>
#include <QtGui/QDrag>
#include <QtGui/QGuiApplication>
#include <QtGui/QPainter>

namespace Ku::Commands {

using Ks::UniqueString;

namespace {

/// Pictures of the service are requested as the signed-in user. The timeout is short, since the user is
/// already dragging.
QByteArray downloadImage_(const QString& address) {
    Ks::HTTPRequest request;
    request.setURL(address.toStdString());
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setTimeout(300);
    const Ks::HTTPResponse response = Ks::HTTPClient().Execute(request);
    return response.isOk() ? QByteArray::fromStdString(response.getData()) : QByteArray();
}

bool isFromPanel(const DragDropEvent& event) {
    return event.source && event.mimeData && event.mimeData->hasFormat(DashboardDragDropEventSite::mimeType);
}

}  // namespace

DashboardDragDropEventSite* DashboardDragDropEventSite::get() {
    static DashboardDragDropEventSite site;
    return &site;
}

DashboardDragDropEventSite::DashboardDragDropEventSite() {
    DragDropEventSource::get()->subscribe(this);
}

QPixmap DashboardDragDropEventSite::picture(const QString& thumbnail) {
    constexpr int largest = 100;
    const QImage image = QImage::fromData(thumbnail.startsWith("http", Qt::CaseInsensitive)
                                              ? downloadImage_(thumbnail)
                                              : QByteArray::fromBase64(thumbnail.toUtf8()),
                                          "PNG");
    if (image.isNull())
        return Icons::named("design").pixmap(64);
    const bool isLarge = image.width() > largest || image.height() > largest;
    const QImage shown =
        isLarge ? image.scaled(largest, largest, Qt::KeepAspectRatio, Qt::SmoothTransformation) : image;
    // Draws the picture on a background, because transparent pixels would be white on a desktop without a
    // compositor.
    QPixmap card(shown.size());
    card.fill(Theme::get()->color("window"));
    QPainter painter(&card);
    painter.drawImage(0, 0, shown);
    painter.setPen(Theme::get()->color("line"));
    painter.drawRect(card.rect().adjusted(0, 0, -1, -1));
    return card;
}

Ks::JSONNode DashboardDragDropEventSite::payloadOf(const Ks::HString& fileId) {
    Ks::JSONNode payload;
    if (const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(fileId)) {
        payload["extUrn"] = file->id();
        payload["projectId"] = file->projectId();
    } else if (const auto waiting = Ks::CloudService::CloudFileStore::get()->fileById(fileId)) {
        // A file that isn't uploaded yet is unknown to its project, so the drag has its local path.
        payload["downloadPath"] = waiting->localPath.string();
    }
    return payload;
}

void DashboardDragDropEventSite::startDrag(const QString& thumbnail, const QString& payload) {
    if (dragInProgress)
        return;
    const QScopedValueRollback<bool> dragging(dragInProgress, true);
    const QPixmap pixmap = picture(thumbnail);

    // Covers the page, which would otherwise accept the drop. The window may be closed during the drag, which
    // deletes the overlay.
    const SingleTabBrowser* const browser = MainDashboardController::get()->browser();
    QWidget* const page = browser ? browser->getQWidget() : nullptr;
    const QPointer<QWidget> overlay =
        new QWidget(page ? page->parentWidget() : Utility::UI::topLevelWidget());
    if (page) {
        overlay->setGeometry(page->geometry());
        overlay->setAcceptDrops(true);
        overlay->show();
    }
    auto* const data = new QMimeData;
    data->setData(mimeType, payload.toUtf8());
    auto* const drag = new QDrag(overlay);
    drag->setPixmap(pixmap);
    drag->setMimeData(data);
    drag->exec(Qt::MoveAction);
    if (overlay)
        overlay->deleteLater();
}

void DashboardDragDropEventSite::dragMove(DragDropEvent& event) {
    event.permitted |= isFromPanel(event);
}

void DashboardDragDropEventSite::drop(DragDropEvent& event) {
    if (isFromPanel(event))
        event.permitted = handleDrop(event.mimeData->data(mimeType));
}

bool DashboardDragDropEventSite::handleDrop(const QByteArray& payloads) {
    std::vector<CommandContext> imports;
    for (const QByteArray& line : payloads.split('\n')) {
        const Ks::JSONNode payload(line.toStdString());
        const Ks::IString file = payload["extUrn"].asIString(payload["downloadPath"].asIString());
        if (file.empty())
            continue;
        auto& context = imports.emplace_back(CommandContext::activeContext(CommandContext::programCode));
        context.addArgument(UniqueString::find("DashboardImportFile"), file);
        if (!payload.exists("extUrn"))
            context.addArgument(CommandContext::pathArgumentName(), file);
        if (payload.exists("projectId"))
            context.addArgument(UniqueString::find("projectId"), payload["projectId"].asIString());
    }
    if (imports.empty())
        return false;
    CommandMgr::getActiveCommandManager(-1)->cancelAll(true);
    // Postponed, since the user can't answer the import's messages before the drag has ended. All designs are
    // inserted by one task, so that Undo waits until the last one is there. Between two of them, it would
    // take back another one than the user sees, and the next design would leave nothing to redo.
    Ks::Application::get()->tasks()->add(
        [imports = std::move(imports)] {
            const Ks::LongWork::Series downloads(localizedString("InsertingDesigns", "Inserting designs"));
            for (const CommandContext& context : imports) {
                if (!downloads.isCancelled())
                    CommandDefinitionMgr::get()->executeCommand(L"VeltraImportCommand", context);
            }
        },
        "Insert dropped designs");
    return true;
}

// ---- the command by which the page starts a drag

namespace {

/// Starts the drag after the command has ended, since a drag runs its own event loop. The argument "fileId"
/// has the ids of all dragged designs, with blanks between them. The payload has a line for each.
class ExecuteDropTask : public Ks::Task {
    KS_INTERFACE("ExecuteDropTask", ExecuteDropTask, Ks::Task)
public:
    explicit ExecuteDropTask(const CommandContext& context) {
        const QStringList files =
            Ks::toQString(context.argumentAsString(UniqueString::find("fileId"))).split(' ');
        QStringList payloads;
        for (const QString& file : files) {
            const Ks::JSONNode payload = DashboardDragDropEventSite::payloadOf(file.toStdString());
            if (payload.size() > 0)
                payloads << Ks::toQString(payload.stringify());
        }
        if (payloads.isEmpty())
            return;
        payload_ = payloads.join('\n');
        thumbnail_ =
            Ks::toQString(Ks::CloudBrowser::Browser::get()->getCachedThumbnail(files.front().toStdString()));
        if (thumbnail_.isEmpty())
            thumbnail_ = Ks::toQString(context.argumentAsString(UniqueString::find("DragDropThumbnail")));
        thumbnail_.remove("data:image/png;base64,");
    }

private:
    bool onExecute() override {
        // If the mouse button was released meanwhile, nothing would end the drag.
        if (payload_.isEmpty() || !QGuiApplication::mouseButtons().testFlag(Qt::LeftButton))
            return true;
        DashboardDragDropEventSite::get()->startDrag(thumbnail_, payload_);
        if (AssetSession* const session = SessionMgr::get()->activeAssetSession())
            AlertMessage::clearAllAlerts(session);
        return true;
    }

    QString thumbnail_, payload_;
};

}  // namespace

struct ContinueDragFromDashboardCmdDef : SimpleCommand {
    ContinueDragFromDashboardCmdDef()
        : SimpleCommand(
              {.id = "ContinueDragFromDashboardCommand",
               .name = localizedString("ContinueDragFromDashboardCommand", "Drag and drop from Dashboard"),
               .icon = Resources::DeselectedListItem(),
               .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
               .scriptable = false,
               .undisturbing = true,
               .applies = [] { return SessionMgr::get()->activeDocumentSession() != nullptr; },
               .run =
                   [](const CommandContext& context) {
                       Ks::Application::get()->tasks()->add(new ExecuteDropTask(context));
                   }}) {}
};
KU_ADDIN_MEMBER(ContinueDragFromDashboardCmdDef);

}  // namespace Ku::Commands
