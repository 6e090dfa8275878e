/*
 * Carries messages between the application and a page's script. An outgoing message gets its
 * number on the object's thread, waits in `outgoing_` until it is sent, and stays in
 * `unconfirmed_` until the page confirms it, so that a new page gets what the former one missed.
 * The callback of a query then waits in `asked_` for the answer. Calls and answers from the page
 * are handled in urgent tasks.
 */
#include "UI/Client/Web/JavaScriptObject.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Client/Web/IJavaScriptHandler.h"

#include <QtCore/QTimer>

#include <set>

namespace Ku {

namespace {
std::set<const JavaScriptObject*>& objects() {
    // Never deleted, so that objects destroyed at program exit can still remove themselves.
    static auto* all = new std::set<const JavaScriptObject*>;
    return *all;
}
}  // namespace

JavaScriptObject::JavaScriptObject(const Ks::UniqueString* identifier, QObject* parent)
    : QObject(parent), identifier_(identifier), port_(new PagePort(this)) {
    objects().insert(this);
}

JavaScriptObject::~JavaScriptObject() {
    // Removed before the event, so that a listener that calls `lives` already gets false.
    objects().erase(this);
    Ks::CloudFileStoreEvent event;
    event.browserJsObject = this;
    Ks::CloudFileStoreEventSource::get()->fireBrowserViewerDestroying(event);
}

bool JavaScriptObject::lives(const JavaScriptObject* object) {
    return objects().contains(object);
}

void JavaScriptObject::send(Message message) {
    // Runs at once on the object's own thread and is queued there from other threads, so the
    // numbers and queues need no lock.
    QMetaObject::invokeMethod(this, [this, message = std::move(message)]() mutable {
        message.number = ++lastNumber_;
        if (port_->connected_) {
            port_->outgoing_.push_back(message);
            // Otherwise `sendNext` is already under way or scheduled and will reach this message.
            if (port_->outgoing_.size() == 1)
                port_->sendNext();
        }
        unconfirmed_.push_back(std::move(message));
        // Limits the messages for a page that may never be opened. At its start it reads the present state
        // anyway.
        constexpr std::size_t most = 1000;
        constexpr std::size_t longest = 2'000'000;
        std::size_t count = unconfirmed_.size();
        std::size_t length = 0;
        for (const Message& each : unconfirmed_)
            length += each.payload->size();
        // Drops the oldest first, until both limits are kept: of 1001 short events, only the first
        // goes. Queries stay, since their callbacks would be lost, and so does the newest message,
        // however long it is.
        std::erase_if(unconfirmed_, [&](const Message& each) {
            const bool isSurplus =
                (count > most || length > longest) && !each.callback && each.number != lastNumber_;
            count -= isSurplus;
            length -= isSurplus ? each.payload->size() : 0;
            return isSurplus;
        });
    });
}

void JavaScriptObject::sendJavascriptEvent(const Ks::HString& name, Ks::HString payload) {
    send({0, QString::fromStdString(name), std::make_shared<Ks::HString>(std::move(payload)), {}});
}

void JavaScriptObject::sendJavascriptQuery(const Ks::IString& name, const Ks::IString& payload,
                                           Callback callback) {
    send(
        {0, Ks::toQString(name), std::make_shared<Ks::HString>(Ks::ToHString(payload)), std::move(callback)});
}

void JavaScriptObject::ExecuteJavaScript(const Ks::IString& script) {
    Q_EMIT scriptRequested(Ks::toQString(script));
}

void PagePort::start() {
    connected_ = true;
    owner_->asked_.clear();
    // Messages that the former page has not confirmed are sent again.
    outgoing_ = owner_->unconfirmed_;
    // The former page may have got only some parts of a long message, so it starts again at its
    // first byte.
    begun_ = 0;
    decoder_.resetState();
    sendNext();
}

/// Sends the waiting messages. A long message is sent in parts, with other events in between, since the web
/// channel would otherwise block the window for a while.
void PagePort::sendNext() {
    constexpr std::size_t longest = 200'000;
    while (!outgoing_.empty()) {
        const std::string_view rest = std::string_view(*outgoing_.front().payload).substr(begun_);
        // The decoder keeps a character that is cut at the end of a part for the next one. A
        // payload of 450,000 bytes goes out as two `continued` parts of 200,000 and a `sent` with
        // the last 50,000.
        const QString part = decoder_(QByteArrayView(rest.substr(0, longest)));
        if (rest.size() > longest) {
            begun_ += longest;
            Q_EMIT continued(part);
            return QTimer::singleShot(0, this, &PagePort::sendNext);
        }
        begun_ = 0;
        decoder_.resetState();
        const auto message = std::move(outgoing_.front());
        outgoing_.pop_front();
        Q_EMIT sent(message.number, message.name, part, bool(message.callback));
    }
}

void PagePort::received(int number) {
    auto& waiting = owner_->unconfirmed_;
    const auto found = std::find_if(waiting.begin(), waiting.end(),
                                    [&](const auto& message) { return message.number == number; });
    if (found == waiting.end())
        return;
    // From here on the query isn't sent again, so a reload before the answer loses the callback.
    if (found->callback)
        owner_->asked_[number] = std::move(found->callback);
    waiting.erase(found);
}

void PagePort::call(int number, const QString& message, const QString& arguments) {
    // Delayed, since the handler may close the page, which is not allowed during a call of the page.
    Ks::Application::get()->urgentTasks()->add(
        [port = QPointer(this), number, message, arguments] {
            if (!port)
                return;
            Ks::HString answer;
            bool handled = false;
            try {
                handled = IJavaScriptHandler::dispatch(port->owner_, message.toStdString(),
                                                       arguments.toStdString(), answer);
            } catch (const std::exception& error) {
                Ks::appLog(Ks::LogType::error, "Page message " + message.toStdString() + ": " + error.what());
            }
            // The handler may have deleted the port. After an exception, `handled` is still false.
            if (port)
                Q_EMIT port->answered(number, handled, QString::fromStdString(answer));
        },
        "PageMessage");
}

void PagePort::answer(int number, const QString& text) {
    const auto found = owner_->asked_.find(number);
    if (found == owner_->asked_.end())
        return;
    Ks::Application::get()->urgentTasks()->add(
        [callback = std::move(found->second), text = text.toStdWString()] { callback(text); }, "PageAnswer");
    // A second answer with the same number finds nothing, so the callback runs at most once.
    owner_->asked_.erase(found);
}

}  // namespace Ku
