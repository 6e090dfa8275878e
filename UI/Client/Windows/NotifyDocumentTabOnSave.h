#pragma once

namespace Ku {

/// While this object exists, tabs don't change, so that a save that fails is never shown as successful. They
/// are updated at the end. Saves may nest.
class NotifyDocumentTabOnSave {
public:
    NotifyDocumentTabOnSave();
    ~NotifyDocumentTabOnSave();
    NotifyDocumentTabOnSave(const NotifyDocumentTabOnSave&) = delete;
    NotifyDocumentTabOnSave& operator=(const NotifyDocumentTabOnSave&) = delete;
};

}  // namespace Ku
