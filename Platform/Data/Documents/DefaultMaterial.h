#pragma once

#include "Platform/Base/Option.h"

#include <atomic>

namespace Ks {

/// Knows whether the appearance that the user has chosen for new bodies is available yet.
class DefaultMaterialOptionGroup : public OptionGroup {
public:
    static DefaultMaterialOptionGroup* get() {
        static auto* const group = new DefaultMaterialOptionGroup;
        return group;
    }

    /// While that appearance is being downloaded, saving a design warns the user that the design still has
    /// the previous one.
    bool isDownloadingDefaultMaterial() const { return downloading_; }
    void isDownloadingDefaultMaterial(bool value) { downloading_ = value; }

private:
    DefaultMaterialOptionGroup() : OptionGroup("DefaultMaterial") {}
    std::atomic<bool> downloading_{false};
};

}  // namespace Ks
