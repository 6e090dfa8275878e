#include "Platform/Data/Documents/AutoSave.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StoredPath.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <unistd.h>

#include <future>

namespace fs = std::filesystem;

namespace Ks {

IString AutoSavedFileInfo::withVersion(const IString& name) const {
    const int number = Store::numberOfVersion(lostVersionUrn);
    return number > 0 && name.starts_with(fileName)
               ? fileName + L" v" + std::to_wstring(number) + name.substr(fileName.size())
               : name;
}

bool AutoSavedFileInfo::isLostEarlierVersion() const {
    return isLostVersion && Store::isVersionId(versionUrn) && Store::lineageOf(versionUrn) != lineageID;
}

bool AutoSavedFileInfo::isLostConfigurationOf(const HString& design) const {
    return isLostVersion && !isLostEarlierVersion() && !design.empty() &&
           Store::designOfConfigurations(docFolderUrn) == design;
}

bool AutoSavedFileInfo::continues(const AutoSavedFileInfo& save) const {
    return save.wasSaved && lineageID == save.lineageID && !base.empty() &&
           base == DesignFile::contentOf(save.autoSavedFile);
}

AutoSaveEventSource* AutoSaveEventSource::get() {
    static auto* instance = new AutoSaveEventSource;
    return instance;
}

namespace {

// Beside each recovery copy is its record, a JSON file that says which design was copied. It is written last,
// so a copy without a record is incomplete.

fs::path recordOf(const fs::path& copy) {
    return fs::path(copy).replace_extension(".json");
}

/// Returns the time with milliseconds, since a script can make several copies within a second.
constexpr char stampFormat[] = "yyyyMMddThhmmss.zzz";
IString stampOf(const QDateTime& time) {
    return time.toString(stampFormat).toStdWString();
}

struct Record {
    AutoSavedFileInfo info;
    /// Whether it belongs to a component, which is recovered together with the design that refers to it.
    bool isReference = false;
};

Status write(const Record& record) {
    const AutoSavedFileInfo& info = record.info;
    JSONNode node;
    node["original"] = toStoredPath(toPath(info.oriSourceFile)).string();
    node["name"] = info.fileName;
    node["nameWithExtension"] = info.fileNameWithExt;
    // Stored as a moment, since the computer's time zone may change.
    node["moment"] =
        std::int64_t(QDateTime::fromString(toQString(info.fileSavedTime), stampFormat).toMSecsSinceEpoch());
    node["contextFolder"] = info.contextFolderName;
    node["session"] = info.session;
    node["lineage"] = info.lineageID;
    node["version"] = info.versionUrn;
    node["folder"] = info.docFolderUrn;
    node["hub"] = info.docHubId;
    node["hubName"] = info.docHubName;
    node["offered"] = info.wasOffered;
    node["saved"] = info.wasSaved;
    node["lostVersion"] = info.isLostVersion;
    node["unchanged"] = info.isUnchanged;
    node["onlyViewed"] = info.isOnlyViewed;
    node["changedInside"] = info.changedInside;
    node["converts"] = info.converts;
    node["movedFrom"] = info.movedFrom;
    for (const HString& save : info.movedSaves)
        node["movedSaves"].push_back(save);
    node["reference"] = record.isReference;
    node["base"] = info.base;
    node["lostVersionId"] = info.lostVersionUrn;
    node["asLost"] = info.isAsLost;
    return FileUtil::writeFile(recordOf(toPath(info.autoSavedFile)), node.stringify(true));
}

/// Removes copies that a killed program has only begun to write, and which may be large.
void removeUnfinishedCopies(const fs::path& folder) {
    const HString own = "." + std::to_string(::getpid()) + "-";
    std::error_code ignored;
    for (const fs::path& entry : folderEntries(folder)) {
        const HString name = entry.filename().string();
        if (name.starts_with('.') && name.ends_with(".new") && !name.starts_with(own))
            fs::remove(entry, ignored);
    }
}

Record read(const fs::path& copy) {
    const JSONNode node = readJSONFile(recordOf(copy));
    std::vector<HString> movedSaves;
    for (const JSONRef& save : node["movedSaves"].children())
        movedSaves.push_back(save.asHString());
    return {{.autoSavedFile = ToIString(copy),
             .oriSourceFile = ToIString(fromStoredPath(node["original"].asHString())),
             .fileName = node["name"].asIString(ToIString(copy.stem())),
             .fileNameWithExt = node["nameWithExtension"].asIString(ToIString(copy.filename())),
             // Earlier program versions have stored the local time.
             .fileSavedTime = node.exists("moment")
                                  ? stampOf(QDateTime::fromMSecsSinceEpoch(node["moment"].asInt64()))
                                  : node["time"].asIString(),
             .contextFolderName = node["contextFolder"].asIString(),
             .session = node["session"].asIString(),
             .lineageID = node["lineage"].asHString(),
             .versionUrn = node["version"].asHString(),
             .docFolderUrn = node["folder"].asHString(),
             .docHubId = node["hub"].asHString(),
             .docHubName = node["hubName"].asIString(),
             .wasOffered = node["offered"].asBool(),
             .wasSaved = node["saved"].asBool(),
             .isLostVersion = node["lostVersion"].asBool(),
             .isUnchanged = node["unchanged"].asBool(),
             .isOnlyViewed = node["onlyViewed"].asBool(),
             .changedInside = node["changedInside"].asHString(),
             .converts = node["converts"].asHString(),
             .movedFrom = node["movedFrom"].asHString(),
             .movedSaves = std::move(movedSaves),
             .base = node["base"].asHString(),
             .lostVersionUrn = node["lostVersionId"].asHString(),
             .isAsLost = node["asLost"].asBool()},
            node["reference"].asBool()};
}

/// The folder with the copies of the current user. While he signs in, the options still name the folder for
/// work without a user. The next user could read copies there too, so the user's own folder inside it is
/// used. It is missing only at his first sign-in on this computer, when he has no copies yet.
fs::path recoveryFolderOfUser() {
    const fs::path folder = AutoSaveOptionsGroup::get()->crashRecoveryLocation();
    IString user;
    std::error_code ignored;
    return OptionMgr::get()->userFolderId().empty() && BaseAuth::globalInstance()->getUserId(user) &&
                   fs::is_directory(folder / toPath(user), ignored)
               ? folder / toPath(user)
               : folder;
}

/// Returns the folders with the user's own copies, also from his former accounts, and with those of work
/// without a signed-in user, which are offered to the next user who signs in.
std::set<fs::path> recoveryFolders() {
    std::set<fs::path> folders{recoveryFolderOfUser(), PathInfo::crashRecoveryDirectory() / ""};
    for (const HString& account : CloudService::formerAccounts())
        folders.insert(PathInfo::crashRecoveryDirectory() / account);
    return folders;
}

std::vector<Record> allRecords() {
    std::vector<Record> records;
    std::error_code ignored;
    for (const fs::path& folder : recoveryFolders()) {
        for (const fs::path& path : folderEntries(folder)) {
            if (path.extension() != ".json" && fs::exists(recordOf(path), ignored))
                records.push_back(read(path));
        }
    }
    return records;
}

bool removeCopy(const IString& file) {
    std::error_code error;
    if (!fs::remove(toPath(file), error) && error)
        return false;
    fs::remove(recordOf(toPath(file)), error);
    AutoSaveEvent event(file, nullptr, Event::after);
    AutoSaveEventSource::get()->fireRecoveryFileDeleted(event);
    AutoSaveEventSource::get()->fireRecoverySavesChanged(event);
    return true;
}

/// The hub of a design, which may have stayed open while the user went to another hub.
std::shared_ptr<CloudBrowser::Tenant> hubOf(const Document* document) {
    if (!document->isCloud())
        return nullptr;
    const auto project = CloudBrowser::Browser::get()->getGroupByIdAsync(ToHString(document->projectId()));
    return project && project->tenant() ? project->tenant() : CloudBrowser::Browser::get()->currentTenant();
}

/// The design with which the document is recovered. A removed component is recovered by itself.
Document* topLevelOf(Document* document) {
    return Utility::topLevelOf(document, false);
}

}  // namespace

/// Deletes the recovery copy of a document that is saved or closed.
class AutoSaveController::Watch : public DocumentEventSite {
public:
    explicit Watch(AutoSaveController* controller) : controller_(controller) {
        DocumentEventSource::get()->subscribe(this);
    }
    /// `SavedDesigns`, a static object that has subscribed before this one, handles the event first and adds
    /// the save to the upload queue. If that has failed, the save is still unsaved work, and gets a new copy
    /// within a minute.
    void documentSaved(DocumentEvent& event) override {
        if (event.status().isError()) {
            controller_->minutes_ = AutoSaveOptionsGroup::get()->crashRecoveryTime();
            return;
        }
        const auto lost = controller_->lostVersions_.find(event.document());
        const IString context = lost == controller_->lostVersions_.end()
                                    ? IString()
                                    : read(toPath(lost->second.file)).info.contextFolderName;
        controller_->forget(event.document());
        controller_->releaseLostVersion(event.document(), true);
        // An unchanged assembly has a copy only for the sake of its changed components. If others have
        // changed it, the save of these components may not save the assembly too.
        if (!controller_->own_.empty())
            Application::get()->tasks()->add(
                [] {
                    if (auto* const copies = AutoSaveController::get(); !copies->inFileRecoveryProcess())
                        copies->forgetNeedless();
                },
                "Needless recovery copies");
        // The save of a recovered design also stores the configurations that were to be recovered with it.
        for (const auto& [file, copy] :
             context.empty() ? Copies() : controller_->getAutoSavedFiles(context)) {
            if (copy.isLostConfigurationOf(ToHString(event.document()->lineageId())))
                removeCopy(file);
        }
    }
    void documentClosed(DocumentEvent& event) override {
        if (controller_->remoteTermination()) {
            controller_->release(event.document());
            controller_->releaseLostVersion(event.document(), false);
            controller_->session_.clear();
        } else if (!Utility::keepsChanges(*event.document())) {
            controller_->forget(event.document());
            controller_->releaseLostVersion(event.document(), false);
        }
        controller_->contexts_.erase(event.document());
    }

private:
    using Copies = std::map<IString, AutoSavedFileInfo>;
    AutoSaveController* const controller_;
};

AutoSaveController* AutoSaveController::get() {
    static auto* instance = new AutoSaveController;
    return instance;
}

AutoSaveController::AutoSaveController() : watch_(new Watch(this)) {}

void AutoSaveController::start(bool everyFewSeconds) {
    everyFewSeconds_ = everyFewSeconds;
    // `saveChanged` runs once a minute and reads the interval each time, since the user may change it.
    const int seconds = everyFewSeconds ? 2 : 60;
    Utility::Scheduler::get()->addIntervalSchedule([this] { saveChanged(); }, "AutoSave", seconds * 1000);
    resetRecoverySaveScanTime();
}

void AutoSaveController::setRecoverySaveScanTime(int seconds) {
    Utility::Scheduler::get()->addIntervalSchedule([this] { scan(); }, "RecoverySaveScan", seconds * 1000);
}

void AutoSaveController::scan() {
    std::set<IString> files;
    for (const AutoSavedFileInfo& info : getAllRecoverFiles())
        files.insert(info.autoSavedFile);
    const auto before = std::exchange(scanned_, files);
    AutoSaveEvent event({}, nullptr, Event::after);
    if (before != files)
        AutoSaveEventSource::get()->fireRecoverySavesChanged(event);
    if (before && !std::ranges::includes(*before, files))
        AutoSaveEventSource::get()->fireRecoverySavesAvailable(event);
}

bool AutoSaveController::needToShowDocumentRecoveryDialog() const {
    return !std::ranges::all_of(getAllRecoverFiles(), &AutoSavedFileInfo::wasOffered);
}

void AutoSaveController::recoveryDialogShown() {
    for (const AutoSavedFileInfo& info : getAllRecoverFiles()) {
        if (Record record = read(toPath(info.autoSavedFile)); !std::exchange(record.info.wasOffered, true))
            write(record);
    }
}

/// Whether the document needs a new copy. The copy of a component belongs to that of the design which
/// contains it, so a component also needs a new one after it was removed from that design, or has come back.
bool AutoSaveController::isBackupDue(Document* document) {
    const auto own = own_.find(document);
    return document->needsAutoSave() || (document->isDirty() && own != own_.end() &&
                                         own->second.context != contextOf(topLevelOf(document)));
}

void AutoSaveController::saveChanged() {
    const bool isDue = ++minutes_ >= AutoSaveOptionsGroup::get()->crashRecoveryTime() || everyFewSeconds_;
    if (!isDue || disabled_ || inFileRecoveryProcess() || !isAutoSaveCrashRecoveryEnabled())
        return;
    const int waited = std::exchange(minutes_, 0);
    const auto backUp = [&](Document* document) {
        // A design that is being changed gets its turn in the next minute instead of after a whole interval.
        if (document->documentSaving() || document->transactionMgr()->currentTransaction())
            minutes_ = waited;
        else if (!inBackground_.contains(document))
            backUpInBackground(document);
    };
    for (Document* document : DocumentMgr::get()->dirtyDocuments()) {
        if (!DocumentMgr::get()->isValid(document))
            continue;
        if (isBackupDue(document))
            backUp(document);
        // A component's copy is recovered together with the copy of the design that shows it, so that design
        // is copied too.
        if (Document* const top = topLevelOf(document); !isCopyUpToDate(top))
            backUp(top);
    }
    forgetNeedless();
}

void AutoSaveController::forgetNeedless() {
    for (const auto& [document, copy] : std::map(own_)) {
        if (UnsavedWork(const_cast<Document*>(document)).changed.empty())
            forget(document);
    }
}

void AutoSaveController::forgetUnrequested() {
    if (remoteTermination())
        return;
    while (!inBackground_.empty())
        awaitBackup(inBackground_.begin()->first);
    // Copies that are recovered together are kept together.
    std::set<IString> requested;
    for (const auto& [document, copy] : own_) {
        if (copy.isRequested)
            requested.insert(copy.context);
    }
    for (const auto& [document, copy] : std::map(own_)) {
        if (!requested.contains(copy.context))
            forget(document);
    }
}

/// A recovery copy that is being written.
struct AutoSaveController::Backup {
    StrongRef<Document> document;
    std::uint64_t changeCount = 0;
    Record record;
    std::unique_ptr<ZipPackage> package;
    Status status;
    std::future<void> written;

    /// Runs on any thread.
    void save() {
        if (status.isError())
            return;
        try {
            removeUnfinishedCopies(package->path().parent_path());
            if (DesignFile::save(*package, status))
                status += write(record);
            // Removes a copy without a record, since nobody would ever find or delete it.
            if (std::error_code ignored;
                status.isError() && !fs::is_regular_file(recordOf(package->path()), ignored))
                fs::remove(package->path(), ignored);
        } catch (const std::exception& error) {
            status.addError(ToIString(error.what()));
        }
    }
};

/// The name in the records of all copies that are recovered together. Each opening of a design has its own.
IString AutoSaveController::contextOf(const Document* design) {
    IString& name = contexts_[design];
    if (name.empty())
        name = DocumentMgr::get()->getContextFolderName(design) + L"." +
               ToIString(UuidGenerator::generateRandomUuid());
    return name;
}

std::shared_ptr<AutoSaveController::Backup> AutoSaveController::beginBackup(Document* document) {
    awaitBackup(document);
    const fs::path folder = AutoSaveOptionsGroup::get()->crashRecoveryLocation();
    const IString extension = document->documentType()->extension();
    IString file = getAutoSavedFile(document);
    const AutoSavedFileInfo former = file.empty() ? AutoSavedFileInfo() : read(toPath(file)).info;
    if (file.empty() || former.isSavedVersion())
        file = ToIString(folder / (UuidGenerator::generateRandomUuid() + ToHString(extension)));
    AutoSaveEvent before(file, document, Event::before);
    AutoSaveEventSource::get()->fireAutoSaveStarted(before);

    const IString name = DesignStates::get()->shownName(*document);
    const auto hub = hubOf(document);
    if (session_.empty())
        session_ = ToIString(UuidGenerator::generateRandomUuid());
    auto backup = std::make_shared<Backup>();
    backup->document = document;
    backup->changeCount = document->changeCount();
    backup->status = DesignFile::check(*document);
    // If a timer changes the design meanwhile, it gets another copy, because of the earlier `changeCount`.
    DesignFile::paintBetweenSteps(*document);
    backup->package = DesignFile::pack(*document, file);
    backup->record = {{.autoSavedFile = file,
                       .oriSourceFile = document->path().empty() ? originalFile(*document) : document->path(),
                       .fileName = name,
                       .fileNameWithExt = name + extension,
                       .fileSavedTime = stampOf(QDateTime::currentDateTime()),
                       .contextFolderName = contextOf(topLevelOf(document)),
                       .session = session_,
                       .lineageID = ToHString(document->lineageId()),
                       .versionUrn = ToHString(document->url()),
                       .docFolderUrn = ToHString(document->parentFolderUrn()),
                       .docHubId = hub ? hub->id() : HString(),
                       .docHubName = hub ? ToIString(hub->name()) : IString(),
                       .isLostVersion = former.isLostVersion,
                       .isUnchanged = !document->isDirty(),
                       .isOnlyViewed = document->isDirty() && StepOrder::areOfView(*document),
                       .changedInside = ToHString(StepOrder::lineageOfPlace(*document)),
                       .converts = former.converts,
                       .movedFrom = former.movedFrom,
                       .movedSaves = former.movedSaves,
                       .base = document->base(),
                       .isAsLost = isAsLost(document)},
                      document->openedForReference()};
    return backup;
}

/// Reports only the first of several failures, since the next backup may fail for the same reason.
void AutoSaveController::noteOutcome(const Backup& backup) {
    if (backup.status.isOk())
        return endTrouble(backup.document.get(), backup.record.info.autoSavedFile);
    const bool isNews = troubled_.empty();
    troubled_.insert(backup.document.get());
    // The message names the folder, since the user doesn't know the name of the copy.
    const QString copy = toQString(backup.record.info.autoSavedFile);
    trouble_ = StatusCode::makeError(
        toQString(backup.status.toString()).replace(copy, QFileInfo(copy).path()).toStdWString());
    if (isNews) {
        AutoSaveEvent event({}, backup.document.get(), Event::after);
        AutoSaveEventSource::get()->fireTroubleChanged(event);
    }
}

/// Notes that the document's backup no longer fails. `copy` is its present copy; empty if it needs none.
void AutoSaveController::endTrouble(const Document* document, const IString& copy) {
    if (troubled_.erase(document) == 0 || !troubled_.empty())
        return;
    trouble_ = {};
    AutoSaveEvent event(copy, nullptr, Event::after);
    AutoSaveEventSource::get()->fireTroubleChanged(event);
}

bool AutoSaveController::endBackup(Backup& backup) {
    Document* const document = backup.document.get();
    const IString& file = backup.record.info.autoSavedFile;
    if (backup.status.isOk()) {
        // If the document was changed meanwhile, it needs another copy.
        if (document->changeCount() == backup.changeCount)
            document->autoSaved();
        own_[document] = {file, backup.record.info.contextFolderName, backup.changeCount,
                          own_[document].isRequested};
        failing_.erase(document);
        cancelled_.erase(document);
    } else if (LongWork::wasCancelled(backup.status)) {
        AutoSaveEvent cancel(file, document, Event::after);
        AutoSaveEventSource::get()->fireAutoSaveCancelStarted(cancel);
        cancelled_.insert(document);
        AutoSaveEventSource::get()->fireAutoSaveCancelFinished(cancel);
    } else {
        appLog(LogType::error,
               L"No recovery copy of " + document->displayName() + L": " + backup.status.toString());
        failing_.insert(document);
    }
    if (!LongWork::wasCancelled(backup.status))
        noteOutcome(backup);
    AutoSaveEvent after(file, document, Event::after);
    AutoSaveEventSource::get()->fireAutoSaveFinished(after);
    return backup.status.isOk();
}

/// Waits until the document's copy is written, before it is replaced or deleted.
void AutoSaveController::awaitBackup(const Document* document) {
    if (const auto running = inBackground_.extract(document)) {
        running.mapped()->written.wait();
        endBackup(*running.mapped());
    }
}

bool AutoSaveController::forceCrashRecoveryBackup(Document* document) {
    if (!DocumentMgr::get()->isValid(document))
        return false;
    const bool complete = backUpWithReferences(document);
    std::vector<Document*> documents = Utility::getTopologicallySortedChildren(document);
    documents.push_back(document);
    for (const Document* const each : documents) {
        if (const auto own = own_.find(each); own != own_.end())
            own->second.isRequested = true;
    }
    return complete;
}

bool AutoSaveController::backUpWithReferences(Document* document) {
    bool complete = true;
    for (Document* const reference : Utility::getTopologicallySortedChildren(document)) {
        if (!isBackupDue(reference) || backUpNow(reference))
            continue;
        if (isAutoSaveCancelled(reference))
            return false;
        // Continues with the design, which may still fit on the disk when a large component doesn't.
        complete = false;
    }
    // A design that would lose nothing needs no copy: changed components with a tab of their own have theirs.
    const bool isNeeded = document->isDirty() || !UnsavedWork(document).changed.empty();
    return (!isNeeded || backUpNow(document)) && complete;
}

bool AutoSaveController::backUpAll(const std::function<void(Document*)>& done) {
    forgetNeedless();
    bool complete = true;
    for (Document* const document : DocumentMgr::get()->dirtyDocuments()) {
        Document* const top = topLevelOf(document);
        if (!backUpWithReferences(document) || !(isCopyUpToDate(top) || backUpNow(top)))
            complete = false;
        else if (done)
            done(document);
    }
    return complete;
}

bool AutoSaveController::backUpNow(Document* document) {
    const auto backup = beginBackup(document);
    LongWork::run(
        StringTable::getLocalizedString("Platform", "SavingRecoveryCopy", "Saving a recovery copy of ") +
            document->displayName(),
        [&](Progress&) { backup->save(); });
    return endBackup(*backup);
}

void AutoSaveController::backUpInBackground(Document* document) {
    const auto backup = beginBackup(document);
    inBackground_[document] = backup;
    const auto end = [this, document, running = std::weak_ptr(backup)] {
        if (!running.expired())
            awaitBackup(document);
    };
    backup->written = std::async(std::launch::async, [&backup = *backup, end] {
        backup.save();
        Application::get()->tasks()->add(end, "Recovery copy");
    });
}

/// Whether the copy belongs to a document that is open.
bool AutoSaveController::isOwn(const IString& file) const {
    const auto isWriting = [&](const auto& entry) { return entry.second->record.info.autoSavedFile == file; };
    const auto has = [&](const auto& entry) { return entry.second.file == file; };
    return std::ranges::any_of(own_, has) || std::ranges::any_of(lostVersions_, has) ||
           std::any_of(inBackground_.begin(), inBackground_.end(), isWriting);
}

std::vector<AutoSavedFileInfo> AutoSaveController::getAllRecoverFiles(bool componentsToo) const {
    std::vector<Record> records = allRecords();
    std::set<IString> waiting;
    for (const Record& record : records) {
        if (!record.isReference && !isOwn(record.info.autoSavedFile))
            waiting.insert(record.info.contextFolderName);
    }
    std::set<HString> designs;
    for (const Record& record : records)
        designs.insert(record.info.lineageID);
    const auto comesWithTable = [&](const AutoSavedFileInfo& copy) {
        const HString design = Store::designOfConfigurations(copy.docFolderUrn);
        return copy.isLostConfigurationOf(design) && designs.contains(design);
    };
    // If the user doesn't want the unsaved work, the save that it contains is listed in its place. A lost
    // version is listed beside changes that were made to it.
    const auto isContained = [&](const AutoSavedFileInfo& copy) {
        return std::ranges::any_of(records, [&](const Record& other) {
            return (!copy.isSavedVersion() || other.info.isAsLost) && other.info.continues(copy);
        });
    };
    std::vector<AutoSavedFileInfo> files;
    for (const Record& record : records) {
        // The copy of a component is listed by itself only when there is no copy of a design that would bring
        // it back.
        const bool comesWithDesign =
            !componentsToo && record.isReference && waiting.contains(record.info.contextFolderName);
        if (!comesWithDesign && !comesWithTable(record.info) && !isOwn(record.info.autoSavedFile) &&
            !isContained(record.info))
            files.push_back(record.info);
    }
    std::sort(files.begin(), files.end(), [](const AutoSavedFileInfo& a, const AutoSavedFileInfo& b) {
        return a.fileSavedTime > b.fileSavedTime;
    });
    return files;
}

std::map<IString, AutoSavedFileInfo> AutoSaveController::getAutoSavedFiles(
    const IString& contextFolder) const {
    std::map<IString, AutoSavedFileInfo> files;
    for (Record& record : allRecords()) {
        if (contextFolder.empty() || record.info.contextFolderName == contextFolder)
            files[record.info.autoSavedFile] = std::move(record.info);
    }
    return files;
}

IString AutoSaveController::getAutoSavedFile(const Document* document) const {
    const auto found = own_.find(document);
    return found == own_.end() ? IString() : found->second.file;
}

IString AutoSaveController::originalFile(const Document& document) const {
    const fs::path path = toPath(document.path());
    const bool isCopy = FileUtil::isBelow(path, PathInfo::crashRecoveryDirectory());
    const fs::path copy = isCopy ? path : path.empty() ? toPath(getAutoSavedFile(&document)) : fs::path();
    return copy.empty() ? IString() : read(copy).info.oriSourceFile;
}

bool AutoSaveController::isCopyUpToDate(const Document* document) const {
    const auto found = own_.find(document);
    return found != own_.end() && found->second.changeCount == document->changeCount();
}

void AutoSaveController::replaceVersion(const HString& lost, const HString& earlier) {
    for (Record& record : allRecords()) {
        if (record.info.versionUrn == lost && lost != earlier && !record.info.isLostEarlierVersion()) {
            record.info.versionUrn = earlier;
            record.info.isUnchanged = record.info.isOnlyViewed = false;
            write(record);
        }
    }
}

void AutoSaveController::replaceBase(const HString& former, const HString& base) {
    for (Record& record : former.empty() ? std::vector<Record>() : allRecords()) {
        if (record.info.base == former) {
            record.info.base = base;
            write(record);
        }
    }
}

void AutoSaveController::claimAutoSave(const IString& file) {
    claimed_.insert(file);
}

void AutoSaveController::autoSavedFileOpened(Document* document, const IString& file) {
    const Record record = read(toPath(file));
    own_[document] = {.file = file, .context = record.info.contextFolderName, .isRequested = true};
    // Work that is made from a lost version isn't recovered together with that.
    if (!record.isReference && !record.info.isSavedVersion())
        contexts_[document] = record.info.contextFolderName;
    document->base(record.info.isSavedVersion() ? DesignFile::contentOf(file) : record.info.base);
    document->isRecoveredFile(true);
    for (const Record& other : allRecords()) {
        if (other.info.isSavedVersion() &&
            (other.info.autoSavedFile == file || record.info.continues(other.info)))
            lostVersions_[document] = {.file = other.info.autoSavedFile};
    }
    // The copy now belongs to an open design and is no longer listed.
    AutoSaveEvent event(file, document, Event::after);
    AutoSaveEventSource::get()->fireRecoveryFileDeleted(event);
    if (record.isReference)
        dropIfEmptied(record.info.contextFolderName);
}

void AutoSaveController::recovered(const Document* document) {
    const auto lost = lostVersions_.find(document);
    if (lost == lostVersions_.end())
        return;
    const AutoSavedFileInfo copy = read(toPath(getAutoSavedFile(document))).info;
    if (copy.isSavedVersion() || copy.isAsLost)
        lost->second.unchanged = StepOrder::stateOf(*document);
}

/// Whether the document has nothing but the lost version from which it was recovered.
bool AutoSaveController::isAsLost(const Document* document) const {
    const auto lost = lostVersions_.find(document);
    return lost != lostVersions_.end() && lost->second.unchanged &&
           StepOrder::isSameExceptForSaves(*lost->second.unchanged, StepOrder::stateOf(*document));
}

/// Called when the document was saved or closed. If the user has saved the lost version without changes, that
/// save replaces its copy. Otherwise the copy is listed again. If the design was saved with changes, the lost
/// version is an earlier one now.
void AutoSaveController::releaseLostVersion(const Document* document, bool isSaved) {
    const bool isVersion = isSaved && document->isCloud(), isSameVersion = isVersion && isAsLost(document);
    const auto released = lostVersions_.extract(document);
    if (!released)
        return;
    const IString& file = released.mapped().file;
    claimed_.erase(file);
    if (isSameVersion) {
        removeCopy(file);
        return;
    }
    Record record = read(toPath(file));
    record.info.wasOffered |= !remoteTermination();
    if (isVersion && record.info.lineageID == ToHString(document->lineageId())) {
        CloudService::becomeEarlier(record.info);
        record.info.contextFolderName = ToIString(toPath(file).stem());
    }
    write(record);
}

/// From now on the document's copy is listed as one to recover. Returns its file, or nothing if there is
/// none.
IString AutoSaveController::release(const Document* document) {
    awaitBackup(document);
    failing_.erase(const_cast<Document*>(document));
    endTrouble(document, {});
    cancelled_.erase(document);
    const IString file = getAutoSavedFile(document);
    own_.erase(document);
    claimed_.erase(file);
    return file;
}

/// Deletes the document's copy, because the work is saved or no longer wanted. `releaseLostVersion` decides
/// about that of a lost version.
void AutoSaveController::forget(const Document* document) {
    if (const IString file = release(document); !file.empty() && !read(toPath(file)).info.isSavedVersion())
        removeCopy(file);
}

/// An unchanged assembly has a copy only for the sake of its changed components. Deletes it if they were all
/// recovered by themselves or given up.
void AutoSaveController::dropIfEmptied(const IString& context) {
    IString assembly;
    for (const Record& record : allRecords()) {
        const IString& file = record.info.autoSavedFile;
        if (record.info.contextFolderName != context || (record.isReference && isOwn(file)))
            continue;
        if (record.isReference || !record.info.isUnchanged || isOwn(file) || claimed_.contains(file))
            return;
        assembly = file;
    }
    if (!assembly.empty())
        removeCopy(assembly);
}

bool AutoSaveController::deleteARecoveryFile(const IString& file) {
    const fs::path path = toPath(file);
    const auto holdsIt = [&](const fs::path& folder) {
        std::error_code ignored;
        return fs::equivalent(path.parent_path(), folder, ignored);
    };
    if (claimed_.contains(file) || !std::ranges::any_of(recoveryFolders(), holdsIt))
        return false;
    // The copies of its components are deleted too, since the list would now show each of them by itself.
    for (const AutoSavedFileInfo& component : goesWith(file))
        removeCopy(component.autoSavedFile);
    const IString context = read(path).info.contextFolderName;
    const bool isRemoved = removeCopy(file);
    dropIfEmptied(context);
    return isRemoved;
}

std::vector<AutoSavedFileInfo> AutoSaveController::goesWith(const IString& file) const {
    const Record design = read(toPath(file));
    std::vector<AutoSavedFileInfo> components;
    for (Record& other : design.isReference ? std::vector<Record>() : allRecords()) {
        if (other.isReference && other.info.contextFolderName == design.info.contextFolderName &&
            !isOwn(other.info.autoSavedFile))
            components.push_back(std::move(other.info));
    }
    return components;
}

Status keepForRecovery(const fs::path& file, AutoSavedFileInfo info, IString* copyPath) {
    const fs::path copy =
        recoveryFolderOfUser() / (UuidGenerator::generateRandomUuid() + file.extension().string());
    info.autoSavedFile = ToIString(copy);
    if (copyPath)
        *copyPath = info.autoSavedFile;
    info.fileSavedTime = stampOf(QFileInfo(file).lastModified());
    if (info.contextFolderName.empty())
        info.contextFolderName = ToIString(copy.stem());
    info.wasSaved = true;
    Status status = CloudService::shareFile(file, copy);
    if (status.isOk())
        status += write({.info = std::move(info)});
    if (std::error_code ignored; status.isError())
        fs::remove(copy, ignored);
    else
        SharedFiles::get()->separate(copy);
    return status;
}

std::set<fs::path> filesNeededForRecovery() {
    std::set<fs::path> files;
    const fs::path all = PathInfo::crashRecoveryDirectory();
    std::vector<fs::path> folders = folderEntries(all);  // those of the users
    folders.push_back(all);
    std::error_code ignored;
    for (const fs::path& folder : folders) {
        for (const fs::path& copy : folderEntries(folder)) {
            if (copy.extension() == ".json" || !fs::is_regular_file(recordOf(copy), ignored))
                continue;
            files.insert(toPath(read(copy).info.oriSourceFile));
            for (const auto& link : DesignFile::readLinks(ToIString(copy)))
                files.insert(toPath(link->toPath()));
        }
    }
    return files;
}

}  // namespace Ks
