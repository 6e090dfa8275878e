#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Text.h"

#include <QtCore/QObject>
#include <QtCore/QStringDecoder>

#include <deque>
#include <functional>
#include <map>

namespace Ku {

/// The script object that a page uses to talk to the application, and the way to send events to the page.
/// Events that are sent before the page has connected, or while it reloads, are delivered later. Any thread
/// can send.
class JavaScriptObject : public QObject, public Ks::Object {
    Q_OBJECT
    KS_INTERFACE("Ku::JavaScriptObject", JavaScriptObject)
public:
    explicit JavaScriptObject(const Ks::UniqueString* identifier, QObject* parent = nullptr);
    ~JavaScriptObject() override;

    /// Whether there still is an object at this address. Must be called on the user-interface thread.
    static bool lives(const JavaScriptObject* object);

    const Ks::UniqueString* identifier() const { return identifier_; }

    /// `payload` is JSON, or plain text for a few events with a single word.
    void sendJavascriptEvent(const Ks::HString& name, Ks::HString payload);
    void sendJavascriptEvent(const Ks::IString& name, const Ks::IString& payload) {
        sendJavascriptEvent(Ks::ToHString(name), Ks::ToHString(payload));
    }
    /// Asks the page. The callback gets the answer later, on the user-interface thread. It may never be
    /// called if the page is closed or reloaded before it has answered.
    using Callback = std::function<void(const Ks::IString&)>;
    void sendJavascriptQuery(const Ks::IString& name, const Ks::IString& payload, Callback callback);
    /// Sends an event for a text command, with which scripts and tests control the page.
    void executeCommand(const Ks::IString& name, const Ks::HString& arguments) {
        sendJavascriptEvent(Ks::ToHString(name), arguments);
    }
    void ExecuteJavaScript(const Ks::IString& script);

Q_SIGNALS:
    void scriptRequested(const QString& script);
    /// The page is being replaced or reloaded, or its process has ended.
    void pageLeft();

private:
    friend class PagePort;
    struct Message {
        int number;
        QString name;
        std::shared_ptr<const Ks::HString> payload;
        Callback callback;
    };
    void send(Message message);

    const Ks::UniqueString* const identifier_;
    class PagePort* const port_;
    std::deque<Message> unconfirmed_;
    std::map<int, Callback> asked_;
    int lastNumber_ = 0;
};

/// Exchanges messages with the page's script, which calls this object in Pages/common/bridge.js.
class PagePort : public QObject {
    Q_OBJECT
public:
    explicit PagePort(JavaScriptObject* owner) : QObject(owner), owner_(owner) {}

    /// Called before a page is loaded, and when the process of the page has ended.
    void disconnectPage() {
        connected_ = false;
        outgoing_.clear();
        Q_EMIT owner_->pageLeft();
    }

public Q_SLOTS:
    void start();
    void received(int number);
    void call(int number, const QString& message, const QString& arguments);
    void answer(int number, const QString& text);

Q_SIGNALS:
    /// The next part of a long payload. The last part comes with `sent`.
    void continued(const QString& part);
    void sent(int number, const QString& name, const QString& payload, bool wantsAnswer);
    void answered(int number, bool handled, const QString& text);

private:
    friend class JavaScriptObject;
    void sendNext();

    JavaScriptObject* const owner_;
    bool connected_ = false;
    std::deque<JavaScriptObject::Message> outgoing_;
    /// How many bytes of the payload of the first outgoing message have been sent.
    std::size_t begun_ = 0;
    QStringDecoder decoder_{QStringDecoder::Utf8};
};

}  // namespace Ku
