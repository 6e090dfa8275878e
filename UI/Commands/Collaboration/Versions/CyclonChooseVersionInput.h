#pragma once

#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Commands/Collaboration/Versions/QTChooseVersionCell.h"

#include <QtCore/QPointer>

namespace Ku::Commands {

/// Lists the versions of a referenced design, so that the user can choose one. The list is loaded page by
/// page. The input's value is the number of the chosen version.
class CyclonChooseVersionInput : public CommandInput<Ks::IString>,
                                 private IWidgetCommandInputQtWidgetFactory,
                                 private QtWidgetsListViewDatasource {
public:
    static CyclonChooseVersionInput* make(CommandInputSet* set, std::uint8_t id, Info* info) {
        return new CyclonChooseVersionInput(set, id, info);
    }
    ~CyclonChooseVersionInput() override;

    /// Null when no component is selected. Call `updateVersionsData` afterwards.
    void setXrefDocFacade(std::shared_ptr<Ks::Comp::XRefDocFacade> facade);
    const std::shared_ptr<Ks::Comp::XRefDocFacade>& xrefDocFacade() const { return facade_; }
    /// Loads the list again, beginning with the first page.
    void updateVersionsData(bool milestonesOnly);
    /// Loads the part of the list again that was loaded before, to show versions that were added or renamed.
    void refresh();

    /// Whether a version is selected that differs from the current one.
    bool hasSelectedValidVersion() const {
        return selectedVersion_ >= 0 && selectedVersion_ != currentVersion_;
    }
    void confirmSelectedVersion(Ks::Status& status) const;

    Ks::IString valueText() const override { return value(); }
    /// Loads pages until the list contains the version.
    bool valueFromText(const Ks::IString& text) override;

private:
    static constexpr int pageSize = 10;

    CyclonChooseVersionInput(CommandInputSet* set, std::uint8_t id, Info* info);

    QWidget* onMakeQtWidget(const CommandInputBase& input) override;
    int numberOfRows() const override { return int(items_.size()) + hasNext_; }
    int heightForRow(int row) const override;
    QtWidgetsListViewCell* cellForRow(int row, QtWidgetsListView& list) override;
    void didSelectRow(int row) override;

    void clear();
    void downloadItems() { downloadItems(offset_, pageSize); }
    void downloadItems(int offset, int count);
    void processItems(const Ks::Status& status, const Ks::Comp::XRefDocFacade::Page& page);
    void requestThumbnail(const Ks::HString& versionUrn);
    void reloadData();
    /// Returns the first row with this version, or -1.
    int indexOf(int versionNumber) const;

    std::shared_ptr<Ks::Comp::XRefDocFacade> facade_;
    QPointer<QtWidgetsListView> listView_;
    std::vector<VersionRecord> items_;
    /// The keys are version URNs. The picture is null while it is being loaded, and if there is none.
    std::map<Ks::HString, QImage> thumbnails_;
    /// The page that is being loaded. Answers with other pages are ignored.
    std::shared_ptr<Ks::Comp::XRefDocFacade::Page> currentTask_;
    Ks::IString failure_;
    int offset_ = 0;
    bool hasNext_ = false;
    bool milestonesOnly_ = false;
    /// -1 if no version is selected.
    int selectedVersion_ = -1;
    /// -1 if it is unknown. Also -1 for a file of another program, since the user can choose its current
    /// version to convert it again.
    int currentVersion_ = -1;
};

}  // namespace Ku::Commands
