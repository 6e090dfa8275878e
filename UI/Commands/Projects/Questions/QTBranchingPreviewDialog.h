#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QDialog>

#include <optional>

class QLabel;
class QWebEngineView;

namespace Ku {

/// Shows an announcement as a web page below a title. The page sends its commands by changing the title of
/// its document.
class QTBranchingPreviewDialog : public QDialog {
    Q_OBJECT
public:
    /// `text` is HTML. It can contain one link of each kind: <LINK>…</LINK> opens `previewLinkUrl` from the
    /// settings file, <HELP>…</HELP> the manual's topic about references, and <EMAIL>…</EMAIL> the support
    /// page. `page` is the HTML of the whole page. It has the placeholders %theme%, %txt% and %ok%, and a
    /// script function `sendString` that sets the title.
    QTBranchingPreviewDialog(QWidget* parent, const Ks::IString& title, const Ks::IString& text,
                             const Ks::IString& okText, const Ks::IString& page);

public Q_SLOTS:
    void onTitleChanged(const QString& title);

protected:
    void resizeEvent(QResizeEvent* event) override;
    // The window has no frame, so the user moves it by dragging its title.
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;

private:
    QLabel* const m_titleLabel;
    QWebEngineView* const m_webView;
    /// Set while the user drags the window.
    std::optional<QPoint> m_dragOffset;
};

}  // namespace Ku
