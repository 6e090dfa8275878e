/*
 * Defines small commands for the running command and the active design, as rows of one table. Each
 * row pairs a condition, which tells whether the command applies, with the function that carries
 * it out. The functions look up their target again instead of relying on the condition, and the
 * change of units goes through a request on the asset.
 */
#include "Platform/Base/UnitSettings.h"
#include "Platform/Base/Units.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Documents/Request.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace Ku::Commands {

namespace {

using Settings = Ks::CommonData::CommonDataAssetSettings;

bool isRunning(const CommandContext&) {
    return CommandMgr::getActiveCommandManager(-1)->activeCommand();
}

void cancel(const CommandContext&, Ks::Status&) {
    // The command may have ended since the condition was tested, in which case there is nothing to
    // cancel.
    if (CommandBase* const command = CommandMgr::getActiveCommandManager(-1)->activeCommand())
        command->endCommand(CommandBase::cancelled);
}

/// Same as the OK button in the dialog of the running command.
void commit(const CommandContext&, Ks::Status&) {
    // Only an interactive command can be committed. While another kind of command runs, this does
    // nothing.
    if (auto* const command = InteractiveCommandBaseUtil::activeInteractiveCommand())
        command->commit();
}

bool isMarkedReadOnly(const CommandContext& context) {
    return context.asset() && context.asset()->document()->isReadOnly(Ks::ROType::markedReadOnly);
}

bool canBeMarked(const CommandContext& context) {
    const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    // A design without a lineage URL can't be marked. The last test keeps the two commands apart:
    // a design that is already marked offers only the way back.
    return document && !document->lineageUrl().empty() && !isMarkedReadOnly(context);
}

// The template parameter gives two functions with the signature of a table action, so that rows
// can name `mark<true>` and `mark<false>` directly.
template <bool readOnly>
void mark(const CommandContext& context, Ks::Status& status) {
    if (context.asset())
        status += Ks::DesignReadOnlyStateMgr::get()->mark(context.asset()->document(), readOnly);
}

class ChangeUnitsRequest : public Ks::Request {
public:
    ChangeUnitsRequest(Ks::Asset* asset, Ks::IString unit)
        : Request(asset, ClientCommands::text("ChangeUnits", "Change Units")), unit_(std::move(unit)) {}

private:
    void onExecute(Ks::Status&) override { Settings::of(asset())->activeUnitSystem(unit_); }
    // The abbreviation of a unit, not the id of a unit system that the command's argument holds.
    const Ks::IString unit_;
};

bool hasUnits(const CommandContext& context) {
    return Settings::of(context.asset());
}

/// The argument "Units" is the name of the unit system, such as "InchImperial".
void changeUnits(const CommandContext& context, Ks::Status& status) {
    const Ks::HString wanted = Ks::ToHString(context.argumentAsString("Units"));
    const auto& units = Ks::Units::Unit::all();
    // Translates the id of a system into a unit. For "InchImperial", it takes the first unit whose
    // abbreviation leads to a system with that id.
    const auto unit = std::ranges::find_if(units, [&](const Ks::Units::Unit& each) {
        const auto* const system = Ks::Units::UnitSystem::find(each.abbreviation());
        return system && system->id() == wanted;
    });
    // The first test has to stay ahead of the comparison below, which reads the unit that was
    // found. If that unit is already active, no request is made and the design stays unchanged.
    if (unit == units.end() || !hasUnits(context))
        status.addError(
            ClientCommands::text("ChangeUnitsRefused", "Open a design, and name a system of units."));
    else if (Settings::of(context.asset())->activeUnitSystem() != unit->abbreviation())
        ChangeUnitsRequest(context.asset(), unit->abbreviation()).execute(status);
}

const Ks::Initializer makeCommands([] {
    // The table has to come first, since the loop below finds two of its commands by their ids.
    ClientCommands::make({
        {"CancelCommand", "Cancel", L"Cancel", isRunning, cancel},
        {"CommitCommand", "OK", L"Commit", isRunning, commit},
        {"DisableReadOnlyCmd", "Make Savable", L"Unlock", isMarkedReadOnly, mark<false>},
        {"EnableReadOnlyCmd", "Read-Only For Me", L"Lock", canBeMarked, mark<true>},
        {"VeltraChangeActiveUnitsInternalCommand", "Change Units", L"Commit", hasUnits, changeUnits, true},
    });
    // Not recorded by themselves, since recordings contain the end of the running command anyway.
    for (const wchar_t* id : {L"CancelCommand", L"CommitCommand"})
        CommandDefinitionMgr::get()->findCommandDefinitionById(id)->scriptable(false);
});

}  // namespace
}  // namespace Ku::Commands
