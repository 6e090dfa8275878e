#pragma once

#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Cloud/Browser.h"

#include <map>
#include <set>

namespace Ks {
class Asset;
class WIPFileMetaData;
namespace MissingXRefUtil {
struct MissingLinkData;
}
}  // namespace Ks

namespace Ks::CloudBrowser {

/// What a caller can change in the file picker: the text of its button, and the designs that it lists.
class AggregatorSelectDocumentCustomAction {
public:
    IString buttonText;
    /// Whether the button needs the permission to write in the folder, not only to read.
    bool changesFiles = false;
    std::function<bool(const std::shared_ptr<File>&)> accepts;
    bool filter(const std::shared_ptr<File>& file) const { return !accepts || accepts(file); }
    /// Finds the files of a folder that can be selected together with `first`, including `first`. Without
    /// this function, all files can.
    std::function<void(const Collection<File>&, const std::shared_ptr<File>& first, std::set<HString>& ids)>
        findCompanions;
    std::set<HString> acceptedIds;
};

// The functions of the following class don't use their parameters, but the names explain the questions.
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wunused-parameter"

/// What the cloud browser asks of the user interface. The functions are called on the user-interface thread,
/// may show a modal dialog, and return when the user has decided. This base class is used when there is no
/// user interface. It answers every question with no, but allows deletions that are already confirmed.
class AggregatorUIHelperInterface {
public:
    using Files = std::vector<std::shared_ptr<File>>;
    using Folders = std::vector<std::shared_ptr<Folder>>;
    using CustomAction = std::shared_ptr<AggregatorSelectDocumentCustomAction>;
    /// A local folder that the picker offers in addition to the projects, and its name.
    struct QTFolderBrowserInfo {
        IString localRoot;
        IString localRootName;
    };
    enum class DocumentCategory { any = 0 };

    virtual ~AggregatorUIHelperInterface() = default;

    virtual bool getOptionValue(const HString&, IString&) { return false; }
    virtual bool setOptionValue(const HString&, const IString&) { return false; }
    virtual bool getCurrentHubUrl(IString&) { return false; }
    virtual bool getCurrentHubRegionId(IString&) { return false; }
    virtual bool getCommandState(const HString&, HString&) { return false; }
    virtual bool confirmDelete(const HString& itemsJson, bool confirmed) {
        return confirmed && !itemsJson.empty();
    }
    virtual bool refreshRenamedItem(const HString& urn, const HString& name) { return false; }
    virtual bool refreshCachedItem(const HString& urn) { return false; }
    virtual void showMessage(const IString& title, const IString& text) {}
    virtual bool showCopyMoveDialog(const IString& title, bool isMove, const HString& itemsJson,
                                    const HString& folderUrn) {
        return false;
    }
    virtual Files selectFiles(const IString& title, const HString& filter, const HString& folderUrn,
                              bool& localChosen, bool allowLocal, bool multiple, int requestKind) {
        return {};
    }
    virtual Files selectFilesForAction(const IString& title, const HString& filter,
                                       const CustomAction& action, const HString& folderUrn, bool allowLocal,
                                       bool multiple) {
        return {};
    }
    virtual std::shared_ptr<File> selectFile(const IString& title, const HString& filter,
                                             const HString& folderUrn, int requestKind) {
        return {};
    }
    virtual std::shared_ptr<File> selectFileInProject(int requestKind, const IString& title,
                                                      const HString& filter, const HString& folderUrn,
                                                      bool& localChosen, HString& projectId,
                                                      const QTFolderBrowserInfo& info,
                                                      DocumentCategory category) {
        return {};
    }
    virtual std::shared_ptr<File> selectFileWithCopyOption(const IString& title, const HString& filter,
                                                           const HString& folderUrn, bool& localChosen,
                                                           bool& createCopy) {
        return {};
    }
    virtual std::shared_ptr<File> selectReplacementFile(const IString& title, const HString& filter,
                                                        const HString& replacedId, const HString& folderUrn,
                                                        bool& replaceAll) {
        return {};
    }
    virtual std::shared_ptr<File> chooseFile(const IString& title, const HString& filter,
                                             const HString& folderUrn, int requestKind) {
        return {};
    }
    virtual void updateBrowserWindow() {}
    virtual void refreshDatapanel() {}
    virtual void switchToOnline() {}
    virtual bool showAccessBlockedDialog(int commandKind, const IString& item, const HString& fileId,
                                         int referenceCount, const std::vector<HString>& referenceIds,
                                         const std::vector<HString>& knownIds, const HString& versionType) {
        return false;
    }
    /// `missing` has a line of rich text for each missing design.
    virtual void showBlockDialogWithRequestAccess(int commandKind, int count,
                                                  const std::vector<IString>& inaccessibleProjects,
                                                  const std::vector<IString>& archivedProjects,
                                                  int deletedProjects,
                                                  const std::vector<IString>& unreachableReferences,
                                                  bool joinable, bool& openOverview, bool& act,
                                                  const std::vector<IString>& missing) {}
    virtual void showBlockDialogWithDetails(int commandKind, int count, bool& act) {}
    /// Returns whether the source has been restored, so that the caller can go on.
    virtual bool showBlockDialogForDrawing(int commandKind, const IString& sourceDesignName,
                                           const MissingXRefUtil::MissingLinkData& missingLink,
                                           const IString& item, const HString& sourceDesignId) {
        return false;
    }
    virtual void showBlockDialogForUnexpectedResponse(int commandKind) {}
    virtual void showManyformBlockDialog(int commandKind) {}
    virtual bool confirmManyformRecompute(const std::set<IString>& assemblyNames, bool& learnMore) {
        return false;
    }
    virtual void showManyformPreviewMessage(bool now) {}
    virtual void showSpinnerOnFileOrFolder(bool show, HString itemId) {}
    virtual bool confirmDocumentDeactivation() { return false; }
    virtual void openUploadAbortedNewDocumentDialog(const IString& documentPath) {}
    virtual bool showUploadPermissionDeniedDialog(const WIPFileMetaData& document) { return false; }
    virtual void showFileSharingNotAllowedDialog() {}
    virtual bool showResolveComponentsDialog(int commandKind) { return false; }
    virtual void trackResolveComponents(int commandKind, const IString& projectType, const IString& reason) {}
    virtual bool confirmMoveToTrash(int referenceState, const Files& files, const Folders& folders) {
        return false;
    }
    virtual Status executeBUComputeOnOAL(Asset* asset) { return {}; }
};

#pragma clang diagnostic pop

/// A named piece of work that a page starts with `openTicket`. It stays alive until it has called `done` or
/// `error`. Each result is passed to the callback of `openTicket` or, if there is none, sent to all pages as
/// an event with the workflow's name.
class Workflow : public std::enable_shared_from_this<Workflow> {
public:
    using Arguments = std::shared_ptr<JSONNode>;
    Workflow(HString name, Arguments args) : name_(std::move(name)), args_(std::move(args)) {}
    virtual ~Workflow() = default;

    const HString& name() const { return name_; }
    const JSONNode& args() const { return *args_; }

    virtual bool scriptable() const { return true; }
    /// Starts the work. Returns false if it isn't possible with these arguments. Sets `asynchronous` if the
    /// work continues after the return.
    virtual bool onExecute(bool& asynchronous) = 0;
    virtual void done(const HString& result, const char* = nullptr) { answer(result, true, false); }
    virtual void done(const JSONNode& result, const char* text = nullptr) { done(result.stringify(), text); }
    virtual void progress(const HString& result) { answer(result, false, false); }
    virtual void progress(const JSONNode& result) { progress(result.stringify()); }
    virtual void error(const HString& reason);
    virtual void error(const Status& status) { error(ToHString(status.toString())); }

    /// All callers pass this function to `registerWorkflow`, which requires a translator for the arguments
    /// but doesn't use it.
    static HString translateArgs(const HString& args) { return args; }

private:
    friend class Aggregator;
    using Callback = std::function<void(const HString& result, bool complete, bool failed)>;
    bool start(Callback callback);
    void answer(const HString& result, bool complete, bool failed);

    const HString name_;
    const Arguments args_;
    Callback callback_;
    std::shared_ptr<Workflow> self_;
};

/// Answers requests of pages and text commands about projects, folders and files, and informs them about
/// changes.
///
/// A ticket is a request by name with JSON arguments. Its callback runs on the user-interface thread, once or
/// several times. Its parameters are the ticket name, the data as JSON, whether the answer is complete, a
/// flag that is always false, and whether the request has failed. After a failure, the data are
/// {"error_reason": …}.
class Aggregator {
public:
    static Aggregator* get();

    void setUIHelperInterface(std::unique_ptr<AggregatorUIHelperInterface> helper);
    /// Never null.
    AggregatorUIHelperInterface* getUIHelperInterface() const { return helper_.get(); }

    using Callback =
        std::function<void(const HString& ticket, HString data, bool complete, bool, bool failed)>;
    /// Returns false when there is no ticket or workflow with this name, or when the workflow isn't possible
    /// with these arguments.
    bool openTicket(const HString& name, const HString& json, const Callback& callback);
    bool openTicket(const HString& name, const std::shared_ptr<JSONNode>& args, const Callback& callback);

    /// Fills `answer` from the arguments. Runs on the cloud browser's thread. Tickets that may ask the user,
    /// and all tickets while the program is offline, run on the user-interface thread.
    using Ticket = std::function<Status(const JSONRef& args, const JSONRef& answer)>;
    void registerTicket(const HString& name, Ticket ticket, bool onUIThread = false);

    using Factory =
        std::function<std::shared_ptr<Workflow>(const HString& name, const Workflow::Arguments& args)>;
    using Translator = std::function<HString(const HString& args)>;
    void registerWorkflow(const HString& name, std::pair<Factory, Translator> workflow);

    /// Sends an event to all pages. For the answer of a workflow, the flags mean the same as in a ticket's
    /// callback. Other events don't need them.
    void sendJSEvent(const HString& name, const HString& json, bool complete = true, bool partial = false,
                     bool failed = false);
    template <class E>
    void sendEvent(E event) {
        AggregatorEventSource::get()->fireEvent(event);
    }

private:
    Aggregator();
    struct Registered {
        Ticket run;
        bool onUIThread;
    };
    mutable std::mutex mutex_;
    std::map<HString, Registered> tickets_;
    std::map<HString, std::pair<Factory, Translator>> workflows_;
    std::unique_ptr<AggregatorUIHelperInterface> helper_ = std::make_unique<AggregatorUIHelperInterface>();
};

/// A file has changed ("tempfile_update"), or was opened ("file_open").
class AggregatorFileEvent : public AggregatorBaseEvent {
public:
    AggregatorFileEvent(HString id, std::shared_ptr<File> file)
        : AggregatorBaseEvent(std::move(id)), file_(std::move(file)) {}
    const std::shared_ptr<File>& file() const { return file_; }

private:
    std::shared_ptr<File> file_;
};

class AggregatorFolderEvent : public AggregatorBaseEvent {
public:
    AggregatorFolderEvent(HString id, std::shared_ptr<Folder> folder)
        : AggregatorBaseEvent(std::move(id)), folder_(std::move(folder)) {}
    const std::shared_ptr<Folder>& folder() const { return folder_; }

private:
    std::shared_ptr<Folder> folder_;
};

class AggregatorGroupEvent : public AggregatorBaseEvent {
public:
    AggregatorGroupEvent(HString id, std::shared_ptr<Group> group)
        : AggregatorBaseEvent(std::move(id)), group_(std::move(group)) {}
    const std::shared_ptr<Group>& group() const { return group_; }

private:
    std::shared_ptr<Group> group_;
};

}  // namespace Ks::CloudBrowser
