/*
 * Presents one asset's design as a Qt tree of folders, components, objects and named views, with a
 * column of eyes that show or hide them. Nodes read their children when a view or a search first
 * needs them, and model indexes carry plain pointers to nodes, which hold until refresh() rebuilds
 * the tree inside a model reset. Text, icons and visibility are not stored but worked out from the
 * document whenever data() is asked. Visibility is changed in a transaction, names through the
 * rename command.
 */
#include "UI/Client/Browser/BrowserModel.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/RecordedObjects.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Transaction.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Scene/NamedViews.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"

#include <QtCore/QAbstractItemModel>
#include <QtGui/QFont>
#include <QtGui/QIcon>

namespace Ku {

namespace {

using Ks::DesignObject;
using Ks::ObjectPath;
using Ks::Comp::ComponentInstance;
using Ks::NameView::NamedView;
using Ks::NameView::NamedViews;

/// A kind of objects that has its own folder.
struct Kind {
    const Ks::UniqueString* type;
    // The untranslated name. text() translates it for display, while key() uses it as it stands,
    // so that keys don't change with the language.
    const char* folder;
    const char* icon;
};

// The order here is the order of the folders under a component. Nodes keep pointers to these
// entries, so the list must not change once it is built.
const std::vector<Kind>& kinds() {
    static const std::vector<Kind> kinds{
        {Ks::Comp::JointOrigin::interfaceId(), QT_TRANSLATE_NOOP("BrowserModel", "Joint Origins"), "axes"},
        {Ks::Geometry::WorkPlane::interfaceId(), QT_TRANSLATE_NOOP("BrowserModel", "Construction"), "plane"},
        {Ks::Geometry::Sketch::interfaceId(), QT_TRANSLATE_NOOP("BrowserModel", "Sketches"), "sketch"},
        {Ks::Geometry::Body::interfaceId(), QT_TRANSLATE_NOOP("BrowserModel", "Bodies"), "body"},
    };
    return kinds;
}

// Keeps the order of the component's children, and includes derived types. The component must not
// be null; callers check that first.
std::vector<DesignObject*> objects(const Ks::Comp::Component* component, const Kind& kind) {
    std::vector<DesignObject*> found;
    for (DesignObject* object : component->children<DesignObject>()) {
        if (object->isSameOrDerivedFrom(kind.type))
            found.push_back(object);
    }
    return found;
}

/// If the user has chosen a version for the component: " (v3)", or a milestone's name, such as " (Rev A)".
QString chosenVersion(Ks::Entity* object) {
    const auto* const instance = Ks::query<ComponentInstance>(object);
    const auto link = instance ? instance->linkInfo() : nullptr;
    if (!link || !Ks::EarlierVersions::isPinned(*link))
        return {};
    const Ks::HString urn = Ks::ToHString(link->versionUrn());
    // A version that the service can't find is replaced by a default one, so the text falls back
    // on the number taken from the URN.
    const Ks::HString milestone =
        Ks::LocalService::get()->version(urn).value_or(Ks::Store::Version()).milestone;
    return " (" +
           Ks::toQString(milestone.empty() ? "v" + std::to_string(Ks::Store::numberOfVersion(urn))
                                           : milestone) +
           ")";
}

bool isCut(const ObjectPath& path) {
    // Comparing leaves first spares the call of present() for entries of other objects. The whole
    // path decides, so that the same object isn't shown as cut where it appears inside another
    // instance.
    return std::ranges::any_of(SessionMgr::globalClipboard()->entries(), [&](const Clipboard::Entry& entry) {
        return entry.cut && entry.path.leaf() == path.leaf() && entry.path.present() == path;
    });
}

}  // namespace

// A row of the tree. Each node owns its children through pointers, so its address stays the same
// when siblings are added, which the model indexes rely on. The mutable members let const methods
// read children on demand.
struct BrowserModel::Node {
    Node* parent = nullptr;
    int row = 0;
    /// The path of the object, or of the component that a folder belongs to.
    ObjectPath path{};
    /// The folder's kind; null for objects.
    const Kind* folder = nullptr;
    const char* icon = "component";
    mutable std::vector<std::unique_ptr<Node>> children{};
    mutable bool isRead = false;
    /// The row that was last searched for and found.
    mutable std::ptrdiff_t found = 0;

    DesignObject* object() const { return folder ? nullptr : Ks::query<DesignObject>(path.leaf()); }
    /// The beginning of the paths of all objects inside the component. Empty for the design itself.
    ObjectPath inside() const {
        const auto* const instance = Ks::query<ComponentInstance>(path.leaf());
        // The top row's path holds the root instance, but paths of objects in the design leave it
        // out. A body directly in the design has the path {body}, one in the instance A has {A,
        // body}.
        return instance && instance->isRootComponentInstance() && path.size() == 1 ? ObjectPath() : path;
    }
    const Ks::Comp::Component* component() const {
        const auto* instance = Ks::query<ComponentInstance>(path.leaf());
        return instance ? instance->targetComponent() : nullptr;
    }
    /// The named views, which only the design itself lists, not its components.
    NamedViews* namedViews() const {
        // A folder directly under the design has an empty inside() as well, so folders are ruled
        // out first; otherwise they would list the views again.
        const bool isDesign = !folder && path.leaf() && inside().isEmpty();
        const auto* settings =
            isDesign ? Ks::CommonData::CommonDataAssetSettings::of(path.leaf()->asset()) : nullptr;
        return settings ? settings->namedViews() : nullptr;
    }
    bool hasChildren() const {
        // Once the children are read, they decide. Until then this is an estimate that reads
        // nothing: folders are only made for kinds that have objects, and a component counts as
        // having children if it has any design objects, even if none of them fits a folder.
        if (isRead)
            return !children.empty();
        if (folder || Ks::query<NamedViews>(path.leaf()))
            return true;
        const Ks::Comp::Component* const own = component();
        return (own && !own->children<DesignObject>().empty()) || namedViews();
    }
    void add(Node child) const {
        child.parent = const_cast<Node*>(this);
        // The row is the number of children so far, so nodes may only be appended; inserting or
        // removing one would leave the later rows wrong.
        child.row = int(children.size());
        children.push_back(std::make_unique<Node>(std::move(child)));
    }
    const std::vector<std::unique_ptr<Node>>& read() const {
        // Marks the node as read before filling it, so each node is filled once. Later changes in
        // the document don't show up here until refresh() discards the nodes.
        if (std::exchange(isRead, true))
            return children;
        const Ks::Comp::Component* const own = component();
        if (folder && own) {
            for (DesignObject* object : objects(own, *folder))
                add({.path = inside().child(object), .icon = folder->icon});
        } else if (own) {
            for (const Kind& kind : kinds()) {
                // A folder has the path of its component and differs from it only by its kind.
                // That is why path() returns nothing for folders and key() adds their name.
                if (!objects(own, kind).empty())
                    add({.path = path, .folder = &kind, .icon = "folder"});
            }
            for (ComponentInstance* instance : own->instances())
                add({.path = inside().child(instance)});
            if (NamedViews* const views = namedViews())
                add({.path = ObjectPath(views), .icon = "folder"});
        } else if (const auto* views = Ks::query<NamedViews>(path.leaf())) {
            for (NamedView* view : views->views())
                add({.path = path.child(view), .icon = view->isFixed() ? "home" : "camera"});
        }
        return children;
    }
    // Tells whether the target is this row or lies below it, by comparing the beginnings of the
    // paths. For the target {A, body}, the row {A} fits. A's folder of bodies fits too, as 1 + 1
    // entities make 2 and the kind matches, but the design's own folder doesn't, as 0 + 1 is not
    // 2.
    bool leadsTo(const ObjectPath& target) const {
        const ObjectPath begin = folder ? inside() : path;
        const auto& own = begin.entities();
        const auto& wanted = target.entities();
        if (own.size() > wanted.size() || !std::equal(own.begin(), own.end(), wanted.begin()))
            return false;
        return !folder ||
               (own.size() + 1 == wanted.size() && target.leaf()->isSameOrDerivedFrom(folder->type));
    }
    std::vector<DesignObject*> visibleObjects() const {
        // An object stands for itself and a folder for all of its objects. The result is empty for
        // rows that can't be shown or hidden, so check that before taking its first element.
        if (DesignObject* own = object())
            return {own};
        return folder && component() ? objects(component(), *folder) : std::vector<DesignObject*>();
    }
    bool isVisible() const {
        const auto all = visibleObjects();
        // One visible object is enough for a folder: with one of three bodies visible, its eye is
        // open, and the next click hides all three.
        return std::any_of(all.begin(), all.end(),
                           [](const DesignObject* object) { return object->isVisible(); });
    }
    /// Whether the object is visible in the canvas. If something that contains it is hidden, it is not.
    bool isShown() const {
        // A row without objects that can be hidden doesn't count as hidden; otherwise everything
        // below it would seem hidden as well.
        const bool isHidden = !visibleObjects().empty() && !isVisible();
        return !isHidden && (!parent || parent->isShown());
    }
    const Ks::Entity* named() const { return folder ? nullptr : Ks::RenameRequest::named(path.leaf()); }
    const ComponentInstance* instance() const {
        return folder ? nullptr : Ks::query<ComponentInstance>(path.leaf());
    }
    /// The state of the design that the row shows.
    Ks::DesignState state() const {
        return instance() ? Ks::DesignStates::get()->of(*instance()) : Ks::DesignState();
    }
    QString editableName() const { return named() ? Ks::toQString(named()->name()) : QString(); }
    QString text() const {
        if (folder)
            return clientText(folder->folder, folder->folder);
        // The top row shows the name of the document, not that of the root instance.
        if (inside().isEmpty() && path.leaf())
            return Ks::toQString(Ks::DesignStates::get()->shownName(*path.leaf()->asset()->document()));
        const auto* const own = component();
        const auto* const instance = Ks::query<ComponentInstance>(path.leaf());
        const Ks::IString name = instance      ? Ks::LinkUsers::shownName(*instance)
                                 : path.leaf() ? path.leaf()->name()
                                               : Ks::IString();
        // An instance without a name of its own shows the name of its component.
        return Ks::toQString(name.empty() && own ? own->name() : name) + chosenVersion(path.leaf());
    }
};

BrowserModel::BrowserModel(QObject* parent) : QAbstractItemModel(parent), root_(std::make_unique<Node>()) {
    // The root is never shown as a row. It counts as read from the start, so that read() leaves
    // alone the child that refresh() gives it.
    root_->isRead = true;
}

BrowserModel::~BrowserModel() = default;

void BrowserModel::asset(Ks::Asset* asset) {
    asset_ = asset;
    refresh();
}

void BrowserModel::refresh() {
    // Clearing the children frees every node that an index may point to, so it has to happen
    // between the two reset calls. Without an asset, or without a component structure in it, the
    // model stays empty.
    beginResetModel();
    root_->children.clear();
    const auto* const adapter =
        asset_ ? Ks::query<Ks::Comp::ComponentAssetAdapter>(asset_->adapter()) : nullptr;
    if (ComponentInstance* const top = adapter ? adapter->rootComponentInstance() : nullptr)
        root_->add({.path = ObjectPath(top), .icon = "design"});
    endResetModel();
}

BrowserModel::Node* BrowserModel::node(const QModelIndex& index) const {
    // An invalid index stands for the hidden root, as Qt uses it for the parent of the top row.
    return index.isValid() ? static_cast<Node*>(index.internalPointer()) : root_.get();
}

ObjectPath BrowserModel::path(const QModelIndex& index) const {
    const Node* const at = node(index);
    return at->folder ? ObjectPath() : at->path;
}

QModelIndex BrowserModel::index(const ObjectPath& path) const {
    if (root_->children.empty() || !path.leaf())
        return {};
    const Node* at = root_->children.front().get();
    // Goes down from the top row, reading children on the way, and takes the child that leads to
    // the path until a row has exactly that path.
    while (at && (at->folder || !(at->path == path))) {
        const auto& children = at->read();
        const auto leads = [&](const auto& child) { return child->leadsTo(path); };
        // Thousands of selected objects are mostly searched for in the order of their rows.
        const auto former = children.begin() + at->found;
        // Starts at the last hit and then wraps round: with 10 children and a hit at 4, it tries 4
        // to 9, then 0 to 3. The stored position stays in range because children don't change
        // after they are read.
        auto next = std::find_if(former, children.end(), leads);
        if (next == children.end()) {
            next = std::find_if(children.begin(), former, leads);
            // Here the first part has failed too, so no child leads there. A row without children
            // also ends up here, as both searches are empty.
            if (next == former)
                return {};
        }
        at->found = next - children.begin();
        at = next->get();
    }
    return at ? createIndex(at->row, 0, at) : QModelIndex();
}

std::vector<Ks::HString> BrowserModel::lineages(const QModelIndex& index) const {
    const ComponentInstance* const instance = node(index)->instance();
    return instance ? Ks::DesignStates::lineagesOf(*instance) : std::vector<Ks::HString>();
}

QString BrowserModel::key(const QModelIndex& index) const {
    // The path alone would give a folder the same key as its component.
    const Node* const at = node(index);
    return QString::fromStdString(at->path.toString()) + (at->folder ? at->folder->folder : "");
}

/// Objects of an inserted design can only be changed in its own tab, or while it is edited in place.
bool BrowserModel::canChange(const Ks::Entity& object) const {
    // Looking up the edited asset needs asset_ to be set. Rows with objects exist only under an
    // asset, so callers that start from such a row meet this.
    return object.asset() == asset_ || object.asset() == Ks::EIPMgr::get()->editingAsset(asset_->document());
}

bool BrowserModel::hasEye(const Node& row) const {
    const auto all = row.visibleObjects();
    // The first object answers for the whole row, since the objects of a folder come from one
    // component.
    return !all.empty() && canChange(*all.front());
}

void BrowserModel::toggleVisible(const QModelIndexList& rows) {
    const auto design = [](const Node* row) { return row->visibleObjects().front()->asset(); };
    std::vector<const Node*> chosen;
    for (const QModelIndex& index : rows) {
        // While a component is edited in place, rows of two designs can be selected, but a step belongs to
        // one of them.
        const Node* const row = node(index);
        // hasEye() has to come first: it rules out rows without objects, for which design() would
        // read the front of an empty list. The first row that passes sets the design, and rows of
        // other designs are skipped.
        if (hasEye(*row) && (chosen.empty() || design(row) == design(chosen.front())))
            chosen.push_back(row);
    }
    if (chosen.empty())
        return;
    if (CommandMgr* const commands = CommandMgr::find(SessionMgr::assetSession(asset_)))
        commands->finishSteps();
    // The first row decides for all. If it is visible and the second is hidden, both end up hidden
    // instead of swapping.
    const bool show = !chosen.front()->isVisible();
    Ks::TransactionScope step(design(chosen.front())->transactionMgr(),
                              show ? clientString("Show", "Show") : clientString("Hide", "Hide"));
    // The line states the new visibility instead of a toggle, so its meaning doesn't depend on
    // what was visible before. Object names are only added while recording, which saves that work
    // for large selections.
    Ks::IString line = show ? L"Transcripting.Show true" : L"Transcripting.Show false";
    for (const Node* const row : chosen) {
        for (DesignObject* object : row->visibleObjects()) {
            object->isVisible(show);
            if (Ks::TranscriptMgr::get()->recording())
                line += L" " + Ks::Strings::quote(Ks::RecordedObjects::toText(
                                   row->folder ? row->inside().child(object) : row->path));
        }
    }
    step.commit();
    CommandTranscript::write(line);
}

QModelIndex BrowserModel::index(int row, int column, const QModelIndex& parent) const {
    // Asking for a child reads the children of its parent. A row out of range gives an invalid
    // index.
    const auto& children = node(parent)->read();
    return row >= 0 && row < int(children.size()) ? createIndex(row, column, children[std::size_t(row)].get())
                                                  : QModelIndex();
}

QModelIndex BrowserModel::parent(const QModelIndex& index) const {
    Node* const up = node(index)->parent;
    // The parent of the top row is the hidden root, which Qt expects as an invalid index. Other
    // parents are given in column 0, the only one with children.
    return up && up != root_.get() ? createIndex(up->row, 0, up) : QModelIndex();
}

int BrowserModel::rowCount(const QModelIndex& parent) const {
    return parent.column() > 0 ? 0 : int(node(parent)->read().size());
}

// Lets callers find out whether a row was read without causing it, which rowCount() and index()
// would do.
bool BrowserModel::isRead(const QModelIndex& parent) const {
    return node(parent)->isRead;
}

bool BrowserModel::hasChildren(const QModelIndex& parent) const {
    // Doesn't read the children, so a view can draw its expanders for rows that were never opened.
    return parent.column() <= 0 && node(parent)->hasChildren();
}

QVariant BrowserModel::data(const QModelIndex& index, int role) const {
    const Node* const at = node(index);
    if (index.column() == eyeColumn) {
        const bool isVisible = at->isVisible();
        const auto disabled = [](const char* icon) {
            return Icons::named(icon).pixmap(QSize(16, 16), qApp->devicePixelRatio(), QIcon::Disabled);
        };
        if (!hasEye(*at)) {
            // A row that can't be changed here gets no icon as long as it is visible. If it is
            // hidden, a greyed eye and a tip tell why it is missing from the canvas.
            if (isVisible || at->visibleObjects().empty())
                return {};
            return role == Qt::DecorationRole ? disabled("eye-off")
                   : role == Qt::ToolTipRole
                       ? QVariant(clientText("HiddenInItsDesign", "Hidden in its own design"))
                       : QVariant();
        }
        // The object itself is on, but something above it is hidden. The greyed eye tells this
        // apart from an object that is switched off.
        if (role == Qt::DecorationRole && isVisible && !at->isShown())
            return disabled("eye");
        if (role == Qt::DecorationRole)
            return Icons::named(isVisible ? "eye" : "eye-off");
        if (role != Qt::ToolTipRole)
            return {};
        return isVisible && !at->isShown() ? clientText("HiddenWithOwner", "Hidden with what it belongs to")
               : isVisible                 ? clientText("Hide", "Hide")
                                           : clientText("Show", "Show");
    }
    if (role == Qt::DisplayRole)
        return at->text();
    if (role == Qt::ToolTipRole) {
        // The tip is HTML, so names are escaped: "A<B" would otherwise be read as the start of a
        // tag. The pre style keeps repeated spaces in names.
        const QString reason = Ks::toQString(at->state().reason()).toHtmlEscaped();
        return "<div style='white-space:pre'>" + at->text().toHtmlEscaped() + "</div>" +
               (reason.isEmpty() ? reason : "<div>" + reason + "</div>");
    }
    if (role == Qt::EditRole)
        return at->editableName();
    // Comes before the check for cut rows, so a row that is both edited and cut is bold, not
    // italic.
    if (role == Qt::FontRole && asset_ && Ks::EIPMgr::get()->isEdited(asset_->document(), at->path)) {
        QFont bold;
        bold.setBold(true);
        return bold;
    }
    if (role == Qt::ForegroundRole && !at->folder && isCut(at->path))
        return Theme::get()->color("quiet");
    if (role == Qt::FontRole && !at->folder && isCut(at->path)) {
        QFont italic;
        italic.setItalic(true);
        return italic;
    }
    if (role != Qt::DecorationRole)
        return {};
    // An icon for the state of the design takes precedence over the icon of the row.
    const Ks::HString mark = at->state().icon();
    return Icons::named(mark.empty() ? at->icon : mark);
}

bool BrowserModel::setData(const QModelIndex& index, const QVariant& value, int role) {
    const QString name = value.toString().trimmed();
    // An empty or unchanged name ends here, so that merely leaving the editor runs no command and
    // adds no step.
    if (role != Qt::EditRole || name.isEmpty() || name == node(index)->editableName())
        return false;
    // A script may have selected something else while the user was typing, and goes on with that afterwards.
    const Ks::StrongRef<AssetSession> session(SessionMgr::assetSession(asset_));
    Ks::SelectionSet* const selection = session ? session->selectionManager()->selectionSet() : nullptr;
    // A copy, because the command may lead to a refresh that frees the node.
    const Ks::ObjectPath path = node(index)->path;
    // The row is selected for the command, unless it already is the whole selection. Only in the
    // first case is there anything to restore.
    const bool isOther = selection && selection->paths() != std::vector{path};
    const auto others = isOther ? selection->selections() : std::vector<Ks::StrongRef<Ks::Selection>>();
    const auto rename = [&] {
        // A script may end the user's input now.
        const Ks::StepsOfUser own;
        if (isOther)
            selection->set({Ks::LogicalSelection::make(path)});
        CommandContext context = CommandContext::activeContext(CommandContext::click);
        context.addArgument("NewName", name.toStdWString());
        return CommandDefinitionMgr::get()->executeCommand(L"RenameCommand", context).isOk();
    };
    // The selection is restored even if renaming failed. By then the lambda has returned, and its
    // StepsOfUser object no longer exists.
    const bool isRenamed = rename();
    if (isOther)
        selection->set(others);
    return isRenamed;
}

Qt::ItemFlags BrowserModel::flags(const QModelIndex& index) const {
    if (!index.isValid())
        return Qt::NoItemFlags;
    const Node* const at = node(index);
    Qt::ItemFlags flags = Qt::ItemIsEnabled;
    flags.setFlag(Qt::ItemIsSelectable, index.column() == nameColumn && !at->folder);
    // A component that was never saved has its name from the design that shows it.
    const bool own = at->path.leaf() && canChange(*at->path.leaf()) && at->named();
    const auto* const view = Ks::query<NamedView>(at->path.leaf());
    // A named view decides by itself whether it can be renamed; other rows need a design object.
    // Folders have none, and aren't selectable either, so they are never editable.
    const bool renamable = view ? view->enableModify() : at->object() != nullptr;
    flags.setFlag(Qt::ItemIsEditable, flags.testFlag(Qt::ItemIsSelectable) && own && renamable);
    return flags;
}

}  // namespace Ku
