/*
 * Keeps one set, shared by the whole program, of object kinds that can't be selected, and shows it
 * as check marks in a menu. `menuItems` builds the items once from the table and the set,
 * `menuSelectionChanged` rebuilds the set from the check marks, and `allows` tests an entity
 * against the set. Select All has to stay the first item and Select Through the last, because
 * `updateMenuItems` finds them by position.
 */
#include "UI/Client/Commands/SelectionFilterCommand.h"

#include "Platform/Data/Documents/Components.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

namespace Ku::Commands {

namespace {

struct Filter {
    const wchar_t* key;
    const char* name;
    // A function instead of its result, so that the table can be constexpr while the id is
    // obtained at run time.
    const Ks::UniqueString* (*kind)();
};
constexpr Filter filters[] = {
    {L"selectBodies", "Bodies", &Ks::Geometry::Body::interfaceId},
    {L"selectComponents", "Components", &Ks::Comp::ComponentInstance::interfaceId},
    {L"selectSketches", "Sketches", &Ks::Geometry::Sketch::interfaceId},
    {L"selectWorkPlanes", "Work Planes", &Ks::Geometry::WorkPlane::interfaceId},
    {L"selectJointOrigins", "Joint Origins", &Ks::Comp::JointOrigin::interfaceId},
};

/// The kinds that the user has switched off.
std::set<const Ks::UniqueString*>& refused() {
    // Never deleted, so the set stays usable while other static objects are destroyed at exit.
    static auto& kinds = *new std::set<const Ks::UniqueString*>;
    return kinds;
}

KU_CLIENT_COMMAND(SelectionFilterCmdDef);

}  // namespace

SelectionFilterCmdDef::SelectionFilterCmdDef() : CompanionedCommandDefinition(info()) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

Info* SelectionFilterCmdDef::info() {
    static Info info{L"SelectionFilterCommand",
                     ClientCommands::text("SelectionFilterCommand", "Selection Filter"),
                     ClientCommands::Resources::picture(L"Select")};
    return &info;
}

bool SelectionFilterCmdDef::allows(const Ks::Entity& entity) {
    auto& object = const_cast<Ks::Entity&>(entity);
    // One refused kind is enough to refuse an entity that answers to several. With an empty set,
    // everything is allowed.
    return std::none_of(refused().begin(), refused().end(),
                        [&](const Ks::UniqueString* kind) { return object.queryInterface(kind) != nullptr; });
}

const std::vector<MenuItem*>& SelectionFilterCmdDef::menuItems() {
    if (!shown_.empty())
        return shown_;
    const auto add = [this](const Info& info, bool selected) {
        auto item = std::make_unique<MenuItem>(&info, true);
        item->selected = selected;
        // The menu gets plain pointers. `items_` owns the items, so both lists have to stay in
        // step.
        shown_.push_back(item.get());
        items_.push_back(std::move(item));
    };
    add(Info(L"selectAllFilters", ClientCommands::text("selectAllFiltersInput", "Select All")),
        refused().empty());
    for (const Filter& filter : filters)
        add(Info(filter.key, ClientCommands::text(filter.name, filter.name)),
            !refused().contains(filter.kind()));
    add(Info(L"selectThrough", ClientCommands::text("selectThroughInput", "Select Through")),
        !Ks::Scene::GraphicsOptionGroup::get()->selectClosestItemOnly());
    return shown_;
}

void SelectionFilterCmdDef::updateMenuItems() {
    menuItems().front()->selected = refused().empty();
    menuItems().back()->selected = !Ks::Scene::GraphicsOptionGroup::get()->selectClosestItemOnly();
}

void SelectionFilterCmdDef::menuSelectionChanged() {
    processing_ = false;
    refused().clear();
    // Select All and Select Through match no key in the table, so their check marks don't affect
    // the set.
    for (const Filter& filter : filters)
        for (const MenuItem* item : shown_)
            if (item->key() == filter.key && !item->selected)
                refused().insert(filter.kind());
}

bool SelectionFilterCmdDef::onIsApplicable(const CommandContext* context) const {
    return context && ActiveAssetUtilsUI::graphicsView(context->assetSession());
}

}  // namespace Ku::Commands
