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

/// How designs are opened, whoever asks for it.
namespace OpenDocumentUtil {

struct OpenDocumentParams {
    OpenDocumentParams(Ks::IString filePath, Ks::IString displayName, bool isCloud)
        : filePath(std::move(filePath)), displayName(std::move(displayName)), isCloud(isCloud) {}

    Ks::IString filePath;
    Ks::IString displayName;
    /// The file is the local copy of a design from a project.
    bool isCloud;
    /// Make a new design with the file's content.
    bool asTemplate = false;
    /// Take the user to the design.
    bool activate = true;
    bool readOnly = false;
    bool skipRecoveryCheck = false;
    /// The command that opens, for its arguments and results. May be null.
    Ku::CommandContext* commandContext = nullptr;
    Ku::CommandDefinition* commandDefinition = nullptr;
    std::shared_ptr<Ks::RelationshipGraph> relationshipGraph;
    std::shared_ptr<Ks::NWReqInfo> requestInfo;
    Ks::IString lineageUrn;

    // What came of it.
    bool openedFromRecovery = false;
    /// The recovery copy that the user doesn't want. It goes when the design itself has been opened.
    Ks::IString declinedRecoveryFile;
    bool alreadyOpen = false;
    Ks::Document* document = nullptr;
};

/// Opens a design, or shows it when it is open already. Null when nothing was opened; the status says why.
Ks::Document* openDocument(OpenDocumentParams& params, Ks::Status& status);
Ks::Document* openDocument(const Ks::IString& path, const Ks::IString& displayName, Ks::Status& status,
                           bool isCloud, Ku::CommandContext* context = nullptr,
                           Ku::CommandDefinition* definition = nullptr);
/// Checks, names, shows and announces the document in `params`; for those that have opened it themselves.
Ks::Document* completeOpen(OpenDocumentParams& params, Ks::Status& status);

/// Has a translator make a new design of a file. Null when that failed.
Ks::Document* translatorOpen(Ks::Translator* translator, const Ks::IString& path, Ks::Status& status,
                             bool isCloud, Ku::CommandContext* context, Ku::CommandDefinition* definition,
                             bool markDirty);

/// Made before the user is asked or waits for something. Signing out closes all designs, and none may open
/// after it.
class OpeningSession {
public:
    OpeningSession();
    /// False after a sign-out: the opening counts as cancelled.
    bool goesOn(Ks::Status& status) const;

private:
    const bool wasSignedIn_;
};

/// Offers the recovery copy that a crash has left of the file, and opens it in the file's place. Null without
/// one, or when the user wants the file itself.
Ks::Document* openRecoveryDocumentIfPresent(OpenDocumentParams& params, Ks::Status& status);
/// Opens a recovery copy that the user has chosen. It takes the place of its file, as long as that exists.
Ks::Document* openRecoveryFile(const Ks::AutoSavedFileInfo& copy, Ks::Status& status);
/// The same one after the other, until the user would rather keep what is open. A design is opened once, from
/// its latest copy, and earlier ones stay in the list. False when a copy could not be opened.
bool openRecoveryFiles(std::vector<Ks::AutoSavedFileInfo> copies, Ks::Status* status = nullptr);

/// Whether the command makes a new design from a file.
bool isNewFromLocal(const Ku::CommandContext* context);

/// A version that was saved here and still waits for its upload, when the user wants that one.
bool getLocalVersionFile(const Ks::IString& path, Ks::IString& localFile);
Ks::Document* openLocalVersionIfQueued(const OpenDocumentParams& params, Ks::Status& status);
/// "yyyyMMddThhmmss" as people read it; empty when it is no time.
Ks::IString formatSavedTime(const Ks::IString& stamp);

}  // namespace OpenDocumentUtil
