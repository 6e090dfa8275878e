// Commands that show designs, folders and other addresses in the user's web browser.

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Commands/CyclonStringsUtils.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QProcess>
#include <QtCore/QStandardPaths>

namespace Ku::Commands {

using Ks::HString;
using Ks::IString;
using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;

namespace {

bool openOnWeb(const HString& address) {
    return Ks::BaseAuth::globalInstance()->openOnWeb(Ks::ToIString(address));
}

// ---- the details of an item

/// The web address of a file, folder or project; empty if the id is unknown.
HString webUrl(const HString& id) {
    // An id can belong to a file, a project or a folder, so the lookups go in that order, and a
    // file that is found ends the search with its own address.
    if (const auto file = Browser::get()->getFileById(id))
        return file->webUrl();
    // `getGroupById` fills `project` when the id belongs to one, and its root folder then stands
    // for the whole project. Otherwise the id is looked up as a folder, but only among the cached
    // ones, so a folder that isn't cached gives an empty address.
    std::shared_ptr<Ks::CloudBrowser::Group> project;
    const auto folder = Browser::get()->getGroupById(id, project).isOk()
                            ? project->rootFolder()
                            : Browser::get()->getCachedFolderById(id);
    return folder ? Browser::get()->currentHubUrl() +
                        Ks::Store::folderPagePath(folder->projectId(), folder->id())
                  : HString();
}

// Lets a script ask for a page under the name "openOnWeb", with an item that carries an "id". The
// address is worked out at each call. An unknown id passes an empty address on to `openOnWeb`,
// whose result is the answer.
const Ks::Initializer offerToPages([] {
    FrameworkJavaScriptHandler::get()->on(
        "openOnWeb", [](const Ks::JSONNode& item) { return openOnWeb(webUrl(item["id"].asHString())); });
});

const Ks::Document* documentOf(const CommandContext& context) {
    return context.asset() ? context.asset()->document() : nullptr;
}

/// Also true for samples. They have no page, but the command tells the user how to get one.
bool hasDetails(const CommandContext& context) {
    // Unsaved changes don't matter here. The command stays available for them, and `openDetails`
    // asks the user to save when it runs.
    const Ks::Document* const document = documentOf(context);
    return document && !document->url().empty();
}

// Follows the design from its document to the record in the file store and then to the file in the
// browser, whose address is opened. Each check returns with its own text, so their order decides
// what the user reads: a sample with unsaved changes is first asked to be saved.
void openDetails(const CommandContext& context, Ks::Status& status) {
    // A user reads the notice, and a script the status.
    const auto tell = [&status](const wchar_t* id, const IString& text) {
        MessageManager::get()->addMessage(Message::make(text, id, MessageBox::noIcon));
        Ks::Status told = Ks::StatusCode::makeError(text);
        // The message above has already shown this text, so the error is marked as reported before
        // it joins the status.
        told.reported(true);
        status += told;
    };
    const Ks::Document* const document = documentOf(context);
    if (!document)
        return status.addError(
            localizedString("DetailsOfWhat", "Open the design whose details you want to see."));
    if (document->isDirty())
        return tell(L"cyclonopen_dirtyfile",
                    localizedString("CyclonOpenDetailsCommand:FileIsDirty",
                                    "Please save this file before opening in Veltra Team."));
    // The document knows only its path. The store's record for that path supplies the id by which
    // the browser knows the file.
    const auto cached = CloudFileStore::get()->fileByPath(Ks::ToHString(document->path()));
    if (!cached)
        return status.addError(
            localizedString("DetailsNeedProject", "This design has no details, since it is in no project."));
    const auto file = Browser::get()->getCachedFileById(cached->id);
    // Must come before the check of the address. Samples have no page, so they would otherwise be
    // reported as uploads that are still incomplete.
    if (file && file->isSample())
        return tell(
            L"cyclonopen_samplefile",
            localizedString("CyclonOpenDetailsCommandDef::sampleFile",
                            "This is a sample file.\nTo view it in Veltra Team, please select \"save as\" "
                            "from the menu and save it to one of your projects."));
    // A file that the browser hasn't cached gets the same notice as one that has no address yet.
    if (!file || file->webUrl().empty())
        return tell(
            L"cyclonopen_uploadincomplete",
            localizedString("FileNotInNimbo",
                            "This file has not completed uploading yet. Please try again a little later."));
    if (!openOnWeb(file->webUrl()))
        tellNoWebBrowser();
}

// ---- any address

/// Opens the address in Chrome, or in the default browser if Chrome isn't installed or the run is automated.
bool startChrome(const QUrl& url) {
    // The fully encoded form has no spaces or non-ASCII characters left; a space becomes %20, for
    // example.
    const QString address = url.toString(QUrl::FullyEncoded);
    // The first of these programs that is found is used. In an automated run the loop starts none
    // of them and ends at the default browser below.
    for (const char* name : {"google-chrome", "chromium", "chromium-browser"}) {
        const QString program = QStandardPaths::findExecutable(name);
        if (!program.isEmpty() && !ScriptedAnswers::get()->automated())
            return QProcess::startDetached(program, {"-url", address});
    }
    return Ks::OS::platformShellOpen(address.toStdWString());
}

void launchBrowser(const CommandContext& context, Ks::Status& status) {
    const Ks::ClockPerfLog clock("CyclonLaunchStandaloneBrowser");
    const QUrl url(Ks::toQString(context.argumentAsString(Ks::UniqueString::find("wispelUrl"))));
    // Ends without an error, and before the address is looked at, so even an unusable address
    // isn't reported in these cases.
    if (!CloudFileStore::get()->isSignedIn() || Ks::VASUtil::isVASContext())
        return;
    // `QUrl` turns the scheme into lower case, so HTTPS passes too. An empty address has no scheme
    // and gets this error, as does one that begins with file.
    if (url.scheme() != "http" && url.scheme() != "https")
        status.addError(localizedString("LaunchBrowserScheme",
                                        "Only addresses that begin with http or https can be opened."));
    else if (!startChrome(url))
        status.addError(localizedString("LaunchBrowserFailed", "The web browser could not be started."));
}

// Runs the command by its id instead of calling `launchBrowser`, so the same conditions and errors
// apply as for any other start of that command.
const Ks::TextCommandFunction chrome("Dashboard", "Chrome", "[<URL>] Launch Standalone Chrome with givenURL",
                                     "%s", [](const Ks::TextCommandParameters& parameters) {
                                         auto context =
                                             CommandContext::activeContext(CommandContext::programCode);
                                         context.runAPIMode(true);
                                         // The address is optional. Without it the argument isn't
                                         // set, and `launchBrowser` decides what happens.
                                         if (parameters.parameters() == 1)
                                             context.addArgument(Ks::UniqueString::find("wispelUrl"),
                                                                 parameters[0]);
                                         return Ks::TextCommandResult(CommandMgr::get()->executeCommand(
                                             L"CyclonLaunchStandaloneBrowser", context));
                                     });

}  // namespace

struct CyclonOpenDetailsCommandDef : SimpleCommand {
    CyclonOpenDetailsCommandDef()
        : SimpleCommand({.id = Ks::ToHString(CyclonStringsUtils::openDetailsCmdKey()),
                         .name = localizedString("CyclonOpenDetailsCommand", "View Details on Web"),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .scriptable = false,
                         .requiresConnection = true,
                         .undisturbing = true,
                         .applies = hasDetails,
                         .run = openDetails}) {}
};
KU_ADDIN_MEMBER(CyclonOpenDetailsCommandDef);

// Has no `applies` condition, so `launchBrowser` checks the sign-in and the address itself. The id
// must stay equal to the one that the text command "Chrome" executes.
struct CyclonLaunchStandaloneBrowserCmdDef : SimpleCommand {
    CyclonLaunchStandaloneBrowserCmdDef()
        : SimpleCommand({.id = "CyclonLaunchStandaloneBrowser",
                         .name = localizedString("CyclonLaunchStandaloneBrowser", " Launch Browser..."),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .run = launchBrowser}) {}
};
KU_ADDIN_MEMBER(CyclonLaunchStandaloneBrowserCmdDef);

}  // namespace Ku::Commands
