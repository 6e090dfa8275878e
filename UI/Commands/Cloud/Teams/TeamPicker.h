#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Web/IWebBrowserObserver.h"

#include <QtWidgets/QDialog>

namespace Ku {

class SingleTabBrowser;

/// The page on which a user joins a team that has invited him, or makes one. The page tells the outcome by
/// the address that it goes to.
class TeamPicker : public QDialog, private IWebBrowserObserver {
    Q_OBJECT
public:
    explicit TeamPicker(QWidget* parent = nullptr);
    ~TeamPicker() override;

    /// The address of the chosen team; empty when the user wants none.
    Ks::HString ask();
    const Ks::HString& newTeamUrl() const { return newTeamUrl_; }
    SingleTabBrowser* browser() const { return browser_.get(); }

private:
    void urlChanged(const Ks::IString& address) override;

    std::unique_ptr<SingleTabBrowser> browser_;
    Ks::HString newTeamUrl_;
};

}  // namespace Ku
