#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/ProductData.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"

#include <boost/uuid/uuid.hpp>

namespace Ks::CloudService {
struct CloudFile;
struct MovedDesign;
}  // namespace Ks::CloudService

/// Steps that the different ways of saving have in common.
namespace Ku::Commands::Utils {

struct VersionLabel;
class DocumentIdentity;

/// How a design with configurations is saved, see `Ks::IConfigMemberUtil::SaveState`. For values above
/// `convert`, the user has to be asked.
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
    /// Why the design can't be saved now. The user has read it.
    Ks::Status refusal{};
};
/// Returns how to save the design, and asks the user if necessary. An answer in `context` is used. A new
/// answer is stored there for recordings and for later steps of the same save. `context` may be null.
SaveConfiguration querySaveConfiguration(Ks::Document* document, bool saveAs, bool offerDontSave,
                                         bool promptsAllowed, CommandContext* context);
/// Returns false, with an error in the status, if the next version was given a name, but will be one of a
/// configured design, which can't have it.
bool checkNameOfVersion(const Ks::Document& document, ConfigurationState state, Ks::Status& status);
/// Whether saving the design converts it to a configured one, or asks the user about that.
bool isConfigurationPending(Ks::Document* document);
/// For saves that are recorded in a line of their own. If the first returns true before the save, the line
/// needs `ConfigSaveState` with the answer that the second returns after it. Otherwise a replay would ask.
bool asksAboutConfigurations(Ks::Document* document);
std::int64_t answerAboutConfigurations(Ks::Document* saved, bool isNew);

/// Remembers that the user only looks at this design, which was opened from a file of another program. Until
/// one of the two changes, closing the design asks nothing. `read` is the file's state before it was read.
void noteOnlyLookedAt(const Ks::Document& document, const std::filesystem::path& file,
                      Ks::FileUtil::State read);
bool isOnlyLookedAt(const Ks::Document& document);
/// Whether the user would lose changes of his own if these changed designs closed without being saved.
bool areOwnChanges(const std::vector<Ks::Document*>& lost);

/// What the user chooses for one save lies in the documents: the description, the name of the version and the
/// part number. This object lives as long as the save, and clears all of it, so that the next save doesn't
/// take what belonged to a cancelled one. Inside another one, it does nothing.
class ChoicesOfOneSave {
public:
    ChoicesOfOneSave() { ++depth_; }
    ~ChoicesOfOneSave();
    Q_DISABLE_COPY_MOVE(ChoicesOfOneSave)

private:
    static inline int depth_ = 0;
};

/// Asks for the place of a new item, and saves the design there. If this fails, the design stays unchanged.
DocumentUtils::OpCode querySaveNewDocument(Ks::Document* document, const DocumentUtils::SaveOptions& options,
                                           bool offerDontSave, Ks::Status& status);

/// Tells the user why there is no project to save in.
Ks::IString whyNoPlace();
/// Returns why a script that names no project can't store a new design or file.
Ks::Status whyNoProject();
/// Tells the user why there is no place to save to at the moment. The keys are the ids of the message, one
/// for online and one for offline work.
void notifyNoPlace(const wchar_t* onlineKey, const wchar_t* offlineKey);

struct NewItem {
    Ks::Document* document;
    Ks::IString name;
    DocumentUtils::FolderPointer folder;
    /// Is only for the design itself. Components that are saved with it get the document's description.
    Ks::IString description{};
    /// Can contain these texts: "isMilestoneChecked:true" makes the first version a milestone, and
    /// "milestone:Release 1" gives the name of that milestone. "isMilestoneDefaultNameUsed:true" reports to
    /// analytics that the user hasn't changed the proposed name. "converts:" with a lineage makes that design
    /// the first configuration of the new one.
    std::vector<Ks::IString> options{};
    bool closing = false;
    DocumentUtils::RequestInfo info{};
    bool saveAs = false;
    bool apiMode = false;
    CommandContext* context = nullptr;
    /// The design as it was before. If its project has refused saves of it, they go along.
    const DocumentIdentity* former = nullptr;
};
/// Does the same as `DocumentUtils::createPLMNewItem`, but tells the user when there is no folder.
bool createCloudItemInFolder(const NewItem& item, Ks::Status& status);

/// The properties that identify a design in the cloud and on disk. After a failed save, `restore` sets them
/// again.
class DocumentIdentity {
public:
    explicit DocumentIdentity(Ks::Document* document);
    void restore() const;
    /// Has to be called after the document was saved elsewhere. Discards saves that its former project has
    /// refused, if the new design contains them. A recovery copy can be older than these saves.
    void giveUpRefusedSaves() const;
    /// Has to be called before Save As. If the user has changed the design inside another open one, that
    /// keeps the changes and saves them with its next save.
    void keepForHolders();
    /// Has to be called after Save As. Open designs that have shown the former item show it again, in the
    /// same version, and not the copy.
    void reopenForHolders() const;
    const Ks::IString& path() const { return path_; }
    const Ks::IString& lineageId() const { return lineageId_; }
    /// Whether the design itself had changes.
    bool hadChanges() const { return hadChanges_; }
    /// Whether these changes were all saved, though perhaps refused by the project.
    bool isAsSaved() const { return isAsSaved_; }
    /// Whether the design contains all saves in its file. Otherwise they stay there.
    bool containsSaves() const { return !lacksSaves_; }

private:
    Ks::StrongRef<Ks::Document> openChanged() const;

    const Ks::StrongRef<Ks::Document> document_;
    const boost::uuids::uuid identifier_;
    const Ks::IString path_, name_, url_, lineageUrl_, lineageId_, partNumber_, folderUrn_, projectId_;
    const Ks::HString base_;
    const bool hasRules_, onDisk_, isCloud_, isLatest_, isConfigMember_, isRecovered_, lacksSaves_, dirty_,
        hadChanges_, isAsSaved_;
    const Ks::ProductData::Numbering numbering_;
    /// The links that followed the newest versions before the save, with the versions that they led to.
    std::vector<std::pair<std::shared_ptr<Ks::LinkInfo>, Ks::IString>> following_;
    /// The open design inside which the user has changed this one, and a file with these changes.
    Ks::PassiveRef<Ks::Document> changedInside_;
    /// Whether the file also contains changes that the user has made in other tabs.
    bool changedElsewhere_ = false;
    std::unique_ptr<Ks::TemporaryFile> changes_;
    /// Components that have no file before the save, by the names of their links in that file.
    std::vector<std::pair<Ks::IString, Ks::StrongRef<Ks::Document>>> newComponents_;
};

/// Open designs that show this document as the item with that lineage open the item again.
void reopenForHolders(const Ks::Document* document, const Ks::IString& formerLineageId);

/// If the project has refused a design and its components, the user saves them one by one elsewhere. This
/// makes the design refer to the components that he has saved already, until the save fails.
class MovedComponents {
public:
    /// `folder` is the place that the user has chosen for the design.
    MovedComponents(Ks::Document& document, const Ks::HString& folder);
    ~MovedComponents();
    Q_DISABLE_COPY_MOVE(MovedComponents)
    void isSaved() { isSaved_ = true; }
    /// Called before the components of a design are opened, and when a recovery copy has taken its place. It
    /// may still refer to components in a project that was deleted, or to saves that a project has refused.
    static void follow(Ks::Document& document);
    /// Called when changes to a component were saved elsewhere, since its project doesn't take them. Makes
    /// open designs that show these changes refer to the new design, if their last save has the changes or
    /// was made elsewhere without them, or if they can only be saved elsewhere too.
    static void keepShowing(const Ks::Document& moved, const Ks::IString& formerLineageId);
    /// Called before a design is saved in its place. While it could only be saved elsewhere, it may have
    /// followed components into another team. Makes it refer to those in their projects again, and tells the
    /// user.
    static void stayInTeam(Ks::Document& document);

private:
    /// Where a link leads.
    struct Target {
        Ks::IString lineageId, lineageUrn, versionUrn, path, name;
        Ks::IString former{};
        std::vector<Ks::HString> kept{};
    };
    static Target targetIn(const Ks::CloudService::CloudFile& file);
    using Designs = std::map<Ks::HString, Ks::CloudService::MovedDesign>;
    MovedComponents(Ks::Document& document, const Designs& moved, const Ks::HString& team,
                    bool onlyFromDeleted);
    static void lead(Ks::LinkInfo& link, const Target& target);
    /// Exchanges the targets of the links with those in `links_`.
    void exchange();
    void reopen();

    const Ks::StrongRef<Ks::Document> document_;
    std::vector<std::pair<std::shared_ptr<Ks::LinkInfo>, Target>> links_;
    bool isSaved_ = false;
};
/// Completes Save As for the former item: ends its reservation, and makes other designs refer to it again.
void leaveFormerItem(Ks::Document* document, const DocumentIdentity& before);

DocumentUtils::OpCode saveClosingDirtyDocument(Ks::Document* document);
/// Asks whether to close a design although its save has failed. `status` contains the reason. Returns
/// `dontSave` or `keepOpen`.
DocumentUtils::OpCode queryCloseWithoutSave(const Ks::Document* document, const Ks::Status& status);
bool saveAsConfiguredDesignWithConversion(Ks::Document* document, const VersionLabel& label, bool closing,
                                          Ks::Status& status);

/// Asks for a folder for designs that were created inside this one and have no valid folder. Returns false
/// when the user cancels.
bool checkIfProperLocationSetForCIP(Ks::Document* document, const Ks::IString& projectId,
                                    DocumentUtils::FolderPointer folder = {});
bool hasCrossProjectDeriveReference(Ks::Document* document, const Ks::IString& projectId);
/// Whether a copy of the design can be saved in this folder. If not, tells the user, and adds an error for
/// scripts.
bool mayBeIn(Ks::Document* document, const DocumentUtils::FolderPointer& folder, Ks::Status& status);

/// Writes thumbnails beside the cached files of the designs that were saved, and shows them in lists. Designs
/// outside the cache get none, since a picture with that name may be the user's own.
void saveThumbnails(const std::vector<Ks::Document*>& designs);
void sendConfiguredDesignProgress(const Ks::IString& path);

Ks::IString defaultDescriptionText();
bool isOffline();
const Ks::UniqueString* argumentName(std::string_view name);

}  // namespace Ku::Commands::Utils
