#include "UI/Client/Support/TabOrder.h"

#include <QtWidgets/QLineEdit>
#include <QtWidgets/QVBoxLayout>

#include <gtest/gtest.h>

/// Qt has a list of the window's widgets in the order of the Tab key, and searches it when a panel is closed.
/// In a damaged list, the search never ends.
TEST(TabOrder, StaysWholeWhenAPanelPassesTheFocusOn) {
    QWidget window, panel(&window), page;
    QLineEdit field;
    QVBoxLayout panelLayout(&panel), pageLayout(&page);
    panelLayout.addWidget(&page);
    panelLayout.addWidget(&field);
    // The widget inside the page is made last, as in a web view.
    QLineEdit inside;
    pageLayout.addWidget(&inside);
    panel.setFocusProxy(&inside);

    Ku::orderTabStops({&panel});
    const QWidget* widget = &window;
    for (int i = 0; i < 5; ++i, widget = widget->nextInFocusChain())
        EXPECT_EQ(widget->nextInFocusChain()->previousInFocusChain(), widget);
    EXPECT_EQ(widget, &window);
}

TEST(TabOrder, SkipsNothingBesideAPage) {
    QWidget window, page;
    QVBoxLayout layout(&window), pageLayout(&page);
    QLineEdit first, inside, last;
    layout.addWidget(&page);
    layout.addWidget(&first);
    layout.addWidget(&last);
    pageLayout.addWidget(&inside);
    page.setFocusProxy(&inside);

    Ku::orderTabStops({&first, &page, &last});
    first.setFocus();
    for (const bool next : {true, false}) {
        const QList<QWidget*> expected =
            next ? QList<QWidget*>{&inside, &last, &first} : QList<QWidget*>{&last, &inside, &first};
        for (const QWidget* const stop : expected) {
            EXPECT_TRUE(Ku::moveFocus(&window, next));
            EXPECT_EQ(window.focusWidget(), stop);
        }
    }
}
