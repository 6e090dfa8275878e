#pragma once

#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Web/PageMessages.h"

namespace Ku::Commands {

/// The messages of a page that lists recent documents. Whoever hosts the page derives from it.
class CDERecentController {
public:
    /// Adds "getRecentFiles" and "showWarning" to the page's table.
    explicit CDERecentController(PageMessages& messages);
    virtual ~CDERecentController() = default;

    void getInputData(const Ks::JSONRef& json) const;

protected:
    virtual bool workingOnline() const = 0;
    /// Calls `requestRecentFiles`, and sends its answers to the page as this event.
    virtual void handleGetRecentFiles(const Ks::HString& event) = 0;
    /// The files come with their milestones. Pages ask for the pictures of the rows that they show.
    void requestRecentFiles(const Ks::HString& origin,
                            const Ks::CloudBrowser::Aggregator::Callback& callback) const;
};

}  // namespace Ku::Commands
