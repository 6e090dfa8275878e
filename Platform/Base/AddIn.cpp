#include "Platform/Base/AddIn.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"

#include <QtCore/QAbstractEventDispatcher>

#include <dlfcn.h>

namespace Ks {

namespace fs = std::filesystem;

AddInMgr* AddInMgr::get() {
    static auto* instance = new AddInMgr;
    return instance;
}

bool AddInMgr::loadAddIn(const fs::path& library, Status& status) {
    const ClockPerfLog clock("Loading " + library.filename().string());
    std::string name = library.stem().string();
    if (name.starts_with("lib"))
        name.erase(0, 3);
    if (addInLoaded(name))
        return true;

    // Resolves all symbols at once: if the module needs one that doesn't exist, loading fails here, and not
    // later while the user works.
    void* const handle = ::dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* const getAddIn = handle ? reinterpret_cast<IAddIn* (*)()>(::dlsym(handle, "GetIAddIn")) : nullptr;
    IAddIn* const addIn = getAddIn ? getAddIn() : nullptr;
    if (!addIn) {
        const char* const reason = ::dlerror();
        status.addError(L"The module " + ToIString(library.filename()) + L" can't be loaded: " +
                        ToIString(reason ? reason : "it is no add-in."));
        if (handle)
            ::dlclose(handle);
        return false;
    }
    modules_.push_back({name, handle, addIn});
    Initializer::runAll();
    addIn->onPostLoad();
    return true;
}

Status AddInMgr::loadAddIns(const fs::path& folder) {
    std::vector<fs::path> libraries;
    for (const fs::path& entry : folderEntries(folder)) {
        if (entry.extension() == ".so")
            libraries.push_back(entry);
    }
    Status status;
    if (libraries.empty())
        status.addError(L"There are no modules in " + ToIString(folder) + L".");
    std::sort(libraries.begin(), libraries.end());
    for (const fs::path& library : libraries)
        loadAddIn(library, status);
    return status;
}

void AddInMgr::unloadAddIns() {
    for (const bool final : {false, true}) {
        for (auto module = modules_.rbegin(); module != modules_.rend(); ++module)
            module->addIn->onUnload(final);
    }
    // The waiting tasks, queued calls and deferred deletions may run code of the modules. So they are removed
    // or completed before the modules are unloaded.
    Application::get()->dropPending();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    QCoreApplication::removePostedEvents(nullptr);
    // The delays of `QTimer::singleShot` belong to the event dispatcher, which the program deletes last.
    for (QObject* const object : QObjectList(QAbstractEventDispatcher::instance()->children())) {
        if (object->inherits("QSingleShotTimer"))
            delete object;
    }
    while (!modules_.empty()) {
        void* const handle = modules_.back().handle;
        modules_.pop_back();
        ::dlclose(handle);
    }
}

IAddIn* AddInMgr::addIn(std::string_view name) const {
    const auto found =
        std::find_if(modules_.begin(), modules_.end(), [&](const Module& m) { return m.name == name; });
    return found != modules_.end() ? found->addIn : nullptr;
}

}  // namespace Ks
