/*
 * Supplies the line editor for names in an item view and draws a turning arc beside one chosen
 * entry. `start` marks the entry and runs a timer; each tick advances the shared angle and
 * repaints the view, which leads back to `paint`. This goes on until `stop` clears the mark.
 */
#include "UI/Commands/FolderBrowser/QTEditDelegate.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QStandardItemModel>
#include <QtWidgets/QLineEdit>

namespace Ku {

namespace {

/// Accepts Return, so that this key doesn't also press the dialog's default button.
class NameEdit : public QLineEdit {
public:
    using QLineEdit::QLineEdit;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        QLineEdit::keyPressEvent(event);
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            event->accept();
    }
};

}  // namespace

QTEditDelegate::QTEditDelegate(const QString& editorObjectName, QWidget* spinnerView)
    : QStyledItemDelegate(spinnerView), editorObjectName(editorObjectName), spinnerView(spinnerView) {
    spinnerTimer.setInterval(35);
    connect(&spinnerTimer, &QTimer::timeout, this, &QTEditDelegate::rotate);
    // Queued, so that the view has already stored the name.
    connect(this, &QAbstractItemDelegate::closeEditor, this, &QTEditDelegate::signalCommitEvent,
            Qt::QueuedConnection);
}

QWidget* QTEditDelegate::createEditor(QWidget* parent, const QStyleOptionViewItem&,
                                      const QModelIndex&) const {
    auto* editor = new NameEdit(parent);
    editor->setAttribute(Qt::WA_MacShowFocusRect, false);
    editor->setMaxLength(60);
    // The editor owns the validator, so both are destroyed together.
    editor->setValidator(new WIPDMIllegalCharactersValidator(editor));
    editor->setObjectName(editorObjectName);
    connect(editor, &QObject::destroyed, this, &QTEditDelegate::editReallyEnded);
    return editor;
}

void QTEditDelegate::start(QStandardItem* pNode) {
    // A persistent index follows the entry when rows are inserted above it, and becomes invalid
    // when its row is removed.
    spinningNode = pNode ? pNode->index() : QModelIndex();
    // If the spinner already turns, only the entry changes and the angle carries on without a
    // jump.
    if (spinnerTimer.isActive())
        return;
    spinnerAngle = 0;
    spinnerTimer.start();
}

void QTEditDelegate::stop() {
    spinningNode = QModelIndex();
    spinnerTimer.stop();
    spinnerAngle = 0;
}

void QTEditDelegate::rotate() {
    // With 15 degrees every 35 ms, a turn takes 24 ticks, about 840 ms; 345 is followed by 0.
    spinnerAngle = (spinnerAngle + 15) % 360;
    if (spinnerView)
        spinnerView->repaint();
}

void QTEditDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                           const QModelIndex& index) const {
    if (!spinningNode.isValid() || spinningNode != index)
        return QStyledItemDelegate::paint(painter, option, index);

    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    QRect circle(option.rect.x() + 8, 0, 9, 9);
    circle.moveTop(option.rect.center().y() - circle.height() / 2);
    painter->setPen(QPen(Theme::get()->color("line", "#dddddd"), 1.5, Qt::SolidLine, Qt::RoundCap));
    painter->drawArc(circle, 0, -360 * 16);
    painter->setPen(QPen(Theme::get()->color("quiet", "#6b6b6b"), 0.9, Qt::SolidLine, Qt::FlatCap));
    // Qt counts arcs in sixteenths of a degree, counterclockwise from three o'clock, so negative
    // values run clockwise. At angle 90 the quarter arc goes from six to nine o'clock.
    painter->drawArc(circle, -spinnerAngle * 16, -90 * 16);

    painter->setFont(option.font);
    // The circle ends before x + 17, so text starting at x + 24 stays clear of it.
    painter->drawText(option.rect.adjusted(24, 0, 0, 0), Qt::AlignLeft | Qt::AlignVCenter,
                      index.data().toString());
    painter->restore();
}

QValidator::State WIPDMIllegalCharactersValidator::validate(QString& text, int&) const {
    // `Invalid`, unlike `Intermediate`, makes the line edit refuse the input at once.
    return Ks::CloudBrowser::SystemForbiddenChars::check(text.toStdWString()) ? Invalid : Acceptable;
}

}  // namespace Ku
