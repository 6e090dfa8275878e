/*
 * Stores what the button shows, and takes a computation to a worker thread and its result back to
 * the input.
 */
#include "UI/Client/Framework/FutureCommandInput.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Framework/Command.h"

namespace Ku {

void FutureCommandInput::showText(const Ks::IString& text, bool withRemoveButton) {
    text_ = text;
    showsRemoveButton_ = withRemoveButton;
    updated();
}

void FutureCommandInput::launchThreadToAssignFutureValue(std::function<FutureValue()> computation) {
    const Ks::PassiveRef<FutureCommandInput> waiting(this);
    Ks::ThreadPool::sharedThreadPool()->push([waiting, computation = std::move(computation)] {
        // `computation()` runs here on the worker, while the capture is made; only the body of the
        // inner function waits for the task queue.
        Ks::Application::get()->urgentTasks()->add([waiting, future = computation()] {
            FutureCommandInput* const input = waiting.get();
            // The input can still exist after its command has ended, so both are checked.
            if (input && input->commandInputSet() && !input->commandInputSet()->command()->isEnded())
                input->onFutureValueAssigned(future);
        });
    });
}

}  // namespace Ku
