#pragma once

#include "Platform/Base/Text.h"

#include <memory>

class QRect;

namespace Ks::CloudBrowser {
class Folder;
}

/// What other features ask of the data panel. A closed panel has no page, and events for it are dropped: the
/// page asks for everything when it loads. On the user-interface thread only.
namespace Ku::Commands::DataPanel {

/// Sends the page an event with JSON.
void send(const Ks::HString& event, const Ks::HString& json);
void sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json);
/// Opens the panel and sends the event as soon as its page is ready. The page knows "openProject" for the
/// project that was used last, and "OpenRelatedItem" with a "lineageUrn".
void openAndSend(const Ks::HString& event, const Ks::HString& json);
/// Opens the panel at the folder of a file. `name` is for the message about a file that is gone.
void showInLocation(const Ks::IString& lineageUrn, const Ks::IString& name = {});
/// Where the panel is on the screen; not valid while it is closed.
QRect geometry();
/// Gives the keyboard to the field that filters the projects.
void activateProjectFilter();

/// Shows, in the window and in the page, that the application is busy.
void showWaitCursor(bool show, const Ks::IString& mark = {});
void showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId);
/// `key` names the kind of work: "upload", "sim", "generativedesign" or "drawingautomation".
void updateProgress(float fraction, const Ks::HString& key, const Ks::IString& errorMessage = {});
/// A design was saved into the folder of this project JSON.
void updateItemsInsideCurrentFolder(const Ks::IString& json);
void documentOpened(const Ks::IString& url, const Ks::IString& lineageUrl);

/// The folder that the panel shows, or showed last.
struct CurrentFolder {
    /// "Project > Folder"
    Ks::IString path;
    Ks::IString name;
    /// Null when it lists the projects.
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
};
CurrentFolder currentFolder();
Ks::HString getCurrentFolderUrn();
/// Its page for the web browser; empty without a hub. Never write it anywhere.
Ks::IString getCurrentFolderSignedURL();

/// Where a page is that ships with the panel's own: `file` below the pages' folder, or `developmentFile` on
/// the server that the panel is being developed on. With the query that the pages expect.
Ks::IString pageAddress(const Ks::HString& file, const Ks::HString& developmentFile);
/// The texts that these pages share.
Ks::HString localizedStrings();
/// Answers a message of another page as the panel's own would be answered.
bool answer(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer);

/// Decides between online and offline work, if that is still open, as soon as the application has time.
void startSwitchToOnlineIfAvailable();
bool isSwitchToOnlineQueued();
/// Tells the user that the application has to be restarted before it can go online. From any thread.
void displayUpdatePendingMsg();

}  // namespace Ku::Commands::DataPanel
