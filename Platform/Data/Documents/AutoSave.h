#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/StepOrder.h"

namespace Ks {

/// A recovery copy of unsaved work, for the case that the program ends unexpectedly.
struct AutoSavedFileInfo {
    IString autoSavedFile;
    /// The path of the design's file; empty if there is none, as for a design that was never saved.
    IString oriSourceFile;
    IString fileName;
    IString fileNameWithExt;
    /// Local time as yyyyMMddThhmmss.zzz. Copies of earlier releases have no fraction.
    IString fileSavedTime;
    IString contextFolderName;
    /// The same for all copies of designs that were open together. A recovered assembly shows these changes
    /// to its components, also if they were made in a tab of their own.
    IString session;
    HString lineageID;
    /// The version that the work began with; empty outside a project.
    HString versionUrn;
    HString docFolderUrn;
    HString docHubId;
    IString docHubName;
    /// Whether the user has seen the copy in the list of recovery copies and has kept it.
    bool wasOffered = false;
    /// Whether the copy is a save that is not in its project, instead of a backup of unsaved work.
    bool wasSaved = false;
    /// Whether the design was saved, but its project has lost this version, as after restoring a backup. The
    /// copy can contain later changes, too.
    bool isLostVersion = false;
    /// Whether the design itself had no changes, but components that were changed inside it.
    bool isUnchanged = false;
    /// Whether the user had only hidden or shown something in the design.
    bool isOnlyViewed = false;
    /// The lineage of the design inside which the user has made the changes by editing in place. Empty if he
    /// has made them in the design's own tab.
    HString changedInside{};
    /// For a configured design that its project has lost: the standard design that it had converted, and
    /// which the project has again.
    HString converts;
    /// For a design that its project has lost, as in its cached record: the design whose changes it got,
    /// since these could only be saved elsewhere, and the ids of the refused saves that it contains.
    HString movedFrom;
    std::vector<HString> movedSaves{};
    /// As `Document::base`.
    HString base{};
    /// For a lost version that was the newest one of its design: its id, which other work can have by now.
    HString lostVersionUrn{};
    /// Whether this is a backup of a design that was recovered from a lost version and not changed since.
    bool isAsLost = false;

    /// Whether this is a lost version as it was saved. Nothing else may have it, so it isn't replaced by
    /// backups, and stays until the user has saved it again unchanged or deletes it.
    bool isSavedVersion() const { return isLostVersion && wasSaved; }
    /// Returns `fileName` or `fileNameWithExt` with the number of the lost version, as in "Bracket v3.v3d".
    IString withVersion(const IString& name) const;
    /// Whether the project has lost an earlier version, `versionUrn`. When recovered, it becomes a design of
    /// its own, `lineageID`, unless another computer has recovered it before.
    bool isLostEarlierVersion() const;
    /// Whether this is a configuration that the project has lost, and `design` its configured design.
    bool isLostConfigurationOf(const HString& design) const;
    /// Whether this is unsaved work that began with the save in the other copy, and so contains it.
    bool continues(const AutoSavedFileInfo& save) const;
};

class AutoSaveEvent : public Event {
public:
    AutoSaveEvent(IString file, Document* document, int timing)
        : Event(timing), file(std::move(file)), document(document) {}
    IString file;
    StrongRef<Document> document;
    /// Only for `crashRecoveryAnalytics`: what the user has done with a recovered design, and the result. The
    /// values are "Save", "SaveAs", "SaveAsLatest", "SaveWhileClosing", and "CloseWOSave" for closing without
    /// saving.
    Attribute<IString> followUpWorkflow;
    Attribute<Status> status;
};

class AutoSaveEventSite : public EventSite {
public:
    virtual void autoSaveStarted(AutoSaveEvent&) {}
    virtual void autoSaveFinished(AutoSaveEvent&) {}
    virtual void autoSaveCancelStarted(AutoSaveEvent&) {}
    virtual void autoSaveCancelFinished(AutoSaveEvent&) {}
    virtual void autoSavedRecoveryFileDeleted(AutoSaveEvent&) {}
    virtual void recoverySavesAvailable(AutoSaveEvent&) {}
    virtual void recoverySavesChanged(AutoSaveEvent&) {}
    virtual void crashRecoveryAnalytics(AutoSaveEvent&) {}
    /// Fired when backups begin to fail, and when they work again. In the second case, `file` is the copy
    /// that was written successfully. It is empty if there are no more failures because the design was saved
    /// or closed.
    virtual void autoSaveTroubleChanged(AutoSaveEvent&) {}
};

class AutoSaveEventSource : public EventSource<AutoSaveEventSite> {
    using Site = AutoSaveEventSite;

public:
    static AutoSaveEventSource* get();
    void fireAutoSaveStarted(AutoSaveEvent& event) { fire(&Site::autoSaveStarted, event); }
    void fireAutoSaveFinished(AutoSaveEvent& event) { fire(&Site::autoSaveFinished, event); }
    void fireAutoSaveCancelStarted(AutoSaveEvent& event) { fire(&Site::autoSaveCancelStarted, event); }
    void fireAutoSaveCancelFinished(AutoSaveEvent& event) { fire(&Site::autoSaveCancelFinished, event); }
    void fireRecoveryFileDeleted(AutoSaveEvent& event) { fire(&Site::autoSavedRecoveryFileDeleted, event); }
    void fireRecoverySavesAvailable(AutoSaveEvent& event) { fire(&Site::recoverySavesAvailable, event); }
    void fireRecoverySavesChanged(AutoSaveEvent& event) { fire(&Site::recoverySavesChanged, event); }
    void fireCrashRecoveryAnalytics(AutoSaveEvent& event) { fire(&Site::crashRecoveryAnalytics, event); }
    void fireTroubleChanged(AutoSaveEvent& event) { fire(&Site::autoSaveTroubleChanged, event); }
};

/// Writes recovery copies of changed documents at intervals, and lists those that earlier runs have left.
class AutoSaveController {
public:
    static AutoSaveController* get();

    /// Starts the backups of open documents. Called when the program has started. For tests, documents can be
    /// backed up every few seconds instead of at the interval that the user has chosen.
    void start(bool everyFewSeconds = false);
    bool isAutoSaveCrashRecoveryEnabled() const {
        return AutoSaveOptionsGroup::get()->performCrashRecovery();
    }
    /// Writes the document's recovery copy now, if it would lose changes, and those of its changed
    /// references. `forgetUnrequested` keeps these copies.
    bool forceCrashRecoveryBackup(Document* document);
    /// Writes the recovery copies of all changed documents, and returns whether each has one now. `done` is
    /// called for each document that has one.
    bool backUpAll(const std::function<void(Document*)>& done = {});
    /// Deletes the copies of open documents that would lose nothing any more, since changes that were undone
    /// must not come back after a crash.
    void forgetNeedless();
    /// Deletes the copies of open documents that were only made in case of a crash. Called at the end of an
    /// automated run, which gives up what it hasn't saved. Copies from which documents were recovered are
    /// kept.
    void forgetUnrequested();
    /// Writes the recovery copy on another thread, while the user can work. The copy contains the design as
    /// it was when this function was called.
    void backUpInBackground(Document* document);

    /// The copies that can be recovered, newest first. Those of components are recovered together with their
    /// design and only listed if `componentsToo` is set. The copies of open designs are never listed, nor are
    /// saves that another copy contains.
    std::vector<AutoSavedFileInfo> getAllRecoverFiles(bool componentsToo = false) const;
    /// The copies with this `contextFolderName`, which are recovered together, by the paths of their files.
    /// For an empty name, returns all copies.
    std::map<IString, AutoSavedFileInfo> getAutoSavedFiles(const IString& contextFolder = {}) const;
    /// The recovery copy of a document; empty when there is none.
    IString getAutoSavedFile(const Document* document) const;
    /// For a document that is just being opened from a recovery copy, or was recovered without its file: the
    /// path of that file, which may be missing. Empty for other documents.
    IString originalFile(const Document& document) const;

    /// Has to be called if the service has lost a version, since other work may have got its number. The
    /// copies that began with it then count as made from an earlier one.
    void replaceVersion(const HString& lost, const HString& earlier);
    /// Has to be called when a save has changed nothing in a design but its links to components. The copies
    /// that began with the save before, `former`, then count as made from this one, so that the user isn't
    /// asked about it when he saves them.
    void replaceBase(const HString& former, const HString& base);

    /// Makes `deleteARecoveryFile` refuse to delete a copy until the document that was opened from it is
    /// saved or closed. Call `autoSavedFileOpened` as well, since it tells which document that is.
    void claimAutoSave(const IString& file);
    /// Has to be called when a copy was opened as `document`. The copy then belongs to this document: it is
    /// no longer listed as one to recover, and is deleted when the document is saved or closed. Only a lost
    /// version is listed again then, unless it was saved without changes.
    void autoSavedFileOpened(Document* document, const IString& file);
    /// Has to be called after `autoSavedFileOpened`, when the document is complete. What changes after this
    /// was changed by the user.
    void recovered(const Document* document);
    /// Whether the document was recovered from a lost version, or from work that began with one.
    bool containsLostVersion(const Document* document) const { return lostVersions_.contains(document); }
    /// Deletes a copy with those of its components, which `goesWith` returns.
    bool deleteARecoveryFile(const IString& file);
    /// The copies of components that can be recovered only together with this copy. Whoever asks the user
    /// whether to delete the copy has to name them.
    std::vector<AutoSavedFileInfo> goesWith(const IString& file) const;

    const std::set<Document*>& autoSaveFailingDocuments() const { return failing_; }
    void removeAutoSaveFailingDoc(Document* document) { failing_.erase(document); }
    /// The error of the last failed backup, until no changed design lacks its copy any more.
    const Status& trouble() const { return trouble_; }
    /// Whether the user has cancelled the document's last backup.
    bool isAutoSaveCancelled(const Document* document) const { return cancelled_.contains(document); }
    void removeAutoSaveCancelledDoc(const Document* document) { cancelled_.erase(document); }

    /// Whether recovery is switched on and there are copies that the user has not seen in the list yet.
    bool needToShowDocumentRecoveryDialog() const;
    void recoveryDialogShown();

    /// Set while the user signs out, and while the program exits without asking about unsaved work, for
    /// example when the system ends it. The recovery copies of documents that are closed meanwhile are kept.
    Attribute<bool> remoteTermination;
    /// Set while recovery copies are being opened, so that no backups begin.
    Attribute<bool> inFileRecoveryProcess;
    /// The interval, in seconds, at which the folder is checked for new and removed copies.
    void setRecoverySaveScanTime(int seconds);
    void resetRecoverySaveScanTime() { setRecoverySaveScanTime(60); }

private:
    friend class AutoSaveDisabler;
    AutoSaveController();
    void saveChanged();
    void scan();
    bool backUpNow(Document* document);
    bool backUpWithReferences(Document* document);
    struct Backup;
    std::shared_ptr<Backup> beginBackup(Document* document);
    bool endBackup(Backup& backup);
    void awaitBackup(const Document* document);
    IString contextOf(const Document* design);
    IString release(const Document* document);
    void forget(const Document* document);
    bool isAsLost(const Document* document) const;
    void releaseLostVersion(const Document* document, bool isSaved);
    void dropIfEmptied(const IString& context);
    bool isOwn(const IString& file) const;
    bool isBackupDue(Document* document);
    bool isCopyUpToDate(const Document* document) const;

    void noteOutcome(const Backup& backup);
    void endTrouble(const Document* document, const IString& copy);

    std::set<Document*> failing_;
    Status trouble_;
    /// The documents whose last backup has failed. `failing_` has only those for which the command
    /// `AutoSaveFilesCommand` hasn't repeated it yet.
    std::set<const Document*> troubled_;
    std::set<const Document*> cancelled_;
    std::set<IString> claimed_;
    /// The copies that could be recovered at the last scan.
    std::optional<std::set<IString>> scanned_;
    struct Copy {
        IString file;
        /// As `AutoSavedFileInfo::contextFolderName`.
        IString context;
        /// The change count of the document when the copy was written. Empty for a copy from which the
        /// document was recovered.
        std::optional<std::uint64_t> changeCount{};
        /// Whether somebody has requested this copy, or the document was recovered from it.
        bool isRequested = false;
    };
    std::map<const Document*, Copy> own_;
    /// The copy of a lost version that an open document contains.
    struct LostVersion {
        IString file;
        /// The state of the document while it has nothing but this version.
        std::optional<StepOrder::State> unchanged{};
    };
    std::map<const Document*, LostVersion> lostVersions_;
    std::map<const Document*, IString> contexts_;
    /// As `AutoSavedFileInfo::session`. Empty until the first backup, and after a sign-out.
    IString session_;
    std::map<const Document*, std::shared_ptr<Backup>> inBackground_;
    int disabled_ = 0;
    bool everyFewSeconds_ = false;
    int minutes_ = 0;
    class Watch;
    Watch* const watch_;
};

/// Stores a file of unsaved work as a recovery copy of the design in `info`, and sets `copy` to its path. Can
/// be called on any thread.
Status keepForRecovery(const std::filesystem::path& file, AutoSavedFileInfo info, IString* copy = nullptr);

/// The files from which the recovery copies of all users were made, and those that the copies show. Can be
/// called before anybody has signed in.
std::set<std::filesystem::path> filesNeededForRecovery();

/// While this object exists, no recovery copies are written at intervals, but only when other code requests
/// it.
class AutoSaveDisabler {
public:
    AutoSaveDisabler() { ++AutoSaveController::get()->disabled_; }
    ~AutoSaveDisabler() { --AutoSaveController::get()->disabled_; }
    AutoSaveDisabler(const AutoSaveDisabler&) = delete;
    AutoSaveDisabler& operator=(const AutoSaveDisabler&) = delete;
};

}  // namespace Ks
