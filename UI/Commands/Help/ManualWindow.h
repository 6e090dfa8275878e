#pragma once

#include "UI/Commands/Help/Manual.h"

#include <QtWidgets/QDialog>
#include <QtWidgets/QTextBrowser>

class QLineEdit;
class QListWidget;
class QToolButton;

namespace Ku::Commands {

/// Shows Markdown in the look of the theme. Links are reported as addresses, relative ones as those of the
/// manual, and not followed.
class ManualText : public QTextBrowser {
public:
    ManualText(std::function<void(const QUrl&)> follow, QWidget* parent);
    void markdown(const QString& text);

private:
    void resizeEvent(QResizeEvent* event) override;
    void fitPictures();

    QString text_;
};

/// The manual: its contents, a search field and one page.
class ManualWindow : public QDialog {
public:
    /// Shows a page, in the window that is open already if there is one.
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
