/*
 * Runs the save dialog, in which a name, a file type and a place in the cloud, on the local disk
 * or in both are chosen. The constructor fills the fields from the question, and the handlers then
 * keep the places, the types and the name in step with each other. The checks of the name and the
 * folders decide about the warnings and the Save button, and save() repeats them before it closes
 * the dialog. Some choices are kept in variables of this file or in option groups, so that the
 * next dialog can begin with them.
 */
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDateTime>

#include <climits>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;
using Commands::localizedString;
using Intent = SaveDialogSubdialogIntent;

namespace {

/// The property of the name field that contains the proposed name, until the user presses Save.
constexpr char proposal[] = "proposal";
// Compares the text itself, so a proposal that was changed and then typed again counts as
// proposed. After save() has removed the property, no text does, and the name is checked like an
// entered one.
bool isNameProposed(const QLineEdit& field) {
    return field.property(proposal).isValid() && field.property(proposal) == field.text();
}

/// The index of the last export's file type.
int lastExportTypeIndex = 0;

// The state of the check box for replacing all instances, stored when a dialog that has it is
// destroyed. It lives in memory only and doesn't survive a restart.
bool lastReplaceAll = false;

// Changes the same option that updateExportAsConfiguredDesigns() reads to preset its check box, so
// the preference and the export dialog share one remembered choice.
const Preference configuredComponents{
    Preference::saving, "exportConfiguredComponents", "Export configured components as configured designs",
    [] {
        using Options = Ks::DConfigOptionGroup;
        auto& choice = Options::get()->exportConfiguredCompsAsConfiguredDesigns;
        return Preference::checkBox(choice() == Options::configuredDesignChoice, [&choice](bool configured) {
            choice(configured ? Options::configuredDesignChoice : 0);
        });
    }};

/// Characters that file names can't contain on some systems.
constexpr const char* forbiddenInFiles = "\\/<>|\":?*";

// Replaces characters one by one, so the length stays the same: "a/b:c" becomes "a_b_c".
QString asFileName(QString name) {
    for (const char* c = forbiddenInFiles; *c; ++c)
        name.replace(*c, '_');
    return name;
}

// Counted in Unicode code points, not in the units of QString. A character outside the basic
// plane, such as an emoji, takes two units there but counts once here and in nameProblem().
constexpr int longestName = 100;

/// Cuts off what the dialog would refuse. Names of files are limited in bytes, too.
QString shortened(const QString& name, bool forFile) {
    // Bytes that are left free for the extension that getLocalSavePath() adds. Where NAME_MAX is
    // 255, the name itself can have 247 bytes.
    constexpr int longestEnding = 8;
    // Cutting whole code points can't split a surrogate pair, which would leave a broken character
    // at the end.
    QList<uint> characters = name.toUcs4();
    const auto text = [&] {
        return QString::fromUcs4(reinterpret_cast<const char32_t*>(characters.data()), characters.size());
    };
    characters.resize(std::min<qsizetype>(characters.size(), longestName));
    // 100 characters of three bytes each need 300 bytes in UTF-8. With a limit of 247 bytes, the
    // loop removes characters until 82 are left, which need 246.
    while (forFile && text().toUtf8().size() > NAME_MAX - longestEnding)
        characters.removeLast();
    return text();
}

/// True for exports, pictures and files of other programs.
bool isFileOfOthers(const SaveQuestion& question) {
    return question.cloud.assetType == Ks::ToIString(Ks::nonCadAssetType);
}

// The limit in bytes applies as soon as a local save is offered, even if it isn't chosen yet,
// since the proposal isn't shortened again when the user ticks that box. Only files of other
// programs get their forbidden characters replaced here. In a design's name they stay, and
// nameProblem() reports them if the design is saved locally.
QString proposalFor(const SaveQuestion& question, const Ks::IString& name) {
    const QString text = shortened(Ks::toQString(name), question.local.intent != Intent::notOffered);
    return isFileOfOthers(question) ? asFileName(text) : text;
}

/// Returns the name for a design if the user enters none.
QString nameFromTime() {
    // The clock is read once, so that date and time belong together even around midnight.
    const QDateTime now = QDateTime::currentDateTime();
    const QLocale locale;
    const QString name = locale.toString(now.date(), QLocale::ShortFormat) + "_" +
                         locale.toString(now.time(), QLocale::ShortFormat);
    // Short formats can contain characters that a file name can't: "3/5/24_2:07 PM" becomes
    // "3_5_24_2_07_PM".
    return asFileName(name.simplified().replace(' ', '_'));
}

// A place that is always used needs no check box. An optional one counts only if its box exists
// and is ticked.
bool isChosen(const SaveTarget& target, const QCheckBox* box) {
    return target.intent == Intent::always || (target.intent == Intent::optional && box && box->isChecked());
}

bool keepsPartNumber(const SaveQuestion& question) {
    return question.document &&
           Ks::CloudService::keepsPartNumber(*question.document, Ks::toPath(question.document->path()));
}

}  // namespace

// setupUI() is called here and not in the constructor, so it runs on a completely built object.
std::shared_ptr<QTSaveFileOptions> QTSaveFileOptions::create(SaveQuestion& question) {
    std::shared_ptr<QTSaveFileOptions> panel(new QTSaveFileOptions(question));
    panel->setAligment(centered);
    panel->setupUI();
    return panel;
}

QTSaveFileOptions::QTSaveFileOptions(SaveQuestion& question) : m_question(question) {
    setObjectName("dlgSaveFileOptions");
    setWindowModality(Qt::ApplicationModal);
    setTitle(Ks::toQString(question.title.empty() ? localizedString("QTSaveFileOptions_Save_1", "Save")
                                                  : question.title));
    build();
    // The callback has to know the dialog before askCallback() reports the first file type, since
    // it may answer by showing or hiding a status.
    if (question.callback)
        question.callback->setQTSaveFileOptions(this);

    proposeName(question.name);
    // getEditedName() returns the placeholder if the field is empty, so a design can be saved
    // without entering a name.
    if (!m_comboType)
        m_editName->setPlaceholderText(nameFromTime());
    // Has to come after proposeName(), because it also applies the preset kind of configuration
    // export, which may replace the proposed name.
    connectEvents();
    if (m_comboType)
        fillFileTypes();
    if (question.includeDrawings)
        updateIncludeDrawings();

    constexpr int narrowest = 750;
    setMinimumWidth(narrowest);
    // The stored text has to consist of four parts, and the third is the width: "40,60,900,500"
    // gives 900. A smaller width, another number of parts or a part that is no number leads to the
    // minimum of 750.
    const auto place = Ks::toQString(UIBaseOptionGroup::get()->SaveDialogUIWindowRect()).split(',');
    resize(std::max(narrowest, place.size() == 4 ? place[2].toInt() : 0), 0);
    setLocationExpanded(UIBaseOptionGroup::get()->showSaveDialogExpanded() && !isOffline());
    updateTargets();
    setCloudSaveEnabled(!isOffline());
    explainOffline();
    fitHeight();
    // The projects are only loaded if a cloud save is offered, so a dialog for local files alone
    // doesn't report a missing team.
    if (question.cloud.intent != Intent::notOffered && !initializeProjectList(true, false)) {
        appLog(Ks::LogType::error, "The save dialog found no team to save to");
        initializeAfterContentError();
    }
}

// Stores the choices here and not in accept(), so they are remembered even if the dialog was
// cancelled.
QTSaveFileOptions::~QTSaveFileOptions() {
    if (m_replaceAllInstancesCheck)
        lastReplaceAll = m_replaceAllInstancesCheck->isChecked();
    // A disabled button may show a state that the user couldn't choose, so that state isn't
    // remembered.
    if (m_IncludeDrawingsButton && m_IncludeDrawingsButton->isEnabled())
        changeIncludeDrawingsState(m_IncludeDrawingsButton->isChecked());
}

bool QTSaveFileOptions::lastReplaceAllInstances() {
    return lastReplaceAll;
}

void QTSaveFileOptions::resetLastExportTypeIndex() {
    // Selects the first type in the list, which fillFileTypes() also takes if the remembered index
    // is too large.
    lastExportTypeIndex = 0;
}

void QTSaveFileOptions::forgetChoices() {
    lastReplaceAll = false;
    changeIncludeDrawingsState(true);
}

void QTSaveFileOptions::connectEvents() {
    if (m_hideableUI)
        QTFolderBrowser::connectEvents();
    connect(m_saveButton, &QPushButton::clicked, this, &QTSaveFileOptions::save);
    connect(m_editName, &QLineEdit::returnPressed, this, [this] {
        if (getPath().empty())
            m_nameWithoutPlace = m_editName->text();
    });
    if (m_dontSaveButton)
        connect(m_dontSaveButton, &QPushButton::clicked, this, &QTSaveFileOptions::dontSave);
    if (m_comboType)
        connect(m_comboType, &QComboBox::currentTextChanged, this, &QTSaveFileOptions::fileTypeChanged);
    if (m_configExportType) {
        connect(m_configExportType, &QComboBox::currentIndexChanged, this,
                &QTSaveFileOptions::configIndexChanged);
        // The signal only reports later changes, so the entry that is selected at the start has to
        // be applied by hand.
        configIndexChanged(m_configExportType->currentIndex());
    }
    if (m_partNumberType) {
        connect(m_partNumberType, &QComboBox::currentIndexChanged, this,
                &QTSaveFileOptions::partNumberTypeChanged);
        // Begins with the user's last choice. Before the first choice, the default is a new part number if
        // out-of-date drawings can be copied too, or else the shared one.
        // A number that he has entered for a refused save stays unless he chooses another one.
        const int last =
            keepsPartNumber(m_question) ? 0 : UIBaseOptionGroup::get()->lastPartNumberTypeIndex();
        // The stored index is used only if the list has such an entry. Otherwise the flag itself
        // serves as the index, so false selects entry 0 and true selects entry 1.
        m_partNumberType->setCurrentIndex(last >= 0 && last < m_partNumberType->count()
                                              ? last
                                              : Ks::Utility::selworthCopyAndSaveOutdatedDrawingEnabled());
        // setCurrentIndex() sends no signal if the entry is already selected, and the number field
        // would then stay unfilled.
        partNumberTypeChanged(m_partNumberType->currentIndex());
    }
}

// ---- the places to save to

bool QTSaveFileOptions::isCloudSaveChosen() const {
    return isChosen(m_question.cloud, m_checkSaveIn);
}

bool QTSaveFileOptions::isLocalSaveChosen() const {
    return isChosen(m_question.local, m_checkLocalSave);
}

void QTSaveFileOptions::on_checkSaveIn_clicked() {
    // At least one place has to be chosen.
    if (!m_checkSaveIn->isChecked() && m_checkLocalSave)
        m_checkLocalSave->setChecked(true);
    updateTargets();
}

void QTSaveFileOptions::on_checkLocalSave_clicked() {
    // The cloud can only take over if its box is enabled. If it isn't, no place may be left, and
    // shouldEnableActionButton() then keeps Save disabled.
    if (!m_checkLocalSave->isChecked() && m_checkSaveIn && m_checkSaveIn->isEnabled())
        m_checkSaveIn->setChecked(true);
    updateTargets();
}

// Adapts the fields to the chosen places. Code that changes the two check boxes has to call this
// itself, since setChecked() doesn't send the clicked signal that the handlers wait for.
void QTSaveFileOptions::updateTargets() {
    const bool cloud = isCloudSaveChosen(), local = isLocalSaveChosen();
    if (m_pahSaveIn) {
        m_pahSaveIn->setEnabled(cloud);
        m_ExpandButton->setEnabled(cloud);
        if (!cloud)
            setLocationExpanded(false);
    }
    if (m_labelLocalSavePath) {
        m_labelLocalSavePath->setEnabled(local);
        m_BrowseLocalSave->setEnabled(local);
    }
    if (m_checkSaveIn && m_checkLocalSave && m_comboType) {
        // If only the project is chosen, the file has to be a design, provided that the list has that type.
        const int design = m_comboType->findText(".v3d", Qt::MatchContains | Qt::MatchCaseSensitive);
        const bool fixed = cloud && !local && design >= 0;
        if (fixed)
            m_comboType->setCurrentIndex(design);
        m_comboType->setEnabled(!fixed);
    }
    updateLabels();
}

void QTSaveFileOptions::setCloudSaveEnabled(bool enabled) {
    // With a single place there is nothing to switch to. Returning when nothing changes also ends
    // a circle: updateTargets() can select a file type, fileTypeChanged() then calls this method,
    // and this one calls updateTargets() again.
    if (!m_checkSaveIn || !m_checkLocalSave || m_checkSaveIn->isEnabled() == enabled)
        return;
    m_checkSaveIn->setEnabled(enabled);
    // The local save takes over, so that a place remains chosen. Enabling the cloud later doesn't
    // tick its box again.
    if (!enabled) {
        m_checkSaveIn->setChecked(false);
        m_checkLocalSave->setChecked(true);
    }
    updateTargets();
}

std::filesystem::path QTSaveFileOptions::getLocalSavePath() const {
    QString name = getEditedName();
    const QString extension = extensionOf(getFileType());
    // With the type "(*.v3z)", "gear" becomes "gear.v3z" and "gear.V3Z" stays as it is. Another
    // ending is kept as a part of the name, so "gear.v3" becomes "gear.v3.v3z".
    if (!extension.isEmpty() && !name.endsWith("." + extension, Qt::CaseInsensitive))
        name += "." + extension;
    return Ks::toPath(m_labelLocalSavePath->text().toStdWString()) / Ks::toPath(name.toStdWString());
}

void QTSaveFileOptions::on_BrowseLocalSave_clicked() {
    Ks::IString path = Ks::ToIString(getLocalSavePath().filename()), fileType = getFileType().toStdWString();
    QStringList types;
    // Joined with ";;" below, the entries have the same form as the filters that fillFileTypes()
    // splits, so both dialogs offer the same types.
    for (int i = 0; m_comboType && i < m_comboType->count(); ++i)
        types += m_comboType->itemText(i);
    if (!FileDialog::getFilenameForSave(
            types.join(";;").toStdWString(), path, m_labelLocalSavePath->text().toStdWString(),
            localizedString("dlgSaveFileOptions_Title", "Select Location"), &fileType))
        return;
    const std::filesystem::path file(Ks::toPath(path));
    // The dialog has only asked about a file that existed.
    std::error_code error;
    // mayWriteLocalFile() skips its question for this path. For a new file the path is cleared, so
    // the user is still asked if such a file appears before he saves.
    m_agreedPath = std::filesystem::exists(file, error) ? file : std::filesystem::path();
    if (m_comboType)
        m_comboType->setCurrentText(Ks::toQString(fileType));
    // Only the last ending is dropped, so "a.b.v3z" gives "a.b". getLocalSavePath() adds the
    // ending of the selected type again.
    m_editName->setText(Ks::toQString(Ks::ToIString(file.stem())));
    m_labelLocalSavePath->setText(Ks::toQString(Ks::ToIString(file.parent_path())));
    FileDialogUI::get()->lastDirectory(Ks::ToIString(file.parent_path()));
    // Sent by hand, so that the slot for this signal checks the name and the new folder.
    Q_EMIT m_labelLocalSavePath->textChanged();
}

void QTSaveFileOptions::on_labelLocalSavePath_textChanged() {
    on_editName_textChanged();
}

// ---- the name

Ks::IString QTSaveFileOptions::proposedName(const SaveQuestion& question) {
    // Gives the name that the dialog would start with, shortened and cleaned by the same rules,
    // without reading its fields.
    return proposalFor(question, question.name).toStdWString();
}

void QTSaveFileOptions::proposeName(const Ks::IString& name) {
    const QString text = proposalFor(m_question, name);
    // The property has to be set before the text. setText() leads to on_editName_textChanged(),
    // which would otherwise treat the proposal as an entered name and show its problems.
    m_editName->setProperty(proposal, text);
    m_editName->setText(text);
    m_editName->selectAll();
}

QString QTSaveFileOptions::getEditedName() const {
    // Only spaces at the end are removed, so "  gear  " becomes "  gear". If nothing is left, the
    // placeholder counts as the name.
    QString name = m_editName->text();
    while (!name.isEmpty() && name.back().isSpace())
        name.chop(1);
    return name.isEmpty() ? m_editName->placeholderText() : name;
}

// Returns the message for the first problem found, or an empty text. The rules for file names
// apply to designs only while a local save is chosen, so ticking that box can make an accepted
// name invalid. The question to the cloud store comes last and is skipped if an earlier check has
// failed.
QString QTSaveFileOptions::nameProblem() const {
    const QString name = getEditedName();
    if (name.toUcs4().size() > longestName)
        return localizedQString("SaveFileDialogErrMsg", "The maximum file name length is 100 characters.");
    // The limit is in bytes, and most letters of other alphabets need several.
    if (isLocalSaveChosen() && getLocalSavePath().filename().native().size() > NAME_MAX)
        return localizedQString("dlgSaveFileOptions_tooLong",
                                "This name is too long for a file. Choose a shorter one.");
    // Files of other programs follow the rules for files even if they only go to the cloud. For a
    // design that is saved only there, the set is empty and this check refuses nothing.
    const QString forbidden = isFileOfOthers(m_question) ? forbiddenInFiles
                              : isLocalSaveChosen()      ? "\\:*\"<>|/"
                                                         : "";
    const auto isForbidden = [&](QChar c) { return forbidden.contains(c); };
    if (std::ranges::any_of(name, isForbidden))
        return localizedQString("dlgSaveFileOptions_warning",
                                "A file name may not contain any of the following characters") +
               ": " + forbidden;
    if (SystemForbiddenChars::check(name.toStdWString()) ||
        (isLocalSaveChosen() && (name == "." || name == "..")))
        return localizedQString("dlgSaveFileOptions_badName", "This name can't be used. Choose another one.");
    std::error_code error;
    // With the error argument, an unreadable path counts as no folder instead of throwing. Without
    // a name and an extension, the path would be the chosen folder itself, which explains the last
    // condition.
    if (isLocalSaveChosen() && std::filesystem::is_directory(getLocalSavePath(), error) && !name.isEmpty())
        return localizedQString("dlgSaveFileOptions_isFolder",
                                "There is a folder with this name. Choose another name.");
    if (isNameTaken())
        return localizedQString(
            "dlgSaveFileOptions_nameTaken",
            "There is already a design with this name in the folder. Choose another name.");
    return {};
}

/// Whether another design in the folder has this name. A configured design takes the name of the standard one
/// that it converts. Files of other programs can have the name of an
/// existing file, since they become its next version.
bool QTSaveFileOptions::isNameTaken() const {
    const FolderPath place = selectedPath();
    if (m_comboType || place.empty())
        return false;
    const Ks::Document* const design = m_question.document;
    const Ks::IString name = getEditedName().trimmed().toStdWString();
    // The converted design may keep its name only in its own folder. In another folder, the same
    // name is checked like any other.
    const auto converted =
        design ? Ks::LocalService::get()->item(Ks::CloudService::convertsAgain(*design)) : std::nullopt;
    if (converted && converted->folderId == place.back()->id() && converted->name == Ks::ToHString(name))
        return false;
    // The first character of the extension is dropped, so ".v2d" is looked up as "v2d". Without a
    // document or a type, the name is checked among the "v3d" designs.
    const Ks::DocumentType* type = design ? design->documentType() : nullptr;
    return Ks::CloudService::CloudFileStore::get()->isNameTaken(
        place.back()->id(), name, type ? Ks::ToHString(type->extension().substr(1)) : "v3d");
}

// A folder matters only while a local save is chosen. One that can't be examined is reported like
// a missing one.
QString QTSaveFileOptions::localFolderProblem() const {
    std::error_code error;
    if (!isLocalSaveChosen() ||
        std::filesystem::is_directory(Ks::toPath(m_labelLocalSavePath->text().toStdWString()), error))
        return {};
    return localizedQString("dlgSaveFileOptions_noFolder", "This folder does not exist. Choose another one.");
}

void QTSaveFileOptions::on_editName_textChanged() {
    // A hidden file is only pointed out. Unlike the other two warnings, this one has no influence
    // on the Save button.
    const bool hidden = isLocalSaveChosen() && m_editName->text().startsWith('.');
    // The proposed name shows no error, since the user hasn't chosen it yet.
    showHint(m_labelNameWarning, isNameProposed(*m_editName) ? QString() : nameProblem());
    showHint(m_hiddenFileLabelWarning,
             hidden ? localizedQString("dlgSaveFileOptions_hidden_file_warning",
                                       "A file name that starts with \".\" will be hidden on your filesystem")
                    : QString());
    showHint(m_labelLocalWarning, localFolderProblem());
    updateSaveButtonState();
    fitHeight();
}

void QTSaveFileOptions::on_folderSelection_selectionChanged(const QItemSelection& selected,
                                                            const QItemSelection&) {
    updateLabels();
    if (folderSelectionHandled(selected))
        return;
    const QTableWidgetItem* item = selectedItem();
    if (!item || isFolder(item->row()))
        return;
    // When the content of the open folder changes, the list is filled again and the same file is selected
    // again. This must not replace a name that the user has entered meanwhile.
    const QString id = getIdFromTableRow(item->row());
    // exchange() stores the new id and returns the former one. If the files A, A and B are
    // selected in turn, the name is filled in for the first A and for B, but not for the second A.
    if (std::exchange(m_fileOfName, id) != id)
        m_editName->setText(m_folderTable->item(item->row(), 0)->text());
}

// The entry's data decides, not its position: 1 stands for a new number, made from the current
// time down to the millisecond. Any other value shows the shared number from the question.
void QTSaveFileOptions::partNumberTypeChanged(int index) {
    const bool isNew = m_partNumberType->itemData(index).toInt() == 1;
    m_partNumberEdit->setText(isNew ? QDateTime::currentDateTime().toString("yyyy-MM-dd-HH-mm-ss-zzz")
                                    : Ks::toQString(m_question.cloud.partNumber));
}

QString QTSaveFileOptions::getPartNumber() const {
    // Reads the field, so a new number that the user has edited is returned as edited. For the
    // shared number the result is empty, although the field shows it.
    return m_partNumberType && m_partNumberType->currentData().toInt() == 1 ? m_partNumberEdit->text()
                                                                            : QString();
}

// ---- the file type

QString QTSaveFileOptions::extensionOf(const QString& fileType) {
    // Takes the text between the last dot and the last bracket: "Archive (*.v3z)" gives "v3z",
    // "(*.stp *.step)" gives "step", and "All files (*)" gives an empty text, so no extension is
    // added.
    const qsizetype dot = fileType.lastIndexOf('.'), end = fileType.lastIndexOf(')');
    return dot >= 0 && end > dot ? fileType.mid(dot + 1, end - dot - 1) : QString();
}

void QTSaveFileOptions::fillFileTypes() {
    // A configured design can only be exported as an archive, so the filters from the question are
    // ignored for it.
    const bool archive = m_configExportType && m_question.configExport.type == ConfigExport::configuredDesign;
    const QString filters =
        archive ? localizedQString("ExportCmd_Archive", "Varnholt Veltra Archive Files") + " (*.v3z)"
                : Ks::toQString(m_question.filters);
    {
        // Clearing and filling the list would report passing selections as if the user had chosen
        // them. The signals are blocked, and fileTypeChanged() is called once for the final entry.
        const QSignalBlocker quiet(m_comboType);
        m_comboType->clear();
        for (const QString& filter : filters.split(";;")) {
            if (!filter.trimmed().isEmpty())
                m_comboType->addItem(filter.trimmed());
        }
        // The remembered index may come from an export with a longer list. If it doesn't exist in
        // this one, the first type is selected.
        if (m_question.isExport && !m_configExportType)
            m_comboType->setCurrentIndex(lastExportTypeIndex < m_comboType->count() ? lastExportTypeIndex
                                                                                    : 0);
    }
    fileTypeChanged(getFileType());
}

void QTSaveFileOptions::fileTypeChanged(const QString& fileType) {
    if (m_projectTree) {
        // Where references can't lead to other projects, a drawing has to stay with its design.
        const bool fixed = fileType.contains(".v2d") && !Browser::get()->supportCrossProjectReference();
        m_projectTree->setDisabled(fixed);
        showHint(m_labelFixedFolder, fixed ? localizedQString("dlgSaveFileOptions_fixedFolder",
                                                              "You can only save this design in this folder.")
                                           : QString());
    }
    // These types get names without spaces, so "main board" becomes "main_board".
    if (fileType.contains(".brd") || fileType.contains(".sch") || fileType.contains(".lbr"))
        m_editName->setText(m_editName->text().replace(' ', '_'));
    askCallback();
    // An export can only go to the cloud as ".v3d", while other saves can go there with any type.
    // If there is a callback, the cloud's check box isn't changed here.
    if (!m_question.callback)
        setCloudSaveEnabled(!isOffline() && (!m_question.isExport || fileType.contains(".v3d")));
    updateExportAsConfiguredDesigns(fileType);
    updateSaveButtonState();
}

void QTSaveFileOptions::configIndexChanged(int index) {
    ConfigExport& options = m_question.configExport;
    // The entry's data holds the number of the type. It has to be stored before fillFileTypes() is
    // called below, since that method picks the filters by it.
    options.type = ConfigExport::Type(m_configExportType->itemData(index).toInt());
    m_configExportType->setToolTip(m_configExportType->itemData(index, Qt::ToolTipRole).toString());
    // The proposal depends on the type, so another choice starts again with the name that belongs
    // to it.
    proposeName(options.type == ConfigExport::activeConfiguration ? options.activeConfigurationName
                                                                  : m_question.name);
    if (m_comboType)
        fillFileTypes();
}

void QTSaveFileOptions::updateExportAsConfiguredDesigns(const QString& fileType) {
    QCheckBox* box = m_ExportAsConfiguredDesignsButton;
    if (!box)
        return;
    const ConfigExport& options = m_question.configExport;
    const bool possible = fileType.contains(".v3z");
    // A configurable assembly that is exported as a configured design leaves no choice, so the box
    // is ticked and disabled, whatever the remembered option says.
    const bool forced = options.type == ConfigExport::configuredDesign && options.isConfigurableAssembly;
    const int remembered = Ks::DConfigOptionGroup::get()->exportConfiguredCompsAsConfiguredDesigns();
    box->setVisible(possible);
    box->setEnabled(!forced);
    // For other types than ".v3z" the box is hidden and also unticked, so a choice that the user
    // can't see has no effect. Back at ".v3z", the remembered option is applied again.
    box->setChecked(possible && (forced || remembered == Ks::DConfigOptionGroup::configuredDesignChoice));
    box->setToolTip(
        forced ? localizedQString(
                     "dlgSaveFileOptions_ExportAsConfiguredDesignsDisabled_tooltip",
                     "<b>Export As Standard Designs (unavailable)</b><br><br>Cannot export configured "
                     "components as Standard Designs because this design is a configurable assembly.")
               : localizedQString(
                     "dlgSaveFileOptions_ExportAsConfiguredDesigns_tooltip",
                     "Exports Configured Designs for all configured components in the "
                     "assembly.<br><br>Uncheck to export each configured component as a Standard Design."));
}

void QTSaveFileOptions::askCallback() {
    if (m_question.callback && m_comboType)
        m_question.callback->onFileFilterChanged(getFileType().toStdWString());
}

void QTSaveFileOptions::showFileFilterStatus(QTSaveFileOptionsCallback::StatusKind kind,
                                             const Ks::IString& richText, bool block) {
    if (!m_statusLabel)
        return;
    // The kind is used as the index, so this order has to match the values of StatusKind.
    constexpr const char* pictures[] = {"information", "warning", "error"};
    m_statusIcon->setPixmap(Theme::get()->picture(pictures[kind], 16));
    m_statusLabel->setText(Ks::toQString(richText));
    m_statusIcon->show();
    m_statusLabel->show();
    // A blocking status keeps Save disabled through shouldEnableActionButton() until another
    // status replaces it or hideFileFilterStatus() is called.
    m_bBlockNextSave = block;
    updateSaveButtonState();
    fitHeight();
}

void QTSaveFileOptions::hideFileFilterStatus() {
    m_bBlockNextSave = false;
    if (!m_statusLabel)
        return;
    m_statusIcon->hide();
    m_statusLabel->hide();
    fitHeight();
}

// ---- the buttons

bool QTSaveFileOptions::shouldEnableActionButton() const {
    const bool cloud = isCloudSaveChosen();
    // A proposed name with a problem leaves Save enabled, since no warning is shown for it yet.
    // When the user presses Save, the name loses its mark as a proposal, and this check then
    // refuses it.
    if ((!cloud && !isLocalSaveChosen()) || m_bBlockNextSave || getEditedName().trimmed().isEmpty() ||
        (!isNameProposed(*m_editName) && !nameProblem().isEmpty()) || !localFolderProblem().isEmpty())
        return false;
    const FolderPath place = selectedPath();
    // Online, the user needs the right to write to the folder. Offline, the folder's content link
    // has to be known instead. A local save alone needs no folder in the cloud.
    return !cloud || (!place.empty() && (isOffline() ? !place.back()->contentLink().empty()
                                                     : place.back()->permission(Actions::WRITE_ACTION)));
}

void QTSaveFileOptions::save() {
    if (ignoreEvents())
        return;
    // Checks the file type again, since some types need a connection, which may have been lost.
    askCallback();
    // Checks the place and the name again, since other users may have changed the folder. The labels show
    // what is wrong.
    m_editName->setProperty(proposal, {});
    if (!shouldEnableActionButton())
        return updateLabels();
    // The question about replacing a file comes last, so the user isn't asked about a save that
    // then fails because of its folder or name.
    if ((isCloudSaveChosen() && (!openSelectedFolder() || !isValidPath())) || !mayWriteLocalFile())
        return;
    saveUISize();
    accept();
}

// Asks before existing files are replaced, once for each of them, and the first refusal stops the
// save. The path that was agreed to in the file dialog isn't asked about again, provided that
// name, type and folder still lead to it.
bool QTSaveFileOptions::mayWriteLocalFile() {
    if (!isLocalSaveChosen())
        return true;
    const std::filesystem::path file = getLocalSavePath();
    if (file == m_agreedPath)
        return true;
    std::vector<std::filesystem::path> written{file};
    // This program doesn't export this type, but modules that are developed elsewhere can. They write a .zip
    // file first, which would also replace an existing one.
    if (m_question.isExport && file.extension() == ".zam")
        written.push_back(std::filesystem::path(file).replace_extension(".zip"));
    for (const auto& path : written) {
        std::error_code error;
        // Only a file that is certainly missing is skipped. If the path can't be examined, for
        // example for lack of permission, the user is asked too.
        if (std::filesystem::status(path, error).type() == std::filesystem::file_type::not_found)
            continue;
        MessageBox box;
        box.title(localizedString("SaveLocalTitle", "Confirm Save As"));
        box.text(localizedString("SaveLocalAlreadyExists", "%1% already exists.",
                                 Ks::Strings::sanitizeName(Ks::ToIString(path.filename()))) +
                 L"<br>" + localizedString("SaveLocalWantToReplace", "Do you want to replace it?"));
        box.icon(MessageBox::question);
        const int yes = box.addButton(MessageBox::yes);
        box.addButton(MessageBox::no, true);
        // Any answer but yes stops the save, including closing the box in another way.
        if (box.show() != yes)
            return false;
    }
    return true;
}

void QTSaveFileOptions::accept() {
    if (m_question.isExport && m_comboType)
        lastExportTypeIndex = m_comboType->currentIndex();
    // For a kept number, connectEvents() has preset entry 0 instead of the user's last choice.
    // Storing the index here would overwrite that choice.
    if (m_partNumberType && !keepsPartNumber(m_question))
        UIBaseOptionGroup::get()->lastPartNumberTypeIndex(m_partNumberType->currentIndex());
    rememberPlace();
    QTFolderBrowser::accept();
}

void QTSaveFileOptions::dontSave() {
    // reject() closes the dialog just as a cancel does, so this flag is what tells the two apart.
    // It is cleared first, so that it is right by the time the dialog closes.
    m_bCanceled = false;
    reject();
}

}  // namespace Ku
