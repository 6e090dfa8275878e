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

std::tm localTime(std::uint64_t timeUTC) {
    const auto seconds = std::time_t(timeUTC / 1000);
    std::tm parts{};
    ::localtime_r(&seconds, &parts);
    return parts;
}

/// The person's own way to write dates, where it is installed.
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

QPixmap picture(const Ks::ImageSetResource* images) {
    return QPixmap(ToolbarFramework::Utility::convertIconThemePath(imageSetResourcePath(images)));
}

}  // namespace

// Rows.

bool QTFolderBrowser::insertItem(const QString& id, const QString& name, std::uint64_t time,
                                 const QString& folderId, int& row, const QIcon* icon) {
    if (!m_folderTable || m_folderTable->columnCount() == 0)
        return false;
    const QSignalBlocker table(m_folderTable), selection(m_folderTable->selectionModel());
    if (QTableWidgetItem* known = findItemById(id)) {
        row = known->row();
        known->setText(name);
        m_folderTable->item(row, 1)->setText(uiTime(time));
        m_folderTable->item(row, 1)->setData(folderItemTimeRole(), qulonglong(time));
        return true;
    }

    const bool isFolder = !folderId.isEmpty();
    auto* nameCell = new QTSortableItem(
        this,
        icon ? *icon
             : QFileIconProvider().icon(isFolder ? QFileIconProvider::Folder : QFileIconProvider::File),
        name, 0);
    auto* timeCell = new QTSortableItem(this, uiTime(time), 0);
    for (QTableWidgetItem* cell : {nameCell, timeCell}) {
        cell->setFlags(cell->flags() & ~Qt::ItemIsEditable);
        cell->setData(folderItemIsFolderRole(), isFolder);
    }
    if (isFolder)
        nameCell->setData(folderNodeIdRole(), folderId);
    nameCell->setData(folderItemIdRole(), id);
    timeCell->setData(folderItemTimeRole(), qulonglong(time));

    row = m_folderTable->rowCount();
    m_folderTable->insertRow(row);
    m_folderTable->setItem(row, 0, nameCell);
    m_folderTable->setItem(row, 1, timeCell);
    m_rowsById.insert(id, nameCell);
    return true;
}

void QTFolderBrowser::removeFolderRows() {
    if (!m_folderTable)
        return;
    const QSignalBlocker table(m_folderTable), selection(m_folderTable->selectionModel());
    m_folderTable->setRowCount(0);
    m_newFolderRow = -1;
}

void QTFolderBrowser::cleanFolderTable(const QString& message) {
    if (!m_folderTable)
        return;
    m_bShowingMessage = true;
    removeFolderRows();
    m_messageLabel->setText(message);
    m_tryAgainButton->hide();
    // The text has the keyboard until there are rows again.
    const bool hadFocus = m_folderTable->hasFocus();
    m_folderStack->setCurrentIndex(1);
    if (hadFocus)
        m_messageLabel->setFocus();
}

void QTFolderBrowser::onSortFolderList() {
    if (!m_folderTable)
        return;
    const auto order = sortAscending ? Qt::AscendingOrder : Qt::DescendingOrder;
    const QTableWidgetItem* pending = justCreatingFolder() ? m_folderTable->item(m_newFolderRow, 0) : nullptr;
    m_folderTable->horizontalHeader()->setSortIndicatorShown(true);
    m_folderTable->horizontalHeader()->setSortIndicator(sortColumn, order);
    m_folderTable->sortItems(sortColumn, order);
    if (pending)
        m_newFolderRow = pending->row();
    if (m_activeProjectId == localFile) {
        for (auto& [row, name] : m_localRowPaths)
            name = m_folderTable->item(row, 0)->text().toStdWString();
    }
    scrollToSelectedItem(m_folderTable);
}

void QTFolderBrowser::on_sortingHeader_sectionClicked(int i) {
    if (i == sortColumn)
        sortAscending = !sortAscending;
    sortColumn = i;
    sort();
}

void QTFolderBrowser::updateFolderTableLabels() {
    QHeaderView* header = m_folderTable->horizontalHeader();
    header->setDefaultAlignment(Qt::AlignLeft);
    m_folderTable->setColumnCount(2);
    m_folderTable->setHorizontalHeaderLabels(
        {localizedQString("dlgSaveFileOptions_Name", "Name"),
         localizedQString("dlgSaveFileOptions_LastModified", "Last Updated")});
    header->setSectionResizeMode(0, QHeaderView::Stretch);
    header->setSectionResizeMode(1, QHeaderView::ResizeToContents);
    header->setResizeContentsPrecision(30);  // rows: all times are about as long
}

void QTFolderBrowser::adjustFolderTableForSamples() {
    m_folderTable->setColumnHidden(1, m_bSamplesSelected);
    m_folderTable->horizontalHeader()->setVisible(!m_bSamplesSelected);
}

// Times and people.

QString QTFolderBrowser::uiTime(std::uint64_t timeUTC) {
    if (timeUTC == 0)
        return {};
    const std::tm parts = localTime(timeUTC);
    // Making a stream takes longer than using it, and a folder may have thousands of rows.
    static std::wostringstream text = [] {
        std::wostringstream stream;
        stream.imbue(userLocale());
        return stream;
    }();
    text.str({});
    text << std::put_time(&parts, L"%x, %X");
    return Ks::toQString(text.str());
}

QString QTFolderBrowser::relativeTime(std::uint64_t timeUTC) {
    if (timeUTC == 0)
        return {};
    const auto now = std::uint64_t(Ks::Store::now());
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
    if (minutes >= 24 * 60)
        return {};
    return localTime(timeUTC).tm_yday == localTime(now).tm_yday
               ? localizedQString("DATEToday", " today")
               : localizedQString("DATEYesterday", " yesterday");
}

void QTFolderBrowser::fillUserName(QString name, int row, size_t timeUTC) {
    if (!m_folderTable || !m_folderTable->item(row, 1))
        return;
    // Most rows of a folder say the same.
    static QString knownName, knownTime, tooltip;
    const QString time = relativeTime(timeUTC);
    if (tooltip.isEmpty() || name != knownName || time != knownTime) {
        knownName = name;
        knownTime = time;
        // Tooltips read names as rich text, if they look like it.
        const QString text =
            Ks::toQString(localizedString("qtfolderbrowser_lastModifiedBy", "Last modified%1% by %2%",
                                          time.toStdWString(), name.toHtmlEscaped().toStdWString()));
        tooltip = "<span>" + text + "</span>";
    }
    for (const int column : {0, 1})
        m_folderTable->item(row, column)->setToolTip(tooltip);
}

void QTFolderBrowser::addUserDisplayName(const Ks::HString& userId, const QString& name) {
    const tbb::spin_rw_mutex::scoped_lock lock(m_userNamesMutex, true);
    m_userDisplayNames[userId] = name;
}

QString QTFolderBrowser::getUserDisplayName(const Ks::HString& userId) const {
    const tbb::spin_rw_mutex::scoped_lock lock(m_userNamesMutex, false);
    const auto found = m_userDisplayNames.find(userId);
    return found == m_userDisplayNames.end() ? QString() : found->second;
}

// Kinds of files.

Ks::IString QTFolderBrowser::iconPathForFile(const std::shared_ptr<File>& file) const {
    using Image = Ks::ImageResource* (*)();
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
    const Ks::HString type = file->mimeType();
    const auto found = images.find(type);
    Image image = found == images.end() ? Resources::MissingFileImage : found->second;
    if (image == Resources::VeltraFileImage && type != "application/vnd.varnholt.vcam" &&
        file->subType() == Ks::CloudFileUtility::ConfiguredDesignSubType)
        image = Resources::ConfiguredFileImage;
    return Ks::ToIString(image()->localPath());
}

bool QTFolderBrowser::checkisAddInFile(const Ks::IString& extension) const {
    return extension.size() > 1 &&
           (Ks::DocumentMgr::get()->documentType(Ks::ToHString(extension.substr(1))) ||
            Ks::TranslatorFileRecognizer().translator(L"file" + extension));
}

// Texts and pictures on widgets.

QIcon QTFolderBrowser::folderIcon() {
    const QString path = QString::fromStdString(Resources::FolderImage()->localPath().string());
    return Icons::fromFile(path);
}

QLayout* QTFolderBrowser::buildTitle() {
    m_titleLayout = new QHBoxLayout;
    m_titleLabel = new QLabel(windowTitle(), this);
    m_titleLabel->setObjectName("titleLabel");
    m_titleLabel->setTextFormat(Qt::PlainText);
    m_titleLabel->setProperty("look", "title");
    m_closeButton = addButton(m_titleLayout, "CloseButton", {});
    m_closeButton->setFlat(true);
    m_closeButton->setFocusPolicy(Qt::NoFocus);
    m_closeButton->setAccessibleName(localizedQString("CDEWebViewerClose", "Close"));
    m_closeButton->setIcon(Icons::named("close"));
    m_titleLayout->insertWidget(0, m_titleLabel, 1);
    return m_titleLayout;
}

QPushButton* QTFolderBrowser::addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text) {
    auto* button = new QPushButton(Ks::toQString(text), this);
    button->setObjectName(objectName);
    button->setAutoDefault(false);
    row->addWidget(button);
    return button;
}

void QTFolderBrowser::setIcon(QPushButton* button, const Ks::ImageSetResource* images) {
    if (!button)
        return;
    withTheme(button, [button, images] {
        const QPixmap pixmap = picture(images);
        if (pixmap.isNull())
            return;
        button->setIcon(pixmap);
        button->setIconSize(pixmap.size());
    });
}

void QTFolderBrowser::setLabelIcon(ElideLabel* label, const Ks::ImageSetResource* images) {
    const QPixmap pixmap = picture(images);
    if (label && !pixmap.isNull())
        label->setPixmap(pixmap);
}

}  // namespace Ku
