/*
 * Shows the files chosen for upload in a sortable table and keeps their data. `add` sends each
 * path to `addFile`, which classifies, stores and shows it, or to `addFolder`, which searches the
 * disk, passes the files on to `addFile` and reports what is left out. `files_` holds the data by
 * path, and the name cell of each row holds that path, so rows can move freely. `files` joins both
 * again with the chosen top-level file. `changed` tells listeners that they should ask for the
 * files anew.
 */
#include "UI/Commands/Projects/Upload/UploadFilesTable.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Projects/Upload/UploadChecks.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QFileInfo>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QRadioButton>

#include <fstream>

namespace Ku {

namespace {

using Commands::localizedQString;
using Commands::localizedString;
using Commands::Resources;
using Kind = UploadFileKind;

constexpr int pathRole = Qt::UserRole;
// `filesIn` stops once it has one file more than this, so `addFolder` can tell 1000 files, which
// are accepted, from too many.
constexpr std::size_t mostFilesOfAFolder = 1000;

/// Compares in reverse, so that the ascending order begins with the largest file.
class QTableWidgetItemBytes : public QTableWidgetItem {
public:
    explicit QTableWidgetItemBytes(std::uint64_t bytes)
        : QTableWidgetItem(Ks::toQString(sizeText(bytes))), bytes_(bytes) {}
    bool operator<(const QTableWidgetItem& other) const override {
        const auto* const size = dynamic_cast<const QTableWidgetItemBytes*>(&other);
        // Compares the numbers, since as text "9 kB" would come after "10 MB".
        return size ? bytes_ > size->bytes_ : QTableWidgetItem::operator<(other);
    }

private:
    const std::uint64_t bytes_;
};

struct FolderFiles {
    std::vector<std::filesystem::path> files;
    /// What can't be uploaded, as the user is told: files whose names aren't in UTF-8, as on old disks, files
    /// and folders that he may not read, links that lead to no file, and pipes, sockets and devices. A link
    /// to a folder could lead in a circle.
    std::vector<Ks::IString> unnamed, unreadable, links, devices;
};

// Tries to open the entry instead of looking at its permissions. Opening a pipe could wait for a
// writer, so `filesIn` sorts out devices before calling this.
bool canBeRead(const std::filesystem::directory_entry& entry) {
    std::error_code error;
    if (!entry.is_directory(error))
        return bool(std::ifstream(entry.path()));
    std::filesystem::directory_iterator(entry.path(), error);
    return !error;
}

/// Finds the files of a folder and its subfolders, without hidden files. Stops after the first file that is
/// too many.
FolderFiles filesIn(const std::filesystem::path& folder) {
    namespace fs = std::filesystem;
    FolderFiles found;
    std::error_code error;
    // If the folder can't be opened, the iterator is at its end at once, and the error puts the
    // folder into `unreadable` after the loop.
    fs::recursive_directory_iterator each(folder, error);
    for (; !error && each != fs::end(each) && found.files.size() <= mostFilesOfAFolder;
         each.increment(error)) {
        const fs::path& path = each->path();
        std::error_code ignored;
        const bool isFolder = each->is_directory(ignored);
        // The order of the checks matters, since links and devices must be sorted out before
        // `canBeRead` opens anything. `is_regular_file` follows links, so a link to a file is
        // treated like a file. A path that changes on its way to `IString` and back isn't in
        // UTF-8; its name is shown as Latin-1, where each byte is a character. A readable folder
        // enters no list, because the iterator goes into it by itself.
        if (path.filename().native().starts_with('.'))
            each.disable_recursion_pending();
        else if (each->is_symlink(ignored) && !each->is_regular_file(ignored))
            found.links.push_back(Ks::ToIString(path));
        else if (each->is_other(ignored))
            found.devices.push_back(Ks::ToIString(path));
        else if (!canBeRead(*each)) {
            found.unreadable.push_back(Ks::ToIString(path));
            // Otherwise the next step would try to open an unreadable folder, fail and end the
            // whole search.
            each.disable_recursion_pending();
        } else if (!isFolder && Ks::toPath(Ks::ToIString(path)) != path)
            found.unnamed.push_back(Ks::ToIString(path.parent_path()) + L"/" +
                                    QString::fromLatin1(path.filename().native()).toStdWString());
        else if (!isFolder)
            found.files.push_back(path);
    }
    if (error)
        found.unreadable.push_back(Ks::ToIString(folder));
    return found;
}

Ks::IString listed(const std::vector<Ks::IString>& files) {
    constexpr std::size_t mostTold = 10;
    Ks::IString names;
    // Each name begins with a line break, so the list can follow the colon of a message directly.
    // Of 12 files, 10 are named and "…" stands for the rest.
    for (std::size_t i = 0; i < std::min(files.size(), mostTold); ++i)
        names += L"\n" + Ks::Strings::sanitizeName(files[i]);
    return names + (files.size() > mostTold ? L"\n…" : L"");
}

/// Shows an error, so that a script fails if something is left out.
void tellWhatIsLeftOut(const FolderFiles& found) {
    QStringList reasons;
    if (!found.unnamed.empty())
        reasons << (found.unnamed.size() == 1
                        ? localizedQString("UploadNameUnreadable",
                                           "A file is left out, since its name has characters in an outdated "
                                           "form. Rename it, then add it again:%1%",
                                           listed(found.unnamed))
                        : localizedQString("UploadNamesUnreadable",
                                           "%1% files are left out, since their names have characters in an "
                                           "outdated form. Rename them, then add them again:%2%",
                                           found.unnamed.size(), listed(found.unnamed)));
    if (!found.unreadable.empty())
        reasons << localizedQString("UploadFilesUnreadable",
                                    "These files and folders are left out, since you have no permission "
                                    "to read them:%1%",
                                    listed(found.unreadable));
    if (!found.links.empty())
        reasons << localizedQString("UploadLinksLeftOut",
                                    "These links are left out, since they lead to no file. If one leads to a "
                                    "folder that you need, add that folder:%1%",
                                    listed(found.links));
    if (!found.devices.empty())
        reasons << localizedQString("UploadDevicesLeftOut",
                                    "These are left out, since they are pipes, sockets or devices and not "
                                    "files:%1%",
                                    listed(found.devices));
    if (!reasons.empty())
        MessageBox::error(reasons.join("\n\n").toStdWString());
}

/// Tells why nothing of a folder is added. A script fails with this reason, since it can't see the message.
void refuseFolder(const Ks::IString& reason) {
    MessageBox::warning(Ks::Strings::sanitizeName(reason));
    Ks::TextCommandMgr::get()->fail(reason);
}

QIcon iconOf(const Ks::ImageResource* image) {
    return Icons::fromFile(Ks::toQString(image->localPath().string()));
}

}  // namespace

UploadFilesTable::UploadFilesTable(const UploadFileTypes& types)
    : QTableWidget(0, int(columns)),
      types_(types),
      designIcon_(iconOf(Resources::VeltraFileImage())),
      configuredDesignIcon_(iconOf(Resources::ConfiguredFileImage())),
      storedAsItIsIcon_(Theme::get()->picture("information", 16)) {
    setObjectName("filesTable");
    setSelectionMode(QAbstractItemView::NoSelection);
    setEditTriggers(QAbstractItemView::NoEditTriggers);
    setTabKeyNavigation(false);
    setShowGrid(false);
    setWordWrap(false);
    verticalHeader()->hide();
    // Entry i describes column i, so the order must follow the `Column` values. The name column
    // has the width 0 because it stretches over the remaining space.
    const struct {
        const char *key, *text;
        int width;
    } headers[] = {{"UploadFileOptionsTop", "Top", 56},    {"UploadFileOptionsName", "Name", 0},
                   {"UploadFileOptionsType", "Type", 104}, {"UploadFileOptionsIcon", "   ", 32},
                   {"UploadFileOptionsSize", "Size", 80},  {"UploadFileOptionsRemove", "Remove", 88}};
    QHeaderView* const header = horizontalHeader();
    header->setObjectName("sortingHeader");
    for (int i = 0; i < columns; ++i) {
        auto* const item = new QTableWidgetItem(localizedQString(headers[i].key, headers[i].text));
        item->setTextAlignment(Qt::AlignVCenter |
                               (i == topColumn || i == removeColumn ? Qt::AlignHCenter : Qt::AlignLeft));
        setHorizontalHeaderItem(i, item);
        header->setSectionResizeMode(i, i == nameColumn ? QHeaderView::Stretch : QHeaderView::Fixed);
        header->resizeSection(i, headers[i].width);
    }
}

void UploadFilesTable::add(const FileDialog::Filenames& paths) {
    // With sorting on, the table could move a new row as soon as one of its cells is set, and the
    // next cells would land in another row. `sortRows` turns it on again.
    setSortingEnabled(false);
    for (const Ks::IString& path : paths)
        QFileInfo(Ks::toQString(path)).isDir() ? addFolder(path) : addFile(path);
    sortRows();
    Q_EMIT changed();
}

void UploadFilesTable::addFile(const Ks::IString& path, const Ks::IString& subfolders) {
    UploadFile file = types_.classifyFile(path);
    file.subfolders = subfolders;
    // A refused file isn't stored, and a path that is already stored gets no second row.
    if (types_.isUploadable(file) && files_.emplace(Ks::toQString(file.filePath), file).second)
        addRow(file);
}

void UploadFilesTable::addFolder(const Ks::IString& path) {
    // Without a "/" at the end, which would hide the folder's own name.
    const std::filesystem::path folder = (Ks::toPath(path) / "").lexically_normal().parent_path();
    const FolderFiles found = filesIn(folder);
    if (Ks::toQString(path).contains(".lpdf", Qt::CaseInsensitive))
        refuseFolder(localizedString("UploadFolderIsPackage",
                                     "The folder is a package and can not be uploaded: \n %1%.", path));
    else if (found.files.size() > mostFilesOfAFolder)
        refuseFolder(localizedString("UploadFolderTooLarge",
                                     "%1% holds more than %2% files. Add the folders inside it one by one.",
                                     path, mostFilesOfAFolder));
    else {
        // In the folder "/disk/arm", the file "/disk/arm/left/a.prt" gets the subfolders
        // "arm/left". They include the added folder's own name, by which `filesOfAssembly` can
        // keep the files of different folders apart.
        for (const std::filesystem::path& file : found.files)
            addFile(Ks::ToIString(file),
                    Ks::ToIString(file.parent_path().lexically_relative(folder.parent_path())));
        tellWhatIsLeftOut(found);
    }
}

void UploadFilesTable::addRow(const UploadFile& file) {
    // The new row is the last one and keeps this number while its cells are set, since `add` has
    // turned sorting off.
    const int row = rowCount();
    const QString path = Ks::toQString(file.filePath);
    insertRow(row);
    // The text is only used for sorting: assemblies have one blank, so they come before all other files.
    setItem(row, topColumn, new QTableWidgetItem(file.kind == Kind::assembly ? " " : "  "));
    if (file.kind == Kind::assembly) {
        auto* const choice = new QRadioButton;
        choice->setObjectName("top " + Ks::toQString(file.fileName));
        choice->setAccessibleName(Ks::toQString(file.fileName));
        connect(choice, &QRadioButton::clicked, this, &UploadFilesTable::changed);
        setCellWidget(row, topColumn, choice);
    }

    auto* const name = new QTableWidgetItem(Ks::toQString(file.displayName));
    const QString warning = whyRefused(file, types_);
    name->setData(pathRole, path);
    // The tooltip is rich text, so "&" or "<" in a path must be escaped to be shown as they are.
    name->setToolTip("<qt>" + path.toHtmlEscaped() + (warning.isEmpty() ? "" : "<br><br>" + warning));
    if (!warning.isEmpty())
        name->setIcon(iconOf(Resources::cdWarningImage()));
    setItem(row, nameColumn, name);
    setItem(row, typeColumn, new QTableWidgetItem(Ks::toQString(file.fileType).toUpper()));
    // The icon cell stays empty for a new version, and for a type that is accepted just through
    // "*".
    const bool isDesign = !types_.reImport && types_.isListed(file);
    setItem(row, iconColumn, isDesign ? outcomeOf(file) : new QTableWidgetItem);
    // Must be set last: `addVisibleButtons` takes the size cell as the sign that a row is
    // complete, and the button needs the path from the name cell.
    setItem(row, sizeColumn, new QTableWidgetItemBytes(file.size));
}

/// Returns a cell that tells the user whether the file will be translated or stored as it is.
QTableWidgetItem* UploadFilesTable::outcomeOf(const UploadFile& file) const {
    auto* const item = new QTableWidgetItem;
    if (file.kind == Kind::native || Ks::CloudService::canConvert(Ks::ToHString(file.fileType))) {
        item->setIcon(file.isConfiguredDesign ? configuredDesignIcon_ : designIcon_);
        item->setToolTip(
            localizedQString("UploadFolderIconTooltip", "This file will be translated into a Veltra Design"));
    } else {
        item->setIcon(storedAsItIsIcon_);
        item->setToolTip(
            localizedQString("UploadNotTranslatedTooltip",
                             "Files of this kind can't be translated. It will be stored as it is."));
    }
    return item;
}

// Qt calls this when the layout of the view changes, and `scrollContentsBy` when it scrolls, so
// rows get their buttons as they come into view.
void UploadFilesTable::updateGeometries() {
    QTableWidget::updateGeometries();
    addVisibleButtons();
}

void UploadFilesTable::scrollContentsBy(int dx, int dy) {
    QTableWidget::scrollContentsBy(dx, dy);
    addVisibleButtons();
}

/// Adds the buttons of the visible rows only, since those of a thousand rows would keep the window waiting.
void UploadFilesTable::addVisibleButtons() {
    // `rowAt` returns -1 below the last row, so if the rows don't fill the view, the loop goes on
    // to the last one. In an empty table it would run from 0 to -1, so it does nothing.
    const int end = rowAt(viewport()->height() - 1);
    for (int row = std::max(0, rowAt(0)); row <= (end < 0 ? rowCount() - 1 : end); ++row) {
        // Skips a new row that has no items yet.
        if (item(row, sizeColumn) && !cellWidget(row, removeColumn))
            addRemoveButton(row);
    }
}

void UploadFilesTable::addRemoveButton(int row) {
    auto* const remove = new QPushButton(Icons::named("close"), {});
    remove->setObjectName("removeButton");
    remove->setFlat(true);
    // In a dialog, the Enter key could otherwise press this button and remove a file.
    remove->setAutoDefault(false);
    remove->setAccessibleName(localizedQString("UploadFileOptionsRemove", "Remove") + " " +
                              item(row, nameColumn)->text());
    // Captures the path and not the row, whose number may have changed through sorting or removals
    // by the time of the click.
    connect(remove, &QPushButton::clicked, this, [this, path = pathIn(row)] {
        for (int each = 0; each < rowCount(); ++each) {
            if (pathIn(each) == path)
                removeRow(each);
        }
        // The row and its entry must both be gone before `changed` is emitted, so that a listener
        // that calls `files` finds them in agreement.
        files_.erase(path);
        Q_EMIT changed();
    });
    setCellWidget(row, removeColumn, remove);
}

QString UploadFilesTable::pathIn(int row) const {
    return item(row, nameColumn)->data(pathRole).toString();
}

// Puts assemblies first, then orders by name and type, with the largest file first among equals.
void UploadFilesTable::sortRows() {
    // Sorting keeps the order of equal rows, so the column that is sorted last is the most important one.
    for (const Column column : {sizeColumn, typeColumn, nameColumn, topColumn})
        sortItems(column);
    setSortingEnabled(true);
    // Shows no arrow in the header, since the order comes from four columns and not from one.
    horizontalHeader()->setSortIndicator(-1, Qt::AscendingOrder);
}

QRadioButton* UploadFilesTable::topChoice(int row) const {
    // Gives null for a row without a radio button, which means a file that is no assembly.
    return qobject_cast<QRadioButton*>(cellWidget(row, topColumn));
}

// Does nothing if the row is no assembly. `setChecked` doesn't emit `clicked`, so `changed` isn't
// emitted either.
void UploadFilesTable::chooseTop(int row) {
    if (QRadioButton* const choice = topChoice(row))
        choice->setChecked(true);
}

UploadFiles UploadFilesTable::files() const {
    UploadFiles files;
    // The result follows the order of the rows, so an index from `obviousTopLevel` suits
    // `chooseTop` as long as no row is moved or removed in between. `at` throws if a row's path
    // isn't in `files_`.
    for (int row = 0; row < rowCount(); ++row) {
        UploadFile& file = files.emplace_back(files_.at(pathIn(row)));
        file.isTopLevel = topChoice(row) && topChoice(row)->isChecked();
    }
    return files;
}

void UploadFilesTable::markRed(const std::set<Ks::IString>& paths) {
    const QVariant red = QBrush(Theme::get()->color("error"));
    // Finds all items before changing any, since a change may move the rows.
    std::vector<QTableWidgetItem*> names, others;
    for (int row = 0; row < rowCount(); ++row)
        (paths.contains(pathIn(row).toStdWString()) ? names : others).push_back(item(row, nameColumn));
    for (QTableWidgetItem* name : names)
        name->setData(Qt::ForegroundRole, red);
    // The empty value takes back the red of an earlier call, so the name gets its usual colour
    // again.
    for (QTableWidgetItem* other : others)
        other->setData(Qt::ForegroundRole, {});
    // Scrolls to the first one, so that the user sees which files are meant.
    if (!names.empty())
        scrollToItem(names.front());
}

}  // namespace Ku
