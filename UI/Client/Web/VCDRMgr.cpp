/*
 * Finds pages in folders below the user data and hands out their file addresses by folder name. A
 * scan on another thread fills the map, and lookups read it under the same mutex. A lookup gives
 * null until the scan has reached the folder.
 */
#include "UI/Client/Web/VCDRMgr.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Uri.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/ClientText.h"

namespace Ks {

namespace {

class InstalledPage : public VCDR::VCDRComponentInterface {
public:
    explicit InstalledPage(const std::filesystem::path& file)
        : address_(ToIString("file:///" + Uri::localPathEncode(file.generic_string()))) {}
    IString pageUrl() const override { return address_; }
    IString localPath() const override { return address_; }

private:
    const IString address_;
};

}  // namespace

VCDRMgr* VCDRMgr::get() {
    static auto* instance = new VCDRMgr;
    return instance;
}

std::shared_ptr<VCDR::VCDRComponentInterface> VCDRMgr::getComponent(const IString& id) const {
    std::lock_guard lock(mutex_);
    const auto found = components_.find(id);
    return found != components_.end() ? found->second : nullptr;
}

std::future<void> VCDRMgr::loadAllComponentsAsync() {
    // The future from `std::async` waits in its destructor, so a caller that drops it blocks until
    // the scan ends.
    return std::async(std::launch::async, [this] {
        std::error_code none;
        for (const auto& entry : folderEntries(PathInfo::userDataDirectory() / "Pages")) {
            const auto page = entry / "index.html";
            // With an error code, `exists` returns false instead of throwing, so an unreadable
            // folder is skipped.
            if (!std::filesystem::exists(page, none))
                continue;
            // Locked for each entry and after the file check, so lookups don't wait for the disk.
            std::lock_guard lock(mutex_);
            components_[ToIString(entry.filename())] = std::make_shared<InstalledPage>(page);
        }
    });
}

void VCDRMgr::showLoadComponentFailureBox() {
    Ku::MessageBox::error(Ku::clientString(
        "PageMissing", "This page is not available now. Check the connection and open it again."));
}

}  // namespace Ks
