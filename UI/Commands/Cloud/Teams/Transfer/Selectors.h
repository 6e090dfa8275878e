#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QFrame>

#include <functional>
#include <map>

class QAbstractButton;
class QBoxLayout;
class QCheckBox;
class QLabel;
class QScrollArea;

namespace Ku {

class QTStatusControl;

/// A row with a radio button or a check box, which a click anywhere in the row presses.
class SelectorRow : public QFrame {
public:
    QAbstractButton* button() const { return button_; }

protected:
    SelectorRow(int height, QAbstractButton* button, const QIcon& thumbnail, const QString& name);
    void restyle(const char* property, bool value);
    bool event(QEvent* event) override;

    QAbstractButton* const button_;
    /// The row's contents, and the name with what stands below it.
    QBoxLayout *const row_, *const texts_;
};

/// A hub as the list of targets shows it.
struct HubEntry {
    QString id, name, url;
    bool ownedByUser = false;
    /// The row offers to create a team.
    bool isCreateItem = false;
    bool isNewHub = false;
    bool expired = false;
    bool contributor = false;
    bool canManageHub = false;
    bool contributionDisabled = false;

    bool isUsable() const { return !expired && !contributor && !contributionDisabled; }
};

class QTHubItem : public SelectorRow {
public:
    explicit QTHubItem(HubEntry hub);

    const HubEntry entry;
    /// Only the row that creates a team, and a team made that way, have one.
    QTStatusControl* statusControl = nullptr;

private:
    void addBadge(const QString& text, const QString& explanation, bool opensAdministration);
    void handleDisabledItemIndicator() const;
};

/// A list of hubs, of which one is chosen. A single usable one is chosen from the start.
class QTHubSelector : public QFrame {
public:
    explicit QTHubSelector(std::function<void()> selectionDone);

    void setHubs(const QList<HubEntry>& hubs);
    void selectHub(const QString& id);
    QTHubItem* selectedItem() const { return selected_; }
    /// Dims all rows but the chosen one, and keeps the choice as it is.
    void setLocked(bool locked);

private:
    void select(QTHubItem* item);

    const std::function<void()> selectionDone_;
    QScrollArea* const scrollArea_;
    QList<QTHubItem*> items_;
    QTHubItem* selected_ = nullptr;
};

struct ProjectInfo {
    Ks::HString id;
    QString name;
    /// False: it stays selected.
    bool selectable = true;
};

class QTProjectItem : public SelectorRow {
public:
    /// Between 0 and 99 the transfer runs, and the state is its percentage.
    enum TransferState { failed = -2, unreachable = -1, transferred = 100 };

    explicit QTProjectItem(ProjectInfo project);
    void setTransferState(int state);
    int transferState() const { return state_; }
    bool isRunning() const { return state_ >= 0 && state_ < transferred; }

    const ProjectInfo info;

private:
    QTStatusControl* const statusControl_;
    int state_ = 0;
};

/// A list of projects with check boxes, all checked at first, below a header that checks or clears them all.
class QTProjectSelector : public QFrame {
public:
    explicit QTProjectSelector(std::function<void()> selectionChanged);

    void setProjects(const std::vector<ProjectInfo>& projects);
    /// Rich text.
    void setDescription(const QString& text);
    /// In the order of their ids.
    std::vector<QTProjectItem*> selectedProjects() const;
    void disableSelection();

private:
    void onGroupControllerStateChange(bool selectAll);
    void onParticularItemStateChange();

    const std::function<void()> selectionChanged_;
    QCheckBox* const all_;
    QLabel* const description_;
    QScrollArea* const scrollArea_;
    std::map<Ks::HString, QTProjectItem*> items_;
};

}  // namespace Ku
