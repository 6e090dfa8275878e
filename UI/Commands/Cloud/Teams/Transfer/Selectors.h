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

/// A row with a radio button or a check box. A click anywhere in the row clicks the button.
class SelectorRow : public QFrame {
public:
    QAbstractButton* button() const { return button_; }

protected:
    SelectorRow(int height, QAbstractButton* button, const QIcon& thumbnail, const QString& name);
    void restyle(const char* property, bool value);
    bool event(QEvent* event) override;

    QAbstractButton* const button_;
    /// The layout of the row, and the layout of the name and the texts below it.
    QBoxLayout *const row_, *const texts_;
};

/// A hub in the list of targets.
struct HubEntry {
    QString id, name, url;
    bool ownedByUser = false;
    /// Whether this row offers to create a team.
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
    /// Shows the progress of creating a team. Null in rows of teams that weren't created in this dialog.
    QTStatusControl* statusControl = nullptr;

private:
    void addBadge(const QString& text, const QString& explanation, bool opensAdministration);
    void handleDisabledItemIndicator() const;
};

/// A list from which the user chooses a hub. If the list has only one hub and it is usable, it is selected at
/// first.
class QTHubSelector : public QFrame {
public:
    explicit QTHubSelector(std::function<void()> selectionDone);

    void setHubs(const QList<HubEntry>& hubs);
    void selectHub(const QString& id);
    QTHubItem* selectedItem() const { return selected_; }
    /// Dims all rows except the selected one, and prevents the user from selecting another one.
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
    /// Whether the user can change the selection. If not, the project is always selected.
    bool selectable = true;
    bool isSelected = true;
};

class QTProjectItem : public SelectorRow {
public:
    /// The values from 0 to 99 are the percentage of a running transfer. The state is also 0 before the first
    /// transfer. `unreachable` means that there is no connection to the service.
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

/// A list of projects with check boxes, which are all checked at first. The check box in the header changes
/// all those that are selectable.
class QTProjectSelector : public QFrame {
public:
    explicit QTProjectSelector(std::function<void()> selectionChanged);

    void setProjects(const std::vector<ProjectInfo>& projects);
    /// `text` is rich text.
    void setDescription(const QString& text);
    /// Sorted by the projects' ids.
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
