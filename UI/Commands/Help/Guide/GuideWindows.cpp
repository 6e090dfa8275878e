/*
 * Implements the windows around the guide and a reader for error pages. The bubble follows the
 * Help button by watching its parent's events. The survey dialog is created once and reused, and
 * its close event is held back while the page may still send input, with m_allowClose and the
 * timer m_patience deciding when it may pass. The error collector searches a page's HTML for a
 * code and hands the result to its current callback.
 */
#include "UI/Commands/Help/Guide/GuideWindows.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QRegularExpression>
#include <QtGui/QPainter>
#include <QtGui/QPainterPath>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

using namespace std::chrono_literals;

namespace Ku::Commands {

namespace {
constexpr int arrowSize = 10;
}

// The bubble is a child widget of the main window, since a separate window would take the focus.
GuideFirstCloseNotification::GuideFirstCloseNotification(QWidget* parent) : QWidget(parent) {
    setObjectName("GuideFirstCloseNotification");
    setStyleSheet(QTStyleSheetMgr::compile(Resources::guideFirstCloseNotificationStyle()->asHString(),
                                           "GuideFirstCloseNotification"));
    auto* const column = new QVBoxLayout(this);
    // The top margin includes the arrow's height, since paintEvent() keeps that strip free for the
    // arrow and starts the body below it.
    column->setContentsMargins(20, 20 + arrowSize, 20, 16);
    column->setSpacing(12);
    DialogParts::addText(column, localizedQString("VeltraGuideFirstCloseNotificationTitle",
                                                  "Revisit the Guide anytime from the Help menu."))
        ->setObjectName("Title");
    DialogParts::addText(
        column,
        localizedQString("VeltraGuideFirstCloseNotificationMessage",
                         "When the Guide is open, you’ll see helpful insights that support you as you "
                         "work with feature recommendations, tips, and more."))
        ->setObjectName("Message");
    connect(
        DialogParts::addButton(DialogParts::addButtonRow(column), "DoneButton",
                               localizedQString("VeltraGuideFirstCloseNotificationDoneBtn", "Done"), true),
        &QPushButton::clicked, this, &GuideFirstCloseNotification::onDoneClicked);
    // Applies the style sheet now. Otherwise the height below would be measured with fonts and
    // paddings that aren't final yet.
    ensurePolished();
    constexpr int width = 340;
    setFixedSize(width, heightForWidth(width));
    if (parent)
        parent->installEventFilter(this);
    place();
    show();
    raise();
}

void GuideFirstCloseNotification::onDoneClicked() {
    auto* const guide = VeltraGuideController::get();
    // This may end the bubble's life, so the lines after it use no member of this object.
    guide->hideFirstCloseNotification();
    UIBaseOptionGroup::get()->showGuideFirstCloseNotification(false);
    guide->analyticsEvent("GuideFirstCloseNotificationDisplayed");
}

void GuideFirstCloseNotification::place() {
    const Toolbar* const toolbar = ToolbarManager::get()->QATRight();
    const ToolbarItem* const help = toolbar ? toolbar->item(L"HelpGroupCommand") : nullptr;
    const QRect button = help ? help->bounds() : QRect();
    if (button.isEmpty() || !parentWidget())
        return;
    const QPoint tip = parentWidget()->mapFromGlobal(QPoint(button.center().x(), button.bottom()));
    // Puts the right edge 30 pixels right of the button's center, but at least 2 inside the
    // window. In a window 1000 wide, a center at 500 gives x = 530 - 340 = 190 and an arrow at
    // 310. A center at 990 gives x = 998 - 340 = 658, and the arrow stops at 320 instead of 332,
    // clear of the rounded corner.
    move(std::min(tip.x() + 3 * arrowSize, parentWidget()->width() - 2) - width(), tip.y());
    arrowX_ = std::min(tip.x() - x(), width() - 2 * arrowSize);
    raise();
    update();
}

void GuideFirstCloseNotification::paintEvent(QPaintEvent*) {
    QPainterPath bubble, arrow;
    bubble.addRoundedRect(QRectF(rect()).adjusted(0.5, arrowSize + 0.5, -0.5, -0.5), 6, 6);
    // The arrow's base lies at 11 and the body's top edge at 10.5. This overlap lets united()
    // merge them into one outline without a line between them.
    arrow.addPolygon(
        QPolygon({{arrowX_ - arrowSize, arrowSize + 1}, {arrowX_, 1}, {arrowX_ + arrowSize, arrowSize + 1}}));
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Theme::get()->color("edge"));
    painter.setBrush(Theme::get()->color("raised"));
    painter.drawPath(bubble.united(arrow));
}

bool GuideFirstCloseNotification::eventFilter(QObject*, QEvent* event) {
    // Delayed, since the Help button, which the arrow points to, gets its new position only afterwards.
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest)
        QTimer::singleShot(0, this, &GuideFirstCloseNotification::place);
    return false;
}

FeedbackSurvey* FeedbackSurvey::get() {
    static FeedbackSurvey instance;
    return &instance;
}

FeedbackSurvey::FeedbackSurvey() : IJavaScriptHandler(guideJsObjectId()) {
    // Until the page reports this, the dialog closes at once, because the page couldn't react to
    // "sendFeedback" yet. The comparison ignores the same message from a page in another browser.
    on("initialized", [this](const Ks::JSONNode&, JavaScriptObject* page) {
        if (m_browser && page == m_browser->jsObject())
            m_allowClose = false;
        return std::optional<bool>();
    });
    m_patience.setSingleShot(true);
    m_patience.setInterval(2s);
    m_patience.callOnTimeout(this, &FeedbackSurvey::closeSurvey);
}

void FeedbackSurvey::createDialog(const Ks::IString& title) {
    m_dialog = new QDialog(Utility::UI::topLevelWidget());
    m_dialog->setObjectName("feedbackSurvey");
    m_dialog->setWindowTitle(Ks::toQString(title));
    m_dialog->setModal(!Ks::Test::TestMgr::testContext());
    m_dialog->installEventFilter(this);
    const WebBrowserSettings settings = guideBrowserSettings();
    m_browser = std::make_unique<SingleTabBrowser>(&settings, m_dialog);
    m_browser->subscribe(this);
    auto* const column = new QVBoxLayout(m_dialog);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(m_browser->getQWidget());
    m_dialog->setFixedSize(m_size);
    connect(m_dialog, &QDialog::finished, this, &FeedbackSurvey::dialogHide);
}

void FeedbackSurvey::showSurvey(const Ks::IString& title, const Ks::IString& address) {
    // The title takes effect only when the dialog is created, so a reused dialog keeps its first
    // one.
    if (!m_dialog)
        createDialog(title);
    if (address.empty())
        return;
    m_url = address;
    m_browser->load(Ks::ToIString(Ks::ServiceServer::get()->signedAddress(Ks::ToHString(address))));
}

void FeedbackSurvey::showDialog() {
    if (!m_dialog)
        return;
    m_dialog->show();
    m_browser->setFocus();
}

void FeedbackSurvey::closeSurvey() {
    // Set before close(), which sends the close event through eventFilter() at once and would be
    // held back there otherwise.
    m_allowClose = true;
    if (m_dialog)
        m_dialog->close();
}

void FeedbackSurvey::destroyDialog() {
    m_patience.stop();
    m_allowClose = true;
    // The browser goes first, because deleting the dialog also deletes its child widgets, with the
    // browser's among them.
    m_browser.reset();
    delete m_dialog;
}

void FeedbackSurvey::setSize(int width, int height) {
    // With a size of 400 by 380, setSize(0, 500) gives 400 by 500.
    m_size = {width > 0 ? width : m_size.width(), height > 0 ? height : m_size.height()};
    if (m_dialog)
        m_dialog->setFixedSize(m_size);
}

void FeedbackSurvey::dialogHide() {
    m_patience.stop();
    m_allowClose = true;
    // The dialog is kept for the next survey, so it gets back its default size and a blank page.
    setSize(m_defaultSize.width(), m_defaultSize.height());
    m_browser->load(L"about:blank");
}

bool FeedbackSurvey::eventFilter(QObject*, QEvent* event) {
    if (m_allowClose || event->type() != QEvent::Close)
        return false;
    // Holds the close back so that the page can still send the user's input. If nothing closes the
    // dialog within 2 seconds, m_patience calls closeSurvey(), whose close event passes the check
    // above. This also covers a page without a JavaScript object. Another attempt to close
    // restarts the wait.
    event->ignore();
    if (JavaScriptObject* page = m_browser->jsObject())
        page->sendJavascriptEvent("sendFeedback", "{}");
    m_patience.start();
    return true;
}

bool FeedbackSurvey::linkClicked(const Ks::IString& address) {
    Ks::OS::platformShellOpen(address);
    return true;
}

WebBrowserErrorCollector* WebBrowserErrorCollector::get() {
    static WebBrowserErrorCollector instance;
    return &instance;
}

void WebBrowserErrorCollector::onGetHtmlContent(const Ks::HString& key, const Ks::IString& html) {
    // From "errorCode": "ERR_TIMED_OUT" the group captures ERR_TIMED_OUT. Without a match the code
    // is empty and nothing is logged, but the callback still runs, so the failure is reported
    // without a code.
    static const QRegularExpression member(R"re("errorCode":\s*"(\w+)")re");
    const Ks::IString code = member.match(Ks::toQString(html)).captured(1).toStdWString();
    if (!code.empty())
        Ks::appLog(Ks::LogType::information,
                   withArguments(L"WebBrowserErrorCollector::onGetHtmlContent on %1% found error code: %2%",
                                 {Ks::ToIString(key), code}));
    if (callback_)
        callback_(code);
}

}  // namespace Ku::Commands
