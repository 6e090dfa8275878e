#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ku::Commands {

/// Helpers that the data panel shares with other pages and dialogs. On the user-interface thread only.
class DashboardUtils {
public:
    struct Hub {
        Ks::HString url, name, edition, role, id;
    };
    /// Asks the service and waits for it. Empty when nobody is signed in or the service does not answer.
    static std::vector<Hub> getUsersHubs();
    /// Each output is written only when the project's JSON names it.
    static void getFolderIdFromProject(const Ks::IString& json, Ks::HString& folderId,
                                       Ks::IString& projectId);

    /// Replays text commands that are separated by semicolons.
    static void playTextScript(const Ks::HString& script);
    static void sendEmailViaDefaultApp(const Ks::IString& recipient, const Ks::IString& subject);

    /// The texts of the pages in the user's language: {"table": {name: text, …}, "lang": …}.
    static Ks::HString getDashboardLocalizeStrings();
    /// Marks each of these texts, so that one that is missing from the table stands out.
    static void setDebugLocalization(bool on);

    /// Save the current design and tell the user when that fails. One that was never saved goes into the
    /// folder; the second makes a new design there in any case.
    static bool SaveCurrentDocument(const Ks::HString& name, const Ks::HString& folderId);
    static bool SaveCurrentDocumentAs(const Ks::HString& name, const Ks::HString& description,
                                      const Ks::HString& folderId);
};

}  // namespace Ku::Commands
