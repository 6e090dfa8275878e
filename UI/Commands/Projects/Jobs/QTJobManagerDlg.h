#pragma once

#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Sessions/Session.h"

#include <QtCore/QEventLoop>
#include <QtCore/QTimer>

class QButtonGroup;
class QHBoxLayout;
class QPushButton;
class QStackedWidget;

namespace Ku {

class QTJobManagerDlgTabItem;
class QTreeWidgetEx;

/// Lists the background jobs and their results: uploads, imports, exports, transfers. The window can stay
/// open beside the user's work and is updated meanwhile.
class QTJobManagerDlg : public QTFrameWindow,
                        private Ks::JavaScriptEventSite,
                        private SessionEventSite,
                        private OnlineStatusUIEventSite {
    Q_OBJECT
public:
    /// The window itself has the first and the last tab. Other modules may add the tabs between them.
    enum eTab {
        kUnknownTab = -1,
        kUploadsTab = 0,
        kSimulationTab = 1,
        kGenerativeDesignTab = 2,
        kDrawingAutomationTab = 3,
        kUpdateAllTab = 4,
        kProjectTransferTab = 5
    };

    /// Creates the window if necessary. Null while there is no main window.
    static QTJobManagerDlg* get();

    /// If the window doesn't have the given tab, it stays on its current tab. Does nothing while a script is
    /// replayed or an active `DontShowDialog` exists.
    void showNonModal(eTab tab) { showModalOrNonmodal(false, tab); }
    void showModal(eTab tab) { showModalOrNonmodal(true, tab); }
    /// Returns when the window is closed or no longer modal. Returns at once if it isn't modal now.
    void waitForModal();
    void closeUI();
    void enabledToClose(bool enabled);

    /// The tabs are ordered by the values of `eTab`.
    void addTab(QWidget* page, const QString& title, const QString& objectName, eTab tab);
    void setTabVisible(eTab tab, bool visible);

    static void showUploadsTabByCommand();
    static void handleCancelJob(const Ks::IString& persistentId);
    /// Some saves of these designs can't be uploaded, because the upload of an earlier save has stalled. Asks
    /// the user whether to cancel all of them, including the stalled one. `designs` has the names of the
    /// designs by their lineages, since several designs can have the same name.
    static void showCancelStalledJobsPreviousVersionNotFound(
        const std::map<Ks::HString, Ks::IString>& designs);

private:
    explicit QTJobManagerDlg(QWidget* parent);
    QWidget* makeFooter();
    QWidget* getQWidget() override;
    void addList(QTJobManagerDlgTabItem* page, const QString& title, const QString& objectName, eTab tab);
    void addVeltraDmJobTabs();
    void setTab(eTab tab);

    void showModalOrNonmodal(bool modal, eTab tab);
    /// Shows the window because of a change of this job. If a question is open, which the window would cover,
    /// returns immediately and shows the window after the answer.
    void showForNews(const Ks::JobManager::Job& job);
    void queryTransfers();
    void reject() override { closeUI(); }
    void hideEvent(QHideEvent* event) override;

    void onSendJavaScriptEvent(Ks::JavaScriptEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent&) override;
    void iconStatusChanged(StatusIconChangeEvent& event) override;

    void initUI();
    /// Null if the job is not listed.
    QTreeWidgetEx* tableOf(const Ks::JobManager::Job& job);
    void handleModifiedJob(const Ks::JSONNode& json);

    QHBoxLayout* const tabSwitcher_;
    QButtonGroup* const tabButtons_;
    QStackedWidget* const pages_;
    std::map<eTab, QTreeWidgetEx*> tables_;
    QPushButton *cross_ = nullptr, *close_ = nullptr;
    QTimer transferTimer_;
    QEventLoop modalLoop_;
    bool online_ = true;
    /// Whether the lists have been filled since the last sign-in. Only then are they updated.
    bool filled_ = false;
};

}  // namespace Ku
