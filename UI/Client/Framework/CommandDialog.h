#pragma once

#include "UI/Client/Framework/CommandInputBaseUI.h"
#include "UI/Client/Framework/InteractiveCommand.h"

#include <QtWidgets/QWidget>

class QPushButton;
class QVBoxLayout;

namespace Ku {

/// Shows the inputs of a command as widgets, with the buttons that end it, and follows every change of an
/// input.
class CommandDialog : public QWidget {
    Q_OBJECT
public:
    CommandDialog(InteractiveCommandBase* command, QWidget* parent);
    ~CommandDialog() override;
    InteractiveCommandBase* command() const { return command_.get(); }
    /// Presses OK. Returns false if the dialog has no such button.
    bool accept();
    /// Applies texts that the user is still entering.
    void takeTyped();

protected:
    void closeEvent(QCloseEvent*) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void build();
    void follow(CommandInputBase* input);
    void add(CommandInputBase* input, QVBoxLayout* column);
    void addGroup(CommandInputGroup* group, QVBoxLayout* column);
    void addTabs(TabBarCommandInput* tabs, QVBoxLayout* column);
    void addField(const InputField& field, QVBoxLayout* column);
    CommandInputBase* focusedInput() const;
    void later();

    Ks::PassiveRef<InteractiveCommandBase> command_;
    QVBoxLayout* column_;
    QPushButton *cancel_ = nullptr, *ok_ = nullptr;
    /// The inputs of a group or table come before the group or table itself, so `focusedInput` finds them
    /// first.
    std::vector<InputField> rows_;
    std::size_t shape_ = 0;
    bool waiting_ = false;
};

}  // namespace Ku
