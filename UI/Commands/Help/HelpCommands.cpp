#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LocalSite.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Uri.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Help/ManualWindow.h"
#include "UI/Commands/Help/QTSearchPanel.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Edition = Ks::Services::ApplicationEditionService;

bool isNotOffline() {
    return Ks::OnlineStatusController::get()->onlineState() != Ks::OnlineState::eOffline;
}

bool isInManual(const Ks::IString& address) {
    return QUrl(Ks::toQString(address)).host() == Manual::host;
}

/// Whether a page can be opened. The manual is on this computer, but other sites need a connection.
bool isReachable(const Ks::IString& address) {
    return isNotOffline() || isInManual(address);
}

bool hasActiveShell() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    return workspace && workspace->shellManager()->activeShell();
}

void open(const Ks::IString& address) {
    if (!address.empty())
        Ks::OS::platformShellOpen(address);
}

CommandDefinition* command(std::wstring_view id) {
    return CommandDefinitionMgr::get()->findCommandDefinitionById(id);
}

/// An entry of the help menu that opens a page. It is hidden if it has no address.
struct Link {
    enum Trait {
        /// Disabled while its page can't be reached.
        online = 1,
        /// Like `online`, and a script can't open the page in that case either.
        strictlyOnline = 2 | online,
        needsShell = 4,
        /// If the command has the argument "Address", it opens that address instead of the entry's own.
        takesAddress = 8,
    };

    /// The name without its suffix, such as "Blog" for "BlogCommand" and "BlogCmdDef".
    const char* name;
    const char* text;
    Ks::IString (*address)();
    int traits = 0;
    /// The help text of the text command. Null if there is no text command.
    const char* usage = nullptr;
    bool (*condition)() = nullptr;
    /// The entry is hidden if this returns false. One entry, for example, is only for pre-release versions.
    bool (*offered)() = nullptr;
    Ks::ImageSetResource* (*icon)() = nullptr;

    bool has(Trait trait) const { return (traits & trait) == trait; }
};

template <Ks::IString (Edition::*address)() const>
Ks::IString ofEdition() {
    return (Edition::get()->*address)();
}

/// For pages that only exist on the product's web site. Returns an empty address if the manual is used
/// instead of that site.
Ks::IString onWebSite(const Ks::IString& address) {
    return isInManual(address) ? Ks::IString() : address;
}

Ks::IString preReleaseForm() {
    const auto setting = [](const wchar_t* name) {
        return Ks::ToIString(Ks::Uri::urlencode(Ks::ToHString(Ks::ApplicationOptions::tryGet(name))));
    };
    return Edition::address(L"feedbackSite", L"/project/feedback/view.html?cap=" +
                                                 setting(L"feedbackAccessCode") + L"&f=" +
                                                 setting(L"feedbackFormId"));
}

bool hasExperts() {
    static const bool offered = Ks::FlagsManager::get()->text("veltra.feature.crewline.help") == "true";
    return offered && Ks::OnlineStatusController::get()->isOnline();
}

bool isPreRelease() {
    return Ks::isPreReleaseBuild();
}

constexpr int inWindow = Link::online | Link::needsShell;

const Link links[] = {
    {"APIHelp", "Veltra API", ofEdition<&Edition::productAPIHelpURL>, Link::strictlyOnline},
    {"Blog", "Blog", [] { return onWebSite(Edition::address(L"productSite", L"/products/veltra/blog")); },
     Link::strictlyOnline, "Blog."},
    {.name = "Crewline",
     .text = "Connect with an Expert",
     .address = ofEdition<&Edition::crewLineURL>,
     .condition = hasExperts},
    {"ExchangeAppStore", "Veltra App Store", ofEdition<&Edition::productExchangeAppStoreAddress>, inWindow},
    {"Feedback", "Get Support", ofEdition<&Edition::productFeedbackAddress>, Link::online, "Feedback.",
     [] { return !isPreRelease(); }},
    {"Forum", "Forum", ofEdition<&Edition::productDiscussionAddress>, inWindow},
    {"Gallery", "Gallery", [] { return onWebSite(ofEdition<&Edition::productGalleryAddress>()); }, inWindow},
    {"Help", "Self-Paced Learning",
     [] { return Edition::address(L"shortLinkSite", L"/getstartedwithveltra"); },
     Link::strictlyOnline | Link::needsShell, "Help."},
    {"JoinDiscussion", "Join Discussion", ofEdition<&Edition::productDiscussionAddress>, 0,
     "Join sDiscussion"},
    {"PreReleaseFeedback", "Give Feedback", preReleaseForm, 0, "PreReleaseFeedback.", isPreRelease,
     isPreRelease},
    {"QuickStart", "Quick Start", ofEdition<&Edition::productQuickStartURL>, Link::takesAddress,
     "QuickStart."},
    {"ReleaseNotes", "Release Notes", ofEdition<&Edition::productReleaseNotesURL>, inWindow, nullptr,
     [] { return Ks::ApplicationOptions::tryGet(L"InstallStream") != L"pre-production"; }},
    {"SubmitAnIdea", "Vanguel Program", ofEdition<&Edition::productSubmitAnIdeaURL>, inWindow, nullptr,
     [] { return !Edition::get()->productDiscussionAddress().empty(); }},
    {"Tutorials", "Tutorials", ofEdition<&Edition::productTutorialsURL>, Link::takesAddress, "Tutorials."},
    {.name = "Videos",
     .text = "Essential Videos",
     .address = ofEdition<&Edition::productVideosURL>,
     .traits = Link::takesAddress,
     .usage = "Videos.",
     .icon = Resources::EssentialVideos},
    {"WhatsNew", "What's New", ofEdition<&Edition::productWhatsNewURL>, inWindow},
};

void follow(const Link& link, const CommandContext& context) {
    if ((link.has(Link::strictlyOnline) && !isReachable(link.address())) ||
        (link.has(Link::needsShell) && !hasActiveShell()))
        return;
    const Ks::IString given = link.has(Link::takesAddress) ? context.argumentAsString("Address") : L"";
    open(given.empty() ? link.address() : given);
}

/// Running a help command doesn't end the active command, with which the user may need help.
CommandDeclaration helpCommand(const Ks::HString& name, const char* text) {
    return {.id = name + "Command", .name = localizedString(name + "Command", text), .undisturbing = true};
}

CommandDeclaration declare(const Link& link) {
    CommandDeclaration declaration = helpCommand(link.name, link.text);
    declaration.icon = link.icon ? link.icon() : nullptr;
    if (link.usage)
        declaration.textCommand = {link.name + Ks::HString("Cmd"), link.usage};
    declaration.visible = [&link] { return !link.address().empty() && (!link.offered || link.offered()); };
    declaration.applies = [&link] {
        const Ks::IString address = link.address();
        return !address.empty() && (!link.has(Link::online) || isReachable(address)) &&
               (!link.condition || link.condition());
    };
    declaration.run = [&link](const CommandContext& context) { follow(link, context); };
    return declaration;
}

const SimpleCommands linkCommands(
    links, [](const Link& link) { return link.name + Ks::HString("CmdDef"); }, declare);

const SimpleCommands menuHeads{
    {"CommunityCmdDef", [] { return helpCommand("Community", "Community"); }},
    {"LearningAndHelpCmdDef", [] { return helpCommand("LearningAndHelp", "Learning and Documentation"); }},
    {"SupportAndDiagnosticsCmdDef",
     [] { return helpCommand("SupportAndDiagnostics", "Support and Diagnostics"); }}};

Ks::IString documentationAddress() {
    return localizedString("productDocumentatUrl",
                           Ks::ToHString(Edition::address(L"productSite", L"/veltra-help-enu")));
}

bool canShowDocumentation() {
    return isReachable(documentationAddress());
}

void showDocumentation() {
    if (!canShowDocumentation())
        return;
    const CommandContext context = CommandContext::activeContext(CommandContext::shortcut);
    if (CommandDefinition* help = command(L"MoreHelpCommand"); help && help->isApplicable(&context))
        help->executeCommand(context);
    else
        open(documentationAddress());
}

void openMusebox() {
    CommandContext context = CommandContext::activeContext(CommandContext::menu);
    context.addArgument("Address", L"");
    CommandDefinitionMgr::get()->executeCommand(L"OpenWebBrowserCommand", context);
}

void addAddress(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    if (parameters.parameters() > 0)
        context.addArgument("Address", parameters[0]);
}

void openWebBrowser(const CommandContext& context) {
    if (!Ks::VASUtil::isVASContext())
        open(context.argumentAsString("Address"));
}

bool isThere(const std::filesystem::path& file) {
    std::error_code unreachable;
    return std::filesystem::exists(file, unreachable);
}

/// Returns the start page of the documentation for scripts. One in the scripts folder is preferred.
const std::filesystem::path& helpHtmlPath() {
    static const std::filesystem::path page = [] {
        constexpr char start[] = "Documentation/html/index.html";
        const std::filesystem::path own = Ks::PathInfo::scriptsDirectory() / start;
        return isThere(own) ? own : Ks::PathInfo::coreAddInDirectory() / "Scripts" / start;
    }();
    return page;
}

void showScriptingDocumentation() {
    if (Ks::VASUtil::isVASContext())
        return;
    if (isThere(helpHtmlPath()))
        openFile(helpHtmlPath());
    else
        MessageBox::error(
            localizedString("ScriptingDocumentationCannotHelpHtmlFile", "Cannot find the help html at: ") +
            Ks::Strings::sanitizeName(Ks::ToIString(helpHtmlPath())));
}

}  // namespace

/// The head of the help menu. While it exists, addresses of the manual are opened in the manual's window.
class HelpGroupCmdDef : public SimpleCommand {
public:
    HelpGroupCmdDef()
        : SimpleCommand({.id = "HelpGroupCommand",
                         .name = localizedString("HelpGroupCommand", "Help"),
                         .icon = Resources::Help()}) {}

private:
    const Ks::LocalSite manual_{Manual::host, ManualWindow::showPage};
};
KU_ADDIN_MEMBER(HelpGroupCmdDef);

struct LearningAndTutorialsCmdDef : SimpleCommand {
    LearningAndTutorialsCmdDef()
        : SimpleCommand({.id = "LearningAndTutorialsCommand",
                         .name = localizedString("LearningAndTutorialsCommand", "Product Documentation"),
                         .shortcut = "Ctrl+/; F1",
                         .textCommand = {"LearningAndtutorialsCmd", "LearningAndTutorials."},
                         .undisturbing = true,
                         .applies = canShowDocumentation,
                         .run = showDocumentation}) {}
};
KU_ADDIN_MEMBER(LearningAndTutorialsCmdDef);

/// The command for the idea forum, which is closed. It is kept for existing scripts. There it does nothing,
/// since `openMusebox` has no address to open.
struct MuseboxCmdDef : SimpleCommand {
    MuseboxCmdDef()
        : SimpleCommand({.id = "MuseboxCommand",
                         .name = localizedString("MuseboxCommand", "Musebox"),
                         .textCommand = {"MuseboxCmd", "Musebox."},
                         .undisturbing = true,
                         .applies = [] { return false; },
                         .run = openMusebox}) {}
};
KU_ADDIN_MEMBER(MuseboxCmdDef);

struct OpenWebBrowserCmdDef : SimpleCommand {
    OpenWebBrowserCmdDef()
        : SimpleCommand({.id = "OpenWebBrowserCommand",
                         .name = localizedString("OpenWebBrowserCommand", "Open Web Browser"),
                         .icon = Resources::WebShell(),
                         .tooltip = {localizedString("OpenWebBrowserCommandDesc", "Open Web Browser")},
                         .textCommand = {"OpenWebBrowserCmd", "Activate web shell.", "[address]", addAddress},
                         .undisturbing = true,
                         .run = openWebBrowser}) {}
};
KU_ADDIN_MEMBER(OpenWebBrowserCmdDef);

struct ScriptingDocumentationCmdDef : SimpleCommand {
    ScriptingDocumentationCmdDef()
        : SimpleCommand({.id = "ScriptingDocumentationCommand",
                         .name = localizedString("ScriptingDocumentationCommand", "Scripting Documentation"),
                         .undisturbing = true,
                         .applies = [] { return isThere(helpHtmlPath()); },
                         .run = showScriptingDocumentation}) {}
};
KU_ADDIN_MEMBER(ScriptingDocumentationCmdDef);

/// Opens the help page of the command under the pointer. Toolbars pass that command when they ask whether
/// this one is enabled.
class MoreHelpCmdDef : public SimpleCommand {
public:
    MoreHelpCmdDef()
        : SimpleCommand({.id = "MoreHelpCommand",
                         .name = localizedString("MoreHelpCommand", "More Help"),
                         .textCommand = {"MoreHelpCmd", "MoreHelp."},
                         .undisturbing = true,
                         .applies = [this](const CommandContext& context) { return hasPage(context); },
                         .run = [this](const CommandContext& context) { showPage(context); }}) {
        readCommandList();
    }

private:
    void readCommandList() {
        for (const Ks::JSONRef& entry :
             Ks::JSONNode(Resources::HelpCommandList()->asHString())["commands"].children()) {
            // This command itself is excluded, since it would ask itself endlessly whether it is enabled.
            if (const Ks::IString listed = entry.asIString(); !listed.empty() && listed != id())
                m_listOfCommands.insert(listed);
        }
    }
    void remember(const CommandContext& context) {
        if (context.hasArgument("ToolTipCommandId"))
            toolTipCommandId = context.argumentAsString("ToolTipCommandId");
    }
    bool hasPage(const CommandContext& context) {
        remember(context);
        const CommandDefinition* const explained =
            m_listOfCommands.contains(toolTipCommandId) ? command(toolTipCommandId) : nullptr;
        return explained && explained->isApplicable(&context);
    }
    void showPage(const CommandContext& context) {
        remember(context);
        const Ks::IString site = Ks::Utility::getLocalizedHelpWebSiteBaseURL();
        if (!toolTipCommandId.empty() && !site.empty())
            open(site + L"?contextId=LP-STEPS-" +
                 Ks::ToIString(Ks::Uri::urlencode(Ks::ToHString(toolTipCommandId))));
    }

    std::set<Ks::IString> m_listOfCommands;
    Ks::IString toolTipCommandId;
};
KU_ADDIN_MEMBER(MoreHelpCmdDef);

/// The search box of the help menu.
class SearchCmdDef : public SimpleCommand {
public:
    SearchCmdDef()
        : SimpleCommand({.id = "SearchCommand",
                         .name = localizedString("SearchCommand", "Search"),
                         .icon = Resources::Search(),
                         .textCommand = {"SearchCmd", "Search."},
                         .undisturbing = true,
                         .visible = canSearch,
                         .applies = canSearch,
                         .run = search}) {}

private:
    static Ks::IString resultsFor(const Ks::IString& phrase) {
        return Edition::get()->productWikiHelpURL({.lookupKind = "Query", .query = phrase});
    }
    static bool canSearch() { return isReachable(resultsFor({})); }
    static void search(const CommandContext& context) {
        if (hasActiveShell())
            open(resultsFor(context.argumentAsString("searchPhrase")));
    }
    bool isInputControlCreated() override {
        if (!control_) {
            control_.reset(WidgetControl::make(info(), [this](QWidget* parent) {
                return new QTSearchPanel(info(), {250, 30},
                                         std::bind_front(&SearchCmdDef::onSearchPhraseChanged, id()), parent);
            }));
            CmdDefUIUtility::setInputControlForCmdDefUI(this, control_.get());
        }
        return true;
    }
    /// The definition is passed by its id, since it may be deleted before the search box.
    static void onSearchPhraseChanged(const Ks::IString& commandId, const Ks::IString& phrase) {
        CommandContext context = CommandContext::activeContext(CommandContext::click);
        context.addArgument("searchPhrase", phrase);
        CommandDefinitionMgr::get()->executeCommand(commandId, context);
    }

    std::unique_ptr<WidgetControl> control_;
};
KU_ADDIN_MEMBER(SearchCmdDef);

}  // namespace Ku::Commands
