/*
 * Fills, clears and sorts the two-column table of names and times, and makes the texts, icons and
 * small widgets around it. insertItem() stores raw times and ids in item roles, and TimeCell turns
 * a time into text when the view asks for it. New rows go to the end, so their final place comes
 * from a later sort by sortColumn and sortAscending. Times are milliseconds in UTC, with 0 for
 * unknown, and become local time only for display. Several helpers keep static caches without
 * locks, so they must be called from one thread.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/QLabelAutoElided.h"

#include <QtCore/QSignalBlocker>
#include <QtWidgets/QFileIconProvider>
#include <QtWidgets/QHeaderView>

#include <ctime>
#include <iomanip>
#include <sstream>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;
using Commands::localizedString;
using Commands::Resources;

namespace {

// Drops the milliseconds: 1999 becomes second 1. localtime_r writes into the caller's struct, so
// two results can be held at once, as relativeTime() needs.
std::tm localTime(std::uint64_t timeUTC) {
    const auto seconds = std::time_t(timeUTC / 1000);
    std::tm parts{};
    ::localtime_r(&seconds, &parts);
    return parts;
}

/// Returns the user's locale for dates. If it isn't installed, returns the classic one.
const std::locale& userLocale() {
    static const std::locale locale = [] {
        try {
            return std::locale("");
        } catch (const std::runtime_error&) {
            return std::locale::classic();
        }
    }();
    return locale;
}

QString uiTime(std::uint64_t timeUTC) {
    if (timeUTC == 0)
        return {};
    const std::tm parts = localTime(timeUTC);
    // The stream is reused, because creating one takes longer than using it, and a folder may have thousands
    // of rows.
    static std::wostringstream text = [] {
        std::wostringstream stream;
        stream.imbue(userLocale());
        return stream;
    }();
    // Empties the reused stream; otherwise each text would be appended to the ones before it.
    text.str({});
    text << std::put_time(&parts, L"%x, %X");
    return Ks::toQString(text.str());
}

/// The cell with the time of the last change. It makes the text only when it is shown, since most rows of a
/// large folder aren't visible.
class TimeCell : public QTSortableItem {
public:
    using QTSortableItem::QTSortableItem;
    // Only the display text is computed. The raw number stays available under
    // folderItemTimeRole(), and a time of 0 shows as an empty cell.
    QVariant data(int role) const override {
        return role == Qt::DisplayRole ? uiTime(QTSortableItem::data(folderItemTimeRole()).toULongLong())
                                       : QTSortableItem::data(role);
    }
};

}  // namespace

// ---- rows

int QTFolderBrowser::insertItem(const QString& id, const QString& name, std::uint64_t time,
                                const QString& folderId, const QIcon& icon) {
    // Both objects send signals of their own, so both are blocked; otherwise filling the table
    // could run the handlers for selection and cell changes.
    const QSignalBlocker table(m_folderTable), selection(m_folderTable->selectionModel());
    if (QTableWidgetItem* known = findItemById(id)) {
        known->setText(name);
        m_folderTable->item(known->row(), 1)->setData(folderItemTimeRole(), qulonglong(time));
        return known->row();
    }

    const bool isFolder = !folderId.isEmpty();
    auto* nameCell = new QTSortableItem(this, icon, name, 0);
    // Declared with the base type, because the braced list in the loop below needs elements of one
    // type.
    QTSortableItem* timeCell = new TimeCell(this, {}, 0);
    for (QTableWidgetItem* cell : {nameCell, timeCell}) {
        cell->setFlags(cell->flags() & ~Qt::ItemIsEditable);
        cell->setData(folderItemIsFolderRole(), isFolder);
    }
    if (isFolder)
        nameCell->setData(folderNodeIdRole(), folderId);
    nameCell->setData(folderItemIdRole(), id);
    timeCell->setData(folderItemTimeRole(), qulonglong(time));

    const int row = m_folderTable->rowCount();
    m_folderTable->insertRow(row);
    // From here the table owns the cells and deletes them along with their row.
    m_folderTable->setItem(row, 0, nameCell);
    m_folderTable->setItem(row, 1, timeCell);
    m_rowsById.insert(id, nameCell);
    return row;
}

void QTFolderBrowser::removeFolderRows() {
    if (!m_folderTable)
        return;
    const QSignalBlocker table(m_folderTable), selection(m_folderTable->selectionModel());
    m_folderTable->setRowCount(0);
}

// Replaces the rows with a message. The text is also set as the accessible name of the frame,
// since the frame, not the label, can receive the focus.
void QTFolderBrowser::cleanFolderTable(const QString& message) {
    if (!m_folderTable)
        return;
    removeFolderRows();
    m_messageLabel->setText(message);
    QWidget* const frame = m_messageLabel->parentWidget();
    frame->setAccessibleName(message);
    m_tryAgainButton->hide();
    // If the table had the focus, the message gets it.
    const bool hadFocus = m_folderTable->hasFocus();
    m_folderStack->setCurrentIndex(1);
    if (hadFocus)
        frame->setFocus();
}

void QTFolderBrowser::onSortFolderList() {
    if (!m_folderTable)
        return;
    const auto order = sortAscending ? Qt::AscendingOrder : Qt::DescendingOrder;
    m_folderTable->horizontalHeader()->setSortIndicatorShown(true);
    m_folderTable->horizontalHeader()->setSortIndicator(sortColumn, order);
    m_folderTable->sortItems(sortColumn, order);
    // Sorting can move the selected row out of view.
    scrollToSelectedItem();
}

// A second click on the same column reverses the order, while another column keeps the current
// direction. From column 0 ascending, a click on 1 sorts it ascending, and another click on 1
// sorts it descending.
void QTFolderBrowser::on_sortingHeader_sectionClicked(int i) {
    if (i == sortColumn)
        sortAscending = !sortAscending;
    sortColumn = i;
    sort();
}

void QTFolderBrowser::updateFolderTableLabels() {
    QHeaderView* header = m_folderTable->horizontalHeader();
    header->setDefaultAlignment(Qt::AlignLeft);
    // The columns must exist before their labels and resize modes are set, since both refer to
    // sections by index.
    m_folderTable->setColumnCount(2);
    m_folderTable->setHorizontalHeaderLabels(
        {localizedQString("dlgSaveFileOptions_Name", "Name"),
         localizedQString("dlgSaveFileOptions_LastModified", "Last Updated")});
    header->setSectionResizeMode(0, QHeaderView::Stretch);
    header->setSectionResizeMode(1, QHeaderView::ResizeToContents);
    header->setResizeContentsPrecision(30);  // rows; all times have about the same length
}

// ---- times and people

QString QTFolderBrowser::relativeTime(std::uint64_t timeUTC) {
    if (timeUTC == 0)
        return {};
    const auto now = std::uint64_t(Ks::Store::now());
    // The subtraction is unsigned, so a time ahead of this clock would wrap to a huge age. It
    // counts as 0 seconds and shows as now.
    const std::uint64_t seconds = now > timeUTC ? (now - timeUTC) / 1000 : 0, minutes = seconds / 60;
    if (seconds == 0)
        return localizedQString("Now", " now");
    const auto ago = [](const char* key, const char* english, std::uint64_t number) {
        return localizedQString(key, english).replace("%1%", QString::number(number));
    };
    if (seconds < 60)
        return seconds == 1 ? ago("ONESecondAgo", " %1% second ago", seconds)
                            : ago("NUMBERSecondsAgo", " %1% seconds ago", seconds);
    if (minutes < 60)
        return minutes == 1 ? ago("ONEMinuteAgo", " %1% minute ago", minutes)
                            : ago("NUMBERMinutesAgo", " %1% minutes ago", minutes);
    // From 1440 minutes on there is no relative text. Ages from 60 to 1439 minutes go on to the
    // comparison of days.
    if (minutes >= 24 * 60)
        return {};
    // Less than a day has passed, so a different local day is taken as yesterday. Testing for
    // inequality also works over New Year, when the day number falls from 364 or 365 to 0.
    return localTime(timeUTC).tm_yday == localTime(now).tm_yday
               ? localizedQString("DATEToday", " today")
               : localizedQString("DATEYesterday", " yesterday");
}

// Sets the same tooltip on both cells of an existing row. With no relative time the text is "Last
// modified by" and the name, without a double space.
void QTFolderBrowser::fillUserName(const QString& name, int row, std::uint64_t timeUTC) {
    // The last text is reused, because it is the same for most rows of a folder.
    static QString knownName, knownTime, tooltip;
    const QString time = relativeTime(timeUTC);
    // The test for an empty tooltip covers the first call: an empty name and an empty time would
    // match the initial values, and no text would be made.
    if (tooltip.isEmpty() || name != knownName || time != knownTime) {
        knownName = name;
        knownTime = time;
        // The name is escaped, because a tooltip with tags is shown as rich text.
        const QString text =
            Ks::toQString(localizedString("qtfolderbrowser_lastModifiedBy", "Last modified%1% by %2%",
                                          time.toStdWString(), name.toHtmlEscaped().toStdWString()));
        // The tag makes Qt treat the text as rich text, so escaped characters in the name, such as
        // an ampersand, are displayed in their normal form.
        tooltip = "<span>" + text + "</span>";
    }
    for (const int column : {0, 1})
        m_folderTable->item(row, column)->setToolTip(tooltip);
}

// ---- kinds of files

Ks::IString QTFolderBrowser::iconPathForFile(const File& file) {
    using Image = Ks::ImageResource* (*)();
    // Holds functions rather than images, so only the chosen image is requested. The keys are
    // views of literals, which live as long as the program.
    static const std::map<std::string_view, Image> images = {
        {"application/vnd.varnholt.veltra", Resources::VeltraFileImage},
        {"application/vnd.varnholt.v3d", Resources::VeltraFileImage},
        {"application/vnd.varnholt.vcam", Resources::VeltraFileImage},
        {"application/image", Resources::ImageFileImage},
        {"application/vnd.varnholt.vsim", Resources::SimFileImage},
        {"application/pdf", Resources::PDFFileImage},
        {"application/xls", Resources::ExcelFileImage},
        {"application/doc", Resources::WordFileImage},
        {"application/vnd.varnholt.veltradoc", Resources::DrawingFileImage},
        {"application/vnd.varnholt.veltradrawingtemplate", Resources::DrawingTemplateFileImage},
        {"application/vnd.varnholt.veltrabrd", Resources::PCBFileImage},
        {"application/vnd.varnholt.vbrd", Resources::PCBFileImage},
        {"application/vnd.varnholt.veltrasch", Resources::SchematicFileImage},
        {"application/vnd.varnholt.vsch", Resources::SchematicFileImage},
        {"application/vnd.varnholt.veltraprj", Resources::ElectronicDesignFileImage},
        {"application/vnd.varnholt.vprj", Resources::ElectronicDesignFileImage},
        {"application/vnd.varnholt.veltralbr", Resources::ECADLibraryFileImage},
        {"application/vnd.varnholt.vlbr", Resources::ECADLibraryFileImage},
    };
    const Ks::HString type = file.mimeType();
    // The type must match exactly; anything else gets MissingFileImage.
    const auto found = images.find(type);
    Image image = found == images.end() ? Resources::MissingFileImage : found->second;
    // Three types share VeltraFileImage, but vcam is excluded here. A v3d file with the configured
    // subtype gets ConfiguredFileImage, while a vcam file with that subtype keeps VeltraFileImage.
    if (image == Resources::VeltraFileImage && type != "application/vnd.varnholt.vcam" &&
        file.subType() == Ks::CloudFileUtility::ConfiguredDesignSubType)
        image = Resources::ConfiguredFileImage;
    return Ks::ToIString(image()->localPath());
}

// ---- texts and pictures on widgets

QIcon QTFolderBrowser::folderIcon() {
    const QString path = QString::fromStdString(Resources::FolderImage()->localPath().string());
    return Icons::fromFile(path);
}

// The returned row has no parent yet, so the caller must install it in a layout or widget. The
// label and button already belong to the dialog.
QLayout* QTFolderBrowser::buildTitle() {
    auto* row = new QHBoxLayout;
    m_titleLabel = new QLabel(windowTitle(), this);
    m_titleLabel->setObjectName("titleLabel");
    // Without this, a title that contains tags would be shown as rich text.
    m_titleLabel->setTextFormat(Qt::PlainText);
    m_titleLabel->setProperty("look", "title");
    auto* close = addButton(row, "CloseButton", {});
    close->setFlat(true);
    // Keeps the button out of the Tab order, and a click on it doesn't take the focus from another
    // widget.
    close->setFocusPolicy(Qt::NoFocus);
    close->setAccessibleName(localizedQString("CDEWebViewerClose", "Close"));
    close->setIcon(Icons::named("close"));
    // addButton() has already put the button in the row, so the label is inserted before it. Its
    // stretch of 1 takes the free width and pushes the button to the far end.
    row->insertWidget(0, m_titleLabel, 1);
    return row;
}

QPushButton* QTFolderBrowser::addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text) {
    auto* button = new QPushButton(Ks::toQString(text), this);
    button->setObjectName(objectName);
    // Buttons in a dialog are auto-default unless told otherwise, and Enter could then press one
    // of them.
    button->setAutoDefault(false);
    row->addWidget(button);
    return button;
}

QPixmap QTFolderBrowser::picture(const Ks::ImageSetResource* images) {
    return QPixmap(ToolbarFramework::Utility::convertIconThemePath(imageSetResourcePath(images)));
}

}  // namespace Ku
