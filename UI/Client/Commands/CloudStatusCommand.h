#pragma once

#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Framework/Command.h"

namespace Ks::JobManager {
class Job;
}

namespace Ku::Commands {

/// The status icon: whether the program works online, and if not, why. A click offers to change that.
class CloudStatusCmdDef : public CommandDefinition, public OnlineStatusUIEventSite {
public:
    CloudStatusCmdDef();
    static Info* info();

    /// Opens the design that a finished job has made.
    using OpenAttachment = std::function<void(const std::shared_ptr<Ks::JobManager::Job>&)>;
    void setOpenAttachmentForSpecialJob(OpenAttachment open) { openAttachment_ = std::move(open); }
    const OpenAttachment& openAttachmentForSpecialJob() const { return openAttachment_; }

    void onClicked() override;
    void iconStatusChanged(StatusIconChangeEvent& event) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    OpenAttachment openAttachment_;
};

}  // namespace Ku::Commands
