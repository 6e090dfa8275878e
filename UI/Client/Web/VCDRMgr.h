#pragma once

#include "Platform/Base/Text.h"

#include <future>
#include <map>
#include <memory>
#include <mutex>

namespace Ks {

namespace VCDR {

class VCDRComponentInterface {
public:
    virtual ~VCDRComponentInterface() = default;
    virtual IString pageUrl() const = 0;
    /// The address of a copy of the page on this machine. If it is empty, `pageUrl` is loaded.
    virtual IString localPath() const = 0;
};

}  // namespace VCDR

/// Pages that can be added and replaced without a new installation. Each is a folder below `<user
/// data>/Pages` with an `index.html`. Any thread can call these functions, except for
/// `showLoadComponentFailureBox`, which shows a message box.
class VCDRMgr {
public:
    static VCDRMgr* get();

    /// Null for a component that is unknown or not loaded yet.
    std::shared_ptr<VCDR::VCDRComponentInterface> getComponent(const IString& id) const;
    std::future<void> loadAllComponentsAsync();

    static void showLoadComponentFailureBox();

private:
    VCDRMgr() = default;
    mutable std::mutex mutex_;
    std::map<IString, std::shared_ptr<VCDR::VCDRComponentInterface>> components_;
};

}  // namespace Ks
