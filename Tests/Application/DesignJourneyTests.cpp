#include "Platform/Data/Documents/DesignFile.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QRegularExpression>

using testing::HasSubstr;

namespace {

/// Runs the program several times with designs that are stored in files.
class DesignJourney : public testing::Test {
protected:
    QString file(const char* name) const { return QString::fromStdString((folder / name).string()); }
    /// Runs the program. Fails the test if a command fails, unless the command begins with "-".
    std::string run(const QStringList& lines) const {
        const auto outcome = Tests::execute(lines, data);
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        return outcome.output;
    }
    /// The design's name as its file has it.
    std::wstring content(const char* name) const {
        Ks::Status status;
        const auto document = Ks::DesignFile::read(file(name).toStdWString(), status);
        EXPECT_TRUE(document) << Ks::ToHString(status.toString());
        return document ? document->documentName() : L"";
    }

    const std::filesystem::path data = Tests::newFolder(), folder = Tests::newFolder();
};

}  // namespace

TEST_F(DesignJourney, a_design_keeps_what_was_saved_and_loses_only_what_the_user_gives_up) {
    const QString first = "\"" + file("first part.v3d") + "\"";
    run({"Document.Create VeltraAssetType", "Document.Save " + first, "Document.Rename Bracket",
         "Test.Answer Save", "Document.Close"});
    EXPECT_EQ(content("first part.v3d"), L"Bracket");

    const std::string output =
        run({"Document.Open " + first, "Document.Rename Nothing",
             // Closing asks whether to save. The first time nobody answers, and the second time the answer is
             // Cancel. The design stays open.
             "-Document.Close", "Document.Path", "Test.Answer Cancel", "-Document.Close", "Document.Path",
             "Test.Answer \"Don't Save\"", "Document.Close"});
    EXPECT_EQ(QString::fromStdString(output).count("first part.v3d"), 2) << output;
    EXPECT_EQ(content("first part.v3d"), L"Bracket");
}

TEST_F(DesignJourney, ten_designs_are_closed_one_question_each) {
    QStringList lines;
    for (int i = 0; i < 10; ++i) {
        const QString name = QString("part%1.v3d").arg(i);
        lines << "Document.Create VeltraAssetType"
              << "Document.Save " + file(name.toLatin1()) << QString("Document.Rename Changed%1").arg(i);
    }
    // The designs are closed in the opposite order, so the first answer is for the last design.
    for (int i = 0; i < 10; ++i)
        lines << (i % 2 ? "Test.Answer Save" : "Test.Answer \"Don't Save\"");
    run(lines << "KuCommands.CloseAllDocumentsCmd");
    int kept = 0;
    for (int i = 0; i < 10; ++i)
        kept += content(QString("part%1.v3d").arg(i).toLatin1()) == L"Changed" + std::to_wstring(i);
    EXPECT_EQ(kept, 5);
}

TEST_F(DesignJourney, a_save_that_fails_says_so_and_can_be_repeated) {
    const auto outcome =
        Tests::execute({"Document.Create VeltraAssetType", "-Document.Save /proc/part.v3d",
                        "Document.Save " + file("lamp.v3d"), "Document.SaveAs " + file("part.v3d")},
                       data);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("/proc/part.v3d"));
    EXPECT_TRUE(std::filesystem::exists(folder / "part.v3d"));
    EXPECT_EQ(content("lamp.v3d"), L"lamp") << "the failed save must not change the design's name";
}

TEST_F(DesignJourney, an_assembly_from_a_project_opens_with_all_its_parts) {
    const QString tree = QString::fromStdString(run({"Store.Tree"}));
    const QRegularExpression lamp("\"id\": \"([^\"]+)\",\\s+\"name\": \"Desk Lamp\"");
    const std::string output =
        run({"Dashboard.OpenAttachmentCmd " + lamp.match(tree).captured(1), "Asset.List"});
    EXPECT_THAT(output, HasSubstr("3 refdAssets"));
    EXPECT_THAT(output, testing::Not(HasSubstr("Not loaded")));
}
