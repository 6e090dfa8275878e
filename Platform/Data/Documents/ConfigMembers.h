#pragma once

#include "Platform/Base/Singleton.h"

#include <functional>

namespace Ks {

class Document;

/// Decides how a design with a configuration table is saved.
class IConfigMemberUtil : public MockableSingleton<IConfigMemberUtil> {
public:
    /// `standard` saves it without the table, `configured` with it. `convert` makes a new configured design,
    /// in which the design saved so far becomes the first row. The last three mean that the user has
    /// to be asked: `choose` between `standard` and `configured`, `mustConvert` whether to `convert` or to
    /// cancel, `mayConvert` between `convert` and `standard`.
    enum SaveState { standard = 1, configured = 2, convert = 3, choose = 4, mustConvert = 5, mayConvert = 6 };

    virtual ~IConfigMemberUtil() = default;
    static IConfigMemberUtil* get() {
        static IConfigMemberUtil own;
        IConfigMemberUtil* const installed = MockableSingleton::get();
        return installed ? installed : &own;
    }

    /// How the design is to be saved. With `apiMode`, which scripts use, the user never has to be asked, and
    /// a table is always kept.
    virtual int saveState(Document* document, bool apiMode);
    /// Prepares the design for the chosen state, right before it is saved. A standard design loses its table.
    /// If the save fails, the caller has to call the returned function, which takes this back.
    [[nodiscard]] virtual std::function<void()> takeSaveState(Document* document, int state);
};

}  // namespace Ks
