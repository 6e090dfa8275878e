#include "Application/Script.h"

#include "Application/Termination.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtCore/QRegularExpression>
#include <QtGui/QTextDocumentFragment>

#include <algorithm>
#include <iostream>
#include <map>
#include <utility>

namespace Veltra {

/// Whether the line only gives an answer to a later question.
static bool isAnswer(const Ks::IString& line) {
    static const QRegularExpression answer(R"(^\s*Test\.(Answer|Dialog|Page\b.*/next)\b)",
                                           QRegularExpression::CaseInsensitiveOption);
    return Ks::toQString(line).contains(answer);
}

Script::~Script() {
    Ks::PythonManager::get()->listener({});
    Ks::PythonManager::get()->showLate({});
}

void Script::listen() {
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    Ku::OnlineStatusUIEventSource::get()->subscribe(this);
}

void Script::start() {
    // A Python script runs as a task after the command that starts it, so its output and error arrive here.
    Ks::PythonManager::get()->listener([this](const Ks::IString& printed, const Ks::Status& outcome) {
        std::cout << Ks::ToHString(printed) << std::flush;
        if (outcome.isError())
            fail(outcome.toString());
    });
    // Only daemon threads outlive their script. The run has failed then, but not the line that runs
    // meanwhile.
    Ks::PythonManager::get()->showLate([this](const Ks::Status& failure) {
        failed_ = true;
        std::cerr << Ks::ToHString(failure.toString()) << std::endl;
    });
    // The program would end before them, and the next line may need what they do.
    Ks::PythonManager::get()->waitForThreads();
    // Before the first line, the uploads of an earlier run may ask something. Only a script that does nothing
    // else answers that, since other scripts need their answers for their own questions.
    if (std::ranges::all_of(lines_, [](const auto& line) { return isAnswer(Ks::ScriptLine(line).command); }))
        giveAnswers();
    line_ = startUp;
    mayFail_ = false;
    nextWhenReady();
}

/// Gives all answers that stand before the next line at once, since a question may come between two lines.
void Script::giveAnswers() {
    while (done_ < lines_.size() && isAnswer(Ks::ScriptLine(lines_[done_]).command))
        run(Ks::ScriptLine::take(lines_, done_));
}

void Script::nextWhenReady() {
    QTimer::singleShot(0, [this] {
        // Waits until the program has gone online or offline after the start, since the projects can't be
        // used before.
        constexpr int patience = 10000;
        if (Ks::BaseAuth::isGlobalInstanceAuthenticated())
            Ks::waitUnlessClosing(
                [] {
                    return Ks::OfflineFileCache::get()->offlineStatus() != Ks::OfflineFileCache::undecided;
                },
                patience);
        // The first line must not fail because of what the uploads of an earlier run ask.
        if (line_ == startUp)
            Ks::waitUnlessClosing(
                [] { return !Ks::CloudService::CloudFileStore::get()->canUploadsArrive(); });
        if (!Ks::Application::get()->isExiting())
            next();
    });
}

/// Reports an error or a question that came while no line was running.
void Script::takeFailure() {
    const Ks::IString late = Ks::TextCommandMgr::get()->takeFailure();
    if (!late.empty() && !lineFailed_)
        fail(late);
    // What fails from now on has another reason than the line.
    lineFailed_ = false;
}

void Script::next() {
    takeFailure();
    giveAnswers();
    if (done_ == lines_.size())
        return leave();
    run(Ks::ScriptLine::take(lines_, done_));
    nextWhenReady();
}

/// The answers and the steps in dialogs that were given beforehand and that nothing has asked for yet.
static std::multiset<Ks::IString> waitingAnswers() {
    auto* const answers = Ku::ScriptedAnswers::get();
    std::vector<Ks::IString> waiting;
    for (Ks::IString each; answers->take(each);)
        waiting.push_back(each);
    for (const Ks::IString& each : waiting)
        answers->add(each);
    std::ranges::copy(Ku::DialogScript::get()->waiting(), std::back_inserter(waiting));
    return {waiting.begin(), waiting.end()};
}

void Script::run(const Ks::ScriptLine& line) {
    lineFailed_ = false;
    mayFail_ = line.mayFail;
    line_ = Ks::withoutSecrets(line.command);
    Ks::appLog(Ks::LogType::information, L"> " + line_);
    const Ks::TextCommandResult result = isAnswer(line.command)
                                             ? Ks::TextCommandMgr::get()->executeCommand(line.command)
                                             : Ks::TranscriptMgr::runStep(line.command);
    if (result.code != 0) {
        // A Python script has already reported its error while it ran.
        if (!lineFailed_)
            fail(result.message);
        return;
    }
    if (!result.message.empty())
        std::cout << Ks::ToHString(result.message) << std::endl;
    if (const Ks::IString warning = result.status.toString();
        result.status.isWarning() && warning != result.message)
        std::cerr << Ks::ToHString(line_) << ": " << Ks::ToHString(warning) << std::endl;
    nameUnusedAnswers();
}

/// Names the answers that were given for the line and that it hasn't used. They remain valid, since a
/// question may still come.
void Script::nameUnusedAnswers() {
    if (isAnswer(line_))
        return;
    const auto named = std::exchange(namedAnswers_, waitingAnswers());
    std::vector<Ks::IString> unnamed;
    std::ranges::set_difference(namedAnswers_, named, std::back_inserter(unnamed));
    for (const Ks::IString& each : unnamed)
        std::cerr << Ks::ToHString(line_) << ": Nothing has asked for the answer "
                  << Ks::ToHString(Ks::Strings::quote(each)) << ". The next question will get it."
                  << std::endl;
}

void Script::reportSkippedLines() {
    if (done_ == lines_.size() || Ks::Application::get()->isExitRequested())
        return;
    failed_ = true;
    std::cerr << "The program was closed before this line and all after it: "
              << Ks::ToHString(Ks::withoutSecrets(Ks::ScriptLine::take(lines_, done_).command)) << std::endl;
}

void Script::fail(const Ks::IString& message) {
    lineFailed_ = true;
    if (!mayFail_) {
        failed_ = true;
        // After an error before the first line, such as one in a start-up script, the lines are still run.
        if (line_ != startUp)
            done_ = lines_.size();
    }
    if (!message.empty() && message == std::exchange(notice_, {}))
        return;
    tell(Ks::ToHString(message));
}

/// Prints and logs the current line with what went wrong. If the line may fail, this is no error, so it isn't
/// printed to standard error.
void Script::tell(const Ks::HString& reason) const {
    const Ks::HString text = Ks::ToHString(line_) + ": " +
                             (reason.empty() ? "It failed or was cancelled, and gave no reason." : reason);
    Ks::appLog(Ks::LogType::warning, text);
    (mayFail_ ? std::cout : std::cerr) << text << std::endl;
}

void Script::errorMessage(Ks::CloudFileStoreErrorEvent& event) {
    notice_ = event.message;
    tell(QTextDocumentFragment::fromHtml(Ks::toQString(event.message)).toPlainText().toStdString());
}

/// Waits for uploads that can still arrive, up to a minute for the next one: a thousand files take longer
/// together. Returns false if some are still on their way.
static bool awaitUploads() {
    auto* const store = Ks::CloudService::CloudFileStore::get();
    for (std::size_t waiting = store->getAllQueuedFiles().size();;) {
        if (Ks::waitUnlessClosing([store] { return !store->canUploadsArrive(); }))
            return true;
        const std::size_t left = store->getAllQueuedFiles().size();
        if (left >= std::exchange(waiting, left))
            return false;
    }
}

/// Reports failed imports and, unless the user has chosen to work offline, what has not arrived. The next
/// start could continue the uploads, but scripts expect the files in their project at the end.
void Script::waitForUploads() {
    auto* const store = Ks::CloudService::CloudFileStore::get();
    // If the connection has just come back, the uploads begin only after the service has answered.
    constexpr int patienceForSwitch = 10000;
    Ks::waitUnlessClosing([&] { return !isGoingOnline_ || store->getAllQueuedFiles().empty(); },
                          patienceForSwitch);
    // Uploads that have failed several times get a last attempt, since the service may be well again.
    if (awaitUploads() && store->isUploading()) {
        store->startUploadThreads();
        awaitUploads();
    }
    Ks::Application::get()->runPending();
    // The notices about what the uploads have met are collected for a moment, so that they come together.
    constexpr int patience = 1000;
    Ks::waitUnlessClosing([] { return Ks::Application::get()->tasks()->empty(); }, patience);
    // Draws the pictures of imported designs that have only just arrived.
    Ks::Application::get()->idleTasks()->executeAll();
    // Failed imports leave the queue, and so do those that could read only a part of their file. Only their
    // jobs still say what went wrong.
    for (const auto& job : Ks::JobManager::Manager::get()->jobs()) {
        const Ks::JSONNode json;
        job->toJSON(json);
        if (json.exists("storedName"))
            std::cerr << json["name"].asHString()
                      << ": The folder has this name already, so the file was stored as "
                      << Ks::ToHString(Ks::Strings::quote(json["storedName"].asIString())) << "."
                      << std::endl;
        const bool isWhole = job->status() != "failed" && !json["hasWarning"].asBool();
        if (isWhole || !json.exists("targetFolderId"))
            continue;
        failed_ = true;
        std::cerr << json["name"].asHString() << ": " << json["workerLog"].asHString() << std::endl;
    }
    if (store->isOffline() && Ks::NetworkOptionGroup::get()->workInManualOfflineMode())
        return;
    for (const auto& waiting : store->getAllQueuedFiles()) {
        failed_ = true;
        const Ks::IString reason = Ks::CloudService::troubleOf(waiting);
        std::cerr
            << '"' << Ks::ToHString(waiting.fileName())
            << "\" has not arrived in its project. It is kept on this computer, and its upload is tried "
               "again at the next start."
            << (reason.empty() ? "" : " ") << Ks::ToHString(reason) << std::endl;
    }
}

void Script::leave() {
    waitForUploads();
    takeFailure();
    // What no line has saved is lost, so no later run is asked about it.
    Ks::AutoSaveController::get()->forgetUnrequested();
    Veltra::leave();
}

}  // namespace Veltra
