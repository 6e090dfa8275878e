#pragma once

#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtCore/QString>

namespace Ku {

/// The reason why files can't be uploaded.
struct UploadProblem {
    QString text;
    /// Whether the user has to add files. Otherwise he has to change something in the list.
    bool isIncomplete = false;
    /// The paths of the files to mark.
    std::set<Ks::IString> files = {};
};

std::optional<UploadProblem> findUploadProblem(const UploadFiles& files, const UploadFileTypes& types);
/// Why this configured design can't be uploaded, as rich text. Empty if it can, and for all other files.
QString whyRefused(const UploadFile& file, const UploadFileTypes& types);

}  // namespace Ku
