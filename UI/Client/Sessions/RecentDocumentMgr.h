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

/// The designs that the user worked with lately, the newest last. Each user has a list for each hub, kept
/// beside the options.
class RecentDocumentMgr {
public:
    static RecentDocumentMgr* get();

    /// A design that is listed already moves to the end.
    void add(const Ks::IString& identifier, const Ks::IString& path, const Ks::IString& displayName,
             bool isCloud);
    /// The newest ones, at most so many. Valid until the list changes.
    std::vector<const RecentDocument*> recentDocuments(int count);
    void clearRecent();
    /// Takes up the list of the hub that is the current one now.
    void switchRecentDocuments();

private:
    RecentDocumentMgr();
    /// Whoever signs in or out has another list.
    void followUser();
    void save() const;

    std::filesystem::path file_;
    Ks::HString hub_;
    std::vector<RecentDocument> documents_;
};

}  // namespace Ku
