/*
 * Declares the object through which cloud code reaches the user interface without building dialogs
 * or commands itself. The aggregator calls it through the base interface, and answers come back as
 * the return value and, where there is more to tell, through reference parameters. It also
 * receives online status events, which reset a part of its state. Only the two private members
 * last from one call to the next; everything else about a request lives in its parameters.
 */
#pragma once

#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Session/OnlineStatusController.h"

namespace Ku::Commands {

/// Shows the cloud browser's questions and messages, and updates the user interface for it. A function that
/// asks the user returns after he has answered.
class AggregatorUIHelper : public Ks::CloudBrowser::AggregatorUIHelperInterface,
                           public Ks::OnlineStatusEventSite {
public:
    // Subscribes the new object to the online status, so no further call is needed before
    // onlineStatusChanged can arrive.
    AggregatorUIHelper();

    // Returns true for any name, so the result doesn't tell whether the option has ever been set.
    // The same holds for the two hub functions, which may deliver an empty string.
    bool getOptionValue(const Ks::HString& name, Ks::IString& value) override;
    bool setOptionValue(const Ks::HString& name, const Ks::IString& value) override;
    bool getCurrentHubUrl(Ks::IString& url) override;
    bool getCurrentHubRegionId(Ks::IString& regionId) override;
    // Returns false if there is no such command; json may be read only after true.
    bool getCommandState(const Ks::HString& commandId, Ks::HString& json) override;
    // True means that the request was taken, not that the item has been refreshed: the command
    // runs later. This also applies to refreshCachedItem.
    bool refreshRenamedItem(const Ks::HString& urn, const Ks::HString& name) override;
    bool refreshCachedItem(const Ks::HString& urn) override;
    void updateBrowserWindow() override;
    void refreshDatapanel() override;
    void switchToOnline() override;
    void showSpinnerOnFileOrFolder(bool show, Ks::HString itemId) override;
    // An empty status stands for success as well as for nothing to do, for example with a null
    // asset. Assets that aren't designs give an error.
    Ks::Status executeBUComputeOnOAL(Ks::Asset* asset) override;

    // ---- choosing folders and files
    bool showCopyMoveDialog(const Ks::IString& title, bool isMove, const Ks::HString& itemsJson,
                            const Ks::HString& folderUrn) override;
    // Returns an empty list if nothing was chosen. localChosen is overwritten in every case, so
    // its value before the call doesn't matter.
    Files selectFiles(const Ks::IString& title, const Ks::HString& filter, const Ks::HString& folderUrn,
                      bool& localChosen, bool allowLocal, bool multiple, int requestKind) override;
    Files selectFilesForAction(const Ks::IString& title, const Ks::HString& filter,
                               const CustomAction& action, const Ks::HString& folderUrn, bool allowLocal,
                               bool multiple) override;
    // Returns one cloud file or null. It is selectFiles without local files and without multiple
    // selection, and requestKind has the same meaning as there.
    std::shared_ptr<Ks::CloudBrowser::File> selectFile(const Ks::IString& title, const Ks::HString& filter,
                                                       const Ks::HString& folderUrn,
                                                       int requestKind) override;
    // Accepts only the request kinds 0 to 2, fewer than selectFiles, and returns null for others
    // without asking. The caller should initialize localChosen and projectId, since they aren't
    // written in that case.
    std::shared_ptr<Ks::CloudBrowser::File> selectFileInProject(int requestKind, const Ks::IString& title,
                                                                const Ks::HString& filter,
                                                                const Ks::HString& folderUrn,
                                                                bool& localChosen, Ks::HString& projectId,
                                                                const QTFolderBrowserInfo& info,
                                                                DocumentCategory category) override;
    // Always offers local files, so a null result has to be read together with localChosen.
    // createCopy reports the state of the dialog's check box.
    std::shared_ptr<Ks::CloudBrowser::File> selectFileWithCopyOption(const Ks::IString& title,
                                                                     const Ks::HString& filter,
                                                                     const Ks::HString& folderUrn,
                                                                     bool& localChosen,
                                                                     bool& createCopy) override;
    // replacedId is the file to be replaced, while folderUrn is passed to the dialog as its
    // folder. replaceAll matters only if the result isn't null.
    std::shared_ptr<Ks::CloudBrowser::File> selectReplacementFile(const Ks::IString& title,
                                                                  const Ks::HString& filter,
                                                                  const Ks::HString& replacedId,
                                                                  const Ks::HString& folderUrn,
                                                                  bool& replaceAll) override;
    // Another name for selectFile with the same arguments. The call is virtual, so a class that
    // overrides selectFile changes this function too.
    std::shared_ptr<Ks::CloudBrowser::File> chooseFile(const Ks::IString& title, const Ks::HString& filter,
                                                       const Ks::HString& folderUrn,
                                                       int requestKind) override {
        return selectFile(title, filter, folderUrn, requestKind);
    }

    // ---- questions and messages
    bool confirmDelete(const Ks::HString& itemsJson, bool confirmed) override;
    bool confirmMoveToTrash(int referenceState, const Files& files, const Folders& folders) override;
    // There are two separate answers: the result and learnMore, so a caller has to look at both.
    bool confirmManyformRecompute(const std::set<Ks::IString>& assemblyNames, bool& learnMore) override;
    void showManyformPreviewMessage(bool now) override;
    bool confirmDocumentDeactivation() override;
    void showMessage(const Ks::IString& title, const Ks::IString& text) override;
    void openUploadAbortedNewDocumentDialog(const Ks::IString& documentPath) override;
    bool showUploadPermissionDeniedDialog(const Ks::WIPFileMetaData& document) override;
    void showFileSharingNotAllowedDialog() override;

    // ---- messages about references that can't be opened
    bool showAccessBlockedDialog(int commandKind, const Ks::IString& item, const Ks::HString& fileId,
                                 int referenceCount, const std::vector<Ks::HString>& referenceIds,
                                 const std::vector<Ks::HString>& knownIds,
                                 const Ks::HString& versionType) override;
    // Returns nothing; the answers are in openOverview and act, which the caller reads after the
    // call.
    void showBlockDialogWithRequestAccess(int commandKind, int count,
                                          const std::vector<Ks::IString>& inaccessibleProjects,
                                          const std::vector<Ks::IString>& archivedProjects,
                                          int deletedProjects,
                                          const std::vector<Ks::IString>& unreachableReferences,
                                          bool joinable, bool& openOverview, bool& act,
                                          const std::vector<Ks::IString>& missing) override;
    void showBlockDialogWithDetails(int commandKind, int count, bool& act) override;
    bool showBlockDialogForDrawing(int commandKind, const Ks::IString& sourceDesignName,
                                   const Ks::MissingXRefUtil::MissingLinkData& missingLink,
                                   const Ks::IString& item, const Ks::HString& sourceDesignId) override;
    void showBlockDialogForUnexpectedResponse(int commandKind) override;
    void showManyformBlockDialog(int commandKind) override;
    bool showResolveComponentsDialog(int commandKind) override;
    void trackResolveComponents(int commandKind, const Ks::IString& projectType,
                                const Ks::IString& reason) override;

    // Called by the event source, not by the aggregator. It acts only when the new state is
    // online.
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;

private:
    // Kept between calls so that one call can know about an earlier one. It starts as false and
    // becomes false again on each change to online.
    bool uploadAbortedDialogShown_ = false;
    /// The user's answer for further designs that can't be uploaded: the number of the button Save As or
    /// Open, by the ids of their waiting saves. Once such a save has arrived, a later one needs a new answer.
    std::map<Ks::HString, int> answersForOthers_;
};

}  // namespace Ku::Commands
