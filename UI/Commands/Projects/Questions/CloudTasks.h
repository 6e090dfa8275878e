#pragma once

#include "Platform/Base/Task.h"

namespace Ku::Commands {

/// Reloads the current folder in the data panel's page.
class RefreshDatapanelTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::RefreshDatapanelTask", RefreshDatapanelTask, Ks::Task)
protected:
    bool onExecute() override;
};

/// Fills panels of the active window that had to stay empty, such as the data panel before the sign-in.
class UpdateBrowserWindowTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::UpdateBrowserWindowTask", UpdateBrowserWindowTask, Ks::Task)
protected:
    bool onExecute() override;
};

/// Tells the user that designs of other CAD systems can be used without a translation.
class DisplayManyformPreviewMsg : public Ks::Task {
    KS_INTERFACE("DisplayManyformPreviewMsg", DisplayManyformPreviewMsg, Ks::Task)
protected:
    bool onExecute() override;
};

}  // namespace Ku::Commands
