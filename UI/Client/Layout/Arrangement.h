#pragma once

#include "UI/Client/Layout/Layout.h"

namespace Ku {

class ArrangementMgr;
class LayoutWindow;
class WorkspaceWindow;

/// The widgets for the areas of a layout. They are kept while another arrangement is shown.
class Arrangement {
public:
    static Arrangement* make(ArrangementMgr* manager, Layout* layout);
    ~Arrangement();
    void destroy() { delete this; }

    Layout* layout() const { return layout_.get(); }
    ArrangementMgr* arrangementManager() const { return manager_; }
    LayoutWindow* window() const { return window_; }

private:
    Arrangement(ArrangementMgr* manager, Layout* layout);
    ArrangementMgr* const manager_;
    std::unique_ptr<Layout> layout_;
    LayoutWindow* window_;
};

/// The arrangements of a window, one of which is shown.
class ArrangementMgr {
public:
    explicit ArrangementMgr(WorkspaceWindow* window) : window_(window) {}

    WorkspaceWindow* workspaceWindow() const { return window_; }
    Arrangement* arrangement() const { return current_; }
    void arrangement(Arrangement* arrangement);
    /// Afterwards, `arrangement` no longer returns this one. Its widgets stay in the window, since its shell
    /// may show it again.
    void remove(Arrangement* arrangement);

private:
    WorkspaceWindow* const window_;
    Arrangement* current_ = nullptr;
};

}  // namespace Ku
