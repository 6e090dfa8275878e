#pragma once

#include "UI/Client/Dialogs/Preference.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ku {

/// Shows every `Preference`, with a page for each group. OK applies the changes.
class PreferencesDialog : public QTFrameWindow {
    Q_OBJECT
public:
    /// Opens at the page with this id, such as "GraphicsOptionGroup"; else at the first.
    explicit PreferencesDialog(std::string_view pageId = {});

private:
    QWidget* makePage(Preference::Page page);
    QLayout* makeButtons();

    std::vector<std::function<void()>> applies_;
};

}  // namespace Ku
