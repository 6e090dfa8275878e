/*
 * Holds the toolbars as plain data, trees of items kept by id in one manager, and fills them from
 * XML files. Names, tooltips and shortcuts come from the command definitions unless an item has
 * its own. The code here changes no widgets: a change raises the toolbar's revision and then
 * notifies `CommandWatch`, after which the widgets compare revisions and build their buttons
 * again. In the other direction, sizes and screen positions are asked of the widget that currently
 * shows the toolbar or item.
 */
#include "UI/Client/Toolbars/Toolbar.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Xml.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Toolbars/ToolbarWidget.h"

namespace Ku {

// Looked up on each call and not kept, since commands can come and go with their modules while the
// item stays.
CommandDefinition* ToolbarItem::definition() const {
    return commandId_.empty() ? nullptr : CommandDefinitionMgr::get()->findCommandDefinitionById(commandId_);
}

// Falls back to the empty info when there is no command, so `text` and `toolTip` use the result
// without a null check.
Info* ToolbarItem::info() const {
    CommandDefinition* const command = definition();
    return command ? CmdDefUIUtility::inputControl(command)->info() : Info::emptyInfo();
}

Ks::IString ToolbarItem::toolTip() const {
    if (!this->tip.empty())
        return this->tip;
    // For a command named "Save" with the shortcut "Ctrl+S", this gives "Save (Ctrl+S)" and, on a
    // second line, the description if there is one. The item's own keys take precedence over the
    // command's shortcut.
    const Info* about = info();
    const ToolTipInfo& tip = about->tooltip();
    Ks::IString text = tip.base.empty() ? this->text() : tip.base;
    if (const Ks::HString& keys = this->keys.empty() ? about->shortcut() : this->keys; !keys.empty())
        text += L" (" + Ks::ToIString(keys) + L")";
    return tip.description.empty() ? text : text + L"\n" + tip.description;
}

Ks::IString ToolbarItem::text() const {
    return text_.empty() ? info()->name() : text_;
}

// All setters below go through here. Setting the present value again must stay without effect,
// because each new revision makes the widgets replace all their buttons.
template <class T>
void ToolbarItem::set(T& state, const T& value) {
    if (state == value)
        return;
    state = value;
    ++toolbar_->revision_;
    CommandWatch::get()->touch();
}

void ToolbarItem::text(const Ks::IString& text) {
    set(text_, text);
}
void ToolbarItem::selected(bool value) {
    set(selected_, value);
}
void ToolbarItem::enabled(bool value) {
    set(enabled_, value);
}
void ToolbarItem::badgeStatus(int value) {
    set(badge_, value);
}
void ToolbarItem::backgroundColor(const QColor& color) {
    set(background_, color);
}
void ToolbarItem::textColor(const QColor& color) {
    set(textColor_, color);
}
void ToolbarItem::width(int value) {
    set(width_, value);
}
void ToolbarItem::showsText(bool value) {
    set(showsText_, value);
}

// Measures the whole text in the font of the widget that shows the item, even if the label
// displays a shortened one. Without a visible widget there is no font to measure with, hence 0.
int ToolbarItem::textWidth() const {
    const QWidget* const widget = ToolbarWidget::widgetOf(this);
    return widget ? widget->fontMetrics().horizontalAdvance(Ks::toQString(text())) +
                        ToolbarWidget::labelMargin + 1
                  : 0;
}

QRect ToolbarItem::bounds() const {
    return ToolbarWidget::boundsOf(this);
}

// Lists an item before those below it, in toolbar order. A command that is both in the toolbar and
// in a menu appears twice.
std::vector<Ks::IString> Toolbar::commands() const {
    std::vector<Ks::IString> ids;
    const std::function<void(const ToolbarItem&)> collect = [&](const ToolbarItem& item) {
        if (!item.commandId().empty())
            ids.push_back(item.commandId());
        for (const auto& below : item.items)
            collect(*below);
    };
    for (const auto& item : items_)
        collect(*item);
    return ids;
}

// Searches depth first and returns the first match, so an item inside a menu is found before a
// later one beside that menu.
ToolbarItem* Toolbar::item(const Ks::IString& commandId) const {
    const std::function<ToolbarItem*(const std::vector<std::unique_ptr<ToolbarItem>>&)> search =
        [&](const auto& items) -> ToolbarItem* {
        for (const auto& item : items) {
            if (item->commandId() == commandId)
                return item.get();
            if (ToolbarItem* below = search(item->items))
                return below;
        }
        return nullptr;
    };
    return search(items_);
}

// Counts only the top level, including separators; items in menus and groups have no index here.
ToolbarItem* Toolbar::item(int index) const {
    return index >= 0 && index < int(items_.size()) ? items_[std::size_t(index)].get() : nullptr;
}

ToolbarItem* Toolbar::addItem(const Ks::IString& commandId, int type, int index) {
    const int count = int(items_.size());
    // With three items, index 1 inserts before the second, while -1 and 7 both append.
    const auto place = items_.begin() + (index < 0 || index > count ? count : index);
    const auto added = items_.insert(place, std::make_unique<ToolbarItem>(this, commandId, type));
    updateUI();
    return added->get();
}

// Destroys the item together with all items below it, so pointers to them must not be used
// afterwards.
void Toolbar::removeItem(int index) {
    if (!item(index))
        return;
    items_.erase(items_.begin() + index);
    updateUI();
}

void Toolbar::clear() {
    items_.clear();
    updateUI();
}

// Leaves the argument untouched if the toolbar is not shown.
bool Toolbar::rect(QRect& rect) const {
    const QRect found = ToolbarWidget::boundsOf(this);
    if (found.isEmpty())
        return false;
    rect = found;
    return true;
}

QSize Toolbar::size() const {
    return ToolbarWidget::boundsOf(this).size();
}

// Must follow every direct change of `items_`. The revision grows before the notification, so that
// a widget reacting to it sees a different number and doesn't keep entries of destroyed items.
void Toolbar::updateUI() {
    ++revision_;
    CommandWatch::get()->touch();
}

void Toolbar::setDesignSubType(int value) {
    if (std::exchange(designSubType_, value) != value)
        updateUI();
}

// Counts as a change even if the path is the same as before.
void Toolbar::updateAvatarImage(const Ks::IString& path) {
    avatar_ = path;
    updateUI();
}

// The instance is never deleted, and toolbars are never removed from it, so pointers to them stay
// valid until the program ends.
ToolbarManager* ToolbarManager::get() {
    static auto* instance = new ToolbarManager;
    return instance;
}

Toolbar* ToolbarManager::toolbarById(std::string_view id) const {
    const auto found = toolbars_.find(id);
    return found != toolbars_.end() ? found->second.get() : nullptr;
}

// Only looks the toolbar up. The result is also null if none was added for the workspace.
Toolbar* ToolbarManager::commandToolbar(int window) const {
    const AssetSession* session = SessionMgr::get(window)->activeAssetSession();
    return session ? toolbarById(CommandToolbar::assetName(session)) : nullptr;
}

Toolbar* ToolbarManager::add(const Ks::HString& id) {
    // Inserts an empty pointer for a new id, which is filled right below. An existing toolbar is
    // returned with its items.
    auto& toolbar = toolbars_[id];
    if (!toolbar)
        toolbar = std::make_unique<Toolbar>(id);
    return toolbar.get();
}

namespace {

/// The translated text. Files have the English one, which is also the key.
Ks::IString localized(const Ks::HString& text) {
    return Ks::StringTable::getLocalizedString("KuCommands", text, text);
}

// Merges the children of a node into `items`, calling itself for menus and groups. Duplicates are
// only sought within the same list.
void readItems(const Ks::XMLNode& node, Toolbar* toolbar, std::vector<std::unique_ptr<ToolbarItem>>& items) {
    static const std::map<Ks::HString, int> types{
        {"Item", ToolbarItem::button}, {"Separator", ToolbarItem::separator},
        {"Label", ToolbarItem::label}, {"Menu", ToolbarItem::menu},
        {"Group", ToolbarItem::group}, {"Stretch", ToolbarItem::stretch}};
    for (const Ks::XMLNode& child : node.getChildren()) {
        const auto type = types.find(child.name());
        const Ks::IString command = Ks::ToIString(child["command"].value());
        const Ks::IString text = child["text"].exists() ? localized(child["text"].value()) : Ks::IString();
        // An item that is in several files is added once. If several files have a menu with the same text,
        // one menu gets the items of all. An item of the toolbar may also be in one of its menus.
        const auto known = std::ranges::find_if(items, [&](const auto& item) {
            // Items with neither command nor text, such as separators, never match and are
            // therefore added each time.
            return item->commandId() == command &&
                   (!command.empty() || (!text.empty() && item->text() == text));
        });
        // Only the items below a known one are merged; its icon, keys and other attributes stay as
        // first read. The call changes the inner list, so `known` remains valid.
        if (known != items.end())
            readItems(child, toolbar, (*known)->items);
        if (known != items.end() || type == types.end())
            continue;
        auto item = std::make_unique<ToolbarItem>(toolbar, command, type->second);
        item->text(text);
        item->icon = Ks::ToIString(child["icon"].value());
        item->keys = child["keys"].value();
        item->showsText(child["showText"].value() == "true");
        // A missing attribute gives 0, which shows the item for all designs.
        item->designSubType = std::atoi(child["designSubType"].value().c_str());
        readItems(child, toolbar, item->items);
        items.push_back(std::move(item));
    }
}

}  // namespace

Ks::Status ToolbarPersister::loadToolbars(const Ks::IString& path) {
    // The toolbars outlive the add-in. If it is loaded again, its files are skipped, since their separators
    // would be added a second time.
    static std::set<Ks::IString> loaded;
    Ks::Status status;
    Ks::XMLDocument document;
    // A file that fails to load is not remembered, so a later call tries it again.
    if (loaded.contains(path) || !document.load(Ks::toPath(path), status))
        return status;
    // Has to come before the includes are read; otherwise two files that include each other would
    // recurse without end.
    loaded.insert(path);
    const Ks::XMLNode root = document.root();
    // "a/b/Main.xml" gives "a/b/". Without a slash, `npos + 1` wraps to 0 and the folder is empty.
    const Ks::IString folder = path.substr(0, path.rfind(L'/') + 1);
    // Included files come first, so their new items precede those of this file in a shared
    // toolbar.
    for (const Ks::XMLNode& include : root.getChildren("Include"))
        status += loadToolbars(folder + Ks::ToIString(include["file"].value()));
    // A file has one toolbar or a list of them.
    for (const Ks::XMLNode& node : root["id"].exists() ? std::vector{root} : root.getChildren("Toolbar")) {
        Toolbar* const toolbar = ToolbarManager::get()->add(node["id"].value());
        if (node["title"].exists())
            toolbar->title = localized(node["title"].value());
        readItems(node, toolbar, toolbar->items_);
        // `readItems` appends to the list directly, which does not itself raise the revision.
        toolbar->updateUI();
    }
    return status;
}

Ks::HString CommandToolbar::assetName(const AssetSession* session) {
    const EnvironmentDefinition* environment = session ? session->activeEnvironment() : nullptr;
    return environment ? Ks::ToHString(environment->id()) : Ks::HString();
}

}  // namespace Ku
