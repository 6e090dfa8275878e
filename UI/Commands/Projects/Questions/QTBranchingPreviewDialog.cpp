/*
 * Shows an HTML page in a frameless window and obeys the commands that the page sends through its
 * title. The constructor fills the placeholders of the page and loads it. A click in the page then
 * changes the title, and onTitleChanged closes the dialog, opens a link or adapts the height.
 * Since there is no frame, resizeEvent places the title and the page by hand, and the mouse
 * handlers move the window.
 */
#include "UI/Commands/Projects/Questions/QTBranchingPreviewDialog.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QMouseEvent>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QLabel>

namespace Ku {

namespace {

// Replaces only the first occurrence; a text without the mark stays unchanged.
void replaceFirst(QString& text, const QString& mark, const QString& replacement) {
    if (const qsizetype at = text.indexOf(mark); at >= 0)
        text.replace(at, mark.size(), replacement);
}

// Turns <LINK>Learn more</LINK> into a span that calls sendString('LINK') when clicked. The three
// names must match the titles that onTitleChanged understands.
QString withLinks(QString text) {
    for (const QString link : {"EMAIL", "LINK", "HELP"}) {
        replaceFirst(text, '<' + link + '>',
                     "<span class=\"helpLink\" onclick=\"sendString('" + link + "'); return false;\">");
        replaceFirst(text, "</" + link + '>', "</span>");
    }
    return text;
}

/// Never leaves its first page. Any other page could press the dialog's buttons with a title like "BTN:OK".
class FixedPage : public QWebEnginePage {
public:
    using QWebEnginePage::QWebEnginePage;
    // The exchange returns the old value: false for the first request, which is accepted, and true
    // for every later one, which is refused.
    bool acceptNavigationRequest(const QUrl&, NavigationType, bool) override {
        return !std::exchange(loaded_, true);
    }

private:
    bool loaded_ = false;
};

}  // namespace

QTBranchingPreviewDialog::QTBranchingPreviewDialog(QWidget* parent, const Ks::IString& title,
                                                   const Ks::IString& text, const Ks::IString& okText,
                                                   const Ks::IString& page)
    : QDialog(parent, Qt::Window | Qt::FramelessWindowHint),
      m_titleLabel(new QLabel(Ks::toQString(title), this)),
      m_webView(new QWebEngineView(this)) {
    setObjectName("QTBranchingPreviewDialog");
    setStyleSheet(QTStyleSheetMgr::compile(
        "#QTBranchingPreviewDialog { background-color: designToken(surface); border: 1px solid "
        "designToken(edge); }"
        "#lblTitle { padding-left: 24px; }"));
    m_titleLabel->setObjectName("lblTitle");
    m_titleLabel->setProperty("look", "title");

    QString html = Ks::toQString(page);
    // The marks are filled in turn, so a text inserted early must not contain a later mark such as
    // %ok%, or that place would be filled instead.
    replaceFirst(html, "%theme%", Ks::toQString(Theme::get()->cssVariables()));
    replaceFirst(html, "%txt%", withLinks(Ks::toQString(text)));
    replaceFirst(html, "%ok%", Ks::toQString(okText));
    // The new page must be set before its background and the HTML, which would otherwise go to the
    // page it replaces. The view is its parent and deletes it.
    m_webView->setPage(new FixedPage(m_webView));
    m_webView->page()->setBackgroundColor(Theme::get()->color("surface"));
    m_webView->setContextMenuPolicy(Qt::NoContextMenu);
    // Connected before the HTML is loaded, so that a title set during loading isn't missed.
    connect(m_webView, &QWebEngineView::titleChanged, this, &QTBranchingPreviewDialog::onTitleChanged);
    m_webView->setHtml(html);
    resize(700, 430);
}

void QTBranchingPreviewDialog::onTitleChanged(const QString& title) {
    // Upper case makes the comparison independent of how the page writes its commands.
    // "resize:300" gives 300 and a window height of 383; text that isn't a number gives 0 and is
    // ignored, like any unknown title. The links leave the dialog open.
    const QString message = title.toUpper();
    const int height = message.startsWith("RESIZE:") ? message.mid(7).toInt() : 0;
    if (message == "BTN:OK")
        accept();
    else if (message == "BTN:CANCEL")
        reject();
    else if (message == "HELP")
        Ks::OS::platformShellOpen(Ks::Utility::getLocalizedHelpQueryWebSite(L"HELP-MULTI-CAD"));
    else if (message == "LINK")
        Ks::OS::platformShellOpen(Ks::ApplicationOptions::tryGet(L"previewLinkUrl"));
    else if (message == "EMAIL")
        Ks::OS::platformShellOpen(Ks::ApplicationOptions::tryGet(L"supportMailtoUrl"));
    else if (height >= 1 && height <= 799)
        resize(width(), height + 83);
}

void QTBranchingPreviewDialog::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    // Leaves one pixel free at each side for the border of the style sheet. At a height of 430 the
    // page gets 350 pixels, from 79 to just above the bottom border.
    m_titleLabel->setGeometry(1, 1, width() - 2, 77);
    m_webView->setGeometry(1, 79, width() - 2, height() - 80);
}

void QTBranchingPreviewDialog::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        m_dragOffset = event->pos();
}

void QTBranchingPreviewDialog::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        m_dragOffset.reset();
}

void QTBranchingPreviewDialog::mouseMoveEvent(QMouseEvent* event) {
    // Keeps the pressed point under the cursor: pressed at (40, 20) in the window and dragged to
    // (540, 320) on the screen, the window moves to (500, 300).
    if (m_dragOffset)
        move(event->globalPosition().toPoint() - *m_dragOffset);
}

}  // namespace Ku
