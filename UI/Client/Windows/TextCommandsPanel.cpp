#include "Platform/Base/SecretLines.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Windows/QTTextCommandControl.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

/// The output of the newest panel, and the lines that were written before there was one.
QPointer<QPlainTextEdit> shownOutput;
QStringList waitingLines;
constexpr int maximumLines = 5000;

/// A panel for text commands: a line with a history for the arrow keys, and the output.
class TextCommandsPanel : public QWidget {
public:
    explicit TextCommandsPanel(QWidget* parent)
        : QWidget(parent), output_(new QPlainTextEdit(this)), line_(new QLineEdit(this)) {
        setObjectName("textCommands");
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(8, 8, 8, 8);
        column->setSpacing(8);
        output_->setReadOnly(true);
        output_->setMaximumBlockCount(maximumLines);
        output_->setPlainText(std::exchange(waitingLines, {}).join('\n'));
        showEnd();
        shownOutput = output_;
        line_->setPlaceholderText(clientText("TextCommandHint", "Area.Command parameters"));
        line_->setAccessibleName(clientText("TextCommand", "Text command"));
        line_->installEventFilter(this);
        setFocusProxy(line_);
        column->addWidget(output_, 1);
        column->addWidget(line_);
        // Queued, since the command may destroy the panel, and the line must have handled its key before.
        connect(line_, &QLineEdit::returnPressed, this, &TextCommandsPanel::run, Qt::QueuedConnection);
    }

private:
    /// Scrolls to the end, since the output follows new lines only while its last line is visible.
    void showEnd() { output_->moveCursor(QTextCursor::End); }
    void run() {
        const QString line = line_->text().trimmed();
        if (line.isEmpty())
            return;
        line_->clear();
        const QString kept = Ks::toQString(Ks::withoutSecrets(line.toStdWString()));
        if (history_.isEmpty() || history_.last() != kept)
            history_ << kept;
        shown_ = int(history_.size());
        showEnd();
        output_->appendPlainText("> " + kept);
        const QPointer<QWidget> alive(this);
        const auto result = Ks::TextCommandMgr::get()->executeCommand(line.toStdWString(), true);
        if (alive && !result.message.empty())
            output_->appendPlainText(Ks::toQString(result.message));
    }
    bool eventFilter(QObject* object, QEvent* event) override {
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        if (key != Qt::Key_Up && key != Qt::Key_Down)
            return QWidget::eventFilter(object, event);
        shown_ = std::clamp(shown_ + (key == Qt::Key_Up ? -1 : 1), 0, int(history_.size()));
        line_->setText(history_.value(shown_));
        return true;
    }

    QPlainTextEdit* output_;
    QLineEdit* line_;
    QStringList history_;
    int shown_ = 0;
};

const AreaContents textCommands{"TextCommands",
                                [](Area*, QWidget* parent) { return new TextCommandsPanel(parent); }};

}  // namespace

void QTTextCommandControl::writeOutput(const Ks::IString& line) {
    if (shownOutput)
        return shownOutput->appendPlainText(Ks::toQString(line));
    waitingLines << Ks::toQString(line);
    if (waitingLines.size() > maximumLines)
        waitingLines.removeFirst();
}

}  // namespace Ku
