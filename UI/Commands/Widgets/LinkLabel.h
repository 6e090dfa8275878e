#pragma once

#include <QtGui/QFocusEvent>
#include <QtWidgets/QLabel>

namespace Ku {

/// A text whose links can be reached with the Tab key.
class LinkLabel : public QLabel {
public:
    explicit LinkLabel(const QString& text, QWidget* parent = nullptr) : QLabel(text, parent) {
        setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        setFocusPolicy(Qt::TabFocus);
    }

private:
    /// Moves the focus to the first link. An ordinary label would have it first, where nobody sees it.
    void focusInEvent(QFocusEvent* event) override {
        QLabel::focusInEvent(event);
        const bool isTab = event->reason() == Qt::TabFocusReason;
        if (text().contains("<a ") && (isTab || event->reason() == Qt::BacktabFocusReason))
            focusNextPrevChild(isTab);
    }
    /// An ordinary label would never pass the focus back from a link at its beginning.
    bool focusNextPrevChild(bool next) override {
        return !next && selectionStart() == 0 ? QFrame::focusNextPrevChild(next)
                                              : QLabel::focusNextPrevChild(next);
    }
};

}  // namespace Ku
