#pragma once

#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtCore/QTimer>
#include <QtWidgets/QDialog>

namespace Ku::Commands {

/// A bubble below the Help button that tells where the guide has gone. It shows itself.
class GuideFirstCloseNotification : public QWidget {
public:
    explicit GuideFirstCloseNotification(QWidget* parent);
    void onDoneClicked();

private:
    void place();
    void paintEvent(QPaintEvent*) override;
    /// Follows the window.
    bool eventFilter(QObject*, QEvent* event) override;

    int arrowX_ = 0;
};

/// The dialog in which the user says why a tip was of no use. Closing it first lets its page send what was
/// entered.
class FeedbackSurvey : public QObject, IWebBrowserObserver, IJavaScriptHandler {
public:
    static FeedbackSurvey* get();

    /// Makes the dialog on first use, and loads the address unless it is empty.
    void showSurvey(const Ks::IString& title, const Ks::IString& address);
    void showDialog();
    void closeSurvey();
    void destroyDialog();
    /// A value that is not positive leaves that side as it is.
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
    /// Closes the dialog when its page doesn't.
    QTimer m_patience;
};

/// Finds the error code in the HTML of a page that failed to load.
class WebBrowserErrorCollector : public IWebBrowserDataCollector {
public:
    static WebBrowserErrorCollector* get();

    /// It gets an empty text when the page names no code.
    void setCallback(std::function<void(const Ks::IString&)> callback) { callback_ = std::move(callback); }
    void onGetHtmlContent(const Ks::HString& key, const Ks::IString& html) override;

private:
    std::function<void(const Ks::IString&)> callback_;
};

}  // namespace Ku::Commands
