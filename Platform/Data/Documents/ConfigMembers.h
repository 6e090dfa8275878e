#pragma once

#include "Platform/Base/Singleton.h"

namespace Ks {

class Document;

/// What modules with configuration tables know of a design. Without such a module every design is an ordinary
/// one.
class IConfigMemberUtil : public MockableSingleton<IConfigMemberUtil> {
public:
    virtual ~IConfigMemberUtil() = default;
    static IConfigMemberUtil* get() {
        static IConfigMemberUtil ordinary;
        IConfigMemberUtil* const installed = MockableSingleton::get();
        return installed ? installed : &ordinary;
    }

    /// How the design is to be saved: 1 as it is, 2 as a configured design, 3 converted to one; 4, 5 and 6
    /// ask the user.
    virtual int saveState(Document*, bool apiMode) { return 1; }
    /// The choice, right before the design is saved.
    virtual void takeSaveState(Document*, int) {}
};

}  // namespace Ks
