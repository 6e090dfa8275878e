/*
 * Builds two lists, one for choosing the target hub and one for marking the projects to transfer,
 * from rows that share a base class. A click in a row is passed on to the row's button, whose
 * clicked signal reaches the selector; the selector updates its state and then calls the function
 * that its owner supplied. Qt doesn't emit clicked for setChecked, so the selectors can change
 * buttons in code without starting this path again. Setting new hubs or projects destroys the old
 * rows, so pointers to earlier items must not be kept.
 */
#include "UI/Commands/Cloud/Teams/Transfer/Selectors.h"

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/QLabelAutoElided.h"
#include "UI/Commands/Widgets/WizardControls.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QStyle>

namespace Ku {

using Commands::localizedQString;

namespace {

constexpr int hubRowHeight = 62, projectRowHeight = 50;

// Plain text shows a name that contains markup literally. The ignored horizontal size lets the
// label become narrower than its text, so that a long name doesn't widen the row.
QLabel* makeLabel(const char* objectName, const QString& text) {
    auto* const label = new QLabelAutoElided(nullptr);
    label->setObjectName(objectName);
    label->setTextFormat(Qt::PlainText);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    label->setFullText(text);
    return label;
}

QScrollArea* makeScrollArea(const char* objectName) {
    auto* const area = new QScrollArea;
    area->setObjectName(objectName);
    area->setWidgetResizable(true);
    area->setFocusPolicy(Qt::NoFocus);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    return area;
}

QVBoxLayout* makeColumn(QWidget* widget = nullptr) {
    auto* const column = new QVBoxLayout(widget);
    column->setContentsMargins({});
    column->setSpacing(0);
    return column;
}

/// Replaces the rows of an area. The area becomes high enough for all rows, but for no more than `mostRows`.
void showRows(QScrollArea* area, const QList<QWidget*>& rows, int rowHeight, int mostRows) {
    auto* const list = new QWidget;
    list->setObjectName("itemsWidget");
    QVBoxLayout* const column = makeColumn(list);
    for (QWidget* row : rows)
        column->addWidget(row);
    // The area deletes its previous widget here, and the old rows with it. The selectors therefore
    // clear their pointers to these rows before they call this function.
    area->setWidget(list);
    // Five hubs with at most three visible rows give 3 * 62 + 1 = 187 pixels, and the rest is
    // scrolled.
    area->setFixedHeight(std::min(int(rows.size()), mostRows) * rowHeight + 1);
    area->verticalScrollBar()->setSingleStep(rowHeight);
}

}  // namespace

SelectorRow::SelectorRow(int height, QAbstractButton* button, const QIcon& thumbnail, const QString& name)
    : button_(button), row_(new QHBoxLayout(this)), texts_(makeColumn()) {
    setObjectName("selectorRow");
    setFixedHeight(height);
    // Scripts find a row by this name.
    button->setObjectName(name);
    button->setAccessibleName(name);
    auto* const picture = new QLabel;
    picture->setObjectName("itemThumbnail");
    picture->setPixmap(thumbnail.pixmap(24));
    texts_->setAlignment(Qt::AlignVCenter);
    texts_->addWidget(makeLabel("itemLbl", name));
    row_->setContentsMargins(16, 0, 16, 0);
    row_->setSpacing(12);
    row_->addWidget(button);
    row_->addWidget(picture);
    // The texts take all the spare width, so what derived classes add to the row later stands at
    // its right edge.
    row_->addLayout(texts_, 1);
}

// Qt doesn't evaluate style sheet rules again when a dynamic property changes, so the style is
// removed and applied anew.
void SelectorRow::restyle(const char* property, bool value) {
    setProperty(property, value);
    style()->unpolish(this);
    style()->polish(this);
}

bool SelectorRow::event(QEvent* event) {
    const bool clickable = button_->isEnabled() && button_->isVisible();
    if (event->type() == QEvent::Enter)
        restyle("clickable", clickable);
    // Presses are handled here as well as releases, because a widget that ignores the press
    // doesn't receive the release. The cast below relies on this check, since other events aren't
    // mouse events.
    if (event->type() != QEvent::MouseButtonPress && event->type() != QEvent::MouseButtonRelease)
        return QFrame::event(event);
    const auto* const mouse = static_cast<QMouseEvent*>(event);
    // The row also gets the release when the pointer has left it meanwhile. Such a release does
    // nothing, so the user can still cancel a click by moving away.
    if (clickable && event->type() == QEvent::MouseButtonRelease && mouse->button() == Qt::LeftButton &&
        rect().contains(mouse->position().toPoint()))
        button_->click();
    return true;
}

// ---- hubs

QTHubItem::QTHubItem(HubEntry hub)
    : SelectorRow(hubRowHeight, new QTHSRadioButton, Icons::of(Commands::Resources::TeamHubGif()), hub.name),
      entry(std::move(hub)) {
    // Uses toggled and not clicked, because the selector also checks and unchecks the buttons in
    // code.
    connect(button_, &QAbstractButton::toggled, this, [this](bool checked) { restyle("checked", checked); });
    if (!entry.isCreateItem)
        texts_->addWidget(makeLabel("itemUrlLbl", entry.url));
    // Disables the button, the picture and the labels of an unusable hub, but not the row itself.
    // The badges must be added after this loop, or they would be disabled too and couldn't open
    // the administration page.
    for (QWidget* part : findChildren<QWidget*>())
        part->setEnabled(entry.isUsable());

    // The reasons are checked independently, so a hub that is expired and has contributions
    // disabled gets two badges.
    if (entry.expired)
        addBadge(
            localizedQString("hubItemExpired", "Expired"),
            entry.canManageHub
                ? localizedQString("THexpiredGoToWeb",
                                   "Go to Web to renew %1 Hub period otherwise it cannot be selected "
                                   "as<br/>target Team Hub for project transfer.")
                : localizedQString("THexpiredContactAdmin",
                                   "%1 Hub has been expired therefore it<br/>cannot be selected as target "
                                   "Team Hub for project transfer.<br/>To renew the period please contact %1 "
                                   "Hub administrator."),
            entry.canManageHub);
    if (entry.contributionDisabled)
        addBadge(
            localizedQString("hubItemContributionDisabled", "Contribution Disabled"),
            entry.canManageHub
                ? localizedQString("THContribDisabledGoToWeb",
                                   "Go to Web to enable the contribution mode on %1 Hub<br/>otherwise it "
                                   "cannot be selected as target Team Hub for project transfer.")
                : localizedQString("THContribDisabledContactAdmin",
                                   "Contribution mode on %1 Hub is not allowed therefore it<br/>cannot be "
                                   "selected as target Team Hub for project transfer.<br/>To allow "
                                   "contribution mode please contact %1 Hub administrator."),
            entry.canManageHub);
    if (entry.contributor)
        addBadge(localizedQString("hubItemContributor", "Contributor"),
                 localizedQString(
                     "THUserContributorContactAdmin",
                     "Contributor role on %1 Hub doesn't allow you to select it<br/>as target for "
                     "project transfer.<br/>To change your role please contact %1 Hub administrator."),
                 false);

    // For other hubs statusControl stays null, so users of the item must check it.
    if (!entry.isCreateItem && !entry.isNewHub)
        return;
    statusControl = new QTStatusControl({localizedQString("hubItemProgress", "Creating..."),
                                         localizedQString("hubItemCreationFailed", "Creation failed"),
                                         localizedQString("hubItemDone", "Created"),
                                         localizedQString("hubItemPause", "Unable to create...")});
    row_->addWidget(statusControl);
    if (entry.isNewHub)
        statusControl->setDone();
}

void QTHubItem::addBadge(const QString& text, const QString& explanation, bool opensAdministration) {
    auto* const badge = new QPushButton(text);
    badge->setObjectName(opensAdministration ? "unusableHubButton_clickable" : "unusableHubButton");
    // Otherwise the Enter key could press the badge when the row is in a dialog.
    badge->setAutoDefault(false);
    // The prefix makes Qt treat the text as rich text, which the line breaks in the explanations
    // need. The name is escaped for the same reason: R&D must be inserted as R&amp;D. If %1 occurs
    // twice, arg replaces both.
    badge->setToolTip("<qt>" + explanation.arg(entry.name.toHtmlEscaped()));
    if (opensAdministration)
        connect(badge, &QPushButton::clicked, this, &QTHubItem::handleDisabledItemIndicator);
    row_->addWidget(badge);
}

// The path is appended directly, so the hub's address must not end with a slash.
void QTHubItem::handleDisabledItemIndicator() const {
    Ks::BaseAuth::globalInstance()->openOnWeb(entry.url.toStdWString() + L"/g/admin/manage/hub");
}

QTHubSelector::QTHubSelector(std::function<void()> selectionDone)
    : selectionDone_(std::move(selectionDone)), scrollArea_(makeScrollArea("branch_area")) {
    makeColumn(this)->addWidget(scrollArea_);
}

void QTHubSelector::setHubs(const QList<HubEntry>& hubs) {
    items_.clear();
    for (const HubEntry& hub : hubs) {
        auto* const item = items_.emplace_back(new QTHubItem(hub));
        // With a single hub there is nothing to choose. The hidden button also makes
        // SelectorRow::event ignore clicks in the row.
        item->button()->setVisible(hubs.size() > 1);
        connect(item->button(), &QAbstractButton::clicked, this, [this, item] { select(item); });
    }
    // This selection doesn't call selectionDone_, so the owner must query selectedItem after
    // setHubs. With two or more hubs, or a single expired one, it is null.
    selected_ = hubs.size() == 1 && hubs.front().isUsable() ? items_.front() : nullptr;
    showRows(scrollArea_, {items_.begin(), items_.end()}, hubRowHeight, 3);
}

// An unknown or unusable id leaves the selection as it is. Otherwise the owner is notified as
// after a click.
void QTHubSelector::selectHub(const QString& id) {
    for (QTHubItem* item : items_) {
        if (item->entry.id == id && item->entry.isUsable())
            select(item);
    }
}

void QTHubSelector::select(QTHubItem* item) {
    selected_ = item;
    // Qt makes radio buttons exclusive among siblings, but these have different rows as parents,
    // so the others are unchecked here.
    for (QTHubItem* each : items_)
        each->button()->setChecked(each == item);
    selectionDone_();
}

// The selected row stays enabled, but its button doesn't, which also stops clicks in the row.
// Unlocking enables the buttons of usable hubs only, so an expired hub can't become selectable
// this way. If nothing is selected, locking dims every row.
void QTHubSelector::setLocked(bool locked) {
    for (QTHubItem* item : items_) {
        item->setEnabled(!locked || item == selected_);
        item->button()->setEnabled(!locked && item->entry.isUsable());
    }
}

// ---- projects

QTProjectItem::QTProjectItem(ProjectInfo project)
    : SelectorRow(projectRowHeight, new QTPSCheckBox, Icons::named("folder"), project.name),
      info(std::move(project)),
      statusControl_(
          new QTStatusControl({localizedQString("QTProjectItemTransferring", "Transferring..."),
                               localizedQString("QTProjectItemFail", "Transfer failed"),
                               localizedQString("QTProjectItemTransfered", "Transferred"),
                               localizedQString("QTProjectItemPaused", "Unable to transfer...")})) {
    button_->setChecked(info.isSelected);
    button_->setEnabled(info.selectable);
    // A fixed width keeps the names from shifting when the status text changes.
    statusControl_->setFixedWidth(230);
    row_->addWidget(statusControl_);
}

// The state is stored first, because isRunning reads it. For example, 45 shows progress, 100 is
// done and -1 is paused; what remains, such as -2, counts as failed.
void QTProjectItem::setTransferState(int state) {
    state_ = state;
    if (isRunning())
        statusControl_->setInProgress(state);
    else if (state == transferred)
        statusControl_->setDone();
    else if (state == unreachable)
        statusControl_->setPaused();
    else
        statusControl_->setFailed();
}

QTProjectSelector::QTProjectSelector(std::function<void()> selectionChanged)
    : selectionChanged_(std::move(selectionChanged)),
      all_(new QTPSCheckBox),
      description_(new QLabel),
      scrollArea_(makeScrollArea("project_scroll_area")) {
    all_->setObjectName("allProjects");
    description_->setTextFormat(Qt::RichText);
    description_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    description_->setBuddy(all_);
    auto* const header = new QHBoxLayout;
    header->setContentsMargins(16, 8, 0, 8);
    header->setSpacing(12);
    header->addWidget(all_);
    header->addWidget(description_, 1);
    QVBoxLayout* const column = makeColumn(this);
    column->addLayout(header);
    column->addWidget(scrollArea_);
    // Uses clicked, because onParticularItemStateChange sets the state of this check box in code,
    // which must not change the projects.
    connect(all_, &QCheckBox::clicked, this, &QTProjectSelector::onGroupControllerStateChange);
}

// The ids must be unique, because items_ holds one row per id. The rows appear in the given order,
// although items_ is sorted. Unlike setHubs, this function notifies the owner at the end.
void QTProjectSelector::setProjects(const std::vector<ProjectInfo>& projects) {
    items_.clear();
    QList<QWidget*> rows;
    for (const ProjectInfo& project : projects) {
        auto* const item = items_[project.id] = new QTProjectItem(project);
        connect(item->button(), &QAbstractButton::clicked, this,
                &QTProjectSelector::onParticularItemStateChange);
        rows.append(item);
    }
    showRows(scrollArea_, rows, projectRowHeight, 4);
    onParticularItemStateChange();
}

void QTProjectSelector::setDescription(const QString& text) {
    description_->setText(text);
}

std::vector<QTProjectItem*> QTProjectSelector::selectedProjects() const {
    std::vector<QTProjectItem*> selected;
    for (const auto& [id, item] : items_) {
        if (item->button()->isChecked())
            selected.push_back(item);
    }
    return selected;
}

// The rows can't be clicked either after this, because they check whether their button is enabled.
void QTProjectSelector::disableSelection() {
    all_->setEnabled(false);
    for (const auto& [id, item] : items_)
        item->button()->setEnabled(false);
}

// Projects that aren't selectable are checked in both cases. If one of four projects is such a
// project, clearing the header leaves one checked, and the call below then shows the header as
// partially checked.
void QTProjectSelector::onGroupControllerStateChange(bool selectAll) {
    for (const auto& [id, item] : items_)
        item->button()->setChecked(selectAll || !item->info.selectable);
    onParticularItemStateChange();
}

void QTProjectSelector::onParticularItemStateChange() {
    const std::size_t count = selectedProjects().size();
    // Zero is tested first, so an empty list leaves the header unchecked, although 0 also equals
    // the number of items.
    all_->setCheckState(count == 0               ? Qt::Unchecked
                        : count == items_.size() ? Qt::Checked
                                                 : Qt::PartiallyChecked);
    selectionChanged_();
}

}  // namespace Ku
