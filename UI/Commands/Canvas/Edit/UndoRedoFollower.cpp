#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"

namespace Ku::Commands {

namespace {

constexpr int part = 1, assembly = 2;

/// A command that converts the active design, with the kinds of design after and before it.
struct Conversion {
    const wchar_t* command;
    int after, before;
};
constexpr Conversion conversions[] = {
    {L"ConvertToDMDesignCommand", part, assembly},
    {L"ConvertToPMDesignCommand", assembly, part},
    // From an add-in that is developed elsewhere. Sheet metal designs have the toolbar of assemblies.
    {L"DMConvertToSheetMetalCmd", assembly, part},
};

/// Shows the toolbar items for the active design's kind. Updates them when the user undoes or redoes a
/// conversion, and when another design becomes active.
class UndoRedoFollower : public UndoRedoEventSite, public SessionEventSite {
public:
    UndoRedoFollower() {
        UndoRedoEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
    }

    void stepUndoneOrRedone(UndoRedoEvent& event) override {
        if (!event.assetSession)
            return;
        for (const Conversion& conversion : conversions)
            if (conversion.command == event.commandId)
                suitToolbar(event.isUndo ? conversion.before : conversion.after);
    }
    void sessionPostActivateForAsset(SessionEvent&) override {
        const AssetSession* const session = SessionMgr::get()->activeAssetSession();
        if (const auto* settings =
                Ks::CommonData::CommonDataAssetSettings::of(session ? session->asset() : nullptr))
            suitToolbar(settings->DesignSubType());
    }

private:
    static void suitToolbar(int designSubType) {
        if (Toolbar* const toolbar = ToolbarManager::get()->commandToolbar())
            toolbar->setDesignSubType(designSubType);
    }
};
UndoRedoFollower follower;

}  // namespace
}  // namespace Ku::Commands
