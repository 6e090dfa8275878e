#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Document.h"

namespace Ks {
struct AutoSavedFileInfo;
class Translator;
}  // namespace Ks

namespace Ku {
class CommandContext;
class CommandDefinition;
}  // namespace Ku

/// Functions with which commands open designs for the user.
namespace OpenDocumentUtil {

/// What to open and how, and the results.
struct OpenDocumentParams {
    Ks::IString filePath;
    Ks::IString displayName;
    /// Whether the file is the local copy of a design from a project.
    bool isCloud = false;
    /// Whether to create a new design with the file's content.
    bool asTemplate = false;
    /// Whether to show the design to the user. Otherwise it is opened in the background, for other designs or
    /// for a script.
    bool activate = true;
    bool readOnly = false;
    /// Whether the user was already asked about a recovery copy.
    bool skipRecoveryCheck = false;
    /// The recovery copy that he didn't want then. It is deleted after the design itself was opened.
    Ks::IString declinedRecoveryFile;
    /// The command that opens the design, which provides arguments and stores the results. May be null.
    Ku::CommandContext* commandContext = nullptr;
    Ku::CommandDefinition* commandDefinition = nullptr;
    std::shared_ptr<Ks::RelationshipGraph> relationshipGraph;
    std::shared_ptr<Ks::NWReqInfo> requestInfo;
    Ks::IString lineageUrn;

    /// Whether a script runs the command, so that the user is told and asked nothing.
    bool isForScript() const;
    /// Whether the file only provides the content of a new design.
    bool makesNewDesign() const;

    // ---- results
    bool openedFromRecovery = false;
    bool alreadyOpen = false;
    Ks::Document* document = nullptr;
};

/// Opens a design, or shows it if it is already open. Returns null when it could not be opened or shown. The
/// status has the reason.
Ks::Document* openDocument(OpenDocumentParams& params, Ks::Status& status);
Ks::Document* openDocument(const Ks::IString& path, const Ks::IString& displayName, Ks::Status& status,
                           bool isCloud, Ku::CommandContext* context = nullptr,
                           Ku::CommandDefinition* definition = nullptr);
/// Whether a design is being opened. The user can go on working while its components are downloaded, but no
/// other design can be shown then.
bool isOpening();
/// For callers that have opened a document themselves: checks, names, shows and announces `params.document`.
/// If that is null, tells the user why it could not be opened.
Ks::Document* completeOpen(OpenDocumentParams& params, Ks::Status& status);

/// Creates a new design from a file with a translator. Returns null when that has failed.
Ks::Document* translatorOpen(Ks::Translator* translator, const Ks::IString& path, Ks::Status& status,
                             bool isCloud, Ku::CommandContext* context = nullptr,
                             Ku::CommandDefinition* definition = nullptr, bool markDirty = false);

/// Detects a sign-out while a design is being opened. Create this object before you ask the user or wait for
/// something. A sign-out closes all designs, and none may be opened after it.
class OpeningSession {
public:
    OpeningSession();
    /// Returns false after a sign-out, and then marks the status as cancelled.
    bool goesOn(Ks::Status& status) const;

private:
    const bool wasSignedIn_;
};

/// Whether the command creates a new design from a file.
bool isNewFromLocal(const Ku::CommandContext* context);

/// Stores in the design and its components whether they are the latest versions.
void describeVersions(Ks::Document* document);
/// Some components may already be open in an older version, because other open designs show them. Replaces
/// them by their newest versions, but later, so that the user doesn't have to wait for it. The other
/// components stay as they are now, even if somebody saves them meanwhile. Tells the user which newest
/// versions can't be had, and a script also which of the shown saves won't be uploaded.
void renewComponentsLater(Ks::Document* document);

/// Draws the thumbnail of a cached design that has none beside its file. Lists show it if the service has
/// none.
void makeThumbnail(const Ks::IString& path);

// ---- recovery copies, in `RecoveryOpen.cpp`

/// If there is a recovery copy of the file, offers it to the user and opens it in place of the file. If this
/// returns null, the caller opens the file itself, unless the status is marked as cancelled.
Ks::Document* openRecoveryDocumentIfPresent(OpenDocumentParams& params, Ks::Status& status);
/// Opens a recovery copy that the user has chosen, in place of its original file if that is available.
Ks::Document* openRecoveryFile(const Ks::AutoSavedFileInfo& copy, Ks::Status& status);
/// Returns a sentence that names the components whose unsaved changes are deleted together with these copies,
/// as rich text. Empty if there are none.
Ks::IString componentsDeletedWith(const std::vector<Ks::AutoSavedFileInfo>& copies);
/// Returns a text that is the same for all recovery copies of one design.
Ks::IString designOf(const Ks::AutoSavedFileInfo& copy);
/// Opens several recovery copies one after the other, until the user cancels. Each design is opened only
/// once, from the newest copy that can be opened. Older copies stay in the list. Returns false when a copy
/// could not be opened.
bool openRecoveryFiles(std::vector<Ks::AutoSavedFileInfo> copies, Ks::Status* status = nullptr);

// ---- saves that wait for their upload

/// Finds the version of the design at `path` that was saved on this computer and still waits for its upload.
/// If this is another version than the one at `path`, asks the user whether to open it instead. Returns false
/// when there is none, or when the user doesn't want it.
bool getLocalVersionFile(const Ks::IString& path, Ks::IString& localFile);
Ks::Document* openLocalVersionIfQueued(const OpenDocumentParams& params, Ks::Status& status);
/// Converts a local time in the format "yyyyMMddThhmmss" to the text that the user reads. Ignores a fraction
/// of a second, which the times of recovery copies have. Empty if the text is not a valid time.
Ks::IString formatSavedTime(const Ks::IString& stamp);

}  // namespace OpenDocumentUtil
