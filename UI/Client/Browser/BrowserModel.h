#pragma once

#include "Platform/Data/Documents/Selection.h"

#include <QtCore/QAbstractItemModel>

namespace Ks {
class Asset;
}

namespace Ku {

/// The content of a design as a tree: components with their bodies, sketches, planes and joint origins in
/// folders. A branch is read when the user opens it, so that the tree of a large design appears at once.
class BrowserModel : public QAbstractItemModel {
    Q_OBJECT
public:
    enum Column { nameColumn, eyeColumn, columns };
    explicit BrowserModel(QObject* parent);
    ~BrowserModel() override;

    void asset(Ks::Asset* asset);
    Ks::Asset* asset() const { return asset_; }
    /// Forgets all rows after the design has changed. They are read again when they are needed.
    void refresh();

    /// The object in a row; an empty path for folders.
    Ks::ObjectPath path(const QModelIndex& index) const;
    QModelIndex index(const Ks::ObjectPath& path) const;
    /// The lineages of the designs whose states the row shows. Empty for a row that has no design of its own.
    std::vector<Ks::HString> lineages(const QModelIndex& index) const;
    /// A key that stays the same for an object when the tree is read again.
    QString key(const QModelIndex& index) const;
    /// Shows or hides the objects in these rows, and everything in folders, as one step. All get the
    /// visibility that is new for the first row.
    void toggleVisible(const QModelIndexList& rows);

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    /// Whether the rows below were read, as those of each open branch are.
    bool isRead(const QModelIndex& parent) const;
    int columnCount(const QModelIndex& = {}) const override { return columns; }
    bool hasChildren(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    /// Gives the selected objects this name, so the row must be the only one that is selected.
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    struct Node;
    Node* node(const QModelIndex& index) const;
    bool canChange(const Ks::Entity& object) const;
    bool hasEye(const Node& row) const;
    Ks::Asset* asset_ = nullptr;
    std::unique_ptr<Node> root_;
};

}  // namespace Ku
