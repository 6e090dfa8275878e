/*
 * Ties a shell's life to its manager and gives it an arrangement, which is made when first shown
 * and then reused.
 */
#include "UI/Client/Windows/Shell.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Resource.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

Shell::~Shell() = default;

// `remove()` deactivates the shell and ends the manager's ownership. Without it, the manager would
// later delete the shell a second time.
void Shell::destroy() {
    manager_->remove(this);
    onPreDelete();
    delete this;
}

Workspace* Shell::workspace() const {
    return manager_->workspace();
}

WorkspaceWindow* Shell::workspaceWindow() const {
    return workspace()->window();
}

Layout* Shell::defaultShellLayout() const {
    const Ks::Resource* resource = defaultLayout();
    // Having no resource and failing to load it both lead to `makeDefault()` below.
    Layout* const layout = resource ? Layout::load(Ks::ToIString(resource->localPath())) : nullptr;
    return layout ? layout : Layout::makeDefault();
}

void Shell::showArrangement() {
    ArrangementMgr* const manager = workspaceWindow()->arrangementManager();
    if (!arrangement_) {
        Layout* const layout = defaultShellLayout();
        layout->applyUIOptions();
        arrangement_.reset(Arrangement::make(manager, layout));
    }
    manager->arrangement(arrangement_.get());
}

void Shell::onPostActivate() {}

void Shell::onPostDeactivate() {}

}  // namespace Ku
