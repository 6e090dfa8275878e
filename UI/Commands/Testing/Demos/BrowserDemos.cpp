#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Web/BrowserStorage.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Web/PageDialog.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QScreen>
#include <QtWebEngineCore/QWebEngineProfile>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku::Commands {

namespace {

Ks::IString addressOf(const Ks::Resource* page) {
    return QUrl::fromLocalFile(QString::fromStdString(page->localPath().string()))
        .toString(QUrl::FullyEncoded)
        .toStdWString();
}

QLabel* styledLabel(const QString& text, const QString& style) {
    auto* const label = new QLabel(text);
    // Some labels show data from a page, which must not be read as rich text.
    label->setTextFormat(Qt::PlainText);
    label->setStyleSheet(style);
    return label;
}

template <class Handler>
QPushButton* addButton(QBoxLayout* row, const QString& text, Handler handler) {
    auto* const button = new QPushButton(text);
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked, button, handler);
    row->addWidget(button);
    return button;
}

void showOverWindow(QDialog* dialog, QPoint offset = {}) {
    constexpr QSize frame(0, 64);
    dialog->resize(dialog->size().boundedTo(dialog->screen()->availableSize() - frame));
    if (const QWidget* const window = dialog->parentWidget())
        dialog->move(window->pos() + window->rect().center() - dialog->rect().center() + offset);
    dialog->show();
}

// ---- windows that communicate with each other

WebBrowserSettings sharedProfile() {
    WebBrowserSettings settings;
    settings.setCacheHash("MultiDialogBroadcastDemo-SharedProfile");
    return settings;
}

class BroadcastDialogWindow : public PageDialog {
public:
    explicit BroadcastDialogWindow(QWidget* parent) : PageDialog(parent) {
        setAttribute(Qt::WA_DeleteOnClose);
        auto* const column = new QVBoxLayout(this);
        column->setContentsMargins(5, 5, 5, 5);
        column->addWidget(browser_.getQWidget());
        browser_.load(addressOf(Resources::MultiDialogDemoPage()));
    }

private:
    const WebBrowserSettings settings_ = sharedProfile();
    SingleTabBrowser browser_{&settings_, this};
};

class MultiDialogBroadcastDemo : public QDialog {
public:
    explicit MultiDialogBroadcastDemo(QWidget* parent) : QDialog(parent) {
        setObjectName("MultiDialogBroadcastDemo");
        setAttribute(Qt::WA_DeleteOnClose);
        setWindowTitle("Multi-Dialog BroadcastChannel Demo");
        setMinimumSize(400, 300);
        auto* const column = new QVBoxLayout(this);
        column->setSpacing(15);
        column->setContentsMargins(20, 20, 20, 20);
        column->addWidget(
            styledLabel("🌐 Multi-Dialog BroadcastChannel Demo",
                        "font-size: 18px; font-weight: bold; color: #2196F3; margin-bottom: 10px;"),
            0, Qt::AlignCenter);
        QLabel* const help = styledLabel(
            "This demo proves BroadcastChannel works between separate dialog windows!\n\n📋 How to test:\n"
            "1. Multiple dialog windows are now open (each using SingleTabBrowser)\n"
            "2. Type messages in any dialog window\n"
            "3. Watch messages appear in ALL OTHER dialog windows\n"
            "4. Each dialog uses SingleTabBrowser → QTWebBrowser → shared QWebEngineProfile\n\n"
            "✅ Success: Messages sent in Dialog 1 appear instantly in Dialog 2, 3, etc.",
            "background: #f0f8ff; padding: 15px; border-radius: 8px; border-left: 4px solid #2196F3; "
            "font-size: 12px; line-height: 1.4;" +
                darkText);
        help->setWordWrap(true);
        column->addWidget(help);
        column->addWidget(status_);

        const QString style =
            "QPushButton { background: %1; color: white; padding: 10px 20px; border: none; border-radius: "
            "5px; font-weight: bold; }QPushButton:hover { background: %2; }QPushButton:focus { background: "
            "%2; }";
        auto* const row = new QHBoxLayout;
        column->addLayout(row);
        addButton(row, "➕ Create New Dialog", [this] {
            createWindow();
        })->setStyleSheet(style.arg("#2196F3", "#1976D2"));
        addButton(row, "❌ Close All Dialogs", [this] {
            closeAll();
        })->setStyleSheet(style.arg("#f44336", "#d32f2f"));
        row->addStretch(1);
        column->addStretch(1);
        showCount();
        // The window is high enough for the whole help text.
        constexpr int width = 500, height = 400;
        resize(width, std::max(height, column->totalHeightForWidth(width)));
    }

    void createWindow() {
        auto* const window = new BroadcastDialogWindow(this);
        windows_ << window;
        const int number = ++lastNumber_;
        window->setWindowTitle(QString("BroadcastChannel Dialog %1").arg(number));
        window->resize(550, 650);
        window->move(pos() + QPoint(60, 60) * number);
        window->show();
        showCount();
        connect(window, &QDialog::finished, this, [this, window] {
            if (windows_.removeOne(window))
                showCount();
        });
    }

private:
    void showCount() {
        status_->setText(
            QString("Status: %1 dialog windows active with SingleTabBrowser").arg(windows_.size()));
    }
    void closeAll() {
        BrowserStorage::get()->profile(sharedProfile())->clearHttpCache();
        for (QDialog* window : std::exchange(windows_, {}))
            window->close();
        lastNumber_ = 0;
        status_->setText("Status: All dialog windows closed");
    }

    /// The backgrounds are light in both themes, so the text must be dark.
    const QString darkText = " color: black;";
    QLabel* const status_ =
        styledLabel({},
                    "background: #e8f5e8; padding: 10px; border-radius: 5px; border-left: 4px solid #4caf50; "
                    "font-weight: bold;" +
                        darkText);
    QList<QDialog*> windows_;
    int lastNumber_ = 0;
};

const Ks::TextCommandFunction broadcastText{
    "MultiDialogBroadcast", "Display",
    "Launch multi-dialog BroadcastChannel demo using SingleTabBrowser to test cross-window communication", "",
    [](const Ks::TextCommandParameters&) {
        auto* const demo = new MultiDialogBroadcastDemo(Utility::UI::topLevelWidget());
        showOverWindow(demo);
        demo->createWindow();
        demo->createWindow();
        return Ks::TextCommandResult();
    }};

// ---- a page that communicates with the application

const Ks::UniqueString* demoIdentifier() {
    return Ks::UniqueString::find("DemoQTWebBrowserIdentifier", true);
}

class QTWebBrowserDemo : public PageDialog, private IJavaScriptHandler, private IWebBrowserObserver {
public:
    /// If `address` is empty, the demo page is shown, which has buttons for sending messages.
    QTWebBrowserDemo(QWidget* parent, const Ks::IString& address, bool multiTab)
        : PageDialog(parent, Qt::Window), IJavaScriptHandler(demoIdentifier()), isStock_(address.empty()) {
        setObjectName("QTWebBrowserDemo");
        setAttribute(Qt::WA_DeleteOnClose);
        resize(1020, 800);
        if (multiTab)
            browser_.reset(tabBrowser_ = new MultiTabBrowser(this));
        else
            browser_ = std::make_unique<SingleTabBrowser>(&settings_, this);
        auto* const column = new QVBoxLayout(this);
        column->addWidget(browser_->getQWidget(), 1);
        if (isStock_)
            addControls(column);
        else
            column->setContentsMargins(2, 2, 2, 2);
        browser_->subscribe(this);
        tabs_[0] = browser_->load(isStock_ ? addressOf(Resources::NewBrowserDemoPage()) : address,
                                  multiTab ? &settings_ : nullptr);
    }
    ~QTWebBrowserDemo() override { browser_->unsubscribe(this); }

private:
    static constexpr char titleStyle[] = R"(font: 14pt "Arial"; font-weight: bold;)";
    static constexpr char textStyle[] = R"(font: 14px "Arial"; font-weight: bold;)";

    void addControls(QVBoxLayout* column) {
        column->insertWidget(0, styledLabel("Welcome to the QtWebEngine Demo!", titleStyle), 0,
                             Qt::AlignHCenter);
        column->addWidget(styledLabel("CPP Area", titleStyle), 0, Qt::AlignHCenter);
        auto* row = new QHBoxLayout;
        column->addLayout(row);
        row->addWidget(styledLabel("Messages from JS will appear here: ", textStyle));
        row->addWidget(messages_ = styledLabel({}, textStyle), 1);
        messages_->setObjectName("messages");
        messages_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        addButton(row, "Send Async Command to Javascript", [this] { onSendJavascriptCommandAsync(); });
        addButton(row, "Send Async Query to Javascript", [this] { onSendJavascriptQueryAsync(); });
        if (!tabBrowser_)
            return;
        column->addLayout(row = new QHBoxLayout);
        row->addWidget(styledLabel("Current Tab index:", textStyle));
        row->addWidget(tabIndex_ = styledLabel("0", textStyle));
        tabIndex_->setObjectName("tabIndex");
        for (const int step : {-1, 1}) {
            QPushButton* const button = addButton(row, {}, [this, step] { selectTab(current_ + step); });
            button->setIcon(
                QIcon(step < 0 ? ":/veltra/styles/arrow-left.svg" : ":/veltra/styles/arrow-right.svg"));
            button->setAccessibleName(step < 0 ? "Previous tab" : "Next tab");
        }
        row->addStretch(1);
    }
    JavaScriptObject* page() const {
        return browser_->currentTab() ? browser_->currentTab()->jsObject() : nullptr;
    }
    void showMessage(const QString& text) {
        if (!messages_)
            return;
        messages_->setText(text);
        messages_->setStyleSheet(text.isEmpty() ? textStyle : "QLabel { color : red; }");
    }

    void onSendJavascriptCommandAsync() {
        if (page())
            page()->sendJavascriptEvent("CPPEvent", R"({"key":"this is the parameter from CPP command"})");
        showMessage({});
    }
    void onSendJavascriptQueryAsync() {
        const Ks::JSONNode query;
        query["key1"] = "this is the first parameter from CPP query";
        query["key2"] = "this is the second parameter from CPP query";
        if (page())
            page()->sendJavascriptQuery(L"CPPQuery", Ks::ToIString(query.stringify()),
                                        [self = QPointer(this)](const Ks::IString& answer) {
                                            if (self)
                                                self->showMessage(Ks::toQString(answer));
                                        });
    }
    void selectTab(int index) {
        current_ = index;
        const bool isNew = !tabs_.contains(index);
        if (isNew)
            tabs_[index] = tabBrowser_->createTab(addressOf(Resources::NewBrowserDemoPage()), &settings_);
        tabBrowser_->activateTab(tabs_[index]);
        tabIndex_->setNum(index);
        showMessage({});
        if (!isNew)
            browser_->reload();
    }

    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* sender) override {
        // The message may come from another open demo, since all have the same identifier.
        if (sender != page())
            return false;
        if (message == "JSQuery") {
            answer = "this is the return value from C++";
            showMessage(Ks::toQString(arguments));
        }
        return true;
    }
    void loadStarted() override { Ks::appLog(Ks::LogType::detail, "browser demo page load started"); }
    void loadFinished(bool) override { Ks::appLog(Ks::LogType::detail, "browser demo page load finished"); }
    void urlChanged(const Ks::IString& address) override {
        if (address.find(L"#close") != address.npos)
            QMetaObject::invokeMethod(this, &QDialog::reject, Qt::QueuedConnection);
    }
    /// Links in the demo page are opened outside the program. Other pages open their own links.
    bool linkClicked(const Ks::IString& address) override {
        if (isStock_)
            Ks::OS::platformShellOpen(address);
        return isStock_;
    }

    const bool isStock_;
    const WebBrowserSettings settings_{demoIdentifier()};
    std::unique_ptr<WebBrowser> browser_;
    MultiTabBrowser* tabBrowser_ = nullptr;
    QLabel *messages_ = nullptr, *tabIndex_ = nullptr;
    int current_ = 0;
    std::map<int, std::uint64_t> tabs_;
};

const Ks::TextCommandFunction browserText{
    "QTWebBrowser", "Display",
    "[/multitab] [optional <URL>] With no paramters, you will the stock browser demo, or optionally load "
    "your own URL in the new Qt web browser",
    "", [](const Ks::TextCommandParameters& parameters) {
        showOverWindow(new QTWebBrowserDemo(Utility::UI::topLevelWidget(), parameters[0],
                                            parameters.hasFlag("multitab")),
                       {0, 20});
        return Ks::TextCommandResult();
    }};

}  // namespace
}  // namespace Ku::Commands
