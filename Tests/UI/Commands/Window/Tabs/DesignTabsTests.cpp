/*
 * Checks that the tabs of the application bar follow the open designs: their order and names,
 * which one is shown, what closing asks, and when a tab is marked as changed. Each test drives the
 * bar or a text command and then compares the tabs with the documents. Answers to questions are
 * queued before the step that asks them. Marks are updated with a delay, so those tests wait for
 * the expected state.
 */
#include "Platform/Base/Application.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/NotifyDocumentTabOnSave.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

using testing::ElementsAre;
using testing::IsEmpty;

class DesignTabs : public Tests::OpenWindow {
protected:
    // The tests count on one answer serving one question: after a single "Cancel", the next
    // attempt to close finds none left.
    void answer(const wchar_t* button) { Ku::ScriptedAnswers::get()->add(button); }
    bool atHome() const { return Ku::Commands::HomeTabSelectionUtility::isHomeTabShown(); }
};

TEST_F(DesignTabs, show_the_design_that_is_chosen) {
    EXPECT_TRUE(atHome());
    Ks::Document* const first = newDesign(L"First");
    Ks::Document* const second = newDesign(L"Second");
    EXPECT_THAT(tabs(), ElementsAre(L"First", L"Second"));
    EXPECT_EQ(shown(), second);
    EXPECT_EQ(Ku::ApplicationBar::get()->currentIndex(), 1);
    Ku::ApplicationBar::get()->requestTabActivate(0);
    EXPECT_EQ(shown(), first);
    EXPECT_EQ(Ku::ApplicationBar::get()->currentIndex(), 0);
    Tests::run(L"KuCommands.CycleTabsBackwardCmd");
    EXPECT_EQ(shown(), second) << "from the first tab, the command must go to the last one";
    Tests::run(L"KuCommands.ShowVeltraHomeCmd");
    Tests::run(L"KuCommands.CycleTabsBackwardCmd");
    EXPECT_EQ(shown(), second) << "from the home tab, the command must go to the last one";
    first->documentName(L"Renamed");
    EXPECT_THAT(tabs(), ElementsAre(L"Renamed", L"Second"));

    // Now both designs have the same name, and the list has to tell them apart by a number. The
    // second tab is still the current one, so its entry comes first, with both the number and the
    // mark.
    first->documentName(L"Second");
    auto* const list = dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(
        Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"CurrentlyOpenDocumentsCommand")));
    // The items are read only after this call, which has the handler prepare the list.
    list->handler()->onPrepareList();
    ASSERT_EQ(list->items().size(), 2u);
    EXPECT_EQ(list->items()[0]->name(), L"Second (2) [Current]");
    EXPECT_EQ(list->items()[1]->name(), L"Second");
}

TEST_F(DesignTabs, close_with_their_designs_after_a_question) {
    Ks::Document* const kept = newDesign(L"Kept");
    Ks::Document* const changed = newDesign(L"Changed");
    change(changed);
    answer(L"Cancel");
    Ku::ApplicationBar::get()->requestTabClose(1);
    EXPECT_THAT(tabs(), ElementsAre(L"Kept", L"Changed"));
    Ku::ApplicationBar::get()->requestTabClose(1);
    EXPECT_EQ(documents->documents(), 2) << "a question without an answer must keep the design open";
    answer(L"Cancel");
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"KuClientCommands.CloseDocumentCmd").code, 1);

    answer(L"Don't Save");
    Ku::ApplicationBar::get()->requestTabClose(1);
    EXPECT_THAT(tabs(), ElementsAre(L"Kept"));
    EXPECT_EQ(shown(), kept);
    // No answer is queued here. As an unanswered question would keep the design open, its closing
    // shows that an unchanged design is closed without one.
    Tests::run(L"KuClientCommands.CloseDocumentCmd");
    EXPECT_THAT(tabs(), IsEmpty());
    EXPECT_TRUE(atHome());
}

TEST_F(DesignTabs, mark_changes_that_were_made_inside_their_designs) {
    Ks::Document* const holder = newDesign(L"Holder");
    Tests::run(L"Document.NewComponentInPlace Nut");
    const auto inside = Ks::Utility::getTopologicallySortedChildren(holder);
    ASSERT_EQ(inside.size(), 1u);
    Ks::Document* const nut = inside.front();
    const auto isMarked = [] { return Ku::ApplicationBar::get()->widget()->strip->tabs.front().dirty; };
    // Tabs follow changes of components a moment later.
    const auto waitForMark = [&](bool marked) { Tests::waitUntil([&] { return isMarked() == marked; }); };
    // With the holder's own change cleared, the mark can only come from the nut inside it, and has
    // to last until the nut is cleared too.
    holder->clearChange();
    waitForMark(true);
    nut->clearChange();
    waitForMark(false);
    {
        // While this object lives, a change must not mark the tab. Events are processed inside the
        // braces so that a delayed update would get its chance to show up; once the object is
        // gone, the mark has to appear.
        const Ku::NotifyDocumentTabOnSave saving;
        change(nut);
        QCoreApplication::processEvents();
        EXPECT_FALSE(isMarked());
    }
    waitForMark(true);
}

TEST_F(DesignTabs, mark_only_the_design_inside_which_a_changed_component_was_edited_last) {
    Ks::Document* const first = newDesign(L"First");
    Tests::run(L"Document.NewComponentInPlace Nut");
    const auto inside = Ks::Utility::getTopologicallySortedChildren(first);
    ASSERT_EQ(inside.size(), 1u);
    Ks::Document* const second = newDesign(L"Second");
    auto* const root = Ks::Comp::rootComponentOf(second->activeAsset());
    // The same nut is now inside both designs, so its change could mark either tab.
    Ks::query<Ks::Comp::ComponentAssetAdapter>(second->activeAsset()->adapter())
        ->insert(inside.front(), root, {});
    // Clears the designs' own changes, which leaves the nut as the only reason for a mark. It was
    // created in place in the first design, so that tab gets it.
    first->clearChange();
    second->clearChange();
    const auto waitForMarks = [](bool isFirst, bool isSecond) {
        const auto& tabs = Ku::ApplicationBar::get()->widget()->strip->tabs;
        Tests::waitUntil([&] { return tabs[0].dirty == isFirst && tabs[1].dirty == isSecond; });
    };
    waitForMarks(true, false);
    // Otherwise, an update that still waits would move the mark.
    Tests::waitUntil([] { return Ks::Application::get()->tasks()->empty(); });
    Ks::Status status;
    // The nut is not changed again: starting to edit it inside the second design is enough to move
    // the mark there.
    Ks::EIPMgr::get()->startEditInPlace(second, Ks::ObjectPath(root->instances().front()), status);
    EXPECT_TRUE(status.isOk());
    waitForMarks(false, true);
}

TEST_F(DesignTabs, all_close_or_none) {
    newDesign(L"First");
    Ks::Document* const changed = newDesign(L"Second");
    change(changed);
    answer(L"Cancel");
    // The first design has no changes and could close without a question, but cancelling for the
    // second must keep both, hence the count of 2 below.
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.CloseAllDocumentTabsCmd").code, 1);
    EXPECT_EQ(documents->documents(), 2);
    answer(L"Don't Save");
    Tests::run(L"KuCommands.CloseAllDocumentTabsCmd");
    EXPECT_EQ(documents->documents(), 0);
    EXPECT_TRUE(atHome());
}
