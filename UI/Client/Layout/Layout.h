#pragma once

#include "UI/Client/Layout/Area.h"

namespace Ku {

class Arrangement;
class Workspace;

/// The areas of a window, as one file holds them.
class Layout : public Area {
public:
    /// Null when the file can't be read; the log tells why. `filter` is the arrangement of canvases to begin
    /// with.
    static Layout* load(const Ks::IString& path, const Ks::IString& filter = {});
    static Ks::IString loadVersion(const Ks::IString& path);
    /// The layout that was left in a file. A damaged file, or one of another version, is put aside. Null
    /// without one.
    static Layout* restore(const Ks::IString& path, const Ks::IString& version);
    static bool persist(const Ks::IString& path, Layout* layout);
    /// A layout that is always there: canvases and nothing else.
    static Layout* makeDefault();
    void destroy() { delete this; }

    const Ks::IString& version() const { return version_; }
    /// Shows and hides panels as the user wants them.
    void applyUIOptions();
    /// The user closed a panel, and so does not want it any more.
    void panelClosed(Area* palette);
    /// Takes the areas of another layout, as this one's own.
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
    /// Where the user left panels, in the words of the window system.
    Ks::IString state_;
    Arrangement* arrangement_ = nullptr;
};

namespace LayoutUtil {
/// Shows or hides an area of the layout that the workspace shows, and the panel around it.
void setAreaVisibility(Workspace* workspace, const Ks::UniqueString* name, bool visible);
bool findAreas(Workspace* workspace, const Ks::UniqueString* name, std::vector<Area*>& areas);
}  // namespace LayoutUtil

}  // namespace Ku
