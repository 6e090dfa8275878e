#pragma once

#include "UI/Commands/Help/Manual.h"

#include <QtWidgets/QDialog>
#include <QtWidgets/QTextBrowser>

class QLineEdit;
class QListWidget;
class QToolButton;

namespace Ku::Commands {

/// Shows Markdown with the colours of the theme. Links are not opened but reported as addresses. A relative
/// link is reported as an address of the manual.
class ManualText : public QTextBrowser {
public:
    ManualText(std::function<void(const QUrl&)> follow, QWidget* parent);
    void markdown(const QString& text);

private:
    void resizeEvent(QResizeEvent* event) override;
    void fitPictures();

    QString text_;
};

/// The window of the manual with its contents, a search field and a page.
class ManualWindow : public QDialog {
public:
    /// Shows a page in the manual's window, and opens this window if necessary.
    static void showPage(const QUrl& address);

private:
    explicit ManualWindow(QWidget* parent);
    void go(const QUrl& address);
    void showCurrent();
    void takeFocus();

    const Manual manual_;
    std::vector<QUrl> history_;
    QToolButton* const back_;
    QLineEdit* const search_;
    QListWidget* const contents_;
    ManualText* const page_;
};

}  // namespace Ku::Commands
