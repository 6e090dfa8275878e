#include "Platform/Base/Application.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/LinkLabel.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtCore/QPointer>
#include <QtCore/QRegularExpression>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QFrame>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QStackedWidget>
#include <QtWidgets/QToolButton>

namespace Ku {

namespace {

/// Allows line breaks inside long words, such as names without blanks, but not in their first 20 letters.
QString breakable(QString richText) {
    // Nothing is inserted into tags and entities, nor before an accent.
    static const QRegularExpression place(R"((?<=[^\s<>]{20})(?=[^\s<>\p{M}])(?!#?\w{0,5};)(?![^<]*>))");
    return richText.replace(place, QChar(0x200b));
}

/// A notice with its picture, texts and links.
class Notice : public QFrame {
public:
    explicit Notice(const Ks::NotificationInfo& info, QWidget* parent)
        : QFrame(parent), id(info.id), closable(info.closable) {
        setObjectName("notice");
        setAttribute(Qt::WA_StyledBackground);
        auto* columns = new QGridLayout(this);
        columns->setContentsMargins(12, 10, 8, 12);
        columns->setHorizontalSpacing(10);
        columns->setColumnStretch(1, 1);
        static constexpr const char* pictures[] = {"information", "warning", "error", "good"};
        auto* picture = new QLabel(this);
        picture->setPixmap(Theme::get()->picture(pictures[std::clamp(info.type, 0, 3)], 20));
        columns->addWidget(picture, 0, 0, Qt::AlignTop);
        int row = 0;
        const auto addText = [&](const Ks::IString& text, const char* look) {
            if (text.empty())
                return;
            // Rich text ignores the line breaks of the message.
            const QString shown = breakable(Ks::toQString(text).replace('\n', "<br>"));
            auto* label = shown.contains("<a ") ? new LinkLabel(shown, this) : new QLabel(shown, this);
            label->setWordWrap(true);
            label->setTextFormat(Qt::RichText);
            // Else a wide text would take the room of the button that closes the notice.
            label->setMinimumWidth(1);
            connect(label, &QLabel::linkActivated, this,
                    [](const QString& address) { Ks::OS::platformShellOpen(address.toStdWString()); });
            label->setProperty("look", look);
            columns->addWidget(label, row++, 1);
        };
        addText(info.heading.empty() ? L"" : L"<b>" + info.heading + L"</b>", "");
        addText(info.message, "");
        const auto addLink = [&](const Ks::IString& text, bool secondary) {
            if (text.empty())
                return;
            auto* link = new QToolButton(this);
            link->setText(Ks::toQString(text));
            link->setProperty("look", "link");
            link->setCursor(Qt::PointingHandCursor);
            connect(link, &QToolButton::clicked, this,
                    [id = info.id, secondary] { Ks::NotificationStore::get()->activate(id, secondary); });
            columns->addWidget(link, row++, 1, Qt::AlignLeft);
        };
        addLink(info.linkText, false);
        addLink(info.secondaryLinkText, true);
        if (info.closable) {
            auto* close = new QToolButton(this);
            close->setIcon(Icons::named("close"));
            close->setAccessibleName(clientText("Close", "Close"));
            connect(close, &QToolButton::clicked, this, [this] {
                deleteLater();
                Ks::NotificationStore::get()->deleteNotification(id, true);
            });
            columns->addWidget(close, 0, 2, Qt::AlignTop);
        }
    }

    /// Deletes the notice after eight seconds. While one of its buttons has the focus, it stays.
    void leaveLater() {
        QTimer::singleShot(8000, this, [this] {
            if (isAncestorOf(QApplication::focusWidget()))
                leaveLater();
            else
                deleteLater();
        });
    }

    const Ks::IString id;
    const bool closable;
};

bool openLink(const Ks::IString& url) {
    constexpr std::wstring_view commandStart = L"executeCommand/";
    if (!url.starts_with(commandStart))
        return Ks::OS::platformShellOpen(url);
    auto* const command =
        CommandDefinitionMgr::get()->findCommandDefinitionById(url.substr(commandStart.size()));
    // Delayed, since the command may remove the notice whose button is being clicked.
    if (command)
        Ks::Application::get()->tasks()->add(
            [command] { command->executeCommand(CommandContext::activeContext(CommandContext::menu)); });
    return command != nullptr;
}

/// Shows the newest notices at the lower right of the canvas. At the right of the window they would hide the
/// buttons of a command's dialog.
class NoticeStack : public QObject, public Ks::NotificationsEventSite {
public:
    NoticeStack() {
        Ks::NotificationsEventSource::get()->subscribe(this);
        Ks::NotificationStore::get()->linkOpener(openLink);
        FrameworkJavaScriptHandler::get()->on("menuShown",
                                              [this](const Ks::JSONNode& menu, JavaScriptObject* page) {
                                                  pageWithMenu_ = menu["isOpen"].asBool() ? page : nullptr;
                                                  if (pageWithMenu_)
                                                      connect(page, &JavaScriptObject::pageLeft, this,
                                                              &NoticeStack::forgetMenu, Qt::UniqueConnection);
                                                  arrange();
                                              });
    }

    void onCreateNotification(Ks::NotificationEvent& event) override { show(event.info); }
    void onEditNotification(Ks::NotificationEvent& event) override {
        // A flyout is shown only once, even if its text changes later.
        if (event.info.presentation == Ks::NotificationInfo::flyout)
            return;
        remove(event.info.id);
        show(event.info);
    }
    void onDeleteFlyoutNotification(Ks::NotificationEvent& event) override { remove(event.info.id); }

private:
    /// A page that is reloaded doesn't say that its menu has gone.
    void forgetMenu() {
        if (sender() != pageWithMenu_)
            return;
        pageWithMenu_ = nullptr;
        arrange();
    }

    void show(const Ks::NotificationInfo& info) {
        const auto* window = WorkspaceWindow::activeWorkspaceWindow();
        if (!window || !window->mainWindow1()->isVisible())
            return;
        QTMainWindow* const frame = window->mainWindow1();
        auto* notice = new Notice(info, frame);
        notices_.emplace_back(notice);
        // Queued, since the notice still exists while it sends this signal. If the window is destroyed too,
        // nothing happens.
        QObject::connect(
            notice, &QObject::destroyed, frame, [this] { arrange(); }, Qt::QueuedConnection);
        QObject::connect(
            frame->pages(), &QStackedWidget::currentChanged, notice, [this] { arrange(); },
            Qt::QueuedConnection);
        const bool stays = info.presentation == Ks::NotificationInfo::stickyToast ||
                           info.type == Ks::NotificationInfo::error;
        if (!stays)
            notice->leaveLater();
        notice->show();
        arrange();
    }

    void remove(const Ks::IString& id) {
        std::erase_if(notices_, [&](const auto& notice) {
            if (!notice || notice->id != id)
                return !notice;
            // Hidden first, since `deleteLater` waits until a dialog that opens now is closed.
            notice->hide();
            notice->deleteLater();
            return true;
        });
        arrange();
    }

    /// Also handles movements, since the canvas keeps its size when the panels on both sides change.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Resize || event->type() == QEvent::Move)
            arrange();
        return false;
    }

    /// The rectangle of the canvas, or of the whole page if there is no canvas.
    QRect canvasIn(const QTMainWindow& frame) {
        static const auto* const name = Ks::UniqueString::find("GraphicsCanvases", true);
        std::vector<Area*> areas;
        LayoutUtil::findAreas(WorkspaceMgr::get()->activeWorkspace(), name, areas);
        QWidget* canvas = areas.empty() ? nullptr : areas.front()->widget();
        if (!canvas || !frame.pages()->currentWidget()->isAncestorOf(canvas))
            canvas = frame.pages();
        // Watches all widgets that contain the canvas, since it moves with them.
        for (QWidget* each = canvas; each && each != &frame; each = each->parentWidget())
            each->installEventFilter(this);
        return {canvas->mapTo(&frame, QPoint()), canvas->size()};
    }

    /// Places the notices. Older ones are hidden until newer ones have gone. A notice that the user can't
    /// close is hidden only if there is no room for it.
    void arrange() {
        std::erase_if(notices_, [](const auto& notice) { return !notice; });
        constexpr int gap = 8, width = 340, leastWidth = 240, most = 4;
        int bottom = 0, shown = 0;
        for (auto notice = notices_.rbegin(); notice != notices_.rend(); ++notice) {
            const auto* const frame = qobject_cast<QTMainWindow*>((*notice)->parentWidget());
            // Without a frame, the window is being closed.
            if (!frame)
                return;
            const QRect room = canvasIn(*frame);
            (*notice)->setFixedWidth(std::clamp(room.width() - 3 * gap, leastWidth, width));
            (*notice)->setFixedHeight((*notice)->heightForWidth((*notice)->width()));
            const int top = bottom + (*notice)->height() + gap;
            const bool hasRoom = top + gap < room.height() && (shown < most || !(*notice)->closable);
            // A menu of the page can't be above the notices.
            const bool hidesMenu = pageWithMenu_ && room.size() == frame->pages()->size();
            (*notice)->setVisible(!hidesMenu && (shown == 0 || hasRoom));
            if ((*notice)->isHidden())
                continue;
            ++shown;
            bottom = top;
            (*notice)->move(std::max(gap, room.right() - (*notice)->width() - 2 * gap),
                            room.bottom() - bottom - gap);
            (*notice)->raise();
        }
    }

    std::vector<QPointer<Notice>> notices_;
    /// The page that shows a menu, or null.
    QPointer<JavaScriptObject> pageWithMenu_;
};

const Ks::Initializer showNotices([] { new NoticeStack; }, "Notices");

}  // namespace
}  // namespace Ku
