#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "UI/Client/Framework/CommandContext.h"

#include <functional>

namespace Ks {
struct NWReqInfo;
}

namespace Ku::Commands {

/// Returns the time when the version was created, such as "2026-03-01T12:00:00.000Z".
Ks::HString timeOf(const Ks::CloudBrowser::FileVersion& version);

/// The parameters for opening a design, and the data that are collected meanwhile.
struct AttachmentOpening {
    AttachmentOpening(Ks::IString uri, const Ks::JSONNode& arguments, CommandContext* context,
                      Ks::Status& status);

    /// Whether the argument has the value "true".
    bool isSet(const char* argument) const;
    /// Returns the path of the file on this computer, without asking the service. Empty when there is none.
    std::filesystem::path cachedPath();
    /// Download the design and set `path`. The first one also sets `graph`: the design and all that it uses.
    /// The second one is only used while `openWithRGEnabled` is off.
    Ks::eDownloadStatus prepareForOpenWithRG();
    Ks::eDownloadStatus prepareForLegacyOpen();
    /// Returns the name that the user knows. The second one is escaped for rich text.
    Ks::IString name() const;
    Ks::IString nameForPeople() const;

    /// A lineage means the user's newest work on the design, and a version exactly that one.
    const Ks::IString uri;
    const Ks::JSONNode arguments;
    CommandContext* const context;
    Ks::Status& status;

    /// The lineage of the design. If `arguments` doesn't contain it, this is the same as `uri`.
    Ks::HString itemId;
    std::shared_ptr<Ks::CloudBrowser::File> file;
    /// The version in `uri` if it isn't the newest work. It is opened read-only, beside the working copy.
    std::shared_ptr<Ks::CloudBrowser::FileVersion> earlier;
    bool readOnly, hideVersionInfo, isNewDesign;
    std::shared_ptr<Ks::NWReqInfo> requestInfo;
    std::filesystem::path path;
    std::shared_ptr<Ks::RelationshipGraph> graph;
    /// Whether a recovery copy was already looked for, and offered to the user if there was one. If he
    /// doesn't want it, the next member has its path.
    bool recoveryChecked = false;
    Ks::IString declinedRecoveryFile;

private:
    bool isBlockedDrawing(bool& isRestored) const;
    bool isBlockedDesign() const;
    Ks::eDownloadStatus retryLatestNotYetAvailable(const Ks::RelationshipGraphParams& params);
    bool askLatestNotYetAvailable() const;
    void useCachedDesign();
};

/// Whether the design is in the trash, is not open here, and has no changes that wait for their upload.
bool isOnlyInTrash(const Ks::HString& lineageUrn);

}  // namespace Ku::Commands
