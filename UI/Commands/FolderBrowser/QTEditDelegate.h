#pragma once

#include <QtCore/QPersistentModelIndex>
#include <QtCore/QTimer>
#include <QtGui/QValidator>
#include <QtWidgets/QStyledItemDelegate>

class QStandardItem;

namespace Ku {

/// Edits names of new folders and projects in their place, and shows that an entry is being created.
class QTEditDelegate : public QStyledItemDelegate {
    Q_OBJECT
public:
    /// `spinnerView` is repainted while the spinner turns. It may be null.
    QTEditDelegate(const QString& editorObjectName, QWidget* spinnerView);

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option,
                          const QModelIndex& index) const override;

public Q_SLOTS:
    void start(QStandardItem* pNode);
    void stop();

Q_SIGNALS:
    /// The typing has ended. The entry has no text when it was given up.
    void signalCommitEvent();
    /// The editor is gone, whether its text was taken or not.
    void editReallyEnded();

private:
    void rotate();

    QString editorObjectName;
    QWidget* spinnerView;
    QTimer spinnerTimer;
    QPersistentModelIndex spinningNode;
    int spinnerAngle = 0;
};

/// Refuses what names in the cloud can't hold.
class WIPDMIllegalCharactersValidator : public QValidator {
    Q_OBJECT
public:
    using QValidator::QValidator;
    State validate(QString& text, int& position) const override;
};

}  // namespace Ku
