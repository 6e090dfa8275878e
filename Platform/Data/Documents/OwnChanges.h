#pragma once

namespace Ks {

class Document;

/// Whether the user has changed the document himself since it was saved. A replay neither saves nor drops
/// these changes without asking, only those that it has made.
bool hasOwnChanges(const Document& document);

}  // namespace Ks
