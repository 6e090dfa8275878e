#include "UI/Client/Framework/SelectionCommandInput.h"

#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"

namespace Ku {

SelectionCommandInput* SelectionCommandInput::make(CommandInputSet* set, std::uint8_t id, Info* info) {
    return new SelectionCommandInput(set, id, info);
}

SelectionCommandInput::SelectionCommandInput(CommandInputSet* set, std::uint8_t id, Info* info)
    : CommandInputBase(set, id, info) {
    enableTranscript(false);  // each selection is already recorded as a line of its own
    Ks::SelectionSetEventSource::get()->subscribe(this);
    MouseEventSource::get()->subscribe(this);
}

Ks::SelectionSet* SelectionCommandInput::selectionSet() const {
    AssetSession* const session = commandInputSet() ? commandInputSet()->command()->assetSession() : nullptr;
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
    return CommandTranscript::textOf(selections());
}

bool SelectionCommandInput::valueFromText(const Ks::IString& text) {
    return CommandTranscript::select(commandInputSet()->command()->assetSession(), text).isOk();
}

void SelectionCommandInput::selectionSetChanged(Ks::SelectionSetEvent& event) {
    if (event.selectionSet != selectionSet() || commandInputSet()->command()->isEnded())
        return;
    updated();
    fireChanged(CommandInputEvent::inCanvas);
}

void SelectionCommandInput::mouseUp(MouseEvent& event) {
    if (!std::exchange(clicking_, false) || !selectionSet() ||
        CommandMgr::getActiveCommandManager(-1)->activeCommand() != commandInputSet()->command())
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
