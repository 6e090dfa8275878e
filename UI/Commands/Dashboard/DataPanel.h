#pragma once

#include "Platform/Base/Text.h"

#include <memory>

class QRect;

namespace Ks::CloudBrowser {
class Folder;
}

/// The data panel's functions for other features. Events are dropped until the panel is first opened; its
/// page then requests all its data. Must be used on the user-interface thread.
namespace Ku::Commands::DataPanel {

/// Both functions send an event with JSON to the page. They only differ in the types of their parameters.
void send(const Ks::HString& event, const Ks::HString& json);
void sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json);
/// Opens the panel and sends the event as soon as the page is ready. The events include "openProject", which
/// shows the last used project, and "OpenRelatedItem" with a "lineageUrn".
void openAndSend(const Ks::HString& event, const Ks::HString& json);
/// Opens the panel and shows the file in its folder. `name` is used in the message if the file can't be
/// found.
void showInLocation(const Ks::IString& lineageUrn, const Ks::IString& name = {});
/// The panel's rectangle on the screen; not valid while the panel is closed.
QRect geometry();
/// Sets the keyboard focus to the panel's search field.
void activateProjectFilter();

/// Shows or hides the wait cursor in the window and in the page. When it is hidden, `mark` tells the page
/// what has ended, such as "OpenCmdEnd". The installed page ignores that, but a page that a developer has
/// set can use it.
void showWaitCursor(bool show, const Ks::IString& mark = {});
void showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId);
/// `key` names the kind of work: "upload", "sim", "generativedesign" or "drawingautomation".
void updateProgress(float fraction, const Ks::HString& key, const Ks::IString& errorMessage = {});
/// Tells the page that a design was saved into a folder. `json` is the folder's `mergedProjectJson`.
void updateItemsInsideCurrentFolder(const Ks::IString& json);
void documentOpened(const Ks::IString& url, const Ks::IString& lineageUrl);

/// The folder that the panel shows, or the last one that it has shown.
struct CurrentFolder {
    /// "Project > Folder"
    Ks::IString path;
    Ks::IString name;
    /// Null when the panel lists the projects.
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
};
CurrentFolder currentFolder();
Ks::HString getCurrentFolderUrn();
/// The web address of the current folder; empty without a hub. Whoever opens this address is signed in as
/// the user, so never log or store it.
Ks::IString getCurrentFolderSignedURL();

/// The address of a page that is installed with the panel's page. `file` is relative to the folder of the
/// pages. If a developer has set another address for the panel, `developmentFile` at that address is used
/// instead. The query that the pages expect is included.
Ks::IString pageAddress(const Ks::HString& file, const Ks::HString& developmentFile);
/// The translated texts for these pages, as JSON; see `DashboardUtils::getDashboardLocalizeStrings`.
Ks::HString localizedStrings();
/// Answers a message from another page in the same way as a message from the panel's page. Returns false if
/// the panel doesn't know the message.
bool answer(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer);

/// Queues a task that waits for the sign-in. If the program has worked neither online nor offline since its
/// start, the task then tries to go online. Afterwards, events switch between the two.
void startSwitchToOnlineIfAvailable();
bool isSwitchToOnlineQueued();
/// Tells the user that going online takes a restart of the application. Can be called on any thread.
void displayUpdatePendingMsg();

}  // namespace Ku::Commands::DataPanel
