#pragma once

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Product.h"

namespace Smeltar {

/// The product's names and codes for the performance feedback agent, a program that this one starts.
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
