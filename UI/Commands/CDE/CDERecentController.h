#pragma once

#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Web/PageMessages.h"

namespace Ku::Commands {

/// Handles the messages of pages that list recent documents. A base class for their controllers.
class CDERecentController {
public:
    /// Adds the handlers for "getRecentFiles" and "showWarning".
    explicit CDERecentController(PageMessages& messages);
    virtual ~CDERecentController() = default;

    void getInputData(const Ks::JSONRef& json) const;

protected:
    virtual bool workingOnline() const = 0;
    /// Has to call `requestRecentFiles` and send the answers to the page as this event.
    virtual void handleGetRecentFiles(const Ks::HString& event) = 0;
    /// Requests the files with their milestones, but without pictures, which pages request for visible rows.
    /// `origin` names the caller in the request, and has no effect.
    void requestRecentFiles(const Ks::HString& origin,
                            const Ks::CloudBrowser::Aggregator::Callback& callback) const;
};

}  // namespace Ku::Commands
