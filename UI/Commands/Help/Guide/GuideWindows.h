#pragma once

#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtCore/QTimer>
#include <QtWidgets/QDialog>

namespace Ku::Commands {

/// A bubble below the Help button that tells the user how to open the guide again. The constructor shows it.
class GuideFirstCloseNotification : public QWidget {
public:
    explicit GuideFirstCloseNotification(QWidget* parent);
    void onDoneClicked();

private:
    void place();
    void paintEvent(QPaintEvent*) override;
    /// Moves the bubble when the window changes.
    bool eventFilter(QObject*, QEvent* event) override;

    int arrowX_ = 0;
};

/// The dialog in which the user explains why a tip wasn't useful. When he closes it, its page gets the event
/// "sendFeedback", sends his input, and closes the dialog with the message "insightFeedbackClose".
class FeedbackSurvey : public QObject, IWebBrowserObserver, IJavaScriptHandler {
public:
    static FeedbackSurvey* get();

    /// Creates the dialog if there is none, and loads the address unless it is empty. The dialog appears with
    /// `showDialog`.
    void showSurvey(const Ks::IString& title, const Ks::IString& address);
    void showDialog();
    void closeSurvey();
    void destroyDialog();
    /// Values that aren't positive leave the width or height unchanged.
    void setSize(int width, int height);

    const Ks::IString& surveyUrl() const { return m_url; }
    QDialog* surveyContainer() const { return m_dialog; }
    SingleTabBrowser* browser() const { return m_browser.get(); }

private:
    static constexpr QSize m_defaultSize{400, 380};

    FeedbackSurvey();
    void createDialog(const Ks::IString& title);
    void dialogHide();
    bool eventFilter(QObject*, QEvent* event) override;
    bool linkClicked(const Ks::IString& address) override;

    QPointer<QDialog> m_dialog;
    std::unique_ptr<SingleTabBrowser> m_browser;
    Ks::IString m_url;
    QSize m_size = m_defaultSize;
    bool m_allowClose = true;
    /// Closes the dialog if its page doesn't close it in time.
    QTimer m_patience;
};

/// Finds the "errorCode" that the HTML of an error page contains.
class WebBrowserErrorCollector : public IWebBrowserDataCollector {
public:
    static WebBrowserErrorCollector* get();

    /// The callback receives an empty text when the page contains no error code.
    void setCallback(std::function<void(const Ks::IString&)> callback) { callback_ = std::move(callback); }
    void onGetHtmlContent(const Ks::HString& key, const Ks::IString& html) override;

private:
    std::function<void(const Ks::IString&)> callback_;
};

}  // namespace Ku::Commands
