#pragma once

#include "Platform/Base/Singleton.h"

namespace Ks {

class Document;

/// What a design's configuration table means for saving it.
class IConfigMemberUtil : public MockableSingleton<IConfigMemberUtil> {
public:
    /// The last three are questions to the user.
    enum SaveState { standard = 1, configured = 2, convert = 3, choose = 4, mustConvert = 5, mayConvert = 6 };

    virtual ~IConfigMemberUtil() = default;
    static IConfigMemberUtil* get() {
        static IConfigMemberUtil own;
        IConfigMemberUtil* const installed = MockableSingleton::get();
        return installed ? installed : &own;
    }

    /// How the design is to be saved. In API mode the answer is never a question.
    virtual int saveState(Document* document, bool apiMode);
    /// The choice, right before the design is saved. A standard design loses its table.
    virtual void takeSaveState(Document* document, int state);
};

}  // namespace Ks
