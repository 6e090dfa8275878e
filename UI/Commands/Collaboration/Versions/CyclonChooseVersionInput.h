#pragma once

#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Commands/Collaboration/Versions/QTChooseVersionCell.h"

#include <QtCore/QPointer>

namespace Ku::Commands {

/// Lists the versions of a referenced design, a page at a time, for the user to choose one. Its value is the
/// number of the chosen version.
class CyclonChooseVersionInput : public CommandInput<Ks::IString>,
                                 private IWidgetCommandInputQtWidgetFactory,
                                 private QtWidgetsListViewDatasource {
public:
    static CyclonChooseVersionInput* make(CommandInputSet* set, std::uint8_t id, Info* info) {
        return new CyclonChooseVersionInput(set, id, info);
    }
    ~CyclonChooseVersionInput() override;

    /// Null: no component is chosen.
    void setXrefDocFacade(std::shared_ptr<Ks::Comp::XRefDocFacade> facade);
    const std::shared_ptr<Ks::Comp::XRefDocFacade>& xrefDocFacade() const { return facade_; }
    /// Lists anew, from the first page.
    void updateVersionsData(bool milestonesOnly);
    /// Lists what others have changed, as far as the user has come.
    void refresh();

    /// Whether one is chosen, and to take it would change something.
    bool hasSelectedValidVersion() const {
        return selectedVersion_ >= 0 && selectedVersion_ != currentVersion_;
    }
    void confirmSelectedVersion(Ks::Status& status) const;

    Ks::IString valueText() const override { return value(); }
    /// Fetches pages until the version is among them.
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
    /// Of the first row with this version; -1 without one.
    int indexOf(int versionNumber) const;

    std::shared_ptr<Ks::Comp::XRefDocFacade> facade_;
    QPointer<QtWidgetsListView> listView_;
    std::vector<VersionRecord> items_;
    /// By version; a null picture while it is on its way, or when there is none.
    std::map<Ks::HString, QImage> thumbnails_;
    /// The page that is being fetched. Answers for any other are dropped.
    std::shared_ptr<Ks::Comp::XRefDocFacade::Page> currentTask_;
    Ks::IString failure_;
    int offset_ = 0;
    bool hasNext_ = false;
    bool milestonesOnly_ = false;
    /// -1: none.
    int selectedVersion_ = -1;
    /// -1 also when any version may be chosen.
    int currentVersion_ = -1;
};

}  // namespace Ku::Commands
