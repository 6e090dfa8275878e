#pragma once

#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtCore/QString>

namespace Ku {

/// The reason why files can't be uploaded.
struct UploadProblem {
    QString text;
    /// Whether the user has to add files. Otherwise he has to change something in the list.
    bool isIncomplete = false;
    /// The paths of the files to mark. Empty when the problem concerns the whole list.
    std::set<Ks::IString> files = {};
};

std::optional<UploadProblem> findUploadProblem(const UploadFiles& files, const UploadFileTypes& types);
/// Why this file can't be uploaded, whatever else is in the list. Rich text; empty when it can.
QString whyRefused(const UploadFile& file, const UploadFileTypes& types);

}  // namespace Ku
