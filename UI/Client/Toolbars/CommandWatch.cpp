/*
 * Joins many kinds of events into one signal for toolbars and menus. The `Listener` passes each
 * event to `touch`, which queues a single call of `tell`, and that emits `changed`. The flag
 * `waiting_` is true from the first `touch` until the signal, so further events in between add
 * nothing. Both objects are created by the first call of `get` and are not deleted.
 */
#include "UI/Client/Toolbars/CommandWatch.h"

#include "Platform/Base/Option.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Styles/ToolbarFramework.h"

namespace Ku {

namespace {

/// Listens to all events after which commands may have another state.
class Listener : public CommandDefinitionEventSite,
                 public CommandEventSite,
                 public SessionEventSite,
                 public Ks::DocumentEventSite,
                 public Ks::OptionEventSite,
                 public Ks::OnlineStatusEventSite,
                 public Ks::SelectionSetEventSite {
public:
    // Gets the watch as an argument, since it is created inside the constructor of `CommandWatch`.
    // Calling `CommandWatch::get()` here would enter the initialization of its static variable a
    // second time.
    explicit Listener(CommandWatch* watch) : watch_(watch) {
        CommandDefinitionEventSource::get()->subscribe(this);
        CommandEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::OptionEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        Ks::SelectionSetEventSource::get()->subscribe(this);
    }

private:
    void commandDefinitionInvalidated(CommandDefinitionEvent&) override { watch_->touch(); }
    void commandDefinitionRemoved(CommandDefinitionEvent&) override { watch_->touch(); }
    void commandBegin(CommandEvent&) override { watch_->touch(); }
    void commandEnd(CommandEvent&) override { watch_->touch(); }
    void sessionPostActivateForAsset(SessionEvent&) override { watch_->touch(); }
    void sessionDeactivateForAsset(SessionEvent&) override { watch_->touch(); }
    // A refused upload, for example, marks the design as changed without a command.
    void documentDirtyFlagChanging(Ks::DocumentChangeEvent&) override { watch_->touch(); }
    void optionValueChanged(Ks::OptionEvent&) override { watch_->touch(); }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override { watch_->touch(); }
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        if (event.selectionSet ==
            SelectionMgr::activeSessionSelectionSet())  // the object under the mouse is in another set
            watch_->touch();
    }
    CommandWatch* watch_;
};

}  // namespace

CommandWatch* CommandWatch::get() {
    static auto* instance = new CommandWatch;
    return instance;
}

CommandWatch::CommandWatch() {
    static auto* listener = new Listener(this);
    (void)listener;
    connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
            &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this, &CommandWatch::touch);
}

void CommandWatch::touch() {
    // Five calls in a row queue one `tell`, because `std::exchange` returns false just for the
    // first. The queued call runs once control is back in the event loop, so the slots don't run
    // in the middle of the event that caused it.
    if (!std::exchange(waiting_, true))
        QMetaObject::invokeMethod(this, &CommandWatch::tell, Qt::QueuedConnection);
}

void CommandWatch::tell() {
    // After a direct call, the queued one finds false and emits nothing. The flag is cleared
    // before the signal, so that a `touch` made by a slot queues another signal and isn't lost.
    if (std::exchange(waiting_, false))
        Q_EMIT changed();
}

}  // namespace Ku
