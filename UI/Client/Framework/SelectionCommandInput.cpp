#include "UI/Client/Framework/SelectionCommandInput.h"

#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"

#include <sstream>

namespace Ku {

SelectionCommandInput* SelectionCommandInput::make(CommandInputSet* set, std::uint8_t id, Info* info) {
    return new SelectionCommandInput(set, id, info);
}

SelectionCommandInput::SelectionCommandInput(CommandInputSet* set, std::uint8_t id, Info* info)
    : CommandInputBase(set, id, info) {
    Ks::SelectionSetEventSource::get()->subscribe(this);
    MouseEventSource::get()->subscribe(this);
}

Ks::SelectionSet* SelectionCommandInput::selectionSet() const {
    AssetSession* const session = commandInputSet()->command()->assetSession();
    return session ? session->selectionManager()->selectionSet() : nullptr;
}

Ks::StrongRef<Ks::Selection> SelectionCommandInput::filtered(Ks::Selection* picked) const {
    return filter_ ? filter_(picked) : Ks::StrongRef(picked);
}

std::vector<Ks::StrongRef<Ks::Selection>> SelectionCommandInput::selections() const {
    Ks::SelectionSet* const all = selectionSet();
    std::vector<Ks::StrongRef<Ks::Selection>> used;
    for (std::size_t i = 0; all && i < all->size(); ++i) {
        const auto one = filtered(all->selections()[i].get());
        if (one && std::find(used.begin(), used.end(), one) == used.end())
            used.push_back(one);
    }
    return used;
}

void SelectionCommandInput::clear() {
    if (Ks::SelectionSet* const all = selectionSet())
        all->clear();
}

Ks::IString SelectionCommandInput::valueText() const {
    Ks::HString text;
    for (const auto& selection : selections()) {
        if (const auto* object = Ks::query<Ks::LogicalSelection>(selection.get()))
            text += (text.empty() ? "" : " ") + object->logicalPath().toString();
    }
    return Ks::ToIString(text);
}

bool SelectionCommandInput::valueFromText(const Ks::IString& text) {
    std::vector<Ks::StrongRef<Ks::Selection>> named;
    std::istringstream words(Ks::ToHString(text));
    for (Ks::HString word; words >> word;) {
        const auto path = Ks::ObjectPath::fromString(commandInputSet()->command()->asset(), word);
        if (path.isEmpty())
            return false;
        named.push_back(Ks::LogicalSelection::make(path));
    }
    if (selectionSet())
        selectionSet()->set(std::move(named));
    return true;
}

void SelectionCommandInput::selectionSetChanged(Ks::SelectionSetEvent& event) {
    if (commandInputSet()->command()->isEnded() || event.selectionSet != selectionSet())
        return;
    updated();
    fireChanged(CommandInputEvent::inCanvas);
}

void SelectionCommandInput::mouseUp(MouseEvent& event) {
    const CommandBase* const command = commandInputSet()->command();
    const bool isActive = CommandMgr::getActiveCommandManager(-1)->activeCommand() == command;
    if (!std::exchange(clicking_, false) || !isActive || !selectionSet())
        return;
    const auto scene = SceneEvaluator::get(event.position());
    const Ks::ObjectPath path = scene ? scene->objectPath() : Ks::ObjectPath();
    const auto object =
        path.isEmpty() ? Ks::StrongRef<Ks::Selection>() : filtered(Ks::LogicalSelection::make(path).get());
    if (object && selectionSet()->has(object.get()))
        selectionSet()->remove(object.get());
    else
        selectionSet()->add(object);
}

}  // namespace Ku
