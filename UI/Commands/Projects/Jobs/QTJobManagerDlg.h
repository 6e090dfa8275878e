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

/// Lists the work that goes on in the background, and what has become of it: uploads, imports, exports,
/// transfers. It stands open beside the user's work, and follows the jobs while it does.
class QTJobManagerDlg : public QTFrameWindow,
                        private Ks::JavaScriptEventSite,
                        private SessionEventSite,
                        private OnlineStatusUIEventSite {
    Q_OBJECT
public:
    /// The first and the last are its own. Other modules may add those between.
    enum eTab {
        kUnknownTab = -1,
        kUploadsTab = 0,
        kSimulationTab = 1,
        kGenerativeDesignTab = 2,
        kDrawingAutomationTab = 3,
        kUpdateAllTab = 4,
        kProjectTransferTab = 5
    };

    /// Made with the first window. Null before, and after that window has gone.
    static QTJobManagerDlg* get();

    /// With a tab that it doesn't have, it stays on its tab. Does nothing while jobs must not show
    /// themselves.
    void showNonModal(eTab tab) { showModalOrNonmodal(false, tab); }
    void showModal(eTab tab) { showModalOrNonmodal(true, tab); }
    /// Returns when it is closed or no longer modal; at once if it isn't now.
    void waitForModal();
    void closeUI();
    void enabledToClose(bool enabled);

    /// Tabs stand in the order of their values.
    void addTab(QWidget* page, const QString& title, const QString& objectName, eTab tab);
    void setTabVisible(eTab tab, bool visible);

    static void showUploadsTabByCommand();
    static void handleCancelJob(const Ks::IString& persistentId);
    /// Offers to cancel the saves of these designs that wait behind a stalled one, and that one.
    static void showCancelStalledJobsPreviousVersionNotFound(const std::vector<Ks::IString>& designNames);

private:
    explicit QTJobManagerDlg(QWidget* parent);
    QWidget* makeFooter();
    QWidget* getQWidget() override;
    void addList(QTJobManagerDlgTabItem* page, const QString& title, const QString& objectName, eTab tab);
    void addVeltraDmJobTabs();
    void setTab(eTab tab);

    void showModalOrNonmodal(bool modal, eTab tab);
    void queryTransfers();
    void reject() override { closeUI(); }
    void hideEvent(QHideEvent* event) override;

    void onSendJavaScriptEvent(Ks::JavaScriptEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent&) override;
    void iconStatusChanged(StatusIconChangeEvent& event) override;

    void initUI();
    /// Null for a job that gets no row.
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
    /// The lists have been filled since the last sign-in, and follow the jobs.
    bool filled_ = false;
};

}  // namespace Ku
