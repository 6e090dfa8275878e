#pragma once

#include <QtCore/QPersistentModelIndex>
#include <QtCore/QTimer>
#include <QtGui/QValidator>
#include <QtWidgets/QStyledItemDelegate>

class QStandardItem;

namespace Ku {

/// Lets the user edit the names of new folders and projects in the list, and shows a spinner while a project
/// is being created.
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
    /// The user has stopped editing, and the entry has its new name. It is empty if he has cancelled.
    void signalCommitEvent();
    /// The editor was destroyed, so it gets no more keys. Emitted whether its text was accepted or not.
    void editReallyEnded();

private:
    void rotate();

    QString editorObjectName;
    QWidget* spinnerView;
    QTimer spinnerTimer;
    QPersistentModelIndex spinningNode;
    int spinnerAngle = 0;
};

/// Rejects characters that names in the cloud can't contain.
class WIPDMIllegalCharactersValidator : public QValidator {
    Q_OBJECT
public:
    using QValidator::QValidator;
    State validate(QString& text, int& position) const override;
};

}  // namespace Ku
