#include "UI/Client/Layout/Area.h"

#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

namespace Ku {

Area::~Area() = default;

std::unique_ptr<Area> Area::copy() const {
    auto twin = std::make_unique<Area>(name_, contents_);
    twin->parameters_ = parameters_;
    twin->visible_ = visible_;
    twin->collapsed_ = collapsed_;
    twin->placement_ = placement_;
    twin->size_ = size_;
    for (const auto& child : children_)
        twin->insertChild(-1, child->copy());
    return twin;
}

std::vector<Area*> Area::children() const {
    std::vector<Area*> list;
    for (const auto& child : children_)
        list.push_back(child.get());
    return list;
}

Area* Area::childByName(const Ks::UniqueString* name, bool recursive) const {
    for (const auto& child : children_) {
        if (child->name_ == name)
            return child.get();
    }
    for (const auto& child : children_) {
        if (Area* found = recursive ? child->childByName(name, true) : nullptr)
            return found;
    }
    return nullptr;
}

Area* Area::insertChild(int position, std::unique_ptr<Area> child) {
    const int count = int(children_.size());
    child->parent_ = this;
    const auto place = children_.begin() + (position < 0 || position > count ? count : position);
    Area* const added = children_.insert(place, std::move(child))->get();
    changed(this);
    return added;
}

std::unique_ptr<Area> Area::removeChild(Area* child) {
    const auto found = std::find_if(children_.begin(), children_.end(),
                                    [child](const auto& own) { return own.get() == child; });
    if (found == children_.end())
        return nullptr;
    std::unique_ptr<Area> removed = std::move(*found);
    children_.erase(found);
    removed->parent_ = nullptr;
    changed(this);
    return removed;
}

Ks::IString Area::parameter(const Ks::IString& name) const {
    const auto found = parameters_.find(name);
    return found != parameters_.end() ? found->second : Ks::IString();
}

void Area::setVisible(bool value) {
    if (std::exchange(visible_, value) != value)
        changed(this);
}

void Area::placement(EPlacement placement) {
    if (std::exchange(placement_, placement) != placement)
        changed(this);
}

void Area::collapsed(bool value) {
    if (std::exchange(collapsed_, value) != value)
        changed(this);
}

bool Area::floating() const {
    const auto* panel = qobject_cast<const QDockWidget*>(widget_.data());
    return panel ? panel->isFloating() : placement_ == floatingPlacement;
}

void Area::floating(bool value) {
    if (auto* panel = qobject_cast<QDockWidget*>(widget_.data()))
        panel->setFloating(value);
}

QSize Area::size() const {
    return widget_ && widget_->isVisible() && !collapsed_ ? widget_->size() : size_;
}

void Area::setSize(QSize size) {
    if (std::exchange(size_, size) != size)
        changed(this);
}

QRect Area::rect() const {
    return widget_ ? QRect(widget_->mapTo(widget_->window(), QPoint()), widget_->size())
                   : QRect(QPoint(), size_);
}

QPoint Area::globalPos() const {
    return widget_ ? widget_->mapToGlobal(QPoint()) : QPoint();
}

int Area::workspaceIndex() const {
    const Area* root = this;
    while (root->parent_)
        root = root->parent_;
    const auto* layout = dynamic_cast<const Layout*>(root);
    return layout && layout->arrangement()
               ? layout->arrangement()->arrangementManager()->workspaceWindow()->index()
               : -1;
}

void Area::update() {
    changed(this);
}

void Area::changed(Area* area) {
    if (parent_)
        parent_->changed(area);
    else if (widget_ && area == this)
        widget_->setVisible(visible_);
}

}  // namespace Ku
