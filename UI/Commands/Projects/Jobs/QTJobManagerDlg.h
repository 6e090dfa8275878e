#pragma once

#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Commands/Projects/Jobs/JobRow.h"

#include <QtWidgets/QPushButton>

class QTabWidget;
class QTreeWidget;
class QTreeWidgetItem;

namespace Ku {

/// Lists the work that goes on in the background, and what has become of it: uploads, imports, exports. It
/// stands open beside the user's work, and follows the jobs while it does.
class QTJobManagerDlg : public QTFrameWindow,
                        private Ks::JavaScriptEventSite,
                        private OnlineStatusUIEventSite {
    Q_OBJECT
public:
    enum eTab { kUnknownTab = -1, kUploadsTab = 0 };

    /// Made with the first window. Null before, and after that window has gone.
    static QTJobManagerDlg* get();

    /// With `kUnknownTab` it stays on its tab. Does nothing while jobs must not show themselves.
    void showNonModal(eTab tab);
    void closeUI();

private:
    explicit QTJobManagerDlg(QWidget* parent);
    QWidget* makeHeader();
    QWidget* makeUploads();
    QWidget* makeFooter();
    QWidget* getQWidget() override { return close_; }

    void onSendJavaScriptEvent(Ks::JavaScriptEvent& event) override;
    void iconStatusChanged(StatusIconChangeEvent& event) override;

    void refill();
    void follow(const Ks::JSONNode& job);
    void remove(const Ks::IString& id);
    QTreeWidgetItem* itemOf(const Ks::IString& id) const;
    void add(const Ks::JobManager::Job& job);
    void show(QTreeWidgetItem* item, const Ks::JobManager::Job& job);
    void act(JobRow::Action action, const Ks::IString& id);
    static void cancel(Ks::JobManager::Job& job);
    void openDesign(const Ks::JobManager::Job& job);

    QTabWidget* const tabs_;
    QTreeWidget* const uploads_;
    QWidget* const nothing_;
    QPushButton* close_ = nullptr;
    bool online_ = true;
    bool filled_ = false;
};

}  // namespace Ku
