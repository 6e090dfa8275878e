/*
 * Turns a layout file into a tree of areas and back, and fits the tree to the user's options.
 * `load` and `persist` mirror each other: `read` and `write` go down the tree, and what one leaves
 * out, the other fills with a default. While an arrangement shows the layout, `changed` passes
 * changes of areas on to its window, and `persist` asks that window for the positions and sizes of
 * the panels. The window keeps pointers to the areas, so `resetTo` clears it before it replaces
 * them and builds it again afterwards.
 */
#include "UI/Client/Layout/Layout.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Xml.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

namespace {

// `write` uses the value of the enum as an index into this table, so the entries must stay in the
// order of `EPlacement`. `read` searches it by the text.
constexpr std::pair<const char*, Area::EPlacement> placements[] = {
    {"center", Area::center}, {"left", Area::left},     {"right", Area::right},
    {"top", Area::top},       {"bottom", Area::bottom}, {"floating", Area::floatingPlacement},
};

/// Attributes of areas. All others are parameters.
constexpr std::string_view known[] = {"name",      "contents", "placement", "visible",
                                      "collapsed", "width",    "height"};

// Reads an area with everything below it. A placement that isn't in the table leaves the area at
// `center`, which is why `write` doesn't store that one.
std::unique_ptr<Area> read(const Ks::XMLNode& node) {
    auto area =
        std::make_unique<Area>(Ks::UniqueString::find(node["name"].value(), true), node["contents"].value());
    for (const auto& [text, placement] : placements) {
        if (node["placement"].value() == text)
            area->placement(placement);
    }
    // The two flags have opposite defaults: an area is visible unless the file says "false", and
    // open unless it says "true". `write` relies on this and only stores the exceptions.
    area->setVisible(node["visible"].value() != "false");
    area->collapsed(node["collapsed"].value() == "true");
    // `atoi` returns 0 for text that isn't a number. An area without sizes thus gets 0 x 0, which
    // `write` takes as no size and leaves out.
    area->setSize(QSize(std::atoi(node["width"].value().c_str()), std::atoi(node["height"].value().c_str())));
    // What isn't in `known` is kept as a parameter, so that `write` can store it again. An
    // attribute that gets a member of its own must be added to `known`, or it would also be a
    // parameter and be written twice.
    for (const auto& [name, value] : node.attributes()) {
        if (std::find(std::begin(known), std::end(known), name) == std::end(known))
            area->setParameter(Ks::ToIString(name), Ks::ToIString(value));
    }
    for (const Ks::XMLNode& child : node.getChildren("Area"))
        area->insertChild(-1, read(child));
    return area;
}

/// Writes an area. `window` is the window that shows the layout, or null. The window's temporary changes for
/// lack of room are not stored.
void write(const Area& area, const LayoutWindow* window, const Ks::XMLDocument& document,
           const Ks::XMLNode& parent) {
    const Ks::XMLNode node = parent.pushBack(document.createNode("Area"));
    node["name"] = area.name()->name();
    node["contents"] = area.contents();
    if (area.placement() != Area::center)
        node["placement"] = placements[area.placement()].first;
    if (!area.visible())
        node["visible"] = false;
    if (area.collapsed() && !(window && window->isFoldedForRoom(&area)))
        node["collapsed"] = true;
    // The height may be 0, since most panels only have a width.
    if (const QSize size = window ? window->ownSize(&area) : area.size(); size.isValid() && !size.isNull()) {
        node["width"] = size.width();
        node["height"] = size.height();
    }
    for (const auto& [name, value] : area.parameters())
        node[Ks::ToHString(name)] = value;
    for (const Area* child : area.children())
        write(*child, window, document, node);
}

/// The panels that the user can show and hide, with their options.
struct Wish {
    const char* area;
    Ks::Option<bool>* option;
};
// The areas are given by name, and a layout need not have all of them. `applyUIOptions` reads
// these options, and `panelClosed` sets them to false.
std::vector<Wish> wishes() {
    auto* options = UIBaseOptionGroup::get();
    return {{"MainDashboard", &options->wantToShowDataPanel},
            {"BrowserWindow", &options->wantToShowBrowser},
            {"NavToolbar", &options->wantToShowNavigationToolbar},
            {"ActivityFeed", &options->wantToShowActivityFeed},
            {"QuickSetup", &options->gettingStartedPaletteVisible},
            {"TextCommands", &options->wantToShowTextCommands},
            {"PerformanceOverlay", &options->wantToShowPerformanceOverlay},
            {"VeltraGuide", &options->guidePanelVisible}};
}

bool isPalette(const Area* area) {
    return area && area->contents() == "Palette";
}

// A palette directly around the area gets the same visibility, since the area couldn't be seen in
// a hidden palette, and a palette would stay as an empty frame around a hidden area.
void show(Area* area, bool visible) {
    area->setVisible(visible);
    if (isPalette(area->parent()))
        area->parent()->setVisible(visible);
}

}  // namespace

Layout::Layout() : Area(Ks::UniqueString::find("Layout", true), "Layout") {}

// The caller owns the result. The root element must be "Layout", even if the file is otherwise
// good XML.
Layout* Layout::load(const Ks::IString& path, const Ks::IString& filter) {
    Ks::XMLDocument document;
    Ks::Status status;
    if (!document.load(Ks::toPath(path), status) || document.root().name() != "Layout") {
        appLog(Ks::LogType::warning, L"The layout can't be used: " + path + L" " + status.toString());
        return nullptr;
    }
    auto* layout = new Layout;
    layout->version_ = Ks::ToIString(document.root()["version"].value());
    layout->state_ = Ks::ToIString(document.root()["state"].value());
    for (const Ks::XMLNode& area : document.root().getChildren("Area"))
        layout->insertChild(-1, read(area));
    // The filter is only noted as a parameter of the canvases here. The areas below them stay as
    // the file lists them.
    if (!filter.empty()) {
        if (Area* canvases = layout->childByName(Ks::UniqueString::find("GraphicsCanvases", true)))
            canvases->setParameter(L"SplitViewsId", filter);
    }
    return layout;
}

Ks::IString Layout::loadVersion(const Ks::IString& path) {
    Ks::XMLDocument document;
    Ks::Status status;
    return document.load(Ks::toPath(path), status) ? Ks::ToIString(document.root()["version"].value())
                                                   : Ks::IString();
}

// A missing file is normal and isn't logged. A layout without a "CenterWidgets" area is refused
// like one of another version.
Layout* Layout::restore(const Ks::IString& path, const Ks::IString& version) {
    std::error_code error;
    if (!std::filesystem::exists(Ks::toPath(path), error))
        return nullptr;
    // Held by a smart pointer, so that a layout that was read but is refused below is deleted.
    std::unique_ptr<Layout> layout(load(path));
    if (layout && layout->version_ == version && layout->centerWidgetsArea())
        return layout.release();
    const std::filesystem::path aside = Ks::toPath(path + L".unusable");
    // With an error code, a failed renaming doesn't throw. A file "a.xml" becomes
    // "a.xml.unusable", so the next start doesn't find it again.
    std::filesystem::rename(Ks::toPath(path), aside, error);
    appLog(Ks::LogType::warning,
           L"The last layout is of no use now. It was put aside as " + Ks::ToIString(aside));
    return nullptr;
}

// Returns whether the file was saved. It also changes the layout, since the current positions of
// the panels become its `state_`.
bool Layout::persist(const Ks::IString& path, Layout* layout) {
    const Ks::XMLDocument document;
    const Ks::XMLNode root = document.createNode("Layout");
    root["version"] = layout->version_;
    LayoutWindow* const window = layout->arrangement_ ? layout->arrangement_->window() : nullptr;
    // Without a window, `state_` still has the positions from the file or from `resetTo`, and
    // these are written unchanged.
    if (window)
        layout->state_ = window->panelState();
    root["state"] = layout->state_;
    for (const Area* area : layout->children())
        write(*area, window, document, root);
    Ks::XMLDocument file;
    file.setRoot(root);
    Ks::Status status;
    if (!file.save(Ks::toPath(path), status))
        appLog(Ks::LogType::error, status.toString());
    return status.isOk();
}

Layout* Layout::makeDefault() {
    auto* layout = new Layout;
    const auto name = [](const char* text) { return Ks::UniqueString::find(text, true); };
    Area* canvases =
        layout->insertChild(-1, std::make_unique<Area>(name("GraphicsCanvases"), "GraphicsCanvases"));
    canvases->insertChild(-1, std::make_unique<Area>(name("GraphicsCanvas"), "GraphicsCanvas"));
    return layout;
}

// An area whose name isn't in this layout is skipped. If the option for "BrowserWindow" is false,
// for instance, that area is hidden, and so is the palette directly around it.
void Layout::applyUIOptions() {
    for (const Wish& wish : wishes()) {
        if (Area* area = childByName(Ks::UniqueString::find(wish.area, true)))
            show(area, wish.option->value());
    }
}

// Searches inside the palette, so when it contains several of the listed areas, the options of all
// of them become false. A palette with none of them is just hidden.
void Layout::panelClosed(Area* palette) {
    for (const Wish& wish : wishes()) {
        if (palette->childByName(Ks::UniqueString::find(wish.area, true)))
            wish.option->value(false);
    }
    palette->setVisible(false);
}

// The version and the state are copied first, because `LayoutWindow::build` reads the state at the
// end.
void Layout::resetTo(const Layout* other) {
    version_ = other->version_;
    state_ = other->state_;
    LayoutWindow* const window = arrangement_ ? arrangement_->window() : nullptr;
    if (window)
        window->clear();
    // `children` returns a list of its own, so areas can be removed during the loop. Each removed
    // area is deleted at once, as nobody takes the returned pointer.
    for (Area* area : children())
        removeChild(area);
    for (const Area* area : other->children())
        insertChild(-1, area->copy());
    // Before the window is built, so that its panels start with the visibility that the user wants
    // and not with that of the other layout.
    applyUIOptions();
    if (window)
        window->build();
}

std::vector<Area*> Layout::graphicsCanvasAreas() const {
    const Area* canvases = childByName(Ks::UniqueString::find("GraphicsCanvases", true));
    return canvases ? canvases->children() : std::vector<Area*>();
}

Area* Layout::centerWidgetsArea() const {
    return childByName(Ks::UniqueString::find("CenterWidgets", true));
}

// A layout that no arrangement shows is plain data, and its changes have no further effect here.
void Layout::changed(Area* area) {
    if (arrangement_ && arrangement_->window())
        arrangement_->window()->follow(area);
}

void LayoutUtil::setAreaVisibility(Workspace* workspace, const Ks::UniqueString* name, bool visible) {
    std::vector<Area*> areas;
    findAreas(workspace, name, areas);
    for (Area* area : areas)
        show(area, visible);
}

// Adds at most one area, the one that `childByName` finds in the current layout. The result is
// about the whole vector, so entries that the caller has put there count too.
bool LayoutUtil::findAreas(Workspace* workspace, const Ks::UniqueString* name, std::vector<Area*>& areas) {
    Arrangement* const arrangement =
        workspace ? workspace->window()->arrangementManager()->arrangement() : nullptr;
    if (Area* area = arrangement ? arrangement->layout()->childByName(name) : nullptr)
        areas.push_back(area);
    return !areas.empty();
}

}  // namespace Ku
