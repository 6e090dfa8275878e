#include "UI/Commands/Collaboration/Sharing/ShareSheets.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

IShareSheetsHandler* IShareSheetsHandler::instance_ = nullptr;

namespace {

using Handler = IShareSheetsHandler;

constexpr char targetArgument[] = "ShareSheetsInfo";

/// In the order of `IShareSheetsHandler::Target`.
std::array<Info, 6>& targets() {
    const auto target = [](const char* key, const char* name) {
        return Info(Ks::ToIString(key), localizedString(key, name));
    };
    static std::array all{target("ShareSheetsImageToAirDrop", "To AirDrop"),
                          target("ShareSheetsImageToEmail", "To Email"),
                          target("ShareSheetsImageToFlicker", "To Flickr"),
                          target("ShareSheetsImageToIPhoto", "To iPhoto"),
                          target("ShareSheetsImageToMessages", "To Messages"),
                          target("ShareSheetsImageToTwitter", "To Twitter")};
    return all;
}

Handler::Target numberOf(const Info& target) {
    return Handler::Target(std::distance<const Info*>(targets().data(), &target));
}

void shareScreenshot(const CommandContext& context) {
    GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas();
    const auto target = std::ranges::find(targets(), context.argumentAsString(targetArgument), &Info::key);
    const Ks::TemporaryFile picture("png");
    if (Handler::get() && canvas && target != targets().end() &&
        canvas->saveAsImage(Ks::ToIString(picture.path())))
        Handler::get()->shareImage(numberOf(*target), Ks::ToIString(picture.path()));
}

/// The command's list shows the targets that the handler supports when the list is created.
class ShareSheetsCmdDef : public SimpleCommand, private IListControlHandler {
public:
    ShareSheetsCmdDef()
        : SimpleCommand({.id = "ShareSheetsCommand",
                         .name = localizedString("ShareSheetsCommand", "Share Screenshot"),
                         .tooltip = {{}, localizedString("ShareSheetsCommandDesc", "Share Screenshot")},
                         .undisturbing = true,
                         .visible =
                             [](const CommandContext& context) {
                                 return Handler::get() && Handler::get()->onIsVisible(context);
                             },
                         .applies =
                             [](const CommandContext& context) {
                                 return Handler::get() && Handler::get()->onIsApplicable(context);
                             },
                         .run = shareScreenshot}) {}
    ~ShareSheetsCmdDef() override {
        if (list_)
            list_->destroy();
    }

private:
    InputControl* onInputControl() override {
        if (!Handler::get())
            return nullptr;
        if (list_)
            return list_;
        std::vector<Info*> items;
        for (Info& target : targets()) {
            if (Handler::get()->canShareImage(numberOf(target)))
                items.push_back(&target);
        }
        list_ = ListControl::make(info(), this);
        list_->onlyOpens(true);
        list_->items(items);
        return list_;
    }

    void onListSelectionChanged(Info* target) override {
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(targetArgument, target->key());
        executeCommand(context);
    }

    ListControl* list_ = nullptr;
};

}  // namespace

KU_ADDIN_MEMBER(ShareSheetsCmdDef);

}  // namespace Ku::Commands
