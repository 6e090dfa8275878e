#pragma once

#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtCore/QString>

namespace Ku {

/// The reason why files can't be uploaded.
struct UploadProblem {
    QString text;
    /// True if more files are needed, false if some of the files are wrong.
    bool isIncomplete = false;
    /// The paths of the wrong files. Empty if the problem concerns all of them.
    std::set<Ks::IString> files = {};
};

std::optional<UploadProblem> findUploadProblem(const UploadFiles& files, const UploadFileTypes& types);
/// Returns, as rich text, why a file can't be uploaded, whatever the other files are. Empty if it can be
/// uploaded.
QString whyRefused(const UploadFile& file, const UploadFileTypes& types);

}  // namespace Ku
