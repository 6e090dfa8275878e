#include "UI/Client/Support/TabOrder.h"

#include <QtWidgets/QLineEdit>
#include <QtWidgets/QVBoxLayout>

#include <gtest/gtest.h>

/// Qt searches this list for ever if it is damaged, as when a panel is closed.
TEST(TabOrder, StaysWholeWhenAPanelPassesTheFocusOn) {
    QWidget window, panel(&window), page;
    QLineEdit field;
    QVBoxLayout panelLayout(&panel), pageLayout(&page);
    panelLayout.addWidget(&page);
    panelLayout.addWidget(&field);
    // The page's own widget comes last, as in a web view.
    QLineEdit inside;
    pageLayout.addWidget(&inside);
    panel.setFocusProxy(&inside);

    Ku::orderTabStops({&panel});
    const QWidget* widget = &window;
    for (int i = 0; i < 5; ++i, widget = widget->nextInFocusChain())
        EXPECT_EQ(widget->nextInFocusChain()->previousInFocusChain(), widget);
    EXPECT_EQ(widget, &window);
}
