#pragma once

#include "Platform/Base/Option.h"

#include <atomic>

namespace Ks {

/// The appearance that new bodies get.
class DefaultMaterialOptionGroup : public OptionGroup {
public:
    static DefaultMaterialOptionGroup* get() {
        static auto* const group = new DefaultMaterialOptionGroup;
        return group;
    }

    /// Whether the user's choice is still being downloaded. Until then, new bodies get the previous one.
    bool isDownloadingDefaultMaterial() const { return downloading_; }
    void isDownloadingDefaultMaterial(bool value) { downloading_ = value; }

private:
    DefaultMaterialOptionGroup() : OptionGroup("DefaultMaterial") {}
    std::atomic<bool> downloading_{false};
};

}  // namespace Ks
