#pragma once

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Product.h"

namespace Smeltar {

/// Information about the edition for tools outside the program.
class SmeltarApplicationEditionService : public Ks::Services::ApplicationEditionService {
public:
    static SmeltarApplicationEditionService* get() {
        static SmeltarApplicationEditionService instance;
        return &instance;
    }

    Ks::HString productLineCode() const { return "VELTHLP"; }
    /// The GUID of the product line, in braces.
    Ks::HString masterGUID() const { return Ks::ToHString(Ks::ApplicationOptions::tryGet(L"masterGUID")); }
};

}  // namespace Smeltar
