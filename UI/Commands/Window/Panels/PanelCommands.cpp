#include "UI/Commands/Window/Panels/PanelCommands.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Window/Panels/AreaCommands.h"

#include <boost/lexical_cast.hpp>

namespace Ku::Commands {

namespace {

using Condition = bool (*)(const CommandContext&);

/// A panel or bar that the user can switch on and off.
struct Panel {
    /// "Browser" in "HideBrowserCommand".
    const char* name;
    const char* hideText;
    const char* showText;
    const char* area;
    Ks::ImageSetResource* (*icon)();
    /// What the user wants. The commands look at this, not at the panel. Null: both are always offered.
    Ks::Option<bool>* (*wish)();
    Condition allowed;
    /// Instead of showing or hiding the area.
    void (*change)(bool show) = nullptr;
};

template <Ks::Option<bool> UIBaseOptionGroup::*option>
Ks::Option<bool>* wish() {
    return &(UIBaseOptionGroup::get()->*option);
}

bool isInBlockEditor(const CommandContext& context) {
    const AssetSession* session = context.assetSession();
    const EnvironmentDefinition* environment = session ? session->activeEnvironment() : nullptr;
    return environment && environment->id() == L"VeltraDrawingsBlockEditorEnv";
}

bool showsDesign(const CommandContext&) {
    return !EnvironmentDefinitionMgr::isActiveEnvironmentSimResultsViewer() &&
           SessionMgr::get()->activeDocumentSession();
}

/// "true", "FALSE", "1", "00" … Anything else counts as no.
bool readBoolParameter(Ks::IString text) {
    std::transform(text.begin(), text.end(), text.begin(),
                   [](wchar_t c) { return std::towlower(std::wint_t(c)); });
    bool value = false;
    return text == L"true" || (boost::conversion::try_lexical_convert(text, value) && value);
}

bool browserAllowed(const CommandContext& context) {
    const Arrangement* arrangement = WorkspaceWindow::activeArrangement();
    if (!showsDesign(context) || isInBlockEditor(context) || !arrangement)
        return false;
    if (arrangement->layout()->graphicsCanvasAreas().size() < 2)
        return true;
    static const auto* const name = Ks::UniqueString::find("BrowserWindow", true);
    const Area* browser = arrangement->layout()->childByName(name);
    const Ks::IString parameter = L"ShowBrowserInSplitViews";
    return browser && (!browser->hasParameter(parameter) || readBoolParameter(browser->parameter(parameter)));
}

bool commentsAllowed(const CommandContext& context) {
    if (!showsDesign(context) || isInBlockEditor(context))
        return false;
    const Ks::Document* document = SessionMgr::get()->activeDocumentSession()->document();
    return document && !document->isReadOnlyOnDisk();
}

bool overlaySupported(const CommandContext& context) {
    static const std::set<std::string_view> without{"VeltraDrawingDocType", "SchematicDocType", "PCBDocType",
                                                    "PCBDesignDocType", "VoltariLbrDocType"};
    const Ks::DocumentType* type = context.asset() ? context.asset()->document()->documentType() : nullptr;
    return showsDesign(context) && type && !without.contains(type->identifier());
}

bool commandHasDialog(const CommandContext&) {
    auto* command = InteractiveCommandBaseUtil::activeInteractiveCommand();
    return command && command->getCmdUIData()->hasCmdDialog();
}

bool textCommandsAllowed(const CommandContext&) {
    return !Ks::ApplicationOptions::get()->isProductionConfig() || !HomeTabSelectionUtility::isHomeTabShown();
}

void showCommandDialog(bool show) {
    if (auto* command = InteractiveCommandBaseUtil::activeInteractiveCommand())
        command->getCmdUIData()->showCmdDialog(show);
}

/// The canvases paint it themselves.
void showPerformance(bool show) {
    Ks::Analytics::trackEvent(
        Ks::Analytics::Report(show ? L"ShowPerformanceOverlay" : L"HidePerformanceOverlay", {}, L"UI",
                              show ? L"Enable" : L"Disable"));
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases())
        canvas->update();
}

/// Canvases follow the option.
void showOrientationCube() {}

using Options = UIBaseOptionGroup;

const Panel panels[] = {
    {"CommandPalette", "Hide Command Palette", "Show Command Palette", "QTCommandDialogContentPanel",
     Resources::FullScreen, wish<&Options::wantToShowCommandPalette>, commandHasDialog, showCommandDialog},
    {"QMLCommandPalette", "Hide Command Palette", "Show Command Palette", "QMLCommandDialog",
     Resources::FullScreen, wish<&Options::wantToShowQMLCommandPalette>, commandHasDialog},
    {"QMLCommandPropertyPalette", "Hide Command Property Palette", "Show Property Command Palette",
     "QMLCommandDialogPropertyPanel", Resources::FullScreen, nullptr, nullptr},
    // TODO(comments): the page is loaded when the panel is shown for the first time.
    {"ActivityFeed", "Hide Comments", "Show Comments", "ActivityFeed", Resources::DeselectedListItem,
     wish<&Options::wantToShowActivityFeed>, commentsAllowed},
    {"Browser", "Hide Browser", "Show Browser", "BrowserWindow", Resources::DeselectedListItem,
     wish<&Options::wantToShowBrowser>, browserAllowed},
    {"NavigationToolbar", "Hide Navigation Bar", "Show Navigation Bar", "NavToolbar",
     Resources::DeselectedListItem, wish<&Options::wantToShowNavigationToolbar>, showsDesign},
    {"Orientix", "Hide Orientix", "Show Orientix", "Orientix", Resources::DeselectedListItem,
     wish<&Options::wantToShowOrientix>, showsDesign, showOrientationCube},
    {"PerformanceOverlay", "Hide Performance Overlay", "Show Performance Overlay", "PerformanceOverlay",
     Resources::DeselectedListItem, wish<&Options::wantToShowPerformanceOverlay>, overlaySupported,
     showPerformance},
    {"TextCommands", "Hide Text Commands", "Show Text Commands", "TextCommands", Resources::TextCommand,
     wish<&Options::wantToShowTextCommands>, textCommandsAllowed},
};

/// Stands before the definition, which asks for it in its constructor.
struct PanelInfo {
    PanelInfo(const Ks::HString& id, const Panel& panel, bool show)
        : about(Ks::ToIString(id), localizedString(id, show ? panel.showText : panel.hideText),
                panel.icon()) {}
    Info about;
};

class PanelCmdDef : private PanelInfo, public AreaCmdDef {
public:
    PanelCmdDef(const Ks::HString& id, const Panel& panel, bool show)
        : PanelInfo(id, panel, show),
          AreaCmdDef(&about, Ks::UniqueString::find(panel.area, true), show),
          panel_(panel) {}

protected:
    class PanelCmd : public AreaCmd {
    public:
        PanelCmd(PanelCmdDef* definition, const CommandContext& context)
            : AreaCmd(definition, context), panel_(definition->panel_) {
            repeatable(false);
            isReportV2(true);
            domainIntent(L"Platform");
        }

    protected:
        void onExecute(Ks::Status& status) override {
            const bool show = static_cast<AreaCmdDef*>(commandDefinition())->shows();
            if (panel_.change)
                panel_.change(show);
            else
                AreaCmd::onExecute(status);
            if (panel_.wish)
                panel_.wish()->value(show);
        }

    private:
        const Panel& panel_;
    };

    bool onIsApplicable(const CommandContext* context) const override {
        const CommandContext& given = context ? *context : CommandContext::emptyContext();
        return (!panel_.allowed || panel_.allowed(given)) &&
               (!panel_.wish || panel_.wish()->value() != shows());
    }
    /// Of the two, menus show the one that does something.
    bool onIsVisible(const CommandContext*) const override {
        return !panel_.wish || panel_.wish()->value() != shows();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<PanelCmd>(this, context);
    }

private:
    const Panel& panel_;
};

const std::vector<AddInMember> members = [] {
    std::vector<AddInMember> members;
    for (const Panel& panel : panels) {
        for (const bool show : {true, false}) {
            const Ks::HString name = Ks::HString(show ? "Show" : "Hide") + panel.name;
            members.emplace_back(name + "CmdDef", [name, &panel, show] {
                return std::make_shared<PanelCmdDef>(name + "Command", panel, show);
            });
        }
    }
    return members;
}();

const KuCommandsTextCommand textCommands[] = {
    {"HideCommandPaletteCmd", "Hide CommandPalette", L"HideCommandPaletteCommand"},
    {"HideQMLCommandPaletteCmd", "Hide QMLCommandPalette", L"HideQMLCommandPaletteCommand"},
    {"ShowQMLCommandPaletteCmd", "Show QMLCommandPalette", L"ShowQMLCommandPaletteCommand"},
    {"HideActivityFeedCommand", "Hide Comments.", L"HideActivityFeedCommand"},
    {"ShowActivityFeedCommand", "Show Comments.", L"ShowActivityFeedCommand"},
    {"HideBrowserCommand", "Hide Browser.", L"HideBrowserCommand"},
    {"ShowBrowserCommand", "Show Browser.", L"ShowBrowserCommand"},
    {"HideNavigationToolbarCmd", "Hide Navigation Bar.", L"HideNavigationToolbarCommand"},
    {"ShowNavigationToolbarCmd", "Show Navigation Bar.", L"ShowNavigationToolbarCommand"},
    {"HideOrientixCmd", "Hide Orientix.", L"HideOrientixCommand"},
    {"ShowOrientixCmd", "Show Orientix.", L"ShowOrientixCommand"},
    {"HidePerformanceOverlayCommand", "Hide Performance Overlay.", L"HidePerformanceOverlayCommand"},
    {"ShowPerformanceOverlayCommand", "Show Performance Overlay.", L"ShowPerformanceOverlayCommand"},
    {"HideTextCommandsCommand", "Hide text commands.", L"HideTextCommandsCommand"},
    {"ShowTextCommandsCommand", "Show text commands.", L"ShowTextCommandsCommand"},
};

}  // namespace

void ShowNavigationToolbarCmdDef::show() {
    auto& wanted = UIBaseOptionGroup::get()->wantToShowNavigationToolbar;
    if (wanted())
        return;
    if (SessionMgr::get()->activeDocumentSession())
        LayoutUtil::setAreaVisibility(WorkspaceMgr::get()->activeWorkspace(),
                                      Ks::UniqueString::find("NavToolbar", true), true);
    wanted(true);
}

}  // namespace Ku::Commands
