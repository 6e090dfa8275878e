#pragma once

#include "UI/Client/Framework/InteractiveCommand.h"

#include <QtWidgets/QWidget>

class QFormLayout;
class QGridLayout;
class QPushButton;
class QVBoxLayout;

namespace Ku {

/// The inputs of a command as widgets, and the buttons that end it. Follows every change of an input.
class CommandDialog : public QWidget {
    Q_OBJECT
public:
    CommandDialog(InteractiveCommandBase* command, QWidget* parent);
    ~CommandDialog() override;
    InteractiveCommandBase* command() const { return command_.get(); }

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Row {
        CommandInputBase* input;
        QWidget* whole;
        std::function<void()> follow;
    };
    void build();
    void follow(CommandInputBase* input);
    void add(CommandInputBase* input, QVBoxLayout* column);
    void addGroup(CommandInputGroup* group, QVBoxLayout* column);
    void addTabs(TabBarCommandInput* tabs, QVBoxLayout* column);
    void addTable(TableCommandInput* table, QVBoxLayout* column);
    /// The widget for one value, and what keeps it up to date. Null for inputs that hold others.
    QWidget* field(CommandInputBase* input, std::function<void()>& follow);
    void later();

    Ks::PassiveRef<InteractiveCommandBase> command_;
    QVBoxLayout* column_;
    QPushButton* ok_ = nullptr;
    std::vector<Row> rows_;
    std::size_t shape_ = 0;
    bool waiting_ = false;
};

}  // namespace Ku
