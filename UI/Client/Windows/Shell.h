#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "UI/Client/Layout/Arrangement.h"

namespace Ks {
class Resource;
}

namespace Ku {

class KeyEvent;
class ShellMgr;
class Workspace;

/// A use of the window: for designs, for pages, or for neither. The window shows the arrangement of its
/// active shell.
class Shell : public Ks::Object {
    KS_INTERFACE("Ku::Shell", Shell)
public:
    explicit Shell(ShellMgr* manager) : manager_(manager) {}
    ~Shell() override;
    /// Removes the shell from its window and deletes it.
    void destroy();

    ShellMgr* shellManager() const { return manager_; }
    Workspace* workspace() const;
    WorkspaceWindow* workspaceWindow() const;
    Arrangement* arrangement() const { return arrangement_.get(); }
    /// A short name, such as "WEB". Nothing in this program reads it, but other add-ins may.
    const Ks::HString& cacheName() const { return cacheName_; }
    void cacheName(const Ks::HString& name) { cacheName_ = name; }

    /// The layout for a new user.
    virtual const Ks::Resource* defaultLayout() const = 0;
    /// The layout for the shell's arrangement; never null. The caller owns it. This is the default layout,
    /// unless a derived class loads the one that the user last had.
    virtual Layout* defaultShellLayout() const;
    virtual void onPreDelete() {}
    virtual void onPreActivate(Shell* /*previous*/) {}
    virtual void onPostActivate();
    virtual void onPreDeactivate(Shell* /*next*/) {}
    virtual void onPostDeactivate();
    virtual void onKeyPressed(KeyEvent&) {}

protected:
    /// Makes the shell's arrangement if needed, and shows it.
    void showArrangement();
    std::unique_ptr<Arrangement> arrangement_;

private:
    ShellMgr* const manager_;
    Ks::HString cacheName_;
};

class ShellEvent : public Ks::Event {
public:
    ShellEvent(Shell* shell, int timing) : Event(timing), shell_(shell) {}
    Shell* shell() const { return shell_; }

private:
    Shell* shell_;
};

class ShellEventSite : public Ks::EventSite {
public:
    virtual void shellActivated(ShellEvent&) {}
    virtual void shellDeactivated(ShellEvent&) {}
};

class ShellEventSource : public Ks::EventSource<ShellEventSite> {
public:
    static ShellEventSource* get();
    void fireActivated(ShellEvent& event) { fire(&ShellEventSite::shellActivated, event); }
    void fireDeactivated(ShellEvent& event) { fire(&ShellEventSite::shellDeactivated, event); }
};

}  // namespace Ku
