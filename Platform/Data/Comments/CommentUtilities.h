#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Selection.h"

#include <memory>

namespace Ks {

class Document;
namespace CloudService {
struct CloudFile;
}

/// Functions that connect designs with their comments. Some names are misspelt, but other modules use them.
namespace CloudBrowser::Comments::Utilities {

using CloudFilePointer = std::unique_ptr<CloudService::CloudFile>;

/// Returns the cached record of the active design; null when there is none or it is in no project. Sets `urn`
/// to its lineage, and `version` to the number of the version that the document shows.
CloudFilePointer getActiveDocucmentUrn(Document*& document, HString& urn, HString& version, Status& status);
CloudFilePointer getDocucmentUrn(const Document* document, HString& urn, HString& version, Status& status);
bool getCloudFileUrn(const CloudService::CloudFile& file, HString& urn, HString& version);

/// Returns false when nobody is signed in.
bool currentUser(HString& id, HString& fullName);
HString generateRequestToken();
HString rootAnalyticsName();
/// The id under which a comment is linked to an object. It stands for the same object in all versions of the
/// design. The numbers of `ObjectPath::toString` alone may belong to another object there. `objectWithId`
/// then returns an empty path.
HString externalIdOf(const ObjectPath& object);
ObjectPath objectWithId(Asset* asset, std::string_view externalId);
/// Returns 1 if a comment can be linked to a body of the design, and 0 if the design has to be saved before.
int getLinkEntitySupportStatus(const Document* document);
/// Names the people who are mentioned by their address: "@robin@example.org" becomes "@Robin Berg". True when
/// the text has changed.
bool updateAtMention(HString& text);

}  // namespace CloudBrowser::Comments::Utilities
}  // namespace Ks
