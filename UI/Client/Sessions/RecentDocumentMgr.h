#pragma once

#include "Platform/Base/Json.h"

namespace Ku {

struct RecentDocument {
    const Ks::IString& path() const { return path_; }
    const Ks::IString& displayName() const { return name_; }

    Ks::IString identifier;
    Ks::IString path_;
    Ks::IString name_;
    bool isCloud = false;
};

/// The designs that the user has recently opened or saved to a new file, the newest last. There is a list for
/// each user and hub, stored beside the options.
class RecentDocumentMgr {
public:
    static RecentDocumentMgr* get();

    /// Adds a design, or moves it to the end if it is in the list. `identifier` is that of its document.
    /// `path` is the file on this computer, also for a design in a project.
    void add(const Ks::IString& identifier, const Ks::IString& path, const Ks::IString& displayName,
             bool isCloud);
    /// The newest `count` designs. The pointers are valid until the list changes.
    std::vector<const RecentDocument*> recentDocuments(int count);
    void clearRecent();
    /// Loads the list of the current hub.
    void switchRecentDocuments();

private:
    RecentDocumentMgr();
    /// Loads another list if the user or the hub has changed.
    void followUser();
    void save() const;

    std::filesystem::path file_;
    Ks::HString hub_;
    std::vector<RecentDocument> documents_;
};

}  // namespace Ku
