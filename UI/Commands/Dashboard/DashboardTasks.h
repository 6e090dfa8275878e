#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Task.h"

#include <QtCore/QPointer>

namespace Ku {
class QTCoachMarkContainer;
}

/// What the data panel's page asks for that must not happen inside its call, since it shows a dialog.
namespace Ku::Commands {

/// Begins the id of a notice that the page has posted; its JSON follows.
inline constexpr std::wstring_view pageNoticePrefix = L"wideCopy:";

/// The texts are plain, whatever names the page has put into them.
void showPageWarning(const Ks::IString& title, const Ks::IString& text);

/// Does its work once, with the JSON object of a message. Anything else is ignored.
class PageMessageTask : public Ks::Task {
public:
    explicit PageMessageTask(const Ks::JSONNode& json) : json_(json) {}

protected:
    virtual void run(const Ks::JSONNode& json) = 0;

private:
    bool onExecute() final;
    const Ks::JSONNode json_;
};

/// Asks yes or no, and answers with "deleteDesign".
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

/// Asks before a project is left or archived, and answers with "confirmationAnswer".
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
