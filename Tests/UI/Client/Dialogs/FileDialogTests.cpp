/*
 * Runs the save dialog as a user would see it, with scripted answers switched off.
 * getFilenameForSave() blocks in the dialog's event loop, so each test first queues an urgent task
 * that acts while the dialog is open.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLineEdit>

TEST(FileDialog, NamesThatHoldADotGetTheirEnding) {
    struct Case {
        const char *typed, *chosen, *proposed = "";
    };
    // An ending counts only if it is one of the filter's: "Lamp 1.2" still gets ".v3d", while
    // "Lamp.V3D" and "Lamp.v3z" stay as typed. The last case types nothing and accepts the
    // proposed name, whose three slashes become underscores, so that the file stays in the chosen
    // folder.
    const Case cases[] = {{"Lamp", "Lamp.v3d"},
                          {"Lamp 1.2", "Lamp 1.2.v3d"},
                          {"Lamp.V3D", "Lamp.V3D"},
                          {"Lamp.v3z", "Lamp.v3z"},
                          {"", "_tmp_.._Lamp.v3d", "/tmp/../Lamp.v3d"}};
    const auto folder = Tests::newFolder();
    Ku::ScriptedAnswers::get()->automated(false);
    for (const auto& [typed, chosen, proposed] : cases) {
        Ks::Application::get()->urgentTasks()->add(
            [typed] {
                auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
                if (!dialog)
                    return ADD_FAILURE() << "no dialog";
                if (*typed)
                    dialog->findChild<QLineEdit*>("fileNameEdit")->setText(typed);
                dialog->accept();
            },
            "Type");
        Ks::IString path = Ks::ToIString(proposed);
        EXPECT_TRUE(Ku::FileDialog::getFilenameForSave(L"Design (*.v3d);;Archive (*.v3z)", path,
                                                       folder.wstring(), L"Save"));
        EXPECT_EQ(path, (folder / chosen).wstring());
    }
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST(FileDialog, EndsWithTheWindowItStandsIn) {
    // Allocated with new because the queued task deletes it while the dialog is open. That must
    // end the call as a cancellation, with `path` untouched.
    auto* const window = new QWidget;
    window->show();
    window->activateWindow();
    Tests::waitUntil([&] { return QApplication::activeWindow() == window; });
    Ku::ScriptedAnswers::get()->automated(false);
    Ks::Application::get()->urgentTasks()->add([window] { delete window; }, "Close the window");
    Ks::IString path = L"Lamp";
    EXPECT_FALSE(Ku::FileDialog::getFilenameForSave(L"Design (*.v3d)", path));
    EXPECT_EQ(path, L"Lamp");
    Ku::ScriptedAnswers::get()->automated(true);
}
