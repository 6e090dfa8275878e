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

/// When the version was made: "2026-03-01T12:00:00.000Z".
Ks::HString timeOf(const Ks::CloudBrowser::FileVersion& version);

/// What is asked of one opening of a design, and what has become known of it on the way.
struct AttachmentOpening {
    AttachmentOpening(Ks::IString uri, const Ks::JSONNode& arguments, CommandContext* context,
                      Ks::Status& status);

    /// Whether a version is wanted that later ones have followed.
    bool isEarlierVersion() const;
    /// Whether a flag among the arguments is set; only the text "true" sets one.
    bool isSet(const char* argument) const;
    /// The file on this computer, without asking the service; empty when there is none.
    std::filesystem::path cachedPath();
    /// Fetch the design, set `path` and, the first one, `graph`.
    Ks::eDownloadStatus prepareForOpenWithRG();
    Ks::eDownloadStatus prepareForLegacyOpen();
    /// What a person calls it; safe for rich text.
    Ks::IString nameForPeople() const;

    const Ks::IString uri;
    const Ks::JSONNode arguments;
    CommandContext* const context;
    Ks::Status& status;

    /// The item in its project.
    Ks::HString itemId;
    std::shared_ptr<Ks::CloudBrowser::File> file;
    std::shared_ptr<Ks::CloudBrowser::FileVersion> version;
    bool openVersion, readOnly, hideVersionInfo, isNewDesign;
    std::shared_ptr<Ks::NWReqInfo> requestInfo;
    std::filesystem::path path;
    std::shared_ptr<Ks::RelationshipGraph> graph;
    /// The user has been asked about a recovery copy, if there is one, and doesn't want this one.
    bool recoveryChecked = false;
    Ks::IString declinedRecoveryFile;
    /// Called with false before the user is asked something, so that nothing stands in front of it.
    std::function<void(bool)> showProgress = [](bool) {};

private:
    bool isBlockedDrawing() const;
    bool isBlockedDesign() const;
    Ks::eDownloadStatus retryLatestNotYetAvailable(const Ks::RelationshipGraphParams& params);
    bool askLatestNotYetAvailable() const;
    void useCachedDesign();
};

/// Whether the design was deleted, and is neither open here nor has changes that wait for their upload.
bool isOnlyInTrash(const Ks::HString& lineageUrn);

}  // namespace Ku::Commands
