#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Base/VDPWrapper.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QString>

namespace Ku::Commands {

/// Returns records like those that the service would send in this session. Empty when their file is missing.
inline Ks::HString mockInsights(bool many) {
    const auto file =
        Resources::folder() / "Guide" / "TestData" / (many ? "ipm-payload-many.json" : "ipm-payload.json");
    const Ks::HString& session = Ks::VDPWrapper::get()->sessionId();
    return Ks::toQString(Ks::FileUtil::readTextFile(file).value_or(""))
        .replace("76aad67b-9a9a-408f-bdf7-7719893661e3", session.empty() ? "session" : Ks::toQString(session))
        .toStdString();
}

}  // namespace Ku::Commands
