#pragma once

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Product.h"

namespace Smeltar {

/// The edition as tools outside the program know it.
class SmeltarApplicationEditionService : public Ks::Services::ApplicationEditionService {
public:
    static SmeltarApplicationEditionService* get() {
        static SmeltarApplicationEditionService instance;
        return &instance;
    }

    Ks::HString productLineCode() const { return "VELTHLP"; }
    /// Identifies the product line; written in braces.
    Ks::HString masterGUID() const { return Ks::ToHString(Ks::ApplicationOptions::tryGet(L"masterGUID")); }
};

}  // namespace Smeltar
