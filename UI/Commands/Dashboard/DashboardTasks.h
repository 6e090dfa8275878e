#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Task.h"

#include <QtCore/QPointer>

namespace Ku {
class QTCoachMarkContainer;
}

/// Tasks for the data panel's page. Those that answer its messages run after the page's call has returned,
/// since they show a dialog.
namespace Ku::Commands {

/// The id of a notice from the page is this prefix and the notice's JSON. When the user clicks the notice,
/// its title and description are read from the id and shown in a message box.
inline constexpr std::wstring_view pageNoticePrefix = L"wideCopy:";

/// Shows a warning with an OK button. `text` is plain text.
void showPageWarning(const Ks::IString& title, const Ks::IString& text);

/// Runs once with the JSON object of a message. Does nothing if the JSON is no object.
class PageMessageTask : public Ks::Task {
public:
    explicit PageMessageTask(const Ks::JSONNode& json) : json_(json) {}

protected:
    virtual void run(const Ks::JSONNode& json) = 0;

private:
    bool onExecute() final;
    const Ks::JSONNode json_;
};

/// Asks the user a question that the page has sent, and sends the answer back to the page. The answer's event
/// is called "deleteDesign", whatever the question is.
class CreateQuestionTask : public PageMessageTask {
    KS_INTERFACE("Ku::Commands::CreateQuestionTask", CreateQuestionTask, Ks::Task)
public:
    using PageMessageTask::PageMessageTask;
    void run(const Ks::JSONNode& json) override;
};

class CreateWarningTask : public PageMessageTask {
    KS_INTERFACE("Ku::Commands::CreateWarningTask", CreateWarningTask, Ks::Task)
public:
    using PageMessageTask::PageMessageTask;
    void run(const Ks::JSONNode& json) override;
};

/// Asks the user to confirm that he leaves or archives a project, and sends the answer to the page as
/// "confirmationAnswer". If he agrees, also removes the project's files from the cache.
class ProjectConfirmationTask : public PageMessageTask {
    KS_INTERFACE("Ku::Commands::ProjectConfirmationTask", ProjectConfirmationTask, Ks::Task)
public:
    using PageMessageTask::PageMessageTask;
    void run(const Ks::JSONNode& json) override;
};

class DocumentFullyOpenedTask : public PageMessageTask {
    KS_INTERFACE("DocumentFullyOpenedTask", DocumentFullyOpenedTask, Ks::Task)
public:
    using PageMessageTask::PageMessageTask;
    void run(const Ks::JSONNode& json) override;
};

class CoachMarkTask : public Ks::Task {
    KS_INTERFACE("CoachMarkTask", CoachMarkTask, Ks::Task)
public:
    explicit CoachMarkTask(QTCoachMarkContainer* container);
    ~CoachMarkTask() override;

private:
    bool onExecute() override;
    const QPointer<QTCoachMarkContainer> container_;
};

}  // namespace Ku::Commands
