#pragma once

namespace Ku {

/// While a save runs, tabs stay as they are; they show its outcome at the end. Otherwise one that fails would
/// show its design as saved in between. Saves may nest.
class NotifyDocumentTabOnSave {
public:
    NotifyDocumentTabOnSave();
    ~NotifyDocumentTabOnSave();
    NotifyDocumentTabOnSave(const NotifyDocumentTabOnSave&) = delete;
    NotifyDocumentTabOnSave& operator=(const NotifyDocumentTabOnSave&) = delete;
};

}  // namespace Ku
