#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

/// The object through which the application uses a module.
class IAddIn : public Object {
    KS_INTERFACE("Ks::IAddIn", IAddIn)
public:
    virtual std::string toString() const { return getInterfaceId()->name(); }
    /// Called once, right after this module was loaded. Modules that come later in the folder aren't loaded
    /// yet.
    virtual void onPostLoad() = 0;
    /// Called twice before any module is unloaded: first for all modules with `final` false, then for all
    /// with `final` true. In the first call, a module can still use the others.
    virtual void onUnload(bool final) = 0;
};

/// A module with a user interface.
class IUIAddIn : public IAddIn {
    KS_INTERFACE("Ks::IUIAddIn", IUIAddIn, IAddIn)
};

/// Loads modules: shared libraries that export `extern "C" Ks::IAddIn* GetIAddIn()`.
class AddInMgr {
public:
    static AddInMgr* get();

    /// The name of a module is its file name without "lib" and extension.
    bool loadAddIn(const std::filesystem::path& library, Status& status);
    /// Loads all modules of a folder in the order of their names. If one can't be loaded, its error is added
    /// to the status and the others are loaded.
    Status loadAddIns(const std::filesystem::path& folder);
    /// Calls `onUnload` of all modules and then unloads them, in the opposite order of loading.
    void unloadAddIns();

    bool addInLoaded(std::string_view name) const { return addIn(name) != nullptr; }
    IAddIn* addIn(std::string_view name) const;

    bool isInternalBuild() const { return internalBuild_; }
    void isInternalBuild(bool value) { internalBuild_ = value; }

private:
    struct Module {
        std::string name;
        void* handle;
        IAddIn* addIn;
    };
    std::vector<Module> modules_;
    bool internalBuild_ = false;
};

}  // namespace Ks
