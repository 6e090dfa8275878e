#pragma once

#include "Platform/Data/Cloud/Objects.h"

#include <set>

namespace Ks {
class Document;
struct NWReqInfo;
}  // namespace Ks

namespace Ku {

/// Where in the projects something is saved: what is known before the question, and the user's answer.
struct CloudPlace {
    Ks::IString title;
    /// The folder to begin in: the URN of a related design's place.
    Ks::IString relatedLocation;
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    Ks::IString name;
    Ks::IString extension;
    Ks::IString description;
    /// Texts such as "milestone:Release 1".
    std::vector<Ks::IString> options;
    Ks::IString partNumber;

    bool show = true;
    bool offerDrawings = false;
    bool offerDontSave = false;
    bool isExport = false;
    bool offerPartNumber = false;
    bool offerConfigurationRules = false;
    Ks::Document* document = nullptr;
    std::set<Ks::Document*> relatedDocuments{};
    std::shared_ptr<Ks::NWReqInfo> info{};
};

class SaveFileDialog {
public:
    enum Result { dontSave = 0, confirmed = 1, cancelled = -1, notPossible = -2 };
    static int getFileNameAndProject(CloudPlace& place);

    SaveFileDialog() = delete;
};

}  // namespace Ku
