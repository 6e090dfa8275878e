#pragma once

#include "UI/Client/Dialogs/MessageBox.h"

namespace Ku {

/// The content of a message box.
struct MessageBoxDetails {
    struct Button {
        Ks::IString label;
        bool isStandard;
        bool isDefault;
    };

    Ks::IString title;
    Ks::IString text;
    int icon;
    bool hasCloseButton;
    Ks::IString checkBoxText;
    bool isChecked;
    std::vector<Button> buttons;
};

/// Fired before a message box is shown.
class MessageBoxShowEvent : public MessageBoxEvent {
public:
    MessageBoxShowEvent(const MessageBox* box, MessageBoxDetails details)
        : MessageBoxEvent(before, box, MessageBox::dismissed), details_(std::move(details)) {}
    const MessageBoxDetails& getDetails() const { return details_; }

private:
    MessageBoxDetails details_;
};

}  // namespace Ku
