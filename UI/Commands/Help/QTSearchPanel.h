#pragma once

#include "UI/Client/Framework/Info.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>

namespace Ku::Commands {

/// A search field for a toolbar or a menu. Return passes the phrase to the listener and clears the field.
class QTSearchPanel : public QWidget {
public:
    using Listener = std::function<void(const Ks::IString& phrase)>;

    QTSearchPanel(const Info* info, QSize size, Listener listener, QWidget* parent)
        : QWidget(parent), listener_(std::move(listener)), field_(new QLineEdit(this)) {
        setMinimumSize(size);
        field_->setObjectName("searchPhrase");
        field_->setPlaceholderText(localizedQString("search default text", "Search Help"));
        field_->setAccessibleName(field_->placeholderText());
        field_->addAction(Icons::of(info->icon()), QLineEdit::LeadingPosition);
        field_->installEventFilter(this);
        setFocusProxy(field_);
        setFocusPolicy(Qt::StrongFocus);
        auto* const row = new QHBoxLayout(this);
        row->setContentsMargins(4, 4, 4, 4);
        row->addWidget(field_);
    }

private:
    /// Focuses the field when the menu is opened, so that the user can type immediately.
    void showEvent(QShowEvent*) override {
        if (qobject_cast<QMenu*>(parentWidget()))
            field_->setFocus();
    }

    bool eventFilter(QObject*, QEvent* event) override {
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        if (key != Qt::Key_Return && key != Qt::Key_Enter)
            return false;
        auto* const menu = qobject_cast<QMenu*>(parentWidget());
        // If the field is empty, Return runs the entry that the user has selected with the arrow keys.
        if (menu && field_->text().isEmpty() && menu->activeAction() &&
            !menu->activeAction()->text().isEmpty())
            return false;
        const Ks::IString phrase = field_->text().toStdWString();
        field_->clear();
        if (menu)
            menu->close();
        listener_(phrase);
        return true;
    }

    const Listener listener_;
    QLineEdit* const field_;
};

}  // namespace Ku::Commands
