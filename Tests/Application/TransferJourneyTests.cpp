#include "Platform/Base/Json.h"
#include "Tests/Application/Veltra.h"

using testing::ElementsAre;
using Tests::execute;

namespace {

const QString wizard = "Commands.Start TransferToTeamHubCommand";
const QString next = "Test.Dialog proceed_btn click";

/// The number of complete projects in each hub, the team's first.
std::vector<int> wholeProjects(const std::string& output) {
    std::vector<int> counts;
    for (const Ks::JSONRef& hub : Ks::JSONNode(output.substr(output.find('{')))["hubs"].children())
        counts.push_back(
            int(std::ranges::count_if(hub["projects"].children(), [](const Ks::JSONRef& project) {
                return project["name"].asHString().starts_with("Project ") &&
                       project["items"][0]["versions"].size() == 1;
            })));
    return counts;
}

TEST(TransferJourney, TenProjectsArriveAlthoughOneFailsAndTheProgramIsKilled) {
    const auto data = Tests::newFolder();
    ASSERT_EQ(
        execute({"Store.PersonalHub 10", "Commands.Start UserHubsCommand hub string::personal"}, data).status,
        0);

    // The second transfer hangs in the service, and the open wizard keeps the program running until it is
    // killed.
    QProcess program;
    program.start(
        QCoreApplication::applicationDirPath() + "/veltra",
        {"-data", QString::fromStdString(data.string()), "execute", "Store.FailTransfer \"Project 7\"", next,
         "Test.Dialog cancel_btn click", wizard, "Store.Answers slow 60000 transfer", next, "-" + wizard,
         "Store.Tree", "Test.Dialog nothing click", wizard});
    std::string told;
    while (!told.ends_with("\n}\n") && program.waitForReadyRead(120000))
        told += program.readAllStandardOutput().toStdString();
    program.kill();
    program.waitForFinished();
    ASSERT_THAT(wholeProjects(told), ElementsAre(9, 1));

    // After a restart, the transfer continues by itself. The program exits without waiting for it, so several
    // runs may be needed.
    std::vector<int> counts;
    for (int start = 0; start < 3 && (counts.empty() || counts.back() > 0); ++start) {
        const auto outcome = execute({"Store.Check", "Store.Tree"}, data);
        ASSERT_EQ(outcome.status, 0) << outcome.errors;
        counts = wholeProjects(outcome.output);
    }
    EXPECT_THAT(counts, ElementsAre(10, 0));
}

}  // namespace
