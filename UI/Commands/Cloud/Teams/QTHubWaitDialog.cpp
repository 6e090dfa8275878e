#include "UI/Commands/Cloud/Teams/QTHubWaitDialog.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QLabel>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

#include <boost/format.hpp>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;
using Ks::appLog;
using Ks::LogType;
using Ks::OperationContext;
using Session = CloudSessionManager;

namespace {

constexpr int tickInterval = 100;
constexpr int failuresAllowed = 10;
/// The number of answers to log. During a long wait, further answers would add nothing new.
constexpr int answersLogged = 10;

/// Returns an empty text for states that aren't logged.
Ks::HString describe(Session::HubStatus status) {
    static const std::map<int, const char*> texts = {
        {Session::eReady, "Ready"},
        {Session::eConfigurationPending, "Hub is not yet created"},
        {Session::eConfigurationInProgress, "In-progress"},
        {Session::eConfigurationFailed, "Failed"},
        {Session::eUnexpectedJson, "Unexpected Json"},
        {Session::eProgressProblem, "Progress problem"},
        {Session::eEmptyStringResponse, "Empty string response"},
        {Session::eServersDown, "Servers down"},
        {Session::eUnknownHubStatus, "Unknown Hub Status"}};
    const auto text = texts.find(status);
    return text != texts.end() ? text->second : "";
}

bool isConnected() {
    return Ks::PingStatus::getPingStatus() != Ks::OS::NetworkMonitor::disconnected;
}

/// Replaces the placeholders of a text. Surplus values are ignored.
QString fill(const Ks::IString& text, const std::vector<Ks::IString>& values) {
    boost::wformat format(text);
    format.exceptions(boost::io::no_error_bits);
    for (const Ks::IString& value : values)
        format % value;
    return Ks::toQString(format.str());
}

Ks::IString productName() {
    return Ks::ToIString(Ks::Services::ApplicationEditionService::get()->frontFacingProductName());
}

}  // namespace

struct QTHubWaitDialog::Texts {
    const char* headingKey;
    const char* heading;
    const char* bodyKey;
    const char* body;
    /// The values for %1%, %2% … in the body.
    std::vector<Ks::IString> values;
    bool isError = true;

    static Texts waiting() {
        return {"hubwait_text1_label", "<p><font size=\"5\">Hold tight...</font></p>",
                "hubwait_text2_label", "Just another minute as we finish setting up %1%.",
                {productName()},       false};
    }
    static Texts notSetUp(const char* bodyKey, const char* body, std::vector<Ks::IString> values) {
        return {"hubwait_error_text1_label", "<p><b>Unable to set up %1% for your Varnholt account.</b></p>",
                bodyKey, body, std::move(values)};
    }
    static Texts connectionLost() {
        return notSetUp("hubwait_error_text4_label",
                        "<p>The connection has been lost. Please check your connectivity and re-start the "
                        "application. We apologize for the inconvenience.</p>",
                        {});
    }
    /// Returns the address of the home page or, if there is none, that of a page for this problem.
    static Ks::IString pageOr(const Ks::IString& other) {
        const Ks::IString home = Ks::ApplicationOptions::tryGet(L"homePageUrl");
        return home.empty() ? Ks::ApplicationOptions::tryGet(other) : home;
    }
    static Texts account() {
        return notSetUp("hubwait_ssl_error_text2_label",
                        "<p>Please click <a href = \"%1%\">here</a> to check your <a href = \"%1%\">Varnholt "
                        "account</a> and restart %2% to resolve this issue. We apologize for the "
                        "inconvenience.</p>",
                        {pageOr(L"accountsPageUrl"), productName()});
    }
    static Texts outage() {
        return {"hubwait_internal_errorServersDown_text1_label",
                "<p><b>Server outage detected</b></p>",
                "hubwait_errorServersDown_text2_label",
                "<p>Please visit this <a href = \"%1%\">page</a> for more details or contact us through the "
                "<a href = \"%2%\">%3% Help & Support forum</a> to resolve this issue. We apologize for the "
                "inconvenience.</p>",
                {pageOr(L"healthDashboardUrl"),
                 Ks::Services::ApplicationEditionService::get()->contactAddress(), productName()}};
    }
    static Texts generic() {
        return notSetUp(
            "hubwait_error_text2_label",
            "<p>Please contact us through the <a href = \"%1%\">%2% Help & Support forum</a> to resolve "
            "this issue. We apologize for the inconvenience.</p>",
            {Ks::Services::ApplicationEditionService::get()->contactAddress(), productName()});
    }
};

QTHubWaitDialog::QTHubWaitDialog(QWidget* parent, bool createSite, bool overlay, HubStatus status,
                                 std::shared_ptr<Ks::NWReqInfo> request)
    : QDialog(parent), status_(status) {
    if (overlay && parent) {
        setWindowFlag(Qt::FramelessWindowHint);
        background_ = new QWidget(parent);
        background_->setObjectName("backgroundWidget");
        background_->setAutoFillBackground(true);
        background_->setGeometry(parent->rect());
        background_->show();
        background_->raise();
        parent->installEventFilter(this);
    }
    closeAllowed_ = !overlay;
    setupUi();
    if (createSite) {
        start([request] {
            const Ks::ThreadName name("threadCreateAndCheckDefaultSite");
            return createHub(request);
        });
    }
    connect(&timer_, &QTimer::timeout, this, &QTHubWaitDialog::tick);
    timer_.start(tickInterval);
}

QTHubWaitDialog::~QTHubWaitDialog() {
    delete background_;
}

void QTHubWaitDialog::setupUi() {
    setObjectName("qtHubWaitDialogClass");
    setWindowTitle(Ks::toQString(productName()));
    setMinimumSize(550, 240);
    heading_ = new QLabel(this);
    heading_->setObjectName("headingLabel");
    heading_->setWordWrap(true);
    body_ = new QLabel(this);
    body_->setObjectName("bodyLabel");
    body_->setWordWrap(true);
    connect(body_, &QLabel::linkActivated, this,
            [](const QString& link) { Ks::OS::platformShellOpen(link.toStdWString()); });
    progress_ = new QProgressBar(this);
    progress_->setRange(0, 0);
    progress_->setTextVisible(false);
    tryLoginAgainButton_ = new QPushButton(localizedQString("TryToLoginAgain", "Sign In"), this);
    tryLoginAgainButton_->setObjectName("tryLoginAgainButton");
    tryLoginAgainButton_->hide();
    connect(tryLoginAgainButton_, &QPushButton::clicked, this, [this] {
        appLog(LogType::detail, "TryToLoginAgain");
        finish(Session::eTryToLoginAgain);
    });

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(32, 28, 32, 28);
    layout->setSpacing(16);
    layout->addStretch();
    layout->addWidget(heading_);
    layout->addWidget(body_);
    layout->addWidget(progress_);
    layout->addWidget(tryLoginAgainButton_, 0, Qt::AlignLeft);
    layout->addStretch();
    showTexts(Texts::waiting());
}

void QTHubWaitDialog::showTexts(const Texts& texts) {
    heading_->setText(fill(localizedString(texts.headingKey, texts.heading), {productName()}));
    // An installation may have no support pages. In this case a text without links is shown.
    const bool isComplete = std::ranges::none_of(texts.values, &Ks::IString::empty);
    body_->setText(isComplete ? fill(localizedString(texts.bodyKey, texts.body), texts.values)
                              : fill(localizedString("hubwait_error_later",
                                                     "<p>Please try again in a few minutes. We "
                                                     "apologize for the inconvenience.</p>"),
                                     {}));
    for (QLabel* label : {heading_, body_})
        label->setAlignment(texts.isError ? Qt::AlignLeft | Qt::AlignVCenter : Qt::AlignCenter);
    progress_->setVisible(!texts.isError);
    if (texts.isError)
        offerWayOut();
}

void QTHubWaitDialog::offerWayOut() {
    tryLoginAgainButton_->setVisible(background_);
}

void QTHubWaitDialog::tick() {
    // Checked first, because there may be no more answers when the program ends.
    if (OperationContext::isOperationActive(OperationContext::eApplicationExit) ||
        OperationContext::isOperationActive(OperationContext::eApplicationClosing))
        return finish(status_);
    collect();
    if (std::chrono::steady_clock::now() - shown_ > patience)
        offerWayOut();
    if (gaveUp_ || question_.valid() || std::chrono::steady_clock::now() < nextQuestion_)
        return;
    if (!isConnected())
        return showTexts(Texts::connectionLost());

    switch (status_) {
        case Session::eConfigurationPending:
        case Session::eConfigurationInProgress:
        case Session::eUnexpectedJson:
        case Session::eSkipCheckAndUseChache:  // a refused request says nothing about the hub
            return ask();
        case Session::eConfigurationFailed:
            return handleFailure("hub failed", Texts::generic());
        case Session::eProgressProblem:
            return handleFailure("problem with json download progress", Texts::generic());
        case Session::eEmptyStringResponse:
            return handleFailure("found and empty string instead of a json object/array", Texts::account());
        case Session::eServersDown:
            return handleFailure("hub servers down", Texts::outage());
        default:
            // The hub is ready, or waiting wouldn't change its state.
            appLog(LogType::detail, status_ == Session::eReady ? "Hub is ready" : "Nothing to wait for");
            return finish(status_);
    }
}

void QTHubWaitDialog::ask() {
    showTexts(Texts::waiting());
    start([] {
        const Ks::ThreadName name("QTHubWaitDialog::threadHubStatus");
        return Answer{Session::get()->hubStatus(false)};
    });
}

/// Runs a request to the service on another thread. The answer may come after the dialog was closed.
void QTHubWaitDialog::start(std::function<Answer()> question) {
    const auto task = std::make_shared<std::packaged_task<Answer()>>(std::move(question));
    question_ = task->get_future();
    Ks::ThreadPool::sharedThreadPool()->pushQuestion([task] { (*task)(); });
}

/// Reads the answer if there is one.
void QTHubWaitDialog::collect() {
    if (!question_.valid() || question_.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        return;
    const Answer answer = question_.get();
    status_ = answer.status;
    failureLasts_ = answer.lasts;
    nextQuestion_ = std::chrono::steady_clock::now();
    if (status_ != Session::eReady && !failureLasts_)
        nextQuestion_ += pollInterval;
    const Ks::HString text = describe(status_);
    if (!text.empty() && ++answers_ <= answersLogged)
        appLog(LogType::detail, "Checking hub status. Result: " + text);
}

void QTHubWaitDialog::handleFailure(const char* reason, const Texts& texts) {
    if (++failures_ <= failuresAllowed && !failureLasts_)
        return ask();
    appLog(LogType::warning, Ks::HString("Hub failure: ") + reason);
    gaveUp_ = true;
    showTexts(texts);
}

QTHubWaitDialog::Answer QTHubWaitDialog::createHub(const std::shared_ptr<Ks::NWReqInfo>& request) {
    auto* session = Session::get();
    int code = 0;
    appLog(LogType::detail, "createDefaultSite call");
    const Ks::HString document = session->createDefaultSite(code, request);
    appLog(LogType::detail, "checking createDefaultSite call result");
    if (code >= 200 && code < 300 && !Session::getSiteUrlFromCreateJson(document).empty()) {
        appLog(LogType::detail, "createDefaultSite call was successful. Waiting for the hub...");
        return {session->hubStatus(false)};
    }
    appLog(LogType::detail, (code > 400 ? "createDefaultSite (create site error - servers down): "
                                        : "createDefaultSite (create site error): ") +
                                (document.empty() ? "<empty site json>" : std::to_string(code)));
    return {code > 400 ? Session::eServersDown : Session::eConfigurationFailed, true};
}

void QTHubWaitDialog::finish(HubStatus status) {
    timer_.stop();
    status_ = status;
    closeAllowed_ = true;
    accept();
}

QTHubWaitDialog::HubStatus QTHubWaitDialog::wait() {
    DialogScript::get()->runOverWindow(*this);
    timer_.stop();
    return status_;
}

void QTHubWaitDialog::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Escape)
        QDialog::keyPressEvent(event);
}

void QTHubWaitDialog::closeEvent(QCloseEvent* event) {
    event->setAccepted(closeAllowed_);
}

bool QTHubWaitDialog::eventFilter(QObject* object, QEvent* event) {
    const bool hasChanged = event->type() == QEvent::Resize || event->type() == QEvent::Move;
    if (hasChanged && background_ && object == parentWidget()) {
        background_->setGeometry(parentWidget()->rect());
        move(parentWidget()->mapToGlobal(parentWidget()->rect().center()) - rect().center());
    }
    return QDialog::eventFilter(object, event);
}

Session::HubStatus runHubWaitDialog(Session::HubStatus status) {
    return QTHubWaitDialog(Utility::UI::topLevelWidget(), false, true, status, {}).wait();
}

Session::HubStatus runHubWaitDialogWithSiteCheck(Session::HubStatus status,
                                                 const std::shared_ptr<Ks::NWReqInfo>& request) {
    return QTHubWaitDialog(Utility::UI::topLevelWidget(), true, true, status, request).wait();
}

namespace {

const Ks::TextCommandSubjectArea hubWaitArea("HubWait", "Text commands for HubWait workflows");

const Ks::TextCommandFunction waitCommand(
    "HubWait", "Wait", "Displays the HubWait dialog", {}, [](const Ks::TextCommandParameters&) {
        auto* session = Session::get();
        const auto before = session->hubStatus(true);
        const auto returned = runHubWaitDialog(Session::eConfigurationInProgress);
        return Ks::TextCommandResult(
            0, Ks::ToIString("HubStatus cached before: " + Session::toString(before) +
                             ", returned: " + Session::toString(returned) +
                             ", cached after: " + Session::toString(session->hubStatus(true))));
    });

}  // namespace
}  // namespace Ku
