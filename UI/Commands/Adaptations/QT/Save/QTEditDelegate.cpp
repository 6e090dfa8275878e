/*
 * Edits names in place in an item view and draws a turning spinner on one item. An editor passes
 * its text on when editing finishes, then announces the commit. The spinner is separate: start
 * picks the item, a timer advances the angle and repaints the view, and paint draws that item
 * itself.
 */
#include "UI/Commands/Adaptations/QT/Save/QTEditDelegate.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QPainter>
#include <QtGui/QStandardItemModel>
#include <QtWidgets/QLineEdit>

namespace Ku {

QTEditDelegate::QTEditDelegate(const QString& editorObjectName, QWidget* spinnerView)
    : QStyledItemDelegate(spinnerView), editorObjectName(editorObjectName), spinnerView(spinnerView) {
    // At 15 degrees a step, a full turn takes 24 steps of 35 ms, or 840 ms.
    spinnerTimer.setInterval(35);
    connect(&spinnerTimer, &QTimer::timeout, this, &QTEditDelegate::rotate);
}

QWidget* QTEditDelegate::createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const {
    auto* editor = new QLineEdit(parent);
    editor->setAttribute(Qt::WA_MacShowFocusRect, false);
    editor->setMaxLength(60);
    editor->setValidator(new WIPDMIllegalCharactersValidator(editor));
    editor->setObjectName(editorObjectName);
    connect(editor, &QLineEdit::editingFinished, this, &QTEditDelegate::on_editingFinished);
    // The view may delete the editor some time after it is closed, so the real end is taken from
    // its destruction.
    connect(editor, &QObject::destroyed, this, &QTEditDelegate::editReallyEnded);
    return editor;
}

void QTEditDelegate::on_editingFinished() {
    auto* editor = qobject_cast<QWidget*>(sender());
    if (!editor)
        return;
    // Closing takes the focus away, which finishes the editing once more.
    editor->disconnect(SIGNAL(editingFinished()), this);
    // The text must be committed before the editor closes, and the signal comes last so that its
    // receivers find the editing done.
    Q_EMIT commitData(editor);
    Q_EMIT closeEditor(editor, NoHint);
    Q_EMIT signalCommitEvent();
}

void QTEditDelegate::start(QStandardItem* pNode) {
    spinningNode = pNode ? pNode->index() : QModelIndex();
    // A running spinner only moves to the new item and keeps its angle.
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
    const QRect circle(option.rect.x() + 33, option.rect.y() + 11, 9, 9);
    painter->setPen(QPen(Theme::get()->color("line", "#dddddd"), 1.5, Qt::SolidLine, Qt::RoundCap));
    // Qt counts arcs in sixteenths of a degree, and negative values run clockwise. At angle 15 the
    // quarter arc starts at -240 and spans -1440.
    painter->drawArc(circle, 0, -360 * 16);
    painter->setPen(QPen(Theme::get()->color("quiet", "#6b6b6b"), 0.9, Qt::SolidLine, Qt::FlatCap));
    painter->drawArc(circle, -spinnerAngle * 16, -90 * 16);

    painter->setFont(option.font);
    // The circle ends 42 pixels from the left, so text at 48 leaves a gap of 6.
    painter->drawText(option.rect.adjusted(48, 1, 0, 1), Qt::AlignLeft | Qt::AlignVCenter,
                      index.data().toString());
    painter->restore();
}

QValidator::State WIPDMIllegalCharactersValidator::validate(QString& text, int&) const {
    // Invalid makes the line edit reject the input at once, so a forbidden character never
    // appears.
    return Ks::CloudBrowser::SystemForbiddenChars::check(text.toStdWString()) ? Invalid : Acceptable;
}

}  // namespace Ku
