#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

#include <QtCore/QPointer>
#include <QtCore/QRect>
#include <QtWidgets/QWidget>

#include <map>
#include <memory>
#include <vector>

namespace Ku {

/// A named part of a window's layout, such as a panel, a toolbar or the canvases. A layout is a tree of
/// areas, and an arrangement shows it as widgets. The contents decide what an area shows, such as:
///     "Palette"           a panel that can be docked, floated and folded, around the areas below it
///     "GraphicsCanvases"  the canvases, one child each
///     "Toolbar"           a toolbar; the parameter "Id" names it
///     "Browser"           the tree of the design's components
///     "Web"               a page, made by the first web-control factory that knows the area's name
///     "CommandDialog"     dialogs of commands
///     "TextCommands"      the text-command window
class Area {
public:
    /// The side of the centre on which a panel is.
    enum EPlacement { center = 0, left = 1, right = 2, top = 3, bottom = 4, floatingPlacement = 5 };

    Area(const Ks::UniqueString* name, Ks::HString contents) : name_(name), contents_(std::move(contents)) {}
    virtual ~Area();
    Area(const Area&) = delete;
    Area& operator=(const Area&) = delete;
    /// Copies the area with everything below it. The copy isn't shown.
    std::unique_ptr<Area> copy() const;

    const Ks::UniqueString* name() const { return name_; }
    const Ks::HString& contents() const { return contents_; }
    Area* parent() const { return parent_; }
    std::vector<Area*> children() const;
    /// The child with this name. With `recursive`, it may be at any depth.
    Area* childByName(const Ks::UniqueString* name, bool recursive = true) const;
    Area* insertChild(int position, std::unique_ptr<Area> child);
    std::unique_ptr<Area> removeChild(Area* child);

    bool hasParameter(const Ks::IString& name) const { return parameters_.contains(name); }
    Ks::IString parameter(const Ks::IString& name) const;
    void setParameter(const Ks::IString& name, const Ks::IString& value) { parameters_[name] = value; }
    const std::map<Ks::IString, Ks::IString>& parameters() const { return parameters_; }

    // ---- the appearance. The window follows these changes by itself. After a change of a parameter, call
    // `update`.
    bool visible() const { return visible_; }
    void setVisible(bool value);
    EPlacement placement() const { return placement_; }
    void placement(EPlacement placement);
    bool collapsed() const { return collapsed_; }
    void collapsed(bool value);
    bool floating() const;
    void floating(bool value);
    bool closable() const { return parameter(L"Closable") != L"false"; }
    QSize size() const;
    void setSize(QSize size);
    /// In the window; `globalPos` is on the screen.
    QRect rect() const;
    QPoint pos() const { return rect().topLeft(); }
    QPoint globalPos() const;
    int workspaceIndex() const;
    void update();

    /// The widget that shows the area, or null.
    QWidget* widget() const { return widget_; }
    void widget(QWidget* widget) { widget_ = widget; }

protected:
    virtual void changed(Area* area);

private:
    const Ks::UniqueString* const name_;
    const Ks::HString contents_;
    Area* parent_ = nullptr;
    std::vector<std::unique_ptr<Area>> children_;
    std::map<Ks::IString, Ks::IString> parameters_;
    bool visible_ = true;
    bool collapsed_ = false;
    EPlacement placement_ = center;
    QSize size_;
    QPointer<QWidget> widget_;
};

}  // namespace Ku
