/*
 * Plays a tour of coach marks and an HTML message dialog the way a user would, by finding their
 * widgets by object name and clicking them. A tour can hold widgets of the same name for several
 * steps, so current() picks the one that is visible and enabled, and gives null if there is none.
 * The tests then check the position, texts and callbacks of the tour. The dialog's page works in
 * its own time, so that test waits for its effects.
 */
#include "Platform/Base/OS.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/Projects/Questions/QTBranchingPreviewDialog.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"

#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

using namespace Ku;

namespace {

/// The widget with this name in the open step.
template <class Widget>
Widget* current(const QWidget& tour, const char* name) {
    const auto all = tour.findChildren<Widget*>(name);
    // A step that isn't open can still have its widgets in the tour, so the name alone would not
    // tell which step a button belongs to.
    const auto found =
        std::ranges::find_if(all, [](auto* each) { return each->isEnabled() && each->isVisible(); });
    return found != all.end() ? *found : nullptr;
}

}  // namespace

TEST(CoachMarks, ATourGoesBackAndForthAndEndsWithItsLastStep) {
    QWidget window;
    window.setGeometry(100, 100, 600, 400);
    QTCoachMarkContainer tour(&window);
    int closed = 0;
    for (int i = 0; i < 3; ++i)
        tour.addCoachMark({.target = {200, 200, 100, 41},
                           .size = {300, 160},
                           .offset = {0, 30},
                           .direction = CoachMarkStep::left,
                           .corner = CoachMarkStep::rightEdge,
                           .onClose = [&] { ++closed; }});
    tour.showCoachMarks(false);
    // The target's right edge is 200 + 100 - 1 = 299 and its middle row is 220. The offset's 30 is
    // taken from the latter. The window's own position of 100, 100 isn't added, so the target is
    // in screen coordinates.
    EXPECT_EQ(current<QWidget>(tour, "coachMark")->mapToGlobal(QPoint()), QPoint(299 - 9, 220 - 30));
    const auto marks = tour.findChildren<QWidget*>("coachMark");
    EXPECT_EQ(std::ranges::count_if(marks, &QWidget::isVisible), 1);
    EXPECT_FALSE(current<QPushButton>(tour, "previousButton"));
    // Goes from step 1 to 2, back to 1, and on to 2 and 3.
    for (const char* button : {"nextButton", "previousButton", "nextButton", "nextButton"})
        current<QPushButton>(tour, button)->click();
    EXPECT_EQ(current<QLabel>(tour, "step")->text(), "step 3 of 3");
    EXPECT_EQ(current<QPushButton>(tour, "nextButton")->text(), "Done");
    // Three steps have a callback, but ending the tour must call just one of them.
    current<QPushButton>(tour, "nextButton")->click();
    EXPECT_EQ(closed, 1);
    tour.showCoachMarks(false);
    EXPECT_FALSE(tour.isVisible()) << "the tour has no steps any more, so it must not be shown";
}

TEST(CoachMarks, AnActionRunsAfterTheTourHasEnded) {
    QTCoachMarkContainer tour(nullptr);
    std::string order;
    tour.addCoachMark({.size = {300, 160},
                       .actions = {{"Start", [&] { order += "action"; }}},
                       .onClose = [&] { order += "close "; }});
    tour.showCoachMarks(false);
    // Null stands for a button that is missing or hidden: a step with an action of its own offers
    // no way to go on.
    EXPECT_FALSE(current<QPushButton>(tour, "nextButton"));
    tour.findChild<QPushButton*>("action0")->click();
    EXPECT_EQ(order, "close action");
}

TEST(HtmlMessage, ThePageResizesAndClosesItsDialog) {
    QTBranchingPreviewDialog dialog(nullptr, L"Title", L"Text <LINK>more</LINK>", L"OK",
                                    Commands::Resources::ManyformPreviewDlg()->asString());
    dialog.show();
    Tests::waitUntil([&] { return dialog.height() < 430; });
    const int height = dialog.height();
    // Titles that must change neither the height nor the visibility of the dialog: zero, 800, no
    // number, and a button name with a space behind it.
    for (const char* ignored : {"RESIZE:0", "RESIZE:800", "RESIZE:x", "BTN:OK "})
        dialog.onTitleChanged(ignored);
    EXPECT_TRUE(dialog.isVisible() && dialog.height() == height);
    // As in a browser, Enter presses the button unless a handler of the page has prevented that.
    dialog.findChild<QWebEngineView*>()->page()->runJavaScript(
        "const button = document.querySelector('button');"
        "const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });"
        "if (button.dispatchEvent(enter)) button.click();");
    Tests::waitUntil([&] { return dialog.result() == QDialog::Accepted; });
}
