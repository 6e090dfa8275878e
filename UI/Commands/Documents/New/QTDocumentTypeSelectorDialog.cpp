/*
 * Shows a tile for each kind of design and, next to the tiles, a panel with the settings of the
 * selected kind. Clicks, double-clicks and the initial selection all go through
 * onDynamicButtonClicked, which updates selectedId_, the tiles and the panel. Settings go from the
 * info object to the panel when it is shown, and back when a tile is selected or the dialog is
 * accepted. tiles_ and infos_ have the same order, so an index into one is also used for the
 * other. After the dialog has closed, the selected identifier tells the caller the result.
 */
#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/LinkLabel.h"
#include "UI/Commands/Documents/New/BaseRightPanelWidget.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtGui/QIcon>
#include <QtGui/QMouseEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <QtWidgets/QButtonGroup>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>

namespace Ku {

using Commands::localizedQString;
using Commands::Resources;

namespace {

constexpr int pictureSize = 96;
constexpr int badgeSize = 24;
constexpr int columns = 3;
constexpr int panelWidth = 370;

// A column takes 150, which is a tile of 140 and a gap of 10. Two kinds give 395 + 300 = 695.
// Three or more give 845, since further tiles go into the second row.
int dialogWidth(std::size_t kinds) {
    return kinds == 0 ? 230 : 395 + 150 * int(std::min<std::size_t>(kinds, columns));
}

// Takes 80 percent of the usable screen height, within 400 to 800: a height of 768 gives 614, and
// 1080 gives 864, cut to 800. Without a screen it is 600.
int dialogHeight() {
    const QScreen* const screen = QGuiApplication::primaryScreen();
    return screen ? std::clamp(screen->availableGeometry().height() * 8 / 10, 400, 800) : 600;
}

// Asks for the theme at each call, so the pictures have to be fetched again after the theme
// changes. Without a set the result is an empty pixmap.
QPixmap picture(const Ks::ImageSetResource* set, int size) {
    const auto type = ToolbarFramework::Utility::isDarkTheme() ? Ks::ImageSetResource::typeDark
                                                               : Ks::ImageSetResource::typeNormal;
    return set ? set->icon(type).pixmap(size, size) : QPixmap();
}

}  // namespace

QTDocumentTypeSelectorDialog::QTDocumentTypeSelectorDialog(const QString& title, Infos infos, QWidget* parent)
    : QTFrameWindow(parent), infos_(std::move(infos)) {
    setObjectName("QTDocumentTypeSelectorDialog");
    setWindowTitle(title);
    // Has to use infos_, as the parameter infos was emptied by the move.
    setFixedSize(dialogWidth(infos_.size()), dialogHeight());

    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->setSpacing(0);
    QWidget* const header = DialogParts::makeHeader(this, "HeaderLabel", "CloseButton");
    header->setObjectName("Header");
    column->addWidget(header);
    column->addWidget(makeBody(), 1);
    column->addWidget(makeFooter());
    setupUI();

    // Both calls need the finished body: dress looks for the labels in the tiles, and preselect
    // checks a tile and fills panelArea_.
    dress();
    preselect();
    connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
            &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this,
            &QTDocumentTypeSelectorDialog::dress);
    // From here on, a logout cancels the dialog through onLoggedOut.
    Ks::PulsaroEventSource::get()->subscribe(this);
}

QTDocumentTypeSelectorDialog::~QTDocumentTypeSelectorDialog() = default;

QWidget* QTDocumentTypeSelectorDialog::makeBody() {
    auto* const body = new QFrame(this);
    body->setObjectName("Body");
    auto* const grid = new QGridLayout;
    grid->setSpacing(10);
    // The group makes the arrow keys select a tile.
    auto* const group = new QButtonGroup(body);
    // Tiles are added in the order of infos_, which the other methods rely on when they use one
    // index for both. The tile with index 4 lands in the second row, second column.
    for (int i = 0; i < int(infos_.size()); ++i) {
        tiles_.push_back(makeTile(*infos_[std::size_t(i)]));
        group->addButton(tiles_.back());
        // All tiles that don't fit into the first row go to the second.
        grid->addWidget(tiles_.back(), i < columns ? 0 : 1, i < columns ? i : i - columns);
    }
    auto* const left = new QVBoxLayout;
    left->addLayout(grid);
    left->addStretch();

    panelArea_ = new QScrollArea(body);
    panelArea_->setObjectName("RightSection");
    // On a small screen the panel can become narrower, to leave room for the tiles.
    panelArea_->setMinimumWidth(panelWidth / 2);
    panelArea_->setMaximumWidth(panelWidth);
    panelArea_->setWidgetResizable(true);
    panelArea_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    panelArea_->setFrameShape(QFrame::NoFrame);
    // The Tab key skips the area itself but still reaches the controls in the panel.
    panelArea_->setFocusPolicy(Qt::NoFocus);

    auto* const row = new QHBoxLayout(body);
    row->setContentsMargins(16, 16, 0, 16);
    row->setSpacing(16);
    row->addLayout(left);
    row->addWidget(panelArea_);
    return body;
}

QPushButton* QTDocumentTypeSelectorDialog::makeTile(const BaseDocumentCreationInfo& info) {
    const int id = info.getId();
    auto* const tile = new QPushButton(this);
    tile->setObjectName("DynamicButton_" + QString::number(id));
    tile->setAccessibleName(Ks::toQString(info.getTitle()));
    tile->setCheckable(true);
    // Otherwise the Enter key would press the focused tile, and not the default button of the
    // dialog.
    tile->setAutoDefault(false);
    tile->setFixedSize(140, 194);
    tile->setEnabled(info.enabled());
    if (!info.enabled())
        tile->setToolTip(Ks::toQString(info.getDisabledTooltip()));
    // Lets eventFilter see double-clicks on the tile, even if installClickOutsideFilter is never
    // called.
    tile->installEventFilter(this);
    connect(tile, &QPushButton::clicked, this, [this, id] { onDynamicButtonClicked(id); });

    auto* const column = new QVBoxLayout(tile);
    for (const char* name : {"ButtonImageLabel", "ButtonTitleLabel"}) {
        auto* const label = new QLabel(tile);
        label->setObjectName(name);
        label->setAlignment(Qt::AlignCenter);
        // The mouse passes through the labels to the tile, which eventFilter recognizes by its
        // pointer.
        label->setAttribute(Qt::WA_TransparentForMouseEvents);
        column->addWidget(label);
    }
    if (info.getSubIconResource()) {
        // The badge is a child of the picture label and in no layout, so showPictures has to place
        // it. Tiles without a second icon get no badge, and showPictures skips them.
        auto* const badge = new QLabel(tile->findChild<QLabel*>("ButtonImageLabel"));
        badge->setObjectName("BottomLeftBadge");
        badge->setAttribute(Qt::WA_TransparentForMouseEvents);
    }
    auto* const title = tile->findChild<QLabel*>("ButtonTitleLabel");
    // By default a QLabel guesses the format, and a title that looks like markup would not be
    // shown literally.
    title->setTextFormat(Qt::PlainText);
    title->setText(Ks::toQString(info.getTitle()));
    title->setWordWrap(true);
    return tile;
}

QWidget* QTDocumentTypeSelectorDialog::makeFooter() {
    auto* const footer = new QFrame(this);
    footer->setObjectName("Footer");
    auto* const row = new QHBoxLayout(footer);
    row->setContentsMargins(16, 12, 16, 12);

    // Escaped because it goes into the href of the link, where a quote would end the attribute too
    // early. Without an address there is no link.
    const QString help =
        Ks::toQString(Ks::Utility::getLocalizedHelpWebSite(L"assembly-workflow")).toHtmlEscaped();
    if (!help.isEmpty()) {
        auto* const link = new LinkLabel(
            localizedQString("DocumentTypeSelectorLearnMoreLink", "<a href=\"%1%\">Learn More</a>")
                .replace("%1%", help),
            footer);
        link->setObjectName("LearnMoreLabel");
        connect(link, &QLabel::linkActivated, this,
                [](const QString& address) { Ks::OS::platformShellOpen(address.toStdWString()); });
        row->addWidget(link);
    }
    cancelButton_ = new QPushButton(localizedQString("DocumentTypeSelectorCancel", "Cancel"), footer);
    cancelButton_->setObjectName("CancelButton");
    cancelButton_->setAutoDefault(false);
    connect(cancelButton_, &QPushButton::clicked, this, &QTDocumentTypeSelectorDialog::reject);
    okButton_ =
        new QPushButton(localizedQString("DocumentTypeSelectorCreateNewDesign", "Create New"), footer);
    okButton_->setObjectName("OkButton");
    // The Enter key creates the design, unless the focus is on a control that uses the key itself.
    okButton_->setDefault(true);
    connect(okButton_, &QPushButton::clicked, this, &QTDocumentTypeSelectorDialog::accept);
    row->addStretch();
    row->addWidget(cancelButton_);
    row->addWidget(okButton_);
    return footer;
}

/// Selects the default kind if it is enabled, or else the first enabled one.
void QTDocumentTypeSelectorDialog::preselect() {
    const auto choose = [&](auto wanted) {
        const auto found = std::find_if(infos_.begin(), infos_.end(), wanted);
        return found != infos_.end() ? *found : nullptr;
    };
    const auto* first = choose([](auto* info) { return info->preselected() && info->enabled(); });
    if (!first)
        first = choose([](auto* info) { return info->enabled(); });
    // Uses the same way as a click, so the tile, the focus policy and the panel all match the
    // selection. If no kind is enabled, selectedId_ stays -1.
    if (first)
        onDynamicButtonClicked(first->getId());
    else
        KS_BUG("There is no kind of design that can be made");
}

BaseDocumentCreationInfo* QTDocumentTypeSelectorDialog::info(int documentId) const {
    const auto found = std::find_if(infos_.begin(), infos_.end(),
                                    [documentId](auto* info) { return info->getId() == documentId; });
    return found != infos_.end() ? *found : nullptr;
}

// An unknown or disabled kind changes neither the selection nor the panel. The loop runs even
// then, and brings the checked state of all tiles back in line with selectedId_.
void QTDocumentTypeSelectorDialog::onDynamicButtonClicked(int documentId) {
    BaseDocumentCreationInfo* const selected = info(documentId);
    if (selected && selected->enabled())
        selectedId_ = documentId;
    for (std::size_t i = 0; i < tiles_.size(); ++i) {
        const bool isSelected = infos_[i]->getId() == selectedId_;
        tiles_[i]->setChecked(isSelected);
        // The Tab key only reaches the selected tile, and the arrow keys reach the others.
        tiles_[i]->setFocusPolicy(isSelected ? Qt::StrongFocus : Qt::ClickFocus);
    }
    if (selected && selected->enabled())
        showRightPanel(selected);
}

// Null before the first selection, after the panel was deleted, since QPointer then clears itself,
// and when the widget made for the kind is of another class. Callers have to check for it.
BaseRightPanelWidget* QTDocumentTypeSelectorDialog::rightPanel() const {
    return qobject_cast<BaseRightPanelWidget*>(panel_.data());
}

void QTDocumentTypeSelectorDialog::storePanelSettings() const {
    if (const BaseRightPanelWidget* const panel = rightPanel())
        panel->updateDocumentCreationInfo();
}

// The old settings must be stored first, while panel_ still points to the old panel, because
// setWidget deletes that panel at the end. This also holds when the selected tile is clicked
// again: the new panel is filled from the info object that the old one has just updated.
void QTDocumentTypeSelectorDialog::showRightPanel(BaseDocumentCreationInfo* info) {
    storePanelSettings();
    auto* const frame = new QWidget;
    panel_ = info->createRightPanelWidget(frame);
    auto* const column = new QVBoxLayout(frame);
    column->setContentsMargins(0, 0, 16, 0);
    // The layout makes frame the parent of the panel, so both are deleted together.
    column->addWidget(panel_);
    column->addStretch();
    if (BaseRightPanelWidget* const panel = rightPanel()) {
        panel->setDocumentCreationInfo(info);
        panel->loadFromDocumentCreationInfo();
    }
    // This also deletes the panel that was shown before.
    panelArea_->setWidget(frame);
}

void QTDocumentTypeSelectorDialog::showPictures() {
    for (std::size_t i = 0; i < tiles_.size(); ++i) {
        tiles_[i]
            ->findChild<QLabel*>("ButtonImageLabel")
            ->setPixmap(picture(infos_[i]->getIconResource(), pictureSize));
        auto* const badge = tiles_[i]->findChild<QLabel*>("BottomLeftBadge");
        if (!badge)
            continue;
        badge->setPixmap(picture(infos_[i]->getSubIconResource(), badgeSize));
        // Places the badge in the lower left corner of the picture area: 96 - 24 = 72 from the
        // top, 24 wide and high.
        badge->setGeometry(0, pictureSize - badgeSize, badgeSize, badgeSize);
    }
}

// Runs once in the constructor and again at each refresh of the user interface, so that the style
// sheet and the pictures fit the current theme.
void QTDocumentTypeSelectorDialog::dress() {
    setStyleSheet(QTStyleSheetMgr::compile(Resources::documentTypeSelectorStyle()->asHString(),
                                           "DocumentTypeSelector"));
    showPictures();
}

// The button and a double-click on a tile both end here, so the settings on display are stored in
// either case.
void QTDocumentTypeSelectorDialog::accept() {
    storePanelSettings();
    QTFrameWindow::accept();
}

// The selection is cleared before the base class ends the dialog, so anyone notified of the end
// already gets -1. The settings on display are not stored.
void QTDocumentTypeSelectorDialog::reject() {
    selectedId_ = -1;
    QTFrameWindow::reject();
}

void QTDocumentTypeSelectorDialog::showEvent(QShowEvent* event) {
    QTFrameWindow::showEvent(event);
    raise();
    activateWindow();
    Q_EMIT dialogShown();
}

// A filter on the application object sees the events of all widgets, not just those of the tiles.
// The flag turns on the check for clicks outside in eventFilter.
void QTDocumentTypeSelectorDialog::installClickOutsideFilter() {
    filterInstalled_ = true;
    qApp->installEventFilter(this);
}

bool QTDocumentTypeSelectorDialog::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonDblClick) {
        const auto tile = std::find(tiles_.begin(), tiles_.end(), watched);
        const bool isLeft = static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton;
        // A double-click on a tile selects its kind and accepts at once. Disabled tiles and other
        // mouse buttons fall through to the code below. Returning true keeps the event from the
        // tile, whose dialog has just been accepted.
        if (tile != tiles_.end() && (*tile)->isEnabled() && isLeft) {
            onDynamicButtonClicked(infos_[std::size_t(tile - tiles_.begin())]->getId());
            accept();
            return true;
        }
    }
    const bool isPress = filterInstalled_ && event->type() == QEvent::MouseButtonPress;
    // Qt also sends mouse presses to window objects that are no widgets. For these the cast gives
    // null, and they are ignored.
    auto* const widget = isPress ? qobject_cast<QWidget*>(watched) : nullptr;
    // Questions that appear over this dialog are its children.
    const QWidget* owner = widget;
    while (owner && owner != this)
        owner = owner->parentWidget();
    // While a popup such as the list of a combo box is open, a press is left to it and doesn't
    // cancel the dialog.
    const bool outside = widget && !owner && isVisible() && !QApplication::activePopupWidget();
    if (!outside)
        return QTFrameWindow::eventFilter(watched, event);
    // Must come before the question for the modal widget, so that the answer concerns other
    // dialogs and not this one.
    reject();
    // The click only closes this dialog. But if it was made in another dialog, such as the list of recovered
    // designs, that dialog gets it too.
    return !QApplication::activeModalWidget();
}

}  // namespace Ku
