#include "UI/Commands/Cloud/OptionsUpload.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"

namespace Ku::Commands {

bool showOptionsUploadShutdownDialog() {
    if (const Ks::Status status = Ks::OptionMgr::get()->save(false, true, false); status.isError())
        Ks::appLog(Ks::LogType::error, L"The preferences could not be saved: " + status.toString());
    return true;
}

bool showOptionsUploadSignoutDialog() {
    return showOptionsUploadShutdownDialog();
}

}  // namespace Ku::Commands
