/*
 * Drives the named views of a design through text commands, canvas commands and the component
 * browser, then checks the list of names, the camera and the browser's rows. The fixture adds
 * access to the list and to the browser's tree; the camera, the selection and the reopening of a
 * saved design come from the canvas fixture. The tests rely on the order of the list: the home
 * view stands at the front and the view added last at the back. Tests that look at rows after a
 * change usually run the application's pending work first.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Transaction.h"
#include "Platform/Scene/NamedViews.h"
#include "Tests/UI/Commands/Canvas/Views/ViewsOnCanvas.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Canvas/Views/NamedViewsUtils.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QTreeView>

using Ks::IString;
using Ks::ObjectPath;
using Tests::run;

class NamedViews : public Tests::ViewsOnCanvas {
protected:
    using Names = std::vector<IString>;
    static Ks::NameView::NamedViews& views() { return *Ku::Commands::NamedViewsUtils::getNamedViews(); }
    // Copies the names in list order, so that one comparison notices a wrong order or a surplus
    // view as well as a wrong name.
    static Names names() {
        Names all;
        for (const auto* view : views().views())
            all.push_back(view->name());
        return all;
    }
    // A widget named componentBrowser must exist and be a tree view, since neither the search nor
    // the cast is checked.
    static QTreeView& browser() {
        // The list needs a variable of its own, because the iterator found in it is dereferenced
        // in the next statement.
        const auto widgets = QApplication::allWidgets();
        return *static_cast<QTreeView*>(
            *std::ranges::find(widgets, "componentBrowser", &QObject::objectName));
    }
};

TEST_F(NamedViews, SurviveUndoRedoAndSavingAndGiveTheSamePicture) {
    camera().orbit(90, -130);
    camera().zoom(0.7);
    const auto kept = camera().parameters();
    // The view is stored while the camera is turned and zoomed, so Detail has to bring back
    // exactly the parameters in kept.
    run(L"NamedView.AddNamedView");
    run(L"KuCommands.UpdateNamedViewNameCmd NamedView Detail");
    // Adding and renaming are two steps for undo: the first undo takes back only the name, the
    // second one the view itself.
    run(L"Commands.Start UndoCommand");
    EXPECT_EQ(names(), (Names{L"HOME", L"NamedView"}));
    run(L"Commands.Start UndoCommand");
    EXPECT_EQ(names(), Names{L"HOME"});
    // Both steps are redone, because the file saved next must contain the view under its new name.
    run(L"Commands.Start RedoCommand");
    run(L"Commands.Start RedoCommand");

    const auto document = reopen();
    run(L"KuCommands.ViewCameraCmd ViewCameraOrthoCommand");
    run(L"NamedView.RestoreCamera Detail");
    EXPECT_EQ(camera().parameters(), kept);
    const double pixel = canvas->view()->getPixelSize();

    run(L"KuCommands.ViewCameraCmd ViewCameraPerspCommand");
    // Going to HOME in between moves the camera away, so that restoring Detail has something to
    // do.
    run(L"NamedView.RestoreCamera HOME");
    expectSight({-1, 1, -1});
    run(L"KuCommands.RestoreCameraCmd Detail");
    // The camera is expected to be in perspective after this restore, so the picture is compared
    // by direction and by pixel size, with a relative tolerance of one millionth.
    EXPECT_EQ(camera().projection(), Ks::Scene::EProjection::perspective);
    expectSight(kept.direction());
    EXPECT_NEAR(canvas->view()->getPixelSize(), pixel, pixel * 1e-6);
    document->close();
}

TEST_F(NamedViews, NoNameBreaksTheList) {
    run(L"NamedView.AddNamedView");
    run(L"NamedView.AddNamedView");
    auto& model = *static_cast<Ku::BrowserModel*>(browser().model());
    // Renames the last view through the model's edit role and returns the name it has afterwards,
    // so a refused name shows up as the old one. Pending work runs first, so that the model is
    // asked for an index only after the queued updates.
    const auto rename = [&](const QString& name) {
        Ks::Application::get()->runPending();
        const ObjectPath path = ObjectPath(&views()).child(views().views().back());
        select(path);
        model.setData(model.index(path), name, Qt::EditRole);
        return names().back();
    };
    // Two views were added, so the last one is NamedView1 and the one before it already has the
    // name NamedView.
    EXPECT_EQ(rename("NamedView"), L"NamedView1") << "taken";
    EXPECT_EQ(rename("HOME"), L"NamedView1");
    // The line break becomes a space and the space at the end is dropped, while the markup, quotes
    // and percent signs of the next name are kept as typed.
    EXPECT_EQ(rename("two\nlines "), L"two lines");
    EXPECT_EQ(rename("<img src=x> \"Gehäuse\" /o %1%"), L"<img src=x> \"Gehäuse\" /o %1%");
    // The view that was renamed is still selected, so this removes it and leaves HOME and
    // NamedView for the last check.
    run(L"Commands.Start RemoveNamedViewCommand");
    select(ObjectPath(&views()).child(views().views().front()));
    // Each of these must return code 1 and leave the list alone. The last one names no view, which
    // is why HOME was selected before.
    for (const wchar_t* refused :
         {L"NamedView.RemoveNamedView HOME", L"NamedView.UpdateNamedViewName HOME Away",
          L"NamedView.UpdateNamedViewName NamedView \" \"", L"KuCommands.RenameCommand Away"})
        EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(refused).code, 1);
    EXPECT_EQ(names(), (Names{L"HOME", L"NamedView"}));
}

TEST_F(NamedViews, TheBrowserRevealsANewOneAndFliesToIt) {
    select(ObjectPath(&views()));
    run(L"Commands.Start AddNamedViewCommand");
    Ks::Application::get()->runPending();
    const auto rows = browser().selectionModel()->selectedIndexes();
    ASSERT_EQ(rows.size(), 1);
    EXPECT_EQ(rows[0].data().toString(), "NamedView");
    EXPECT_TRUE(browser().isExpanded(rows[0].parent()));

    EXPECT_TRUE(isOffered(L"RenameCommand"));

    // The update stores the camera of this moment in the selected view. The camera is then turned
    // once more, so that activating the row has to bring it back.
    camera().orbit(40, 40);
    const auto later = camera().parameters();
    run(L"Commands.Start UpdateNamedViewCameraCommand");
    camera().orbit(100, 0);
    Q_EMIT browser().activated(rows[0]);
    EXPECT_EQ(camera().parameters(), later);
}

TEST_F(NamedViews, ANewOneIsSeenInTheBrowserWhateverIsSelected) {
    // This test has selected nothing, so the new view only becomes the current row of an opened
    // branch and the selection stays empty.
    run(L"Commands.Start AddNamedViewCommand");
    const QModelIndex current = browser().currentIndex();
    EXPECT_EQ(current.data().toString(), "NamedView");
    EXPECT_TRUE(browser().isExpanded(current.parent()));
    EXPECT_FALSE(browser().selectionModel()->hasSelection());
    const auto stored = camera().parameters();
    camera().orbit(40, 40);
    Q_EMIT browser().activated(current);
    EXPECT_EQ(camera().parameters(), stored) << "Enter flies to it, although it isn't selected";

    Ks::Document* const other = newDesign(L"Other");
    Ku::SessionMgr::documentSession(design->document.get())->activateDocument();
    other->close();
    const auto& model = *static_cast<Ku::BrowserModel*>(browser().model());
    EXPECT_TRUE(browser().isExpanded(model.index(ObjectPath(&views()))))
        << "the branch must still be expanded after another design was active";
}

TEST_F(NamedViews, ANameThatIsBeingTypedIsNeitherLostNorStoredHalf) {
    // The editor is found through the focus widget, and a widget gets the keyboard focus only in
    // an active window.
    QApplication::setActiveWindow(browser().window());
    run(L"Commands.Start AddNamedViewCommand");
    // Opens the editor at the tree's current index, which relies on select() having made the last
    // view's row the current one.
    const auto edit = [] {
        select(ObjectPath(&views()).child(views().views().back()));
        browser().edit(browser().currentIndex());
    };
    // Null unless a line edit has the focus, so this also tells whether the editor has survived.
    const auto field = [] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()); };
    edit();
    field()->setText("Det");
    // A rename of the document is announced while half a name is typed. The editor must keep its
    // text, and Det must not reach the list.
    Ks::DocumentEvent news(design->document.get(), Ks::Event::plain);
    Ks::DocumentEventSource::get()->fireDocumentRenamed(news);
    Ks::Application::get()->runPending();
    ASSERT_TRUE(field());
    EXPECT_EQ(field()->text(), "Det");
    EXPECT_EQ(names(), (Names{L"HOME", L"NamedView"}));

    field()->setText("Detail");
    // Nobody has pressed Enter, so the announcement that the document is closing has to store the
    // typed name.
    Ks::IDocMgmtHandler::notifyPreClosingDocuments({design->document.get()});
    EXPECT_EQ(names(), (Names{L"HOME", L"Detail"}));

    edit();
    field()->setText("Corner");
    // Making another design active ends the editing as well, and Corner must end up in the design
    // in which it was typed.
    Ks::Document* const other = newDesign(L"Other");
    Ku::SessionMgr::documentSession(design->document.get())->activateDocument();
    other->close();
    EXPECT_EQ(names(), (Names{L"HOME", L"Corner"}));
}

TEST_F(NamedViews, TheDeleteKeyRemovesAnyButTheHomeView) {
    run(L"NamedView.AddNamedView");
    select(ObjectPath(&views()).child(views().views().front()));
    EXPECT_FALSE(isOffered(L"DeleteCommand"));
    select(ObjectPath(&views()).child(views().views().back()));
    ASSERT_TRUE(isOffered(L"DeleteCommand"));
    run(L"Commands.Start DeleteCommand");
    EXPECT_EQ(names(), Names{L"HOME"});
    run(L"Commands.Start UndoCommand");
    EXPECT_EQ(names(), (Names{L"HOME", L"NamedView"}));
}

TEST_F(NamedViews, AReadOnlyDesignAsksBeforeItIsChanged) {
    design->document->readOnly(Ks::ROType::markedReadOnly, true);
    const auto recording = Tests::newFolder() / "view.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(recording).isOk());
    // The count includes HOME: it stays 1 after Cancel and becomes 2 after Continue.
    for (const auto& [answer, count] : {std::pair(L"Cancel", 1u), {L"Continue", 2u}}) {
        Ku::ScriptedAnswers::get()->add(answer);
        command(L"AddNamedViewCommand")->onClicked();
        EXPECT_EQ(runningId(), L"AskAndRunCmd");
        Tests::waitUntil([] { return runningId() != L"AskAndRunCmd"; });
        EXPECT_EQ(names().size(), count);
    }
    Ks::TranscriptMgr::get()->endRecording();
    Ks::Status status;
    // The replay must add exactly one view to the two that exist. The recording may therefore
    // contain the accepted command but not the cancelled one, and no answer is queued for a
    // further question.
    Ks::TranscriptMgr::get()->replay(recording, status);
    EXPECT_EQ(names().size(), 3u) << *Ks::FileUtil::readTextFile(recording);
}

TEST_F(NamedViews, AScriptHearsThatNoDesignIsShown) {
    design->document->close();
    // Both areas offer the same five commands, and those of KuCommands end in Cmd:
    // NamedView.RestoreCamera HOME corresponds to KuCommands.RestoreCameraCmd HOME.
    for (const IString area : {L"NamedView.", L"KuCommands."}) {
        const IString ending = area == L"KuCommands." ? L"Cmd" : L"";
        for (const auto& [name, parameters] : {std::pair(L"AddNamedView", L""),
                                               {L"UpdateNamedViewCamera", L" HOME"},
                                               {L"UpdateNamedViewName", L" HOME Away"},
                                               {L"RemoveNamedView", L" HOME"},
                                               {L"RestoreCamera", L" HOME"}}) {
            const IString line = area + name + ending + parameters;
            EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(line).code, 1) << Ks::ToHString(line);
        }
    }
}

TEST_F(NamedViews, TheBuiltInTestPasses) {
    EXPECT_THAT(run(L"Test.Run \"BuildAcceptance | Acceptance.Commands_Smoke_NamedView\""),
                testing::HasSubstr("Commands_Smoke_NamedView"));
    Ku::SessionMgr::get()->activeAssetSession()->asset()->document()->close();
}
