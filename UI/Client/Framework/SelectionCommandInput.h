#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Client/Framework/InputEvents.h"

namespace Ku {

/// The selected objects that the command can use. The user selects them in the browser or on the canvas, even
/// before the command starts.
class SelectionCommandInput : public CommandInputBase,
                              private Ks::SelectionSetEventSite,
                              private MouseEventSite {
    KS_INTERFACE("Ku::SelectionCommandInput", SelectionCommandInput, CommandInputBase)
public:
    /// Returns the selection to use for a picked object, for example its component. Returns null when the
    /// input can't use it.
    using Filter = std::function<Ks::StrongRef<Ks::Selection>(Ks::Selection*)>;
    static SelectionCommandInput* make(CommandInputSet* set, std::uint8_t id, Info* info);

    void requiredFilter(Filter filter) { filter_ = std::move(filter); }
    void requiredMinimumQuantity(std::size_t least) { least_ = least; }
    /// Each object once, in the order of picking.
    std::vector<Ks::StrongRef<Ks::Selection>> selections() const;
    void clear();

    /// The objects' paths, with blanks between them.
    Ks::IString valueText() const override;
    bool valueFromText(const Ks::IString& text) override;

private:
    SelectionCommandInput(CommandInputSet* set, std::uint8_t id, Info* info);
    /// The selection of the design; null when there is no design.
    Ks::SelectionSet* selectionSet() const;
    Ks::StrongRef<Ks::Selection> filtered(Ks::Selection* picked) const;
    bool onValidate() const override { return selections().size() >= least_; }
    void selectionSetChanged(Ks::SelectionSetEvent& event) override;
    void mouseDown(MouseEvent& event) override { clicking_ = event.button() == Qt::LeftButton; }
    void mouseDrag(MouseEvent&) override { clicking_ = false; }
    void mouseUp(MouseEvent& event) override;

    Filter filter_;
    std::size_t least_ = 0;
    bool clicking_ = false;
};

}  // namespace Ku
