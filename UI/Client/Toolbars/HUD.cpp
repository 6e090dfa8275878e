/*
 * Builds the floating panels and keeps them in step with the inputs of a command. `loadHUDs` fills
 * the displays of `HUDManager` from a file, and `showHUD` creates a `HUDFrame` with the toolbar,
 * the sliders and the fields. The frame is not changed in place: when inputs or fields are added
 * or removed, `refresh` replaces it with a new one at the same position. What has to outlast a
 * frame, such as the values of sliders, is therefore kept in `HUD`.
 */
#include "UI/Client/Toolbars/HUD.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Xml.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/ToolbarWidget.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QFormLayout>
#include <QtWidgets/QLabel>

namespace Ku {

// Stands outside the unnamed namespace because the header declares it for `HUD::frame_`.
class HUDFrame : public QFrame, private SessionEventSite {
public:
    /// If a design is given, the frame is visible only while this design is active.
    HUDFrame(QWidget* window, const AssetSession* design) : QFrame(window), design_(design) {
        window->installEventFilter(this);
        SessionEventSource::get()->subscribe(this);
    }
    /// Deletes the widgets before their inputs, to which a field sends its text when it loses the focus.
    ~HUDFrame() override { qDeleteAll(findChildren<QWidget*>(Qt::FindDirectChildrenOnly)); }

    void moveInsideWindow(QPoint place) {
        // The room is at least 0 because `std::clamp` requires that the upper limit isn't below
        // the lower one. A frame 400 wide in a window 300 wide would give -100, and is put at 0
        // instead.
        const QSize room = (parentWidget()->size() - size()).expandedTo({0, 0});
        move(std::clamp(place.x(), 0, room.width()), std::clamp(place.y(), 0, room.height()));
    }

    /// Deletes the frame later, since one of its own buttons may have called this.
    void retire() {
        // The object lives on until the event loop deletes it. If it still got session events,
        // `followDesign` could make it visible again next to its successor.
        SessionEventSource::get()->unsubscribe(this);
        hide();
        deleteLater();
    }
    void followDesign() { setVisible(!design_ || design_ == SessionMgr::get()->activeAssetSession()); }

    // Members are destroyed before `QWidget` deletes its children, which is why the destructor
    // deletes the widgets itself.
    std::vector<InputField> fields;

private:
    void sessionActivateForAsset(SessionEvent&) override { followDesign(); }
    void sessionDeactivateForAsset(SessionEvent&) override { followDesign(); }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Resize)
            moveInsideWindow(pos());
        // The window still has to handle its own resizing.
        return false;
    }
    void mousePressEvent(QMouseEvent* event) override { grip_ = event->pos(); }
    // Keeps the pressed point under the mouse. If the frame was pressed at x = 10 and the mouse is
    // now at 14 in the frame, the frame moves by 4, and the mouse is at 10 again.
    void mouseMoveEvent(QMouseEvent* event) override { moveInsideWindow(pos() + event->pos() - grip_); }
    // A frame near the edge may grow beyond it when its content changes.
    void resizeEvent(QResizeEvent*) override { moveInsideWindow(pos()); }

    const AssetSession* const design_;
    QPoint grip_;
};

namespace {

QLabel* plainLabel(const Ks::IString& text) {
    auto* label = new QLabel(Ks::toQString(text));
    // By default, a label guesses whether its text is rich text. Names with markup characters are
    // shown as they are.
    label->setTextFormat(Qt::PlainText);
    return label;
}

ToolbarSlider readSlider(const Ks::XMLNode& node) {
    const auto number = [&node](const char* name) { return Ks::toQString(node[name].value()).toDouble(); };
    std::vector<double> values;
    for (const QString& word : Ks::toQString(node["values"].value()).split(' ', Qt::SkipEmptyParts))
        values.push_back(word.toDouble());
    // The values may stand in the file in any order: "5 1 2" becomes 1, 2, 5. If there are values,
    // `min` and `max` are not read.
    std::ranges::sort(values);
    const int handles = int(number("handles"));
    ToolbarSlider slider;
    slider.key = Ks::ToIString(node["key"].value());
    slider.range = values.empty() ? SliderRange::between(number("min"), number("max"), handles)
                                  : SliderRange::of(values, handles);
    slider.range.wholeNumbers = node["type"].value() == "int";
    slider.appearance.trackWidth = 160;
    return slider;
}

}  // namespace

void ToolbarSlider::value(int handle, double value) {
    // The handle moves to the nearest value that the range permits. A handle that doesn't exist,
    // also a negative one, makes `at` throw `std::out_of_range`.
    range.handles.at(std::size_t(handle)) = range.nearest(handle, value);
    if (widget_)
        widget_->show(range, appearance);
}

// The pointer stays valid when further sliders are added, since `sliders_` is a list.
ToolbarSlider* HUD::item(const Ks::IString& key) {
    const auto found = std::ranges::find(sliders_, key, &ToolbarSlider::key);
    return found != sliders_.end() ? &*found : nullptr;
}

bool HUD::addItemOnDynamicControls(const Ks::HString& group, CommandInputBase* input,
                                   const Ks::IString& label, int width) {
    const auto found = dynamicControls_.find(group);
    if (found == dynamicControls_.end())
        return false;
    found->second.push_back({input, label, width});
    refresh();
    return true;
}

void HUD::clearAllDynamicControls() {
    // The groups themselves stay, since `addItemOnDynamicControls` accepts just the ids that are
    // in the map.
    for (auto& [group, controls] : dynamicControls_)
        controls.clear();
    refresh();
}

QWidget* HUD::widget() const {
    return frame_;
}

void HUD::refresh() {
    // The position is read before `show` runs, which starts by giving up the old frame.
    if (frame_)
        show(frame_->mapToGlobal(QPoint()));
}

void HUD::hide() {
    if (!frame_)
        return;
    frame_->retire();
    // Cleared at once, although the frame is deleted later, so that `widget` no longer returns it.
    frame_ = nullptr;
}

void HUD::show(QPoint position) {
    hide();
    const WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow();
    if (!window)
        return;
    // Without a command the frame belongs to no design and stays visible when the active design
    // changes.
    const CommandBase* const command = inputs_ ? inputs_->command() : nullptr;
    auto* frame = new HUDFrame(window->mainWindow1(), command ? command->assetSession() : nullptr);
    // Set before the rows are made, because `addField` stores its fields in `frame_`.
    frame_ = frame;
    frame->setObjectName("floatingToolbar");
    frame->setAccessibleName(Ks::toQString(toolbar_->title));
    auto* form = new QFormLayout(frame);
    form->setContentsMargins(8, 6, 8, 8);
    form->setSizeConstraint(QLayout::SetFixedSize);
    QLabel* const title = plainLabel(toolbar_->title);
    title->setObjectName("hudTitle");
    title->setCursor(Qt::SizeAllCursor);
    form->addRow(title);
    if (!toolbar_->items().empty())
        form->addRow(new ToolbarWidget(toolbar_, ToolbarWidget::smallIcons, frame));
    for (ToolbarSlider& slider : sliders_)
        addSlider(slider, form);
    for (const auto& [group, controls] : dynamicControls_) {
        for (const DynamicControl& control : controls) {
            if (QWidget* const field = addField(control.input.get(), control.label, form))
                field->setFixedWidth(control.width);
        }
    }
    // The size has to be final here, since `moveInsideWindow` computes the room from it.
    frame->adjustSize();
    frame->moveInsideWindow(frame->parentWidget()->mapFromGlobal(position));
    // Makes the frame visible, unless its command belongs to a design that isn't active.
    frame->followDesign();
    frame->raise();
}

void HUD::addSlider(ToolbarSlider& slider, QFormLayout* form) {
    // An input with the slider's key takes its row. The slider's own range is left untouched and
    // is shown again once the inputs are removed.
    if (inputs_ && addField(inputs_->find(slider.key), slider.key, form))
        return;
    slider.widget_ = new Slider;
    slider.widget_->setObjectName(Ks::toQString(slider.key));
    slider.widget_->setAccessibleName(Ks::toQString(slider.key));
    slider.widget_->show(slider.range, slider.appearance);
    // The reference to the slider remains valid because elements of a list don't move. The value
    // goes back through `ToolbarSlider::value`, so the widget shows the rounded position.
    QObject::connect(slider.widget_, &Slider::moved, slider.widget_,
                     [&slider](int handle, double value) { slider.value(handle, value); });
    form->addRow(plainLabel(slider.key), slider.widget_);
}

QWidget* HUD::addField(CommandInputBase* input, const Ks::IString& label, QFormLayout* form) {
    // A null input gives an empty field, and the result is null. `addSlider` then makes an
    // ordinary slider, and `show` leaves the row out.
    const InputField field = input ? CommandInputBaseUI::of(input)->inputControl() : InputField();
    if (field.widget) {
        form->addRow(plainLabel(label), field.widget);
        frame_->fields.push_back(field);
        field.follow();
    }
    return field.widget;
}

void HUD::follow(const CommandInputBase* input) const {
    if (!frame_)
        return;
    // Goes on after a match, since an input may have several fields, for example one in place of a
    // slider and one in a group.
    for (const InputField& field : frame_->fields) {
        if (field.input.get() == input)
            field.follow();
    }
}

HUDManager* HUDManager::get() {
    static auto* instance = new HUDManager;
    return instance;
}

HUD* HUDManager::hudById(const Ks::HString& id) {
    const auto found = displays_.find(id);
    return found != displays_.end() ? &found->second : nullptr;
}

void HUDManager::showHUD(const Ks::HString& id, int x, int y) {
    if (HUD* const display = hudById(id))
        display->show({x, y});
}

void HUDManager::hideHUD(const Ks::HString& id) {
    if (HUD* const display = hudById(id))
        display->hide();
}

void HUDManager::associateInputs(const Ks::HString& id, CommandInputSet* inputs) {
    HUD* const display = hudById(id);
    if (!display)
        return;
    // Ends the listening to the former inputs. `inputs` must not be null, but the former ones may
    // be.
    removeInputs(id, display->inputs_.get());
    display->inputs_ = inputs;
    // `display` is both the key of the listener and captured in it. Its address is stable because
    // the displays are nodes of a `std::map`.
    inputs->addListener(display, [display](const CommandInputBase* input) { display->follow(input); });
    display->refresh();
}

void HUDManager::removeInputs(const Ks::HString& id, CommandInputSet* inputs) {
    HUD* const display = hudById(id);
    // Inputs that have been replaced are ignored. If command B has taken over the display, a late
    // call for command A doesn't remove B's inputs.
    if (!display || !inputs || display->inputs_.get() != inputs)
        return;
    inputs->removeListener(display);
    display->inputs_ = nullptr;
    display->refresh();
}

Ks::Status HUDPersister::loadHUDs(const Ks::IString& path) {
    // The file is read twice: first for the ordinary toolbars, then for the elements that belong
    // to displays.
    Ks::Status status = ToolbarPersister::loadToolbars(path);
    Ks::XMLDocument document;
    if (status.isError() || !document.load(Ks::toPath(path), status))
        return status;
    for (const Ks::XMLNode& node : document.root().getChildren("Toolbar")) {
        const Ks::HString id = node["id"].value();
        const auto [entry, isNew] =
            HUDManager::get()->displays_.try_emplace(id, ToolbarManager::get()->add(id));
        // A display that already exists keeps its sliders and groups, so loading a file again
        // doesn't double them.
        if (!isNew)
            continue;
        for (const Ks::XMLNode& slider : node.getChildren("Slider"))
            entry->second.sliders_.push_back(readSlider(slider));
        for (const Ks::XMLNode& group : node.getChildren("DynamicControls"))
            entry->second.dynamicControls_.try_emplace(group["id"].value());
    }
    return status;
}

}  // namespace Ku
