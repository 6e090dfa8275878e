#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Request.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <ranges>

namespace Ku::Commands {

namespace {

/// Whether there is something to paste. Copied objects are gone when their design is closed.
bool canPaste(const CommandContext& context) {
    return context.isModelingAsset() &&
           std::ranges::any_of(SessionMgr::globalClipboard()->entries(),
                               [](const Clipboard::Entry& entry) { return entry.path.leaf(); });
}

bool isOnClipboard(const Ks::Entity* object) {
    return std::ranges::any_of(
        SessionMgr::globalClipboard()->entries(),
        [object](const Clipboard::Entry& entry) { return entry.path.leaf() == object; });
}

struct Target {
    Ks::Comp::Component* component;
    DrGeMatrix3d space;
};

/// The component into which objects are pasted: the selected one, or else the one that contains the selected
/// object. What was cut is often still selected, and inserted designs can't be changed here.
Target target(const CommandContext& context) {
    const auto selected = context.assetSession()->selectionManager()->selectionSet()->paths();
    auto path = selected.empty() ? std::vector<Ks::StrongRef<Ks::Entity>>() : selected[0].entities();
    // A component can't be put into itself, so what it contains doesn't count.
    if (const auto own = std::ranges::find_if(path, isOnClipboard, &Ks::StrongRef<Ks::Entity>::get);
        own != path.end())
        path.erase(own + 1, path.end());
    for (; !path.empty(); path.pop_back()) {
        Ks::Entity* const object = path.back().get();
        if (object->asset() != context.asset())
            continue;
        const DrGeMatrix3d space = Ks::ObjectPath(path).transform();
        const auto* const instance = Ks::query<Ks::Comp::ComponentInstance>(object);
        Ks::Comp::Component* const component = instance ? instance->targetComponent() : nullptr;
        if (selected.size() == 1 && component && component->asset() == context.asset() &&
            !isOnClipboard(instance))
            return {component, space * instance->transform()};
        if (auto* const holder = Ks::query<Ks::Comp::Component>(object->parent()))
            return {holder, space};
    }
    return {Ks::Comp::rootComponentOf(context.asset()), {}};
}

void paste(const CommandContext& context, Ks::Status& status) {
    if (!context.asset() || !context.assetSession())
        return;
    // Users can't choose the command then, but scripts can run it.
    if (!canPaste(context))
        return status.addError(
            ClientCommands::text("PasteNothing", "There is nothing that can be pasted here."));
    std::vector<Ks::ObjectPath> sources;
    bool cut = false;
    for (const Clipboard::Entry& entry : SessionMgr::globalClipboard()->entries()) {
        sources.push_back(entry.path);
        cut |= entry.cut;
    }
    const auto [component, space] = target(context);
    auto* const request = new Ks::PasteRequest(context.asset(), component, std::move(sources), cut, space);
    request->execute(status, L"PasteCommand");
    request->destroy();
    // Objects that were cut have been moved, so they can be pasted only once.
    if (cut && status.isOk())
        SessionMgr::globalClipboard()->clear();
}

class PasteCommandDef : public FunctionCommandDefinition {
public:
    PasteCommandDef() : FunctionCommandDefinition(info(), canPaste, paste) { readonly(false); }
    static Info* info() {
        static auto& info = *new Info(L"PasteCommand", ClientCommands::text("Paste", "Paste"),
                                      ClientCommands::Resources::picture(L"Paste"), {}, "Ctrl+V");
        return &info;
    }

protected:
    bool onIsEIPSupported() const override { return false; }
    bool onAddToContextMenu(const CommandContext*) const override { return true; }
};

KU_CLIENT_COMMAND(PasteCommandDef);

}  // namespace
}  // namespace Ku::Commands
