#pragma once

#include "Platform/Base/ScriptLine.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"

#include <set>
#include <vector>

namespace Veltra {

/// An automated run: text commands, one after the other, as if a person had typed them. The run ends at the
/// first one that fails, since the others depend on it, unless its line begins with "-".
class Script : private Ks::CloudFileStoreEventSite, private Ku::OnlineStatusUIEventSite {
public:
    explicit Script(std::vector<Ks::IString> lines) : lines_(std::move(lines)) {}
    ~Script() override;

    /// Prints notices from now on. Call it before the sign-in, so that its notices are printed too.
    void listen();
    /// Runs the lines from the event loop, waits for uploads and leaves the program.
    void start();
    /// Reports lines that were not run although no line has ended the program, as when somebody has closed
    /// its window or the program can't go on. The run has then failed.
    void reportSkippedLines();
    bool failed() const { return failed_; }

private:
    void giveAnswers();
    void nextWhenReady();
    void next();
    void takeFailure();
    void run(const Ks::ScriptLine& line);
    void nameUnusedAnswers();
    /// Says what went wrong in the current line, and ends the run with a failure unless the line may fail.
    void fail(const Ks::IString& message);
    void tell(const Ks::HString& reason) const;
    /// Prints a notice that the program would show to a user, since an automated run has none.
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override;
    /// Waits for the user's uploads, because a sign-out closes their queue and the list of jobs, which tell
    /// what failed.
    void onPreSignOut(Ks::CloudFileStoreEvent&) override { waitForUploads(); }
    void iconStatusChanged(Ku::StatusIconChangeEvent&) override { isGoingOnline_ = false; }
    void switcherStatusChanged(Ku::StatusIconChangeEvent& event) override {
        isGoingOnline_ = event.iconStatus() == Ku::StatusIconChangeEvent::switching;
    }
    void waitForUploads();
    void leave();

    static constexpr const wchar_t* startUp = L"Start-up";

    const std::vector<Ks::IString> lines_;
    std::size_t done_ = 0;
    Ks::IString line_ = startUp;
    /// The last notice that was printed. A failing line doesn't repeat it.
    Ks::IString notice_;
    bool mayFail_ = false, lineFailed_ = false;
    /// The waiting answers that `nameUnusedAnswers` has named.
    std::multiset<Ks::IString> namedAnswers_;
    bool failed_ = false;
    bool isGoingOnline_ = false;
};

}  // namespace Veltra
