#pragma once

#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtCore/QString>

namespace Ku {

/// What keeps files from being uploaded.
struct UploadProblem {
    QString text;
    /// More files are needed; else those that are there are wrong.
    bool isIncomplete = false;
    /// The paths of those to blame, where not all are.
    std::set<Ks::IString> files = {};
};

std::optional<UploadProblem> findUploadProblem(const UploadFiles& files, const UploadFileTypes& types);
/// Why a file can't be uploaded in any company, as rich text. Empty when it can.
QString whyRefused(const UploadFile& file, const UploadFileTypes& types);

}  // namespace Ku
