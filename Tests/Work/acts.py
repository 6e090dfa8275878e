"""What users do. Each act writes its lines into the script and changes the model as the program should change.

To add one, write a function with its weight: how often it is chosen, compared with the others."""
from model import PROJECT, Design, Impossible

ACTS = {}
USUAL = "User Saved"  # the description of a save for which the program doesn't ask for one


def act(weight):
    def add(function):
        ACTS[function.__name__] = (weight, function)
        return function
    return add


# ---- parts of several acts


def path(name, version=None):
    return f'"item::CBNP:1:{"V" if version else "L"}={PROJECT}/{name}{f"?{version}" if version else ""}"'


def insert(w, what):
    w.do(f"Commands.Start VeltraImportCommand path {path(what)}")


def show(w, name):
    """Opens the design, or goes to its tab."""
    if name in w.tabs:
        w.tabs.remove(name)
        w.do(f"Document.Activate {name}")
    else:
        w.do(f"Commands.Start CyclonOpenAttachmentCommand fileUri {path(name)}")
    w.tabs.append(name)


def work_on(w):
    """The active design, or any other one if none is open."""
    if not w.tabs:
        show(w, w.pick(stored(w)))
    return w.active


def stored(w):
    return [name for name, design in w.designs.items() if design.stored is not None]


def insertable(w, name):
    """The designs that can become a component of this one."""
    return [each for each in stored(w) if name != each and name not in w.within(each)]


def close(w, answer):
    """Closes the active design, and answers the question about changes if it has any."""
    design = w.active
    if w.unsaved(design.name):
        w.do(f'Test.Answer "{answer}"')
        if answer == "Save" and design.stored is None:
            w.do(f"Test.Dialog editName {design.name}", "Test.Dialog SaveButton click")
            w.saved(design.name, USUAL)
        elif answer == "Save":
            description = w.description()
            w.do(f"Test.Dialog description {description}", "Test.Dialog save click")
            w.saved(design.name, description)
    w.do("Document.Close")
    w.closed(design.name)
    if w.tabs:
        w.do(f"Document.Activate {w.tabs[-1]}")


def open_version(w, name, number, shown):
    """Looks at an earlier version, which must show what it showed when it was saved."""
    w.do(f"Commands.Start CyclonOpenAttachmentCommand fileUri {path(name, number)}")
    w.look(shown)
    w.do("Document.Close")


# ---- making and opening designs


@act(4)
def new_part(w):
    create(w)
    insert(w, mark := w.mark())
    w.active.insert(mark)
    save(w)


@act(6)
def new_assembly(w):
    parts = [w.pick(stored(w)) for _ in range(w.random.randint(1, 2))]
    create(w)
    for part in parts:
        insert(w, part)
        w.active.insert(part)
    save(w)


@act(1)
def create(w):
    name = w.name()
    w.do("Document.Create VeltraAssetType", f"Document.Rename {name}")
    w.designs[name] = Design(name)
    w.tabs.append(name)


@act(6)
def open_design(w):
    show(w, w.pick(stored(w)))
    w.look()


@act(4)
def another_tab(w):
    show(w, w.pick(w.tabs[:-1]))
    w.look()


# ---- changing them


@act(8)
def insert_mark(w):
    design = work_on(w)
    insert(w, mark := w.mark())
    design.insert(mark)


@act(5)
def insert_design(w):
    design = work_on(w)
    insert(w, part := w.pick(insertable(w, design.name)))
    design.insert(part)


@act(3)
def delete(w):
    design = work_on(w)
    number = w.pick(design.now)
    w.do(f"Selections.Set {number}", "Commands.Start DeleteCommand")
    design.change({each: part for each, part in design.now.items() if each != number})


@act(3)
def move(w):
    design = work_on(w)
    number = w.pick(design.now)
    what, by = design.now[number]
    by = (by + w.random.randint(1, 9)) % 10
    w.do(f"Selections.Set {number}", "Commands.Start MoveCommand", f"Commands.SetInput MoveY {by}",
         "Commands.Start CommitCommand")
    design.change(design.now | {number: (what, by)})


@act(4)
def undo(w):
    design = work_on(w)
    if not design.done:
        raise Impossible
    w.do("Commands.Start UndoCommand")
    design.undone.append(design.now)
    design.now = design.done.pop()


@act(2)
def redo(w):
    design = work_on(w)
    if not design.undone:
        raise Impossible
    w.do("Commands.Start RedoCommand")
    design.done.append(design.now)
    design.now = design.undone.pop()


@act(10)
def edit_in_place(w):
    """Changes a component on the first or second level while its assembly stays on the screen."""
    assembly = design = work_on(w)
    way = []
    for _ in range(w.random.randint(1, 2)):
        parts = [number for number, (what, _) in design.now.items() if what in w.designs]
        if parts:
            way.append(w.pick(parts))
            design = w.designs[design.now[way[-1]][0]]
    if not way:
        raise Impossible
    w.do(f"Selections.Set {'/'.join(map(str, way))}", "Commands.Start EditInPlaceCmd")
    insert(w, mark := w.mark())
    w.do("Commands.Start EndEditInPlaceCmd")
    design.insert(mark)
    design.changed_in = assembly.name
    w.look()


# ---- saving and closing


@act(10)
def save(w):
    design = work_on(w)
    description = w.description()
    w.do(f"Dashboard.SaveCmd {description}" + (f" {design.name}" if design.stored is None else ""))
    w.saved(design.name, description)


@act(4)
def save_as(w):
    design = work_on(w)
    if design.stored is None:
        raise Impossible
    copy = Design(w.name())
    if any(w.designs[each].changed_in == design.name for each in w.within(design.name)):
        w.do("Test.Answer Continue")
    w.do(f"Test.Dialog editName {copy.name}", "Test.Dialog SaveButton click", "Commands.Start CyclonSaveAsCommand")
    copy.now, copy.next = design.now, design.next
    design.now = design.stored
    w.designs[copy.name] = copy
    w.tabs[-1] = copy.name
    w.saved(copy.name, USUAL)
    w.forget()
    w.look()


@act(6)
def close_and_save(w):
    work_on(w)
    close(w, "Save")


@act(3)
def close_without_saving(w):
    work_on(w)
    close(w, "Don't Save")


@act(2)
def cancel_closing(w):
    work_on(w)
    if not w.unsaved(w.tabs[-1]):
        raise Impossible
    w.do("Test.Answer Cancel", "-Document.Close")
    w.look()


# ---- the end of the program


@act(2)
def restart(w):
    while w.tabs:
        close(w, w.pick(["Save", "Don't Save"]))
    w.restart()


@act(2)
def crash(w):
    """Kills the program after it has made its backups."""
    for name in w.tabs:
        w.do(f"Document.Activate {name}", "Commands.Start AutoSaveFilesCommand")
    recover(w, "kill")


@act(2)
def shutdown(w):
    """The system ends the program, which then backs up everything by itself."""
    recover(w, "terminate")


def recover(w, end):
    """Starts the program again, and recovers everything. An assembly is recovered together with its components."""
    changed = {name for name, design in w.designs.items() if design.changed}
    w.tabs = [name for name in w.tabs if changed & (w.within(name) | {name})]
    w.restart(end)
    w.do("AutoSave.Recovery")
    for name in w.tabs:
        w.designs[name].now = dict(w.designs[name].now)  # counts as changed from now on
    w.forget()
    for name in sorted(changed):
        show(w, name)
        w.look()
