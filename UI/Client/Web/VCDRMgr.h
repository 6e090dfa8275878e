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
    /// Where the page lies on this machine, as an address; empty for one that is loaded from a service.
    virtual IString localPath() const = 0;
};

}  // namespace VCDR

/// The registry of pages that come and change without a new installation: each is a folder below
/// `<user data>/Pages` with an `index.html`. From any thread.
class VCDRMgr {
public:
    static VCDRMgr* get();

    /// Null for a component that is not known, or not yet.
    std::shared_ptr<VCDR::VCDRComponentInterface> getComponent(const IString& id) const;
    std::future<void> loadAllComponentsAsync();

    static void showLoadComponentFailureBox();

private:
    VCDRMgr() = default;
    mutable std::mutex mutex_;
    std::map<IString, std::shared_ptr<VCDR::VCDRComponentInterface>> components_;
};

}  // namespace Ks
