#pragma once

#include "UI/Client/Layout/Area.h"

namespace Ku {

class Arrangement;
class Workspace;

/// The areas of a window, as described in a file.
class Layout : public Area {
public:
    /// Returns null when the file can't be read; the log has the reason. With a `filter`, such as "2V", the
    /// canvases that the file lists are arranged in this way. `ISplitViewArrangement` explains these ids.
    static Layout* load(const Ks::IString& path, const Ks::IString& filter = {});
    static Ks::IString loadVersion(const Ks::IString& path);
    /// Loads the layout as the user last had it. Returns null when there is no file. Also returns null for a
    /// damaged file or one of another version, and adds ".unusable" to its name.
    static Layout* restore(const Ks::IString& path, const Ks::IString& version);
    static bool persist(const Ks::IString& path, Layout* layout);
    /// A simple layout that only has canvases.
    static Layout* makeDefault();
    void destroy() { delete this; }

    const Ks::IString& version() const { return version_; }
    /// Shows and hides panels according to the user's options.
    void applyUIOptions();
    /// Hides a panel that the user closes, and changes the option for it, so that it stays closed.
    void panelClosed(Area* palette);
    /// Replaces the areas by copies of those of another layout.
    void resetTo(const Layout* other);
    std::vector<Area*> graphicsCanvasAreas() const;
    Area* centerWidgetsArea() const;

    Arrangement* arrangement() const { return arrangement_; }
    const Ks::IString& panelState() const { return state_; }

protected:
    void changed(Area* area) override;

private:
    friend class Arrangement;
    Layout();
    Ks::IString version_;
    /// The positions of the panels, as `LayoutWindow::panelState` returns them.
    Ks::IString state_;
    Arrangement* arrangement_ = nullptr;
};

namespace LayoutUtil {
/// Shows or hides an area of the workspace's current layout, with the panel around it.
void setAreaVisibility(Workspace* workspace, const Ks::UniqueString* name, bool visible);
bool findAreas(Workspace* workspace, const Ks::UniqueString* name, std::vector<Area*>& areas);
}  // namespace LayoutUtil

}  // namespace Ku
