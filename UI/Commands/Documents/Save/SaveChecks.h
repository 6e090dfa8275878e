#pragma once

#include "Platform/Base/Status.h"

namespace Ks {
class Document;
}

namespace Ku::Commands::Utils {

/// Tells the user why a design can't be saved. The keys name the notices, so that each feature replaces its
/// own.
struct SaveRefusals {
    const wchar_t* reserved;
    const wchar_t* readOnlyForMe;
    const wchar_t* readOnlyChild;

    /// False after a notice.
    bool check(const Ks::Document* document) const;
    void tellReserved(const Ks::Document* document) const;
    void tellReadOnlyForMe(const Ks::Document* saved, const Ks::Document* readOnly) const;
    void tellReadOnlyChild(const Ks::Document* child) const;
};

/// Somebody may have deleted the design from its project meanwhile: the user decides whether a new version
/// brings it back. False: it stays deleted, and the status says so.
bool checkStillInProject(const Ks::Document* document, Ks::Status& status);

}  // namespace Ku::Commands::Utils
