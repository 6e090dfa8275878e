#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ku::Commands {

/// Functions for the data panel, other pages and dialogs. Must be used on the user-interface thread.
class DashboardUtils {
public:
    /// `edition` is for example "personal" or "business". `role` is the user's role in the hub, such as
    /// "EDITOR" or "ADMIN".
    struct Hub {
        Ks::HString url, name, edition, role, id;
    };
    /// Requests the user's hubs from the service and waits. Empty when nobody is signed in or the service
    /// does not answer.
    static std::vector<Hub> getUsersHubs();
    /// Sets `folderId` and `projectId`, each only if the project's JSON has it.
    static void getFolderIdFromProject(const Ks::IString& json, Ks::HString& folderId,
                                       Ks::IString& projectId);

    /// Replays text commands that are separated by semicolons. Ends a running recording.
    static void playTextScript(const Ks::HString& script);
    static void sendEmailViaDefaultApp(const Ks::IString& recipient, const Ks::IString& subject);

    /// The texts of the data panel, and of the pages for comments and public links, in the user's language:
    /// {"table": {name: text, …}, "lang": …}.
    static Ks::HString getDashboardLocalizeStrings();
    /// Adds a prefix to each of these texts, to show developers which texts of a page aren't in the table.
    static void setDebugLocalization(bool on);

    /// Returns false, after telling the user why, when no new design can be made from the current one.
    static bool CanSaveCurrentDocumentAs();
    /// Both save the current design, and tell the user if that fails. The first uses the name and the folder
    /// only for a design that was never saved; the second always creates a new design in the folder.
    static bool SaveCurrentDocument(const Ks::HString& name, const Ks::HString& folderId);
    static bool SaveCurrentDocumentAs(const Ks::HString& name, const Ks::HString& description,
                                      const Ks::HString& folderId);
};

}  // namespace Ku::Commands
