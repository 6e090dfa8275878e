#pragma once

#include "Platform/Data/Documents/Links.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

#include <boost/uuid/uuid.hpp>

/// Steps that the ways of saving share.
namespace Ku::Commands::Utils {

/// What a design is saved as. Values above `convert` are questions to the user.
enum class ConfigurationState {
    standard = 1,
    configured = 2,
    convert = 3,
    choose = 4,
    mustConvert = 5,
    mayConvert = 6
};
enum class SaveAction { save = 0, dontSave = 1, cancel = 2 };

struct SaveConfiguration {
    ConfigurationState state{};
    SaveAction action = SaveAction::save;
};
/// An answer that `context` holds is taken, and a new one is left there: for recordings, and for later steps
/// of the same save. It may be null.
SaveConfiguration querySaveConfiguration(Ks::Document* document, bool saveAs, bool offerDontSave,
                                         bool promptsAllowed, CommandContext* context);
/// Whether closing the design needs more than a plain save.
bool isConfigurationPending(Ks::Document* document);
/// A configured design may get its milestones only when somebody asks for one, never with a save.
bool takesMilestone(const Ks::Document* document);

/// Asks where a design goes that gets a new place, and makes the item there.
struct NewDocumentSave {
    Ks::Document* document;
    Ks::IString& fileName;
    Ks::IString& partNumber;
    bool closing = false;
    bool saveAs = false;
    bool offerDontSave = false;
    DocumentUtils::RequestInfo info{};
    const Ks::HString* parentFolder = nullptr;
    bool dialogs = true;
    CommandContext* context = nullptr;
    Ks::Status* status = nullptr;
};
DocumentUtils::OpCode querySaveNewDocument(const NewDocumentSave& save);

/// Says why there is no place to save to at the moment.
void notifyNoPlace(const wchar_t* onlineKey, const wchar_t* offlineKey);

struct NewItem {
    Ks::Document* document;
    Ks::IString name;
    DocumentUtils::FolderPointer folder;
    Ks::IString description{};
    std::vector<Ks::IString> options{};
    bool closing = false;
    DocumentUtils::RequestInfo info{};
    bool saveAs = false;
    bool apiMode = false;
    CommandContext* context = nullptr;
};
bool createCloudItemInFolder(const NewItem& item, Ks::Status& status);

/// What makes a design the one it is in the cloud and on disk. A save that fails gives it back.
class DocumentIdentity {
public:
    explicit DocumentIdentity(Ks::Document* document);
    void restore() const;
    const Ks::IString& path() const { return path_; }
    const Ks::IString& lineageUrl() const { return lineageUrl_; }
    const Ks::IString& lineageId() const { return lineageId_; }
    const Ks::IString& url() const { return url_; }

private:
    const Ks::StrongRef<Ks::Document> document_;
    const boost::uuids::uuid identifier_;
    const Ks::IString path_, name_, url_, lineageUrl_, lineageId_, partNumber_, folderUrn_, projectId_;
    const bool isConfigured_, hasRules_, onDisk_, isCloud_, isLatest_, isConfigMember_, dirty_;
    /// The links that follow the newest versions, with those that they name.
    std::vector<std::pair<std::shared_ptr<Ks::LinkInfo>, Ks::IString>> following_;
};

/// Open designs that refer to the former item go on showing it, and not the copy that the document now is.
void reopenForHolders(const Ks::Document* document, const Ks::IString& formerLineageId);

/// The new item no longer is the one that somebody may have reserved or marked read-only.
void leaveFormerItem(Ks::Document* document, const DocumentIdentity& before);

DocumentUtils::OpCode saveClosingDirtyDocument(Ks::Document* document);
/// After a save that failed, with the reason.
bool queryCloseWithoutSave(const Ks::Document* document, const Ks::Status& status);
bool saveAsConfiguredDesignWithConversion(Ks::Document* document, const Ks::IString& description,
                                          bool milestone, bool defaultMilestoneName,
                                          const Ks::IString& milestoneName, bool closing, Ks::Status& status);

/// Asks where designs go that were made inside this one and have no place yet. False: the user cancelled.
bool checkIfProperLocationSetForCIP(Ks::Document* document, const Ks::IString& projectId,
                                    DocumentUtils::FolderPointer folder = {});
bool hasCrossProjectDeriveReference(Ks::Document* document, const Ks::IString& projectId);

/// Writes the pictures of those designs that are saved by now beside their cached files, and shows them in
/// lists. Files elsewhere get none, since a picture of that name may be the user's own.
void saveThumbnails(const std::vector<Ks::Document*>& designs);
void sendConfiguredDesignProgress(const Ks::IString& path);

Ks::IString defaultDescriptionText();
bool isOffline();
const Ks::UniqueString* argumentName(std::string_view name);

}  // namespace Ku::Commands::Utils
