#include "UI/Commands/Collaboration/Versions/CyclonChooseVersionInput.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

namespace {

using Ks::CloudBrowser::Browser;
using Ks::Comp::XRefDocFacade;

/// The address of the local service, unless the application's options name another one.
Ks::HString viewingServiceAddress() {
    const bool isProduction = !Ks::OS::platformGetEnvironmentVariable("ENABLE_HUB_PROD").empty() ||
                              Ks::ApplicationOptions::tryGet(L"serverType") == L"production";
    const Ks::IString address =
        Ks::ApplicationOptions::tryGet(isProduction ? L"viewingServiceUrl" : L"viewingServiceStagingUrl");
    return address.empty() ? Ks::ServiceServer::get()->address() : Ks::ToHString(address);
}

}  // namespace

CyclonChooseVersionInput::CyclonChooseVersionInput(CommandInputSet* set, std::uint8_t id, Info* info)
    : CommandInput(set, id, info) {
    static Info widgetInfo{L"VeltraVersionsList", localizedString("VeltraVersionsList", "Versions")};
    CommandInputUI& looks = WidgetCommandInput::make(set, 0, &widgetInfo, this)->ui();
    looks.spanNameValue = looks.resizable = true;
}

CyclonChooseVersionInput::~CyclonChooseVersionInput() {
    if (listView_)
        listView_->datasource(nullptr);
}

QWidget* CyclonChooseVersionInput::onMakeQtWidget(const CommandInputBase&) {
    if (!listView_) {
        listView_ = new QtWidgetsListView;
        listView_->setMinimumHeight(4 * QTChooseVersionCell::rowHeight);
        listView_->datasource(this);
        reloadData();
    }
    return listView_;
}

void CyclonChooseVersionInput::setXrefDocFacade(std::shared_ptr<XRefDocFacade> facade) {
    facade_ = std::move(facade);
    currentVersion_ = facade_ && !facade_->isUpdatedAnyway() ? facade_->getxRefDocCurrentVersion() : -1;
    selectedVersion_ = currentVersion_;
    value({}, false);
    updated();
}

void CyclonChooseVersionInput::confirmSelectedVersion(Ks::Status& status) const {
    if (facade_ && hasSelectedValidVersion())
        facade_->changeToVersion(selectedVersion_, status);
}

// ---- pages

void CyclonChooseVersionInput::updateVersionsData(bool milestonesOnly) {
    milestonesOnly_ = milestonesOnly;
    clear();
    currentTask_.reset();
    downloadItems();
}

void CyclonChooseVersionInput::clear() {
    items_.clear();
    offset_ = 0;
    hasNext_ = false;
}

void CyclonChooseVersionInput::refresh() {
    if (items_.empty())
        return updateVersionsData(milestonesOnly_);
    // If the list was complete, loads one more page, so that the list stays complete after new versions were
    // added.
    downloadItems(0, hasNext_ ? offset_ : offset_ + pageSize);
}

void CyclonChooseVersionInput::downloadItems(int offset, int count) {
    failure_.clear();
    if (facade_) {
        const auto page = currentTask_ = std::make_shared<XRefDocFacade::Page>();
        Browser::get()->laterOnline(
            "versions",
            [facade = facade_, milestonesOnly = milestonesOnly_, offset, count, page] {
                return facade->getxRefDocVersionsData(milestonesOnly, count, offset, *page);
            },
            [input = Ks::PassiveRef<CyclonChooseVersionInput>(this), offset, page](const Ks::Status& status) {
                if (!input || input->currentTask_ != page)
                    return;
                if (offset == 0 && status.isOk())
                    input->clear();
                input->processItems(status, *page);
            });
    }
    reloadData();
}

void CyclonChooseVersionInput::processItems(const Ks::Status& status, const XRefDocFacade::Page& page) {
    currentTask_.reset();
    // After a failure, the row that loads more versions stays, so that the user can try again.
    if (status.isError()) {
        failure_ = status.toString();
        return reloadData();
    }
    // If there are new versions, this page begins with some that are listed already. Those are skipped.
    const int oldest = items_.empty() ? std::numeric_limits<int>::max() : items_.back().versionNumber;
    std::ranges::copy_if(page.records, std::back_inserter(items_),
                         [oldest](const VersionRecord& record) { return record.versionNumber < oldest; });
    offset_ = page.offset;
    hasNext_ = page.hasNext;
    reloadData();
}

void CyclonChooseVersionInput::reloadData() {
    if (!listView_)
        return;
    listView_->reloadData();
    listView_->selectRow(indexOf(selectedVersion_));
    if (!facade_)
        listView_->showMessage(
            localizedQString("lclzNoComponentChosenInChooseVersionDialog", "No component chosen"));
    else if (!items_.empty())
        listView_->hideLoading();
    else if (currentTask_)
        listView_->showLoading();
    else if (!failure_.empty())
        listView_->showMessage(Ks::toQString(failure_));
    else
        listView_->showMessage(Ks::toQString(worded("lclzNoMilestoneVersionsInChooseVersionDialog",
                                                    "No milestones available", "No versions available")));
}

// ---- rows

int CyclonChooseVersionInput::indexOf(int versionNumber) const {
    const auto found = std::ranges::find(items_, versionNumber, &VersionRecord::versionNumber);
    return found == items_.end() ? -1 : int(found - items_.begin());
}

int CyclonChooseVersionInput::heightForRow(int row) const {
    return row < int(items_.size()) ? QTChooseVersionCell::rowHeight : QTChooseVersionLoadMoreCell::rowHeight;
}

template <class Cell>
static Cell* cellOfKind(QtWidgetsListView& list) {
    auto* const used = list.dequeueReusableCell(Cell::identifier);
    return used ? static_cast<Cell*>(used) : new Cell;
}

QtWidgetsListViewCell* CyclonChooseVersionInput::cellForRow(int row, QtWidgetsListView& list) {
    if (row == int(items_.size())) {
        auto* const more = cellOfKind<QTChooseVersionLoadMoreCell>(list);
        more->setLoading(currentTask_ != nullptr);
        more->setToolTip(failure_.empty() ? QString() : "<qt>" + Ks::toQString(failure_).toHtmlEscaped());
        return more;
    }
    const VersionRecord& record = items_[std::size_t(row)];
    const auto [thumbnail, isNew] = thumbnails_.try_emplace(record.versionUrn);
    if (isNew)
        requestThumbnail(record.versionUrn);
    auto* const cell = cellOfKind<QTChooseVersionCell>(list);
    cell->setItem(record, thumbnail->second);
    return cell;
}

void CyclonChooseVersionInput::requestThumbnail(const Ks::HString& versionUrn) {
    Ks::HTTPRequest request;
    request.setURL(viewingServiceAddress() + "/viewingservice/v1/thumbnails/" +
                   Ks::Base64::encodeURLSafeBase64(versionUrn) + "?type=small");
    request.setHeader("x-vrh-acm-namespace", Browser::get()->currentHubId());
    request.setHeader("x-vrh-acm-check-groups", "true");
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setCallback([input = Ks::PassiveRef<CyclonChooseVersionInput>(this),
                         versionUrn](const Ks::HTTPResponse& response) {
        if (!input)
            return;
        QImage& thumbnail = input->thumbnails_[versionUrn];
        thumbnail.loadFromData(QByteArray::fromStdString(response.getData()));
        for (int row = 0; input->listView_ && row < int(input->items_.size()); ++row) {
            auto* const cell = static_cast<QTChooseVersionCell*>(input->listView_->cellOf(row));
            if (cell && input->items_[std::size_t(row)].versionUrn == versionUrn)
                cell->thumbnailDidLoad(thumbnail);
        }
    });
    Ks::HTTPClient().queueRequest(std::move(request));
}

void CyclonChooseVersionInput::didSelectRow(int row) {
    if (row < int(items_.size())) {
        selectedVersion_ = items_[std::size_t(row)].versionNumber;
        change(std::to_wstring(selectedVersion_), CommandInputEvent::inDialog);
    } else if (!currentTask_) {
        downloadItems();
    }
}

bool CyclonChooseVersionInput::valueFromText(const Ks::IString& text) {
    const Ks::StrongRef<CyclonChooseVersionInput> alive(this);
    const int number = Ks::toQString(text).toInt();
    while (number > 0 && Ks::waitFor([this] { return !currentTask_; }, 30'000) && indexOf(number) < 0 &&
           hasNext_ && failure_.empty())
        downloadItems();
    const int row = indexOf(number);
    if (row < 0)
        return false;
    if (listView_)
        listView_->selectRow(row);
    didSelectRow(row);
    return true;
}

}  // namespace Ku::Commands
