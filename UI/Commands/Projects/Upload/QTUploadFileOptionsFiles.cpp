/*
 * Keeps the dialog's table of files and checks whether its files can go up together. Each accepted
 * path is classified, stored in `listed` under its path and given a row, and the path in the name
 * cell leads from the row back to the entry. `readRows` builds a fresh list in the order of the
 * rows, so a position in that list is also a row number as long as nothing is sorted in between.
 * Adding files, removing one and choosing a top assembly all end in `UpdateTable`, which adjusts
 * the height, picks an obvious top assembly and runs the checks. Their outcome reaches the user
 * through `showMessage`.
 */
#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/Imports.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QDirIterator>
#include <QtCore/QPropertyAnimation>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QRadioButton>
#include <QtWidgets/QStyle>
#include <QtWidgets/QTableWidget>

namespace Ku {

namespace {

using Commands::localizedQString;
using Commands::localizedString;
using Commands::Resources;
using Kind = UploadFileKind;

// The name cell holds the file's path under this role. Rows move when the table is sorted, so the
// path, not the row number, identifies a file.
constexpr int pathRole = Qt::UserRole;
// Applies to each dropped folder with its subfolders, not to the table as a whole.
constexpr std::size_t mostFilesOfAFolder = 1000;

/// Ascending lists the largest file first.
class QTableWidgetItemBytes : public QTableWidgetItem {
public:
    explicit QTableWidgetItemBytes(std::uint64_t bytes)
        : QTableWidgetItem(Ks::toQString(sizeText(bytes))), bytes_(bytes) {}
    // Compares the byte counts, since as text "10" would come before "9". The comparison is
    // reversed: 2000 bytes count as less than 500, so they come first in ascending order.
    bool operator<(const QTableWidgetItem& other) const override {
        const auto* const size = dynamic_cast<const QTableWidgetItemBytes*>(&other);
        return size ? bytes_ > size->bytes_ : QTableWidgetItem::operator<(other);
    }

private:
    const std::uint64_t bytes_;
};

/// Without hidden files and links. False when there are too many.
bool collectFolderFiles(const QString& folder, FileDialog::Filenames& paths) {
    // Without `QDir::Hidden` the iterator leaves out hidden files. The loop stops at 1001 paths,
    // which is enough to know that the limit is passed, while exactly 1000 are still accepted.
    // After a false result `paths` holds an arbitrary part of the folder and must not be used.
    QDirIterator files(folder, QDir::Files | QDir::Readable | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (files.hasNext() && paths.size() <= mostFilesOfAFolder)
        paths.push_back(files.next().toStdWString());
    return paths.size() <= mostFilesOfAFolder;
}

QIcon iconOf(const Ks::ImageResource* image) {
    return Icons::fromFile(Ks::toQString(image->localPath().string()));
}

/// What becomes of a design: only some formats can be translated.
QTableWidgetItem* outcomeOf(const UploadFile& file) {
    // The item has no owner until the caller hands it to the table with `setItem`.
    auto* const item = new QTableWidgetItem;
    if (file.kind == Kind::native || Ks::CloudService::canConvert(Ks::ToHString(file.fileType))) {
        item->setIcon(iconOf(file.isConfiguredDesign ? Resources::ConfiguredFileImage()
                                                     : Resources::VeltraFileImage()));
        item->setToolTip(
            localizedQString("UploadFolderIconTooltip", "This file will be translated into a Veltra Design"));
    } else {
        item->setIcon(Theme::get()->picture("information", 16));
        item->setToolTip(
            localizedQString("UploadNotTranslatedTooltip",
                             "Files of this kind can't be translated. It will be stored as it is."));
    }
    return item;
}

// Parts and assemblies of other formats count here, native designs and accompanying files don't.
bool isForeignDesign(const UploadFile& file) {
    return file.kind != Kind::other && file.kind != Kind::native;
}

bool isAssembly(const UploadFile& file) {
    return file.kind == Kind::assembly;
}

// Without a current hub the answer is no, just as for a personal one.
bool canCreateConfiguredDesigns() {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    return Ks::Utility::isConfigurationsEnabled() && hub && hub->type() != Ks::CloudBrowser::Tenant::personal;
}

// The style has to be applied again, because Qt doesn't notice that a property used in a style
// sheet has changed. Null is accepted, since `showMessage` passes it when no widget is marked.
void markError(QWidget* widget, bool isError) {
    if (!widget || widget->property("error").toBool() == isError)
        return;
    widget->setProperty("error", isError);
    widget->style()->unpolish(widget);
    widget->style()->polish(widget);
    widget->update();
}

}  // namespace

// ---- the table

void QTUploadFileOptions::dragDrop(const FileDialog::Filenames& pathList) {
    // With sorting on, setting an item can move its row at once, and the next cells that
    // `addFileRow` fills would land in another file's row. `sortTable` turns it on again.
    filesTable->setSortingEnabled(false);
    for (const Ks::IString& path : pathList)
        QFileInfo(Ks::toQString(path)).isDir() ? addFolder(path) : addFile(path);
    sortTable();
    UpdateTable();
    getQWidget()->setFocus();
}

void QTUploadFileOptions::addFile(const Ks::IString& path) {
    // A file that can't be uploaded is skipped without a message. `emplace` reports false for a
    // path that is listed already, so dropping a file twice gives one row. `removeRow` and
    // `readRows` rely on this match of one row to one entry.
    const UploadFile file = setup.types.classifyFile(path);
    if (setup.types.isUploadable(file) && listed.emplace(Ks::toQString(file.filePath), file).second)
        addFileRow(file);
}

void QTUploadFileOptions::addFolder(const Ks::IString& path) {
    // The cleaned name is for the messages. The search uses the real path.
    const Ks::IString shown = Ks::Strings::sanitizeName(path);
    FileDialog::Filenames paths;
    // Tests the whole path, ignoring case, so a folder inside a package is refused as well, for
    // example "Box.LPDF/parts". A folder is taken completely or not at all: one with 1001 files
    // adds none of them.
    if (Ks::toQString(path).contains(".lpdf", Qt::CaseInsensitive))
        MessageBox::warning(localizedString(
            "UploadFolderIsPackage", "The folder is a package and can not be uploaded: \n %1%.", shown));
    else if (!collectFolderFiles(Ks::toQString(path), paths))
        MessageBox::warning(localizedString(
            "UploadFolderTooLarge", "%1% holds more than %2% files. Add the folders inside it one by one.",
            shown, mostFilesOfAFolder));
    else
        std::ranges::for_each(paths, [this](const Ks::IString& each) { addFile(each); });
}

// Expects that the file is in `listed` already and that sorting is off, so that `row` stays valid
// to the end.
void QTUploadFileOptions::addFileRow(const UploadFile& file) {
    const int row = filesTable->rowCount();
    const QString path = Ks::toQString(file.filePath);
    filesTable->insertRow(row);
    // With one blank, assemblies sort before all else.
    filesTable->setItem(row, topColumn, new QTableWidgetItem(isAssembly(file) ? " " : "  "));
    // Radio buttons with the same parent exclude each other, and the table makes its viewport the
    // parent of its cell widgets. So at most one assembly is chosen at a time. Other rows have no
    // button, and `topChoice` returns null for them.
    if (isAssembly(file)) {
        auto* const choice = new QRadioButton;
        choice->setObjectName("top " + Ks::toQString(file.fileName));
        choice->setAccessibleName(Ks::toQString(file.fileName));
        connect(choice, &QRadioButton::clicked, this, &QTUploadFileOptions::UpdateTable);
        filesTable->setCellWidget(row, topColumn, choice);
    }

    auto* const name = new QTableWidgetItem(Ks::toQString(file.displayName));
    const QString warning = warningAbout(file);
    name->setData(pathRole, path);
    // The tag makes Qt treat the tooltip as rich text. The path is escaped, because a name may
    // contain characters such as "&", while the warning already consists of markup.
    name->setToolTip("<qt>" + path.toHtmlEscaped() + (warning.isEmpty() ? "" : "<br><br>" + warning));
    if (!warning.isEmpty())
        name->setIcon(iconOf(Resources::cdWarningImage()));
    filesTable->setItem(row, nameColumn, name);
    filesTable->setItem(row, typeColumn, new QTableWidgetItem(Ks::toQString(file.fileType).toUpper()));
    // A new version gets no outcome symbol, nor does a file whose type isn't listed. The cell
    // still receives an empty item.
    const bool isDesign = !setup.types.reImport && setup.types.isListed(file);
    filesTable->setItem(row, iconColumn, isDesign ? outcomeOf(file) : new QTableWidgetItem);
    filesTable->setItem(row, sizeColumn, new QTableWidgetItemBytes(file.size));

    auto* const remove = new QPushButton(Icons::named("close"), {});
    remove->setObjectName("removeButton");
    remove->setFlat(true);
    // Push buttons in a dialog are auto-default, so without this the Enter key could remove a
    // file.
    remove->setAutoDefault(false);
    remove->setAccessibleName(localizedQString("UploadFileOptionsRemove", "Remove") + " " + name->text());
    // Captures the path, since the row number may be different by the time of the click.
    connect(remove, &QPushButton::clicked, this, [this, path] { removeRow(path); });
    filesTable->setCellWidget(row, removeColumn, remove);
}

/// Why the file can't be uploaded, as rich text.
QString QTUploadFileOptions::warningAbout(const UploadFile& file) const {
    // An empty text means that there is no warning, and `addFileRow` then sets no icon. The cases
    // below go from the general obstacle to the particular one: a new version rules out configured
    // designs whatever the hub, and the need for an update matters only where the hub would take
    // them.
    if (!file.isConfiguredDesign)
        return {};
    if (setup.types.reImport && Ks::Utility::isVersionRebrandingEnabled())
        return localizedQString(
            "cdReImportWarningTooltip_ccy",
            "<b>Cannot Use Configured Design</b><br>Cannot import Configured Designs as new changes of "
            "existing "
            "designs.</br><br></br><br>Select a Standard Design to import as a new change.</br>");
    if (setup.types.reImport)
        return localizedQString(
            "cdReImportWarningTooltip",
            "<b>Cannot Use Configured Design</b><br>Cannot import Configured Designs as new versions of "
            "existing "
            "designs.</br><br></br><br>Select a Standard Design to import as a new version.</br>");
    if (!canCreateConfiguredDesigns())
        return localizedQString(
            "cdPersonalHubWarningTooltip",
            "<b>Cannot Upload Configured Design</b><br>Cannot upload Configured Designs to Single-User "
            "Storage.</br><br></br><br>Move your projects from Single-User Storage to a Veltra Team to "
            "upload "
            "Configured Designs and access configurations capabilities.</br>");
    if (!needsApplicationUpdate(file))
        return {};
    return localizedQString(
        "cdOldPIMSchemaTooltip",
        "<b>Veltra update required</b><br/><br/>Cannot upload this Configured Design until you update "
        "Veltra.<br/><br/>In the upper-right corner of Veltra, expand the Help menu, Check For Updates, and "
        "retry "
        "the upload once Veltra is up-to-date");
}

void QTUploadFileOptions::removeRow(const QString& path) {
    // Paths are unique in the table, so at most one row matches, and it does no harm that the loop
    // steps over the row that moves up after a removal.
    for (int row = 0; row < filesTable->rowCount(); ++row) {
        if (filesTable->item(row, nameColumn)->data(pathRole) == path)
            filesTable->removeRow(row);
    }
    // The entry has to go too, or `UpdateTable` would still count the file and dropping it again
    // would have no effect.
    listed.erase(path);
    UpdateTable();
}

// The result is ordered by the top column, then name, type and size. Assemblies come first, and of
// two files with the same name and type the larger one leads.
void QTUploadFileOptions::sortTable() {
    // Equal rows keep their order, so the last column decides first.
    for (const Column column : {sizeColumn, typeColumn, nameColumn, topColumn})
        filesTable->sortItems(column);
    // From here on the user can sort by clicking a header. Section -1 removes the arrow, since no
    // single column describes the order just made.
    filesTable->setSortingEnabled(true);
    filesTable->horizontalHeader()->setSortIndicator(-1, Qt::AscendingOrder);
}

QRadioButton* QTUploadFileOptions::topChoice(int row) const {
    return qobject_cast<QRadioButton*>(filesTable->cellWidget(row, topColumn));
}

UploadFiles QTUploadFileOptions::readRows() const {
    UploadFiles files;
    for (int row = 0; row < filesTable->rowCount(); ++row) {
        // Works on a copy, so `listed` keeps the kinds from the classification and unchecking the
        // parts-only checkbox brings the assemblies back. `at` throws if a row has no entry.
        UploadFile& file =
            files.emplace_back(listed.at(filesTable->item(row, nameColumn)->data(pathRole).toString()));
        // `isAssembly` must be tested first, because other rows have no radio button to ask.
        if (!isPartsOnly())
            file.isTopLevel = isAssembly(file) && topChoice(row)->isChecked();
        else if (UploadFileTypes::isPartOrAssemblyType(file.fileType))
            file.kind = Kind::part;
    }
    return files;
}

UploadFiles QTUploadFileOptions::getUploadFiles() const {
    UploadFiles files = readRows();
    // Project files travel with their assembly.
    if (std::ranges::count(files, L"zam", &UploadFile::fileType) > 0) {
        for (UploadFile& file : files)
            file.kind = file.fileType == L"zpj" ? Kind::part : file.kind;
    }
    return files;
}

void QTUploadFileOptions::UpdateTable() {
    constexpr int heightWithTable = 743;
    // Changes the height just when the table appears or disappears, so a second batch of files
    // doesn't start another animation.
    if (fileTableFrame->isHidden() != listed.empty()) {
        fileTableFrame->setHidden(listed.empty());
        animateToHeight(listed.empty() ? 0 : heightWithTable);
    }
    hasNonDestructivePart = std::ranges::any_of(listed, [](const auto& entry) {
        return entry.second.fileType == L"zpt" || entry.second.fileType == L"sldprt";
    });
    updateUploadButton();
    updateIdentificationMessage();
    if (geometryAnimation->state() != QAbstractAnimation::Running)
        updateHubOnboardingWidget();
}

// ---- the top assembly

bool QTUploadFileOptions::isPartsOnly() const {
    return !partsOnlyCheckbox->isHidden() && partsOnlyCheckbox->isChecked();
}

void QTUploadFileOptions::updateIdentificationMessage() {
    // The order matters: the choice and the checkbox both influence what `readRows` returns, so
    // the list for the checks is read after them.
    autoSelectTopLevelAssembly();
    updatePartsOnlyCheckbox();
    const UploadFiles files = readRows();
    // The column appears from two assemblies on. With parts only, assemblies are read as parts, so
    // it is hidden then too.
    filesTable->setColumnHidden(topColumn, std::ranges::count_if(files, isAssembly) < 2);
    // `validateFiles` has shown the problem already, and a message from here would replace it.
    if (!validateFiles())
        return;
    const auto top = std::ranges::find_if(files, &UploadFile::isTopLevel);
    if (top == files.end() || files.size() < 2)
        return showMessage({});
    QString text =
        localizedQString("QTUploadFileOptionsUploadedAs", "Assembly {0} will be uploaded as a Veltra Design");
    if (!Ks::CloudService::canConvert(Ks::ToHString(top->fileType)))
        text += localizedQString("QTUploadFileOptionsNotTranslated",
                                 ", but not translated: it is stored as it is");
    showMessage(text.replace("{0}", Ks::toQString(top->fileName)));
}

void QTUploadFileOptions::autoSelectTopLevelAssembly() {
    const UploadFiles files = readRows();
    // A choice that exists is kept, so adding more files doesn't override the user.
    const auto row =
        std::ranges::any_of(files, &UploadFile::isTopLevel) ? std::nullopt : obviousTopLevel(files);
    // `setChecked` doesn't emit `clicked`, the signal that the rows connect to `UpdateTable`. With
    // `toggled` this call would start the update again from within itself.
    if (QRadioButton* const choice = row ? topChoice(*row) : nullptr)
        choice->setChecked(true);
}

void QTUploadFileOptions::updatePartsOnlyCheckbox() {
    QStringList types;
    // Parts-only reading changes just the kinds of part or assembly types, and those are
    // recognized by extension first. So the checkbox's own state doesn't affect whether it is
    // shown.
    for (const UploadFile& file : readRows()) {
        if (UploadFileTypes::isPartOrAssemblyType(file.fileType))
            types << "." + Ks::toQString(file.fileType).toUpper();
        else if (isAssembly(file))
            return partsOnlyCheckbox->hide();
    }
    types.removeDuplicates();
    partsOnlyCheckbox->setText(
        localizedQString("QTUploadFileOptionsPartsOnly", "{0} files are not assembly files")
            .replace("{0}", types.join('/')));
    // A single file raises no question about how files belong together.
    partsOnlyCheckbox->setHidden(types.isEmpty() || listed.size() == 1);
}

// ---- the checks

bool QTUploadFileOptions::validateFiles() {
    const UploadFiles files = readRows();
    // In parts-only mode the kinds are already those of parts, so the question for a top-level
    // assembly below doesn't arise for these files.
    const bool hasTop = std::ranges::any_of(files, &UploadFile::isTopLevel);
    // A part that is kept as it came is a part of its assembly all the same.
    const auto parts = std::ranges::count_if(files, [](const auto& file) {
        return isForeignDesign(file) && UploadFileTypes::isPartType(file.fileType);
    });
    // Further assemblies don't satisfy this check: a top assembly with a sub-assembly but no part
    // file still gets the request. The drag zone is marked because the cure is to add files.
    if (hasTop && parts == 0) {
        showMessage(localizedQString("QTUploadFileOptionsSelectSub",
                                     "Please select required reference parts and sub-assemblies"),
                    dragZoneFrame);
        return false;
    }
    QString problem;
    if (!hasTop && std::ranges::count_if(files, isAssembly) > 1)
        problem = localizedQString("QTUploadFileOptionsIdentify", "Identify one top-level assembly file");
    else if (setup.types.reImport && !hasTop && parts > 1)
        problem = localizedQString("QTUploadFileOptionsIdentify1P", "Identify one part file");
    // Stores the text found and tells whether there is one, which lets the checks be chained.
    const auto finds = [&problem](const QString& found) { return !(problem = found).isEmpty(); };
    // The chain ends at the first problem. Since `markRed` colours rows and scrolls, a check that
    // runs after a problem has been found would highlight files that the message doesn't mean.
    const bool fails = !problem.isEmpty() || finds(checkDifferentFileType(files)) ||
                       finds(checkPackagesAndNameLength(files, hasTop)) || finds(checkSingleDesign(files)) ||
                       finds(checkInvalidCharacters(files));
    if (fails)
        showMessage(problem, fileTableFrame);
    return !fails;
}

QString QTUploadFileOptions::checkDifferentFileType(const UploadFiles& files) const {
    const Ks::IString& wanted = setup.types.rootFileExtension;
    const auto fits = [&](const UploadFile& file) {
        return Ks::Strings::equalIgnoringCase(file.fileType, wanted);
    };
    // Without a wanted extension every type fits. Otherwise a single deviating file is enough to
    // refuse the selection, while a difference in case, as between "zpt" and "ZPT", is accepted.
    if (wanted.empty() || std::ranges::all_of(files, fits))
        return {};
    return localizedQString(
        "DifferentFileType",
        "The selected file type is different than the original. Please use the %1% file type.",
        Ks::toQString(wanted).toUpper().toStdWString());
}

QString QTUploadFileOptions::checkPackagesAndNameLength(const UploadFiles& files, bool hasTop) {
    // When the extension is prescribed, neither the package check nor the length check takes
    // place.
    if (!setup.types.rootFileExtension.empty())
        return {};
    for (const UploadFile& file : files) {
        if (QFileInfo(Ks::toQString(file.filePath)).isDir())
            return localizedQString("UploadFilenameIsPackage",
                                    "The following is a package and can not be uploaded:") +
                   Ks::toQString(file.fileName);
    }
    // Checks the names that become names of designs: native files, the top assembly, and without a
    // top assembly every foreign design. With A as the top and B as its part, a long name is
    // reported for A but not for B.
    const bool tooLong = markRed(files, [hasTop](const UploadFile& file) {
        const bool namesADesign =
            file.kind == Kind::native || (isForeignDesign(file) && (!hasTop || file.isTopLevel));
        return namesADesign && Ks::LoquoUtilities::maxUploadFileNameLengthEncoded(file.fileName);
    });
    return tooLong ? localizedQString("UploadFilenameTooLong", "The following file name(s) are too long")
                   : QString();
}

QString QTUploadFileOptions::checkSingleDesign(const UploadFiles& files) const {
    // A new version can come from one design. Two native files are too many, and so is one native
    // file beside a foreign part or assembly. Several foreign files without a native one pass
    // here, since `validateFiles` deals with them.
    const auto natives = std::ranges::count(files, Kind::native, &UploadFile::kind);
    const bool several = natives > 1 || (natives == 1 && std::ranges::any_of(files, isForeignDesign));
    return setup.types.reImport && several
               ? localizedQString("MultipleDesignsOnReimport", "Please select a single design.")
               : QString();
}

QString QTUploadFileOptions::checkInvalidCharacters(const UploadFiles& files) {
    // Applies to files of every kind, unlike the length check.
    const bool invalid = markRed(files, [](const UploadFile& file) {
        return Ks::CloudBrowser::SystemForbiddenChars::check(file.fileName);
    });
    return invalid ? localizedQString("UploadFileHasInvalidDiskCharacters",
                                      "The highlighted files have invalid characters and cannot be uploaded, "
                                      "please rename them")
                   : QString();
}

bool QTUploadFileOptions::markRed(const UploadFiles& files,
                                  const std::function<bool(const UploadFile&)>& isWrong) {
    // All are found first: a changed item may move its row.
    std::vector<QTableWidgetItem*> names;
    // Counts along with `files`, so the list must come from `readRows` and the table must not have
    // been sorted since.
    int row = 0;
    for (const UploadFile& file : files) {
        if (isWrong(file))
            names.push_back(filesTable->item(row, nameColumn));
        ++row;
    }
    for (QTableWidgetItem* name : names)
        name->setForeground(Theme::get()->color("error"));
    // The user has to see which ones are meant.
    if (!names.empty())
        filesTable->scrollToItem(names.front());
    return !names.empty();
}

void QTUploadFileOptions::showMessage(const QString& text, QWidget* widget) {
    tableHeaderLabel->setText(text);
    tableHeaderLabel->setHidden(text.isEmpty());
    markError(tableHeaderLabel, widget != nullptr);
    // `errorWidget` remembers the one widget that is marked besides the label. If the same widget
    // is marked again, its mark stays, which saves applying the style twice. A null `widget`
    // clears the old mark and sets none.
    if (errorWidget != widget)
        markError(errorWidget, false);
    markError(errorWidget = widget, true);
}

}  // namespace Ku
