"""What users do. Each act writes its lines into the script and changes the model as the program should change.

To add one, write a function with its weight: how often it is chosen, compared with the others."""
import base64
import json

from model import PROJECT, Chosen, Derived, Design, Drawn, Impossible, Mark, Table

ACTS = {}
USUAL = "User Saved"  # the description of a save for which the program doesn't ask for one


def act(weight):
    def add(function):
        ACTS[function.__name__] = (weight, function)
        return function
    return add


# ---- parts of several acts


def address(what, version=None):
    place = f"{PROJECT}/{what.folder}{what.name}"
    return f"CBNP:1:V={place}?{version}" if version else f"CBNP:1:L={place}"


def path(what, version=None):
    return f'"item::{address(what, version)}"'


def file_name(design):
    return f"{design.name}.{'v2d' if design.is_drawing else 'v3d'}"


def insert(w, what, into=None):
    w.do(f"Commands.Start VeltraImportCommand path {path(what)}")
    load_newest(w, what)
    w.insert(into or w.active, what)


def insert_mark_into(w, design):
    """Makes a change that can be recognised."""
    w.marks += 1
    insert(w, Mark(w.marks), design)


def activate(w, design):
    w.do(f'Document.Activate "{design.name}"')


def load_newest(w, design):
    """An assembly can have shown an older version of a design that is opened or inserted now."""
    if design.is_overtaken and design not in w.tabs and not w.has_changes(design):
        design.known = len(design.versions)
        design.next = design.stored_next = design.versions[-1].next
        design.done, design.undone = [], []


def show(w, design):
    """Opens the design, or goes to its tab."""
    if design in w.tabs:
        activate(w, design)
        w.tabs.remove(design)
    else:
        # An open assembly keeps the version of a configured design with which it was opened. The project makes the
        # configurations, so it has to have that version.
        configured = [each for each in w.designs if each.is_configured and each in design.within()]
        for each in configured:
            if each.changed:
                show(w, each)
                save(w)
        if configured and not w.offline:
            w.do("Store.Tree")
        w.do(f"Commands.Start CyclonOpenAttachmentCommand fileUri {path(design)}")
        for each in {design} | design.within():
            load_newest(w, each)
    w.tabs.append(design)


def work_on(w, suits=lambda design: True):
    """The active design if it suits the act, or else another one, which the user goes to."""
    if not w.tabs or not suits(w.active):
        show(w, w.pick([each for each in w.designs if suits(each)]))
    return w.active


def can_change(w, design):
    """Whether the model can follow changes. Open assemblies don't show those of a configured design, also if it was
    removed and Undo brings it back."""
    return design.growing and not (
        design.is_configured and (w.offline or any(design in tab.within(removed=True) for tab in w.tabs)))


def change(w, suits=lambda design: True):
    return work_on(w, lambda design: can_change(w, design) and suits(design))


def components(design):
    """The numbers of the components that can be changed in place."""
    return [number for number, (what, _) in design.parts.items() if isinstance(what, Design) and what.changes_in_place]


def workflow(w, name, arguments):
    """What the user does in the list of a project."""
    w.do(f"CloudBrowser.Workflow {name} B64:ARGS={base64.b64encode(json.dumps(arguments).encode()).decode()}")


def look_at_version(w, design, number):
    """An earlier version must show what it has shown when it was saved."""
    if design.versions[number - 1].shown is None:
        return
    w.do(f"Commands.Start CyclonOpenAttachmentCommand fileUri {path(design, number)}")
    w.look(design.versions[number - 1].shown, design.is_drawing)
    w.do("Document.Close")
    if w.tabs:
        activate(w, w.active)


def description(w):
    return f"s{w.number()}"


def shows_saved(w, design):
    """Whether the design can be drawn or derived from: nothing in it has unsaved changes, also no configured design."""
    return w.is_saved(design) and not any(each.changed and design.contains(each) for each in w.designs)


def saves_by_itself(w, design):
    """Whether the program saves the changes without a question when the design closes."""
    return w.automatic and w.unsaved(design) and design.versions and not any(
        each.is_overtaken for each in w.changes(design))


def asks(w, design):
    """Whether the program asks about changes when the design closes."""
    return not saves_by_itself(w, design) and any(each.has_own_changes for each in w.unsaved(design))


def close(w, answer, command="Document.Close"):
    """Closes the active design, and answers the question about changes if it has any."""
    design = w.active
    answer_question(w, design, answer)
    w.do(command)
    w.close(design)
    if w.tabs:
        activate(w, w.active)


def close_together(w, command):
    """Closes all tabs at once. All questions get the same answer, since only the program knows their order."""
    # After a backup was put back, the program also asks about recovered earlier versions, which the model doesn't know.
    if any(run.backup is not None for run in w.runs):
        raise Impossible
    w.closing = w.tabs[:]
    asked = [tab for tab in w.tabs if saves_by_itself(w, tab) or asks(w, tab)]
    saved = [each for tab in asked for each in w.changes(tab)]
    # What the program asks depends on that order if it saves designs with others, or asks more about some.
    has_order = len(asked) > 1 and (len(set(saved)) < len(saved)
                                    or any(each.is_overtaken or not each.versions for each in saved))
    if has_order and w.automatic:
        w.closing = []
        raise Impossible
    answer, text = "Don't Save" if has_order else w.pick(["Save", "Don't Save"]), description(w)
    for design in asked:
        answer_question(w, design, answer, text)
    w.do(command)
    for design in w.closing:
        w.close(design)
    w.closing = []


def answer_question(w, design, answer, text=None):
    if saves_by_itself(w, design):
        w.save(design, USUAL, closes=True)
    elif asks(w, design):
        # If designs are saved automatically, a new one gets the dialog at once. But that doesn't name the components
        # that would lose changes, too, or whose save would cover a colleague's.
        is_covering = any(each.is_overtaken for each in w.changes(design))
        if design.versions or not w.automatic or len(w.unsaved(design)) > 1 or is_covering:
            w.do(f'Test.Answer "{answer}"')
        elif answer != "Save":
            w.do("Test.Dialog DoNotSaveButton click")
        if answer == "Save" and not design.versions:
            w.do(f"Test.Dialog editName {design.name}", "Test.Dialog SaveButton click")
            pass_newer(w, w.changes(design))
            w.save(design, USUAL, closes=True)
        elif answer == "Save":
            text = text or description(w)
            w.do(f"Test.Dialog description {text}", "Test.Dialog save click")
            pass_newer(w, w.changes(design))
            w.save(design, text, closes=True)


def pass_newer(w, saved):
    """Agrees to save over the versions of a colleague, which the user's designs lack."""
    for each in saved:
        if each.is_overtaken:
            w.do('Test.Answer "Save As Latest"')


# ---- making and opening designs


@act(3)
def new_part(w):
    create(w)
    insert_mark_into(w, w.active)
    save(w)


@act(5)
def new_assembly(w):
    parts = [w.pick(w.insertable) for _ in range(w.random.randint(1, 2))]
    create(w)
    for part in parts:
        insert(w, part)
    save(w)


@act(1)
def create(w):
    design = Design(f"D{w.number()}")
    w.do("Document.Create VeltraAssetType", f"Document.Rename {design.name}")
    w.designs.append(design)
    w.tabs.append(design)


@act(6)
def open_design(w):
    show(w, w.pick(w.stored))
    w.look()


@act(4)
def another_tab(w):
    show(w, w.pick(w.tabs[:-1]))
    w.look()


@act(4)
def look_back(w):
    if w.offline:
        raise Impossible
    design = w.pick(w.stored)
    # The newest version of an open design is already in its tab. That of another one also shows unsaved changes in
    # its components.
    numbers = range(1, len(design.versions) + (design not in w.tabs and w.is_saved(design)))
    w.do("Store.Tree")  # the program would ask about a save that is on its way
    look_at_version(w, design, w.pick(numbers))


@act(3)
def copy(w):
    """Copies the last version of a design, without its components."""
    if w.offline:
        raise Impossible
    design = w.pick(w.stored)
    workflow(w, "copy", {"sourceData": [{"id": address(design)}],
                         "folderId": f"CBNP:1:F={PROJECT}/{design.folder}".rstrip("/")})
    twin = design.copy(f"{design.name} (2)")
    twin.folder = design.folder
    twin.parts = twin.saved = design.versions[-1].parts
    twin.versions = [design.versions[-1]._replace(name="", time=w.number())]
    twin.versions = [twin.versions[0]._replace(shown=twin.shows(stored=True))]
    colleague(w, "rename", twin, name := f"D{w.number()}")
    twin.name = name
    w.designs.append(twin)
    w.forget()
    show(w, twin)
    w.look()


@act(3)
def copy_with_components(w):
    """Copies an assembly into a folder of its own. It then shows the copies of its components, and follows them."""
    def copied(design):
        """The versions that are copied of each design, in their order. Empty if the model can't follow the copies."""
        whole = {design} | design.within()
        parts = [what for each in whole for what, _ in each.parts.values()]
        chosen = [what for what in parts if isinstance(what, Chosen)]
        designs = whole | {what.source for what in chosen}
        if (any(not isinstance(what, (Mark, Design, Chosen)) for what in parts)
                or any(not isinstance(part, Mark) for what in chosen for part, _ in what.version.parts.values())
                or any(not each.versions or not each.growing or each.changed or each.is_overtaken or each.is_configured
                       for each in designs)):
            return {}
        shown = [each.versions[-1] for each in whole] + [what.version for what in chosen]
        return {each: [version for version in each.versions if any(version is one for one in shown)]
                for each in designs}

    def follow(what):
        if not isinstance(what, Chosen):
            return twins.get(what, what)
        number = next(i for i, version in enumerate(versions[what.source], 1) if version is what.version)
        return Chosen(twins[what.source], number) if number < len(versions[what.source]) else twins[what.source]

    if w.offline:
        raise Impossible
    design = w.pick([each for each in w.stored if len(copied(each)) > 1])
    versions = copied(design)
    folder = f"F{w.number()}"
    w.do("Store.Tree")
    workflow(w, "create_folder", {"parentId": f"CBNP:1:F={PROJECT}", "name": folder})
    w.do(f'Transcripting.CopyTo "CBNP:1:F={PROJECT}/{folder}"',
         f'Test.CopyUI "{address(design)}" /includeExternalComponents /okButton')
    twins = {each: each.copy(f"D{w.number()}") for each in w.designs if each in versions}
    time = w.number()
    for each, twin in twins.items():
        workflow(w, "rename_item", {"id": f"CBNP:1:L={PROJECT}/{folder}/{each.name}", "name": twin.name})
        twin.folder = f"{folder}/"
        twin.versions = [version._replace(name="", time=time) for version in versions[each][:-1]]
    for each, twin in twins.items():
        newest = versions[each][-1]
        twin.parts = twin.saved = {number: (follow(what), by) for number, (what, by) in newest.parts.items()}
        twin.next = twin.stored_next = newest.next
    for each, twin in twins.items():
        twin.versions.append(versions[each][-1]._replace(parts=twin.parts, shown=twin.shows(), name="", time=time))
        twin.known = len(twin.versions)
        w.designs.append(twin)
    show(w, twins[design])
    w.look()


@act(3)
def rename(w):
    """Also renames open designs with unsaved changes, and those whose uploads are on their way."""
    if w.offline:
        raise Impossible
    design = w.pick(w.stored)
    name = f"D{w.number()}"
    workflow(w, "rename_item", {"id": address(design), "name": name})
    design.name = name


@act(1)
def move_out_of_folder(w):
    if w.offline:
        raise Impossible
    design = w.pick([each for each in w.stored if each.folder])
    w.do("Store.Tree")
    workflow(w, "move", {"sourceData": [{"id": address(design)}], "folderId": f"CBNP:1:F={PROJECT}"})
    design.folder = ""


@act(3)
def derive(w):
    if w.offline:
        raise Impossible
    source = w.pick([each for each in w.insertable if shows_saved(w, each)])
    create(w)
    w.do("Store.Tree", f'Document.Derive "{source.name}"')
    w.active.parts = {0: (Derived(source), 0)}
    w.active.growing = False
    w.look()
    save(w)


@act(3)
def draw(w):
    source = w.pick([each for each in w.insertable if each.shows() and shows_saved(w, each)])
    if w.offline:
        raise Impossible
    show(w, source)
    draw_active(w)


def draw_active(w):
    source = w.active
    w.do("Store.Tree", "KuCommands.NewDrawingFromDesignCmd")
    drawing = Design(f"D{w.number()}")
    drawing.is_drawing = True
    drawing.growing = False
    drawing.parts = {0: (Drawn(source), 0)}
    w.designs.append(drawing)
    w.tabs.append(drawing)
    w.do(f"Document.Rename {drawing.name}")
    w.look()
    save(w)


def update(design):
    """Brings everything up to date in the active design. It counts as failed if components have older bodies, which are
    only updated in their own tabs."""
    return f"{'-' * design.keeps_older}Commands.Start XRefsBUComputeCmd"


@act(5)
def update_references(w):
    """Updates a drawing or derived design after its source was saved."""
    if w.offline:
        raise Impossible
    design = w.pick([each for each in w.stored if isinstance(each.parts.get(0, [0])[0], Derived)
                     and can_change(w, each.parts[0][0].source)])
    shown = design.parts[0][0]
    show(w, shown.source)
    insert_mark_into(w, shown.source)
    save(w)
    show(w, design)
    w.change(design, {0: (type(shown)(shown.source), 0)})
    w.do("Store.Tree", update(design))
    w.look()


@act(2)
def new_configured_design(w):
    if w.offline:
        raise Impossible
    create(w)
    design = w.active
    for _ in range(3):
        insert_mark_into(w, design)
    w.do("Configurations.Add Full", f"Configurations.Show Full M{w.marks}:1 on")
    design.parts = {0: (Table({"Full": frozenset(range(w.marks - 2, w.marks + 1))}, "Full"), 0)}
    design.growing = False
    design.is_configured = True
    save(w)
    design.done = []


@act(2)
def convert(w):
    """Adds configurations to a design, which begins anew with its next save."""
    def marks(design):
        return [number for number, (what, _) in design.parts.items() if isinstance(what, Mark)]

    if w.offline:
        raise Impossible
    design = change(w, lambda each: each.versions and not each.is_configured and not each.is_overtaken and marks(each)
                    and w.saved_with(each) == {each}
                    and not any(tab.contains(each) or each in tab.within(removed=True) for tab in w.tabs))
    whole, number = design.parts, w.pick(marks(design))
    mark = whole[number][0].name
    less = {each: part for each, part in whole.items() if each != number}
    is_shown_first = len(marks(design)) > 1 and number + 1 < design.next and w.random.random() < 0.5
    w.do("Store.Tree", "Configurations.Add Row", f"Configurations.Show Row {mark}:1 on")
    design.next += 2
    if is_shown_first:  # an assembly is saved with a row that the design doesn't show when it is converted
        w.do("Configurations.Add Less", f"Configurations.Show Less {mark}:1 off", "Configurations.Activate Less")
        design.next += 1
        w.change(design, less)
        create(w)
        insert(w, design)
        save(w)
        w.look()
        close(w, "Save")
        show(w, design)
        w.do("Configurations.Activate Row")
        w.change(design, whole)
    text = description(w)
    w.do("Test.Answer OK", f"Dashboard.SaveCmd {text}")
    design.stored_next = design.next
    design.versions = []
    w.save(design, text)
    design.is_configured = True
    if is_shown_first:
        w.do("Configurations.Activate Less")
        w.change(design, less)
        save(w)
    design.done, design.undone = [], []


@act(4)
def add_row(w):
    """Adds a row to the table of a configured design, hides or shows a mark in it, and activates it."""
    if w.offline:
        raise Impossible
    design = work_on(w, lambda each: each.table)
    shown = design.table.rows[design.table.active]
    mark = w.pick(frozenset.union(*design.table.rows.values()) - (shown if len(shown) == 1 else set()))
    name = f"R{w.number()}"
    w.do(f"Configurations.Add {name}", f"Configurations.Show {name} M{mark}:1 {'off' if mark in shown else 'on'}",
         f"Configurations.Activate {name}")
    for rows, active in (({}, design.table.active), ({}, design.table.active), ({name: shown ^ {mark}}, name)):
        w.change(design, {0: (Table(design.table.rows | rows, active), 0)})
    w.look()


@act(3)
def click_eye(w):
    """Hides or shows a mark in the active row of a configured design, and saves that."""
    if w.offline:
        raise Impossible
    # The first row still has all marks, in the order of their numbers. The model can't follow changes of a row that
    # others show.
    design = work_on(w, lambda each: each.table and each.table.active != "Full"
                     and not any(other.contains(each) for other in w.designs))
    rows, active = design.table.rows, design.table.active
    marks = sorted(rows["Full"])
    mark = w.pick(set(marks) - (rows[active] if len(rows[active]) == 1 else set()))
    w.do(f"Transcripting.Show {'false' if mark in rows[active] else 'true'} {6 + marks.index(mark)}")
    w.change(design, {0: (Table(rows | {active: rows[active] ^ {mark}}, active), 0)})
    w.look()
    save(w)
    design.done = []


@act(3)
def pack(w):
    """An archive shows the same as the design, also what wasn't saved, and so does what is uploaded from it."""
    design = work_on(w, lambda each: not each.is_drawing and each.shows())
    file = f"{w.folder}/{w.number()}.v3z"
    w.do(f"KuCommands.ExportCmd {file}", f"Document.Open {file}")
    w.look(design.shows())
    w.do("Document.Close")
    if not w.offline:
        name = f"F{w.number()}"
        folder = f"CBNP:1:F={PROJECT}/{name}"
        workflow(w, "create_folder", {"parentId": f"CBNP:1:F={PROJECT}", "name": name})
        w.do(f'Commands.Start UploadCommand path string::{file} folder "item::{folder}"', "Store.Tree",
             f'Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L={PROJECT}/{name}/{design.name}"')
        w.look(design.shows())
        w.do("Document.Close")
        workflow(w, "delete_items", {"items": [{"id": folder}], "confirmed": True})  # other acts find designs by name
        w.backups.clear()  # After an older one, the program would also offer the uploaded designs for recovery.
    activate(w, design)


@act(1)
def change_file(w):
    """Makes or changes a file of this computer."""
    file = f"{w.folder}/{w.pick('ab')}.v3d"
    if file in w.files:
        w.do(f"Document.Open {file}")
        w.look(w.files[file], False)
    else:
        w.do("Document.Create VeltraAssetType")
    w.marks += 1
    w.do(f"Commands.Start VeltraImportCommand path {path(Mark(w.marks))}", f"Document.Save {file}", "Document.Close")
    w.files[file] = [*w.files.get(file, []), (w.marks, 0)]
    if w.tabs:
        activate(w, w.active)


def local_file(w):
    if not w.files:
        change_file(w)
    return w.pick(w.files)


@act(1)
def assemble_files(w):
    """Puts a file of this computer and a changed copy of it into one assembly."""
    file = local_file(w)
    name = w.number()
    copy, assembly = f"{w.folder}/{name}-copy.v3d", f"{w.folder}/{name}.v3d"
    w.marks += 1
    w.do(f"Document.Open {file}", f"KuCommands.SaveDocumentCopyAsCmd {copy}", "Document.Close",
         f"Document.Open {copy}", f"Commands.Start VeltraImportCommand path {path(Mark(w.marks))}",
         "Document.Save", "Document.Close", "Document.Create VeltraAssetType",
         *(f"Commands.Start VeltraImportCommand path string::{part}" for part in (file, copy)),
         f"Document.Save {assembly}", "Document.Close", f"Document.Open {assembly}")
    w.look(sorted([*w.files[file] * 2, (w.marks, 0)]), False)
    w.do("Document.Close")
    if w.tabs:
        activate(w, w.active)


@act(2)
def upload_next_version(w):
    """Makes a file of this computer the next version of a design. Whoever opens it next must see that."""
    if w.offline:
        raise Impossible
    design = w.pick([each for each in w.stored if each not in w.loaded() and each.growing and not each.is_configured
                     and not each.changed and not each.reserved])
    file = local_file(w)
    w.do(f"Commands.Start UploadCommand path string::{file} reImport string::true dmsId {path(design)}")
    design.parts = {number: (Mark(mark), by) for number, (mark, by) in enumerate(w.files[file], 6)}
    design.next = design.stored_next = 6 + len(design.parts)
    design.store(f"Imported from {file.split('/')[-1]}", w.number())
    w.cached = False


# ---- changing them


@act(8)
def insert_mark(w):
    insert_mark_into(w, change(w))


@act(5)
def insert_design(w):
    design = change(w)
    part = w.pick([each for each in w.insertable if each != design and not each.contains(design)])
    insert(w, part)


@act(3)
def replace(w):
    design = change(w, lambda each: each.parts)
    number = w.pick(design.parts)
    what = design.parts[number][0]
    same = None if isinstance(what, Chosen) else getattr(what, "source", None)
    part = w.pick([each for each in w.insertable
                   if each not in (design, what, same) and not each.contains(design)])
    w.do(f"Selections.Set {number}", f"Commands.Start ReplaceComponentCommand path {path(part)}")
    load_newest(w, part)
    if part == getattr(what, "source", None):  # all instances in this assembly follow the newest version again
        w.change(design, {each: (part if shown == what else shown, by) for each, (shown, by) in design.parts.items()})
    else:
        w.insert(design, part, number)


@act(3)
def delete(w):
    design = change(w, lambda each: each.parts)
    number = w.pick(design.parts)
    w.do(f"Selections.Set {number}", "Commands.Start DeleteCommand")
    w.change(design, {each: part for each, part in design.parts.items() if each != number})


@act(3)
def move(w):
    begin_to_move(w)
    w.do("Commands.Start CommitCommand")


@act(5)
def interrupt_move(w):
    """What interrupts the dialog of a command keeps its values."""
    begin_to_move(w)
    w.moving = w.active
    w.pick([save, close_and_save, close_without_saving, insert_mark, open_design, undo_move,
            *[save_as, edit_in_place] * bool(components(w.active))])(w)


def undo_move(w):
    """While the dialog is open, Undo and Redo only reach what was done there. OK forgets what is undone then."""
    w.active.parts = w.active.done.pop().before
    w.do(*(f"Commands.Start {command}Command" for command in ("Undo", "Redo", "Undo")))
    w.look()


def begin_to_move(w):
    design = change(w, lambda each: each.parts)
    number = w.pick(design.parts)
    what, by = design.parts[number]
    by = (by + w.random.randint(1, 9)) % 10
    w.do(f"Selections.Set {number}", "Commands.Start MoveCommand", f"Commands.SetInput MoveY {by}")
    w.change(design, design.parts | {number: (what, by)})


@act(6)
def undo(w):
    take_back(w, True)


@act(8)
def redo(w):
    if not any(w.next_step(tab, False) for tab in w.tabs):
        take_back(w, True)
    take_back(w, False)


def take_back(w, undo):
    """Undo and Redo, also of what was changed in place."""
    tab = work_on(w, lambda each: each in w.tabs and w.next_step(each, undo))
    step = w.next_step(tab, undo)
    design, before = step.design, step.design.within()
    former, design.parts = design.parts, step.before if undo else step.after
    lost = [each for each in before - design.within() if each.changed and each not in w.tabs]
    # The program refuses the first two. Open assemblies don't show changes of a configured design. It isn't saved
    # automatically when only another row is active, which hides parts.
    if (lost or design in design.within()
            or design.is_configured and (w.automatic or any(design in each.within(removed=True) for each in w.tabs))):
        design.parts = former
        raise Impossible
    # The step of an open dialog is only made by OK. After that, its tab couldn't redo what was undone before.
    if undo and w.moving in w.tabs[:-1]:
        activate(w, w.moving)
        w.do("-Commands.Start CommitCommand")
        activate(w, tab)
    # A dialog that is still open in this tab would hold back the steps before it.
    w.do("-Commands.Start CommitCommand", f"Commands.Start {'UndoCommand' if undo else 'RedoCommand'}")
    w.steps += 1
    (design.done if undo else design.undone).remove(step)
    (design.undone if undo else design.done).append(step._replace(position=w.steps))
    design.reserved |= not w.offline
    design.find_place()
    w.look()


@act(10)
def edit_in_place(w):
    """Changes a component on the first or second level while its assembly stays on the screen."""
    assembly = design = change(w, components)
    way = []
    for _ in range(w.random.randint(1, 2)):
        if components(design):
            way.append(w.pick(components(design)))
            holder, design = design, design.parts[way[-1]][0]
    w.do(f"Selections.Set {'/'.join(map(str, way))}", "Commands.Start EditInPlaceCmd")
    insert_mark_into(w, design)
    w.do("Commands.Start EndEditInPlaceCmd")
    assembly.edited_through |= {(holder, design)}
    design.changed_in = design.context = assembly
    w.look()


@act(4)
def new_component(w):
    """Makes a component in place, which gets its file when the assembly is saved, even if it was deleted before."""
    assembly = change(w, lambda each: each.versions)
    part, number = Design(f"D{w.number()}"), assembly.next
    part.folder = assembly.folder
    w.do(f"Document.NewComponentInPlace {part.name}")
    w.designs.append(part)
    w.insert(assembly, part)
    w.do(f"Selections.Set {number}", "Commands.Start EditInPlaceCmd")
    insert_mark_into(w, part)
    w.do("Commands.Start EndEditInPlaceCmd")
    assembly.edited_through |= {(assembly, part)}
    part.changed_in = part.context = assembly
    if w.random.random() < 0.5:
        w.do(f"Selections.Set {number}", "Commands.Start DeleteCommand")
        w.change(assembly, {each: part for each, part in assembly.parts.items() if each != number})
    save(w)
    w.look()


@act(10)
def choose_version(w):
    def parts(design):
        found = {number: design.parts[number][0] for number in components(design)}
        return {number: part for number, part in found.items()
                if len(part.versions) > 1 and part not in w.tabs and not part.changed and not part.within()
                and all(version.shown is not None for version in part.versions)}

    if w.offline:
        raise Impossible
    design = change(w, parts)
    number, part = w.pick(parts(design).items())
    version = w.random.randint(1, len(part.versions))
    w.do("Store.Tree", f"Selections.Set {number}", "Commands.Start ChooseVersionCmd",
         f"Commands.SetInput ChosenVersion {version}", "Commands.Start CommitCommand")
    if version < len(part.versions):
        chosen = Chosen(part, version)  # for all instances in this assembly
        w.change(design, {each: (chosen if what == part else what, by) for each, (what, by) in design.parts.items()})
    elif part.is_overtaken:  # brings a colleague's version
        load_newest(w, part)
        w.update(design)
    w.look()


@act(6)
def update_assembly(w):
    """Fetches what colleagues have saved, while a component is moved. That can still be cancelled then."""
    def outdated(design):
        return [part for part in design.within() if part.is_overtaken]

    if w.offline:
        raise Impossible
    def parts(design):
        return [part for part in (design.parts[number][0] for number in components(design))
                if part.is_overtaken or can_colleague_save(part)]

    # The update leaves a component as it is, and fails, while changes inside that are unsaved. It also fails if the last
    # save of a configured design that is shown was cancelled.
    design = change(w, lambda each: parts(each) and not any(
        part in w.tabs or not w.is_saved(part) or part.is_configured for part in parts(each) + outdated(each))
        and not any(other.is_configured and other.changed and each.contains(other) for other in w.designs))
    if not outdated(design):
        let_colleague_save(w, w.pick(parts(design)))
    w.do("Store.Tree", f"Selections.Set {w.pick(design.parts)}", "Commands.Start MoveCommand",
         "Commands.SetInput MoveY 77", update(design), "Commands.Start CancelCommand")
    for part in outdated(design):
        load_newest(w, part)
    w.end_undo(design)  # there is nothing to save
    w.look()


@act(5)
def open_latest(w):
    """Opens the newest version of a design in its tab, which has shown an older one until now."""
    if w.offline:
        raise Impossible
    design = work_on(w, lambda each: each in w.tabs and (each.is_overtaken or can_colleague_save(each))
                     and not any(each.contains(tab) or tab.contains(each) for tab in w.tabs))
    if not design.is_overtaken:
        let_colleague_save(w, design)
    if can_change(w, design) and w.random.random() < 0.5:
        insert_mark_into(w, design)
    w.do("Store.Tree")
    answer_question(w, design, w.pick(["Save", "Don't Save"]))
    w.do("Commands.Start CyclonRefreshDocumentCommand")
    w.close(design)
    for each in {design} | design.within():
        load_newest(w, each)
    w.tabs.append(design)
    w.look()


# ---- saving and closing


@act(3)
def save_as_latest(w):
    """Makes an earlier version of a part the newest one."""
    # That can activate another row of a configured design, while others keep the one that they show.
    parts = [each for each in w.stored if len(each.versions) > 1 and each.growing and not each.changed
             and each not in w.tabs and not any(isinstance(what, Design) for version in each.versions
                                                for what, _ in version.parts.values())
             and not (each.is_configured and any(other.contains(each) for other in w.designs))]
    if w.offline:
        raise Impossible
    design = w.pick(parts)
    number = w.random.randint(1, len(design.versions) - 1)
    text = description(w)
    w.do("Store.Tree", f"Commands.Start CyclonOpenAttachmentCommand fileUri {path(design, number)}",
         f"Test.Dialog description {text}", "Test.Dialog save click", "Commands.Start CyclonSaveAsLatestCommand")
    w.tabs.append(design)
    design.parts = design.versions[number - 1].parts
    design.next = design.stored_next = design.versions[number - 1].next
    design.done, design.undone = [], []
    design.context = None
    design.store(text, w.number())
    w.look()


@act(10)
def save(w):
    design = work_on(w)
    text = description(w)
    pass_newer(w, w.changes(design))
    w.do(f"Dashboard.SaveCmd {text}" + ("" if design.versions else f" {design.name}"))
    w.save(design, text)


@act(4)
def save_as(w):
    """Also saves the changes in components, but not those in the original. An open assembly keeps these if the user has
    made them there."""
    design = work_on(w, lambda each: each.versions)
    copy = design.copy(f"D{w.number()}")
    if any(each.changed and each.context in w.tabs for each in w.saved_with(design) - {design}):
        w.do("Test.Answer Continue")
    pass_newer(w, w.changes(design) - {design})
    removed = [each for each in w.changes(design) - {design} - design.within() if each.changed]
    w.do(f"Test.Dialog editName {copy.name}", "Test.Dialog SaveButton click", "Commands.Start CyclonSaveAsCommand")
    for tab in {step.tab for step in design.done + design.undone} & set(w.tabs[:-1]):
        w.end_undo(tab)
    design.done, design.undone = [], []
    if design.changed and design.changed_in in w.tabs[:-1] and design in design.changed_in.within():
        design.next = max([design.stored_next, *(number + 1 for number in design.parts)])
    else:
        design.parts = design.saved
    for each in copy.within():
        if each.context == design:
            each.context = copy
    copy.edited_through = {(copy if holder == design else holder, part) for holder, part in design.edited_through}
    w.designs.append(copy)
    w.tabs[-1] = copy
    w.end_history(design)
    for each in removed:
        each.store(USUAL, w.number(), w.offline)
    w.save(copy, USUAL)
    w.forget()
    w.do("Commands.Start UndoCommand")  # takes nothing back in the copy
    w.look()


@act(4)
def save_and_replace(w):
    """Gives the assembly a copy of its component, with its unsaved changes. The designs that still show the original keep
    them, too."""
    def holders(design, number):
        """The designs that still show the component when this instance is gone."""
        part, whole = design.parts[number][0], design.parts
        design.parts = {each: what for each, what in whole.items() if each != number}
        tabs = [tab for tab in w.tabs if part in tab.within()]
        design.parts = whole
        return tabs

    def replaceable(design):
        return [number for number in components(design)
                if not any(each.changed for each in w.saved_with(design.parts[number][0]) - {design.parts[number][0]})
                and (design.parts[number][0].changed_in in [None, *holders(design, number)]
                     or len(holders(design, number)) < 2)]

    if w.offline:
        raise Impossible
    design = change(w, replaceable)
    number = w.pick(replaceable(design))
    part, by = design.parts[number]
    shown_in = holders(design, number)
    copy = part.copy(f"D{w.number()}")
    w.do("Store.Tree", f"Selections.Set {number}", f"Test.Dialog editName {copy.name}", "Test.Dialog SaveButton click",
         "Commands.Start SaveAsAndReplaceCommand")
    copy.store(USUAL, w.number())
    copy.next = copy.stored_next
    w.designs.append(copy)
    w.change(design, design.parts | {number: (copy, by)})
    if part.changed and part not in w.tabs and not shown_in:
        part.parts, part.next, part.changed_in = part.saved, part.stored_next, None
        part.done, part.undone = [], []
        w.forget()
    elif part.changed and part not in w.tabs and part.changed_in not in shown_in:
        part.changed_in = part.context = shown_in[0]
    w.look()
    for tab in shown_in:
        if tab != design:
            show(w, tab)
            w.look()


@act(4)
def create_version(w):
    """Gives the newest version a name. Changes, also those of components, become a version with this name."""
    if w.offline:
        raise Impossible
    configured = [each for each in w.stored if each.is_configured]  # whose newer versions the model doesn't follow
    design = work_on(w, lambda each: each.versions and not each.is_overtaken and each not in configured
                     and not any(each.contains(other) for other in configured))
    name = f"v{w.number()}"
    last = design.versions[-1]
    if not w.is_saved(design) or any(each.versions[each.known - 1].time > last.time for each in design.within()):
        pass_newer(w, w.changes(design))
        w.save(design, name)
    elif last.name:
        raise Impossible
    w.do("Store.Tree", f"Commands.Start CreateVersionCommand name string::{design.name} isAccepted int::1 "
         f"milestoneName string::{name}")
    design.versions[-1] = design.versions[-1]._replace(name=name)


@act(6)
def close_and_save(w):
    work_on(w)
    close(w, "Save")


@act(3)
def close_without_saving(w):
    work_on(w)
    close(w, "Don't Save")


@act(3)
def close_all(w):
    if len(w.tabs) < 2:
        raise Impossible
    close_together(w, "KuCommands.CloseAllDocumentsCmd")


@act(2)
def cancel_closing(w):
    work_on(w, lambda each: each in w.tabs and each.versions and asks(w, each))
    w.do("Test.Answer Cancel", "-Document.Close")
    w.look()


# ---- colleagues


def colleague(w, act, design, text=""):
    """Waits for the user's uploads, so that the colleague acts after them."""
    w.do(*["Store.Tree"][w.offline:], f'Store.Colleague {act} "{design.name}" {text}')


def unreserved(w):
    if w.offline:
        raise Impossible
    return [design for design in w.stored if not design.reserved and can_change(w, design)]


@act(4)
def colleague_saves(w):
    let_colleague_save(w, w.pick([each for each in w.stored if can_colleague_save(each)]))


def can_colleague_save(design):
    return design.waiting < len(design.versions) and not design.reserved


def let_colleague_save(w, design):
    text = f"c{w.number()}"
    colleague(w, "save", design, text)
    # The colleague sees the newest components.
    version = design.in_project._replace(description=text, name="", time=w.number(), shown=design.shows(stored=True))
    (design.others if w.offline else design.versions).append(version)
    w.cached = False
    w.forget()


@act(3)
def unsavable_meanwhile(w):
    """The user begins to change a design that he can't save for a while."""
    design = w.pick(unreserved(w))
    begin, end = w.pick([("lock", "unlock"), ("reserve", "release"), ("role", "role")])
    show(w, design)
    w.do("Store.Answers good")  # a slow service tells later that the user can save again
    colleague(w, begin, design, "reader" if begin == "role" else "")
    insert_mark_into(w, design)
    w.do("-Dashboard.SaveCmd refused")
    colleague(w, end, design, "administrator" if begin == "role" else "")


@act(3)
def trashed_meanwhile(w):
    """The next save brings the design back."""
    design = w.pick([each for each in unreserved(w) if not each.is_overtaken and w.is_saved(each)])
    show(w, design)
    colleague(w, "trash", design)
    insert_mark_into(w, design)
    w.do('Test.Answer "Bring Back and Save"')
    save(w)
    w.do("Store.Tree")  # waits for the upload, which brings it back


@act(1)
def refused_meanwhile(w):
    """The user may no longer save a component that he has changed offline, and saves it elsewhere. The assembly keeps
    the change, whether it stays open or is opened again, perhaps after its drawing."""
    if w.offline or not w.cached:
        raise Impossible
    new_part(w)
    part = w.active
    close(w, "Save")
    create(w)
    insert(w, part)
    save(w)
    assembly = w.active
    stays, has_drawing = w.pick([(True, False), (False, False), (False, True)])
    if has_drawing:
        draw_active(w)
        drawing = w.active
        close(w, "Save")
    close(w, "Save")
    colleague(w, "move", part, "Inner")
    part.folder = "Inner/"
    show(w, assembly)
    w.do("KuCommands.WorkOffline 1", "Selections.Set 6", "Commands.Start EditInPlaceCmd")
    w.offline = True
    insert_mark_into(w, part)
    copy = part.copy(f"D{w.number()}")
    part.parts, part.done, part.next = part.saved, [], part.stored_next
    text = description(w)
    w.do("Commands.Start EndEditInPlaceCmd", f"Dashboard.SaveCmd {text}")
    assembly.store(text, w.number())
    # Only this computer knows which component this version shows.
    assembly.versions[-1] = assembly.versions[-1]._replace(shown=None)
    if not stays:
        close(w, "Save")
    colleague(w, "folderRole", part, "reader")
    w.do('Test.Answer "Save As"', f"Test.Dialog editName {copy.name}", "Test.Dialog SaveButton click",
         "KuCommands.WorkOffline 0", "Store.Tree")
    w.offline = False
    copy.store(text, w.number())
    w.designs.append(copy)
    assembly.parts = {6: (copy, 0)}
    if stays:
        copy.context = assembly
        assembly.edited_through = {(assembly, copy)}
    if has_drawing:
        show(w, drawing)
    if not stays:
        show(w, assembly)
    w.look()
    colleague(w, "role", part, "administrator")
    w.forget()
    save(w)


@act(2)
def trash(w):
    """The user deletes a component, and restores it where it is missing."""
    if w.offline:
        raise Impossible
    design = work_on(w, components)
    number = w.pick(components(design))
    workflow(w, "delete_items", {"items": [{"id": address(design.parts[number][0])}], "confirmed": True})
    w.look()
    w.do(f"Selections.Set {number}", "Commands.Start RestoreComponentCommand")


@act(3)
def restore(w):
    """The user deletes a design, and restores it after he has saved another one that may show it."""
    if w.offline:
        raise Impossible
    design = w.pick([each for each in w.stored if each not in w.tabs and w.is_saved(each)])
    w.do("Store.Tree")
    items = {"items": [{"id": address(design)}], "confirmed": True}
    workflow(w, "delete_items", items)
    if w.tabs:
        save(w)
        w.do("Store.Tree")
    workflow(w, "restore_items", items)
    show(w, design)
    w.look()


@act(3)
def colleague_renames(w):
    design = w.pick(unreserved(w))
    name = f"E{w.number()}"
    colleague(w, "rename", design, name)
    design.name = name


@act(2)
def colleague_moves(w):
    design = w.pick(unreserved(w))
    folder = w.pick(["Inner", "Outer"])
    colleague(w, "move", design, folder)
    design.folder = f"{folder}/"


@act(2)
def colleague_converts(w):
    """The design begins anew as a configured one, which assemblies follow."""
    design = w.pick([each for each in unreserved(w) if not each.is_configured and each not in w.loaded()])
    colleague(w, "convert", design)
    design.is_configured = True
    last = design.in_project  # the table of configurations and its first row have the next two numbers
    design.versions = [last._replace(description="", name="", next=last.next + 2, shown=design.shows(stored=True),
                                     time=last.time + 0.5)]
    w.cached = False
    w.forget()  # what is known of the former versions


# ---- trouble


@act(2)
def work_offline(w):
    if not w.cached:  # some designs could only be read then
        raise Impossible
    w.do("Store.Tree", "KuCommands.WorkOffline 1")
    w.offline = True


@act(5)
def work_online(w):
    if not w.offline:
        raise Impossible
    # The user is told which saves replace others.
    replaces = any(each.others and any(version.changed for version in each.versions[-each.waiting:])
                   for each in w.stored if each.waiting)
    w.do(*["Test.Dialog OKButton click"][:replaces], "KuCommands.WorkOffline 0", "Store.Tree",
         *["Transcripting.WaitWithEvents 1"][:replaces])
    w.offline = False
    for design in w.stored:
        design.arrive()
    for design in set(w.stored) - w.loaded():
        load_newest(w, design)


@act(4)
def slow_service(w):
    """The user goes on meanwhile."""
    w.do(f"Store.Answers {w.pick(['slow 500 projects', 'slow 500 content', 'slow 1000 upload', 'slow 1000 download', 'good'])}")


@act(3)
def save_in_trouble(w):
    """The service refuses uploads for a while, its disk is full, or there is no network. The program tries again."""
    trouble, end = w.pick([("Store.Answers 503 0 upload", "Store.Answers good"), ("Store.Disk full", "Store.Disk good"),
                           ("Service.Cable out", "Service.Cable in"), ("Service.Health outage", "Service.Health good")])
    work_on(w)
    if w.offline:
        raise Impossible
    w.do("Store.Tree", trouble)
    save(w)
    w.do(end, "KuCommands.WorkOffline 0")  # waits until the program is online again


@act(3)
def cancel_upload(w):
    """A save whose upload is cancelled counts as a change that wasn't saved."""
    if w.offline:
        raise Impossible
    # If another tab shows the design, that can keep the changes. Then it decides about the questions at the next save.
    design = work_on(w, lambda each: each.versions and not each.is_overtaken and w.is_saved(each)
                     and not any(each in tab.within(removed=True) for tab in w.tabs))
    w.do("Store.Tree", "Store.Answers slow 30000 upload")
    w.do("Dashboard.SaveCmd cancelled", f"Store.Job cancel {file_name(design)}", "Store.Answers good")
    design.saved = dict(design.saved)
    design.reserved = True


# ---- the end of the program


def place(design):
    """What mustn't have changed since a backup, so that the model can follow."""
    return design.folder, design.name, design.is_configured


@act(1)
def restart(w):
    while w.tabs:
        close(w, w.pick(["Save", "Don't Save"]))
    w.restart()
    if not w.offline:
        w.backups[len(w.runs) - 1] = {each: (each.versions[:], place(each)) for each in w.stored}


@act(2)
def exit_program(w):
    """Ends the program while designs are open."""
    if len(w.tabs) < 2:
        raise Impossible
    # The program would ask about uploads that take long, both those of now and those of the saves at the exit.
    w.do("Store.Answers good", "Store.Tree")
    close_together(w, "Commands.Start ExitApplicationCommand")
    restart(w)


@act(2)
def another_computer(w):
    """The user goes on where he has only what is in the project, and perhaps former versions."""
    if w.offline:
        raise Impossible
    restart(w)
    w.runs[-1].cached = w.cached = False


@act(0.5)
def save_automatically(w):
    """The program saves designs when they are closed, or asks again, from its next start on."""
    w.do(f"Service.Preference AutoSave PerformAutoSaveOnClose {json.dumps(not w.automatic)}")
    restart(w)
    w.automatic = not w.automatic


@act(1.5)
def leave(w):
    """Signs out or switches the team, and returns."""
    if w.offline:
        raise Impossible
    away, *back = w.pick([("MockLogin.Logout", "MockLogin.WaitForLogout", "MockLogin.UserSignIn",
                           "MockLogin.WaitForGetOnline"),
                          ("CloudBrowser.SwitchToAutomationTeamHub", "CloudBrowser.SwitchToNonAutomationHub")])
    for design in [each for each in w.tabs if not each.versions]:  # which belongs to no team and would stay open
        show(w, design)
        close(w, w.pick(["Save", "Don't Save"]))
    w.do("Store.AutomationHub", "Store.Tree")  # there is another team, and no upload that the program would ask about
    close_together(w, away)
    w.do(*back)


@act(1)
def crash(w):
    """Kills the program after it has made its backups."""
    for design in w.tabs:
        activate(w, design)
        w.do("Commands.Start AutoSaveFilesCommand")
    recover(w, "kill")


@act(2)
def crash_inside_assembly(w):
    edit_in_place(w)
    crash(w)


@act(1)
def crash_during_upload(w):
    """The next start sends what was saved."""
    if w.offline:
        raise Impossible
    work_on(w)
    w.do("Store.Tree", "Store.Answers slow 30000 upload")
    save(w)
    crash(w)


@act(3)
def put_back(w):
    """An older backup of the projects is put back. What they lack then is still on this computer."""
    def then(design):
        return backup.get(design, ([], ("", design.name, False)))

    def has_removed(design):
        return any(isinstance(what, Design) and what not in design.within()
                   for version in design.versions for what, _ in version.parts.values())

    def lost():
        """The designs whose files are newer. The name of a version is in no file, so it is lost for good."""
        return [each for each in w.stored
                if [version.time for version in each.versions] != [version.time for version in then(each)[0]]]

    if w.offline:
        raise Impossible
    restart(w)
    number, backup = w.pick(list(w.backups.items())[:-1])
    if any(then(each)[1] != place(each) for each in w.stored):
        raise Impossible
    # After an older backup, a design was saved anew. The program asks before that replaces the versions of then.
    if any(now.time != before.time for each in w.stored for now, before in zip(each.versions, then(each)[0])):
        raise Impossible
    if not w.cached:
        for design in lost():
            show(w, design)  # which downloads the newest version
        restart(w)
    if any(each.is_configured for each in lost()):  # which can also be saved with others that are recovered
        raise Impossible
    # Work that shows the same as the last version in the backup is recovered only if the files differ.
    if any(then(each)[0] and each.parts == then(each)[0][-1].parts for each in lost()):
        raise Impossible
    # An earlier version that is lost, too, becomes a design of its own if it was chosen or drawn. The model doesn't know
    # this design, nor the new components that only it has.
    if any(isinstance(what, Chosen) or isinstance(what, Derived) and has_removed(what.source)
           for each in lost() for what, _ in each.parts.values() if getattr(what, "source", None) in lost()):
        raise Impossible
    w.backups.popitem()
    w.runs[number].backup = w.runs[-1].backup = number
    recovered = lost()
    for design in recovered:
        design.lost = f" v{len(design.versions)}"
    for design in w.stored:
        design.versions = then(design)[0][:]
    for design in recovered:
        design.saved = design.versions[-1].parts if design.versions else {}
        design.known = len(design.versions)
    if w.stored and w.random.random() < 0.5:
        colleague_saves(w)  # which nothing that is recovered may replace without a question
    recover(w)


@act(1)
def shutdown(w):
    """The system ends the program, which then backs up everything by itself."""
    recover(w, "terminate")


def recover(w, end=None):
    """Starts the program again, recovers everything, and saves it."""
    changed = [design for design in w.designs if design.changed]
    shown = [tab for tab in w.tabs if tab not in changed and tab.within() & set(changed)]
    older = {tab: tab.known for tab in shown if tab.is_overtaken}
    if end:
        w.restart(end)
    tabs, w.tabs = w.tabs, []
    for design in w.designs:
        design.done, design.undone = [], []
        design.next = design.reserve_numbers()
    for design in changed:
        open_before_assembly(w, design)
    changed = [design for design in changed if design.changed]
    # Comes back with the components that were changed in it, and still without the versions of colleagues.
    older = {tab: known for tab, known in older.items()
             if any(each.changed_in == tab and each not in tabs for each in changed)}
    # The user first gives up or puts off some, but none that belong together in an assembly and its components. A save
    # whose upload was cancelled remains.
    together = {each.changed_in for each in changed}
    for design in changed[:]:
        if (design.changed_in or design in together or any(design.contains(each) for each in changed)
                or not design.is_last_save_stored):
            continue
        answer = w.random.choice(["No", "Delete", "", "Open", "Open", "Open"])
        if answer != "Open" and not put_off(w, design, answer):
            changed.remove(design)
    w.do("AutoSave.Recovery")
    for design in w.designs:
        design.lost = ""
    inside = set().union(*(design.within() for design in changed))
    w.tabs = [design for design in changed if not design.versions and design not in inside]
    w.forget()
    for design, design.known in older.items():
        w.tabs.append(design)
    # Assemblies come first, so that what was changed in them is saved together.
    for design in sorted(changed + shown, key=lambda each: -len(each.within())):
        show(w, design)
        w.look()
        save(w)


def open_before_assembly(w, design):
    """Opens a component by itself that was changed inside an assembly. The user hears of these changes."""
    inside = [each for each in design.within() if each.changed]
    if not (design.changed and design.changed_in and design.versions) or any(each.is_configured for each in inside):
        return
    answer = w.random.choice(["Yes", "No", "", None])
    if answer == "Yes":
        w.do("Test.Answer Yes")
        show(w, design)
        w.look()
        save(w)
        close(w, "Save")
    elif answer is not None and not inside and design.is_last_save_stored and not put_off(w, design, answer):
        design.changed_in = None


def put_off(w, design, answer):
    """Opens a design without the changes that can be recovered. Returns whether these are kept."""
    if answer == "Delete":
        # The dialog closes with the last entry. Otherwise its line counts as failed.
        entry = file_name(design).replace(".", design.lost + ".")
        w.do(f'Test.Dialog List "{entry}"', "Test.Dialog DeleteButton click", "Test.Answer Yes",
             "-AutoSave.ShowCrashRecoveryDialog")
    elif answer:
        w.do(f"Test.Answer {answer}")
    changes, design.parts = design.parts, design.saved
    # Without an answer, the line counts as failed.
    w.do(f"{'' if answer else '-'}Commands.Start CyclonOpenAttachmentCommand fileUri {path(design)}")
    w.look(design.shows(), design.is_drawing)
    w.do("Document.Close")
    if not answer:
        design.parts = changes
    return not answer
