#pragma once

#include "Platform/Base/Task.h"

namespace Ku::Commands {

/// Has the data panel's page read its folder again.
class RefreshDatapanelTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::RefreshDatapanelTask", RefreshDatapanelTask, Ks::Task)
protected:
    bool onExecute() override;
};

/// Has the browser of the design's components follow a change in the cloud.
class UpdateBrowserWindowTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::UpdateBrowserWindowTask", UpdateBrowserWindowTask, Ks::Task)
protected:
    bool onExecute() override;
};

/// Tells once that designs of other CAD systems can be used as they are.
class DisplayManyformPreviewMsg : public Ks::Task {
    KS_INTERFACE("DisplayManyformPreviewMsg", DisplayManyformPreviewMsg, Ks::Task)
protected:
    bool onExecute() override;
};

}  // namespace Ku::Commands
