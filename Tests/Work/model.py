"""What people rely on: a small model of the user's designs, and the script that brings the program into the same state.

A design consists of components. Each is a mark, which is a small box with a number, or another design. So whatever the
program shows can be written as the list of the marks in it, with the places that they were moved to."""
import random
from collections import namedtuple

PROJECT = "My First Project"

# What Undo takes back: the components of a design before and after a change, and the tab in which it was made. The
# position grows whenever any step is made, undone or redone. After an update, the design's own tab no longer reaches its
# steps.
Step = namedtuple("Step", "number design tab before after position ended", defaults=[False])

# What a save has stored: its description, the components, the number of the next one, and the marks that were shown, if
# all computers show the same; also when that was, as a growing number, whether the design itself had changes, and the
# name that the version has got.
Version = namedtuple("Version", "description parts next shown time changed name", defaults=[""])


class Mark:
    folder = ""
    table = None
    is_overtaken = False

    def __init__(self, number):
        self.name = f"M{number}"
        self.number = number

    def shows(self, moved=0, *_):
        return [(self.number, moved)]


class Derived:
    """The bodies that a design has taken over from another one. They follow it only when the user updates them."""

    versions = {}

    def __init__(self, source):
        self.source = source
        self.marks = source.shows(stored=True)
        self.versions = {each: each.in_project.time for each in {source} | source.within()}  # that the bodies are from

    def shows(self, moved=0, *_):
        return [(number, by + moved) for number, by in self.marks]


class Drawn(Derived):
    """The views in a drawing, which shows a design as far as places can be told apart: from the first mark on."""

    def __init__(self, source):
        super().__init__(source)
        first, lowest = (min(each[i] for each in self.marks) for i in (0, 1))
        self.marks = sorted({(number - first, by - lowest + edge) for number, by in self.marks for edge in (0, 1)})


class Table:
    """What a configured design consists of: the marks that each row of its table shows, and the active row."""

    def __init__(self, rows, active):
        self.rows, self.active = rows, active

    def shows(self, moved=0, *_):
        return [(number, moved) for number in sorted(self.rows[self.active])]


class Row(Derived):
    """A component that shows one row of a configured design, also after another one was activated there."""

    def __init__(self, source):
        self.source = source
        self.marks = source.shows()


class Chosen:
    """A component that always shows the same version of its design, since the user has chosen it."""

    def __init__(self, design, number):
        self.source = design
        self.version = design.versions[number - 1]
        self.marks = self.version.shown

    shows = Derived.shows


class Design:
    def __init__(self, name):
        self.name = name
        self.folder = ""  # with a slash at its end
        self.is_drawing = self.is_configured = False
        # The components as the user sees them, by their numbers: what each is, and how far it was moved.
        self.parts = self.saved = {}
        self.lost = ""  # what the list of designs to recover adds to its name, as " v2", after a backup was put back
        self.referring = None  # the last saved `parts` if it counts as changed since a component was saved
        # The number of the next component, and the one that it gets if the design is opened again before a save.
        self.next = self.stored_next = 6
        self.done, self.undone = [], []
        self.last_saved = 0  # the number of the last step that its newest version contains
        self.growing = True  # whether the model can tell the numbers of further components
        self.versions = []
        self.known = 0  # how many versions there were when the user's copy was opened or saved
        self.waiting = 0  # how many of the last versions wait until the user is online
        self.others = []  # what colleagues have saved since he went offline
        self.reserved = False  # for the user, since he began to change it
        self.changed_in = None  # the assembly in which the user has changed it in place since its last save
        self.context = None  # the same, also after that save
        self.edited_through = set()  # each component that he changed in place here, with the design that shows it

    @property
    def changes_in_place(self):
        return self.growing and not self.is_configured

    @property
    def table(self):
        what = self.parts.get(0, [None])[0]
        return what if isinstance(what, Table) else None

    @property
    def is_overtaken(self):
        return self.known < len(self.versions)

    def copy(self, name):
        copy = Design(name)
        copy.parts, copy.next, copy.growing = self.parts, self.next, self.growing
        copy.stored_next = self.stored_next
        copy.is_drawing, copy.is_configured = self.is_drawing, self.is_configured
        return copy

    @property
    def changed(self):
        return self.parts is not self.saved or not self.versions

    @property
    def has_own_changes(self):
        """Whether the user would be asked about its changes. That its components were saved needs no save here."""
        return self.changed and self.parts is not self.referring

    @property
    def is_last_save_stored(self):
        return bool(self.versions) and self.saved is self.versions[-1].parts

    @property
    def places(self):
        """The tabs in which its unsaved changes were made. To undo a saved step is a change, too."""
        return ([step.tab for step in self.done if step.number > self.last_saved]
                + [step.tab for step in self.undone if step.number <= self.last_saved])

    def find_place(self):
        """Notes in which other tab its unsaved changes were made. A new step drops those that were undone."""
        self.changed_in = next((place for place in self.places if place != self), None)

    def contains(self, design):
        """Also in a version that was chosen, or as the source of derived bodies. Insert refuses such circles."""
        parts = [what for what, _ in [*self.parts.values(), *self.saved.values()]]
        inner = [what if isinstance(what, Design) else getattr(what, "source", None) for what in parts]
        return any(each and (each == design or each.contains(design)) for each in inner)

    @property
    def in_project(self):
        """The version that colleagues see."""
        return (self.others or self.versions[:len(self.versions) - self.waiting])[-1]

    def shows(self, moved=0, stored=False, inside=False):
        """The marks in the design, at every depth, as the user sees them or as they are in the project. Inside others,
        a configured design shows only what was saved."""
        present = self.saved if inside and self.is_configured else self.parts
        parts = (self.in_project.parts if stored else present).values()
        return sorted(mark for what, by in parts for mark in what.shows(moved + by, stored, True))

    def within(self, removed=False, saved=False):
        """The designs in this one, at every depth; if wanted, also those that Undo can bring back, or only those whose
        saves reach it: not what is inside configured designs, or inside unchanged ones that a colleague has saved."""
        found, new = set(), {self}
        while new:
            design = new.pop()
            if saved and design != self and (design.is_configured or design.is_overtaken and not design.changed):
                continue
            steps = design.done + design.undone if removed else []
            states = [design.parts, *(step.before for step in steps), *(step.after for step in steps)]
            parts = {what for state in states for what, _ in state.values() if isinstance(what, Design)}
            new |= parts - found
            found |= parts
        return found

    @property
    def keeps_older(self):
        """Whether something in this design has taken over bodies that the project has newer versions of."""
        def are_older(parts):
            taken = [what.versions for what, _ in parts.values() if isinstance(what, Derived)]
            return any(each.in_project.time != time or are_older(each.in_project.parts)
                       for versions in taken for each, time in versions.items())
        return any(are_older(each.parts) for each in {self} | self.within())

    def reserve_numbers(self):
        """A file knows only the numbers of components that were ever stored."""
        self.stored_next = max(self.stored_next, *(number + 1 for number in self.parts), 6)
        return self.stored_next

    def store(self, description, time, offline=False):
        number = self.reserve_numbers()
        self.versions.append(Version(description, self.parts, number, self.shows(), time, self.changed))
        self.saved, self.referring = self.parts, None
        self.last_saved = self.done[-1].number if self.done else 0
        self.changed_in = None
        self.known = len(self.versions)
        self.waiting += offline
        self.reserved &= offline

    def arrive(self):
        """The user is online again. A save without changes is dropped if it would replace the work of others."""
        first = len(self.versions) - self.waiting
        mine = self.versions[first:]
        while self.others and mine and not mine[0].changed:
            mine.pop(0)
        self.versions[first:] = self.others + mine
        self.known = len(self.versions) if mine or not self.others else first
        self.waiting, self.others = 0, []
        self.reserved = self.changed


class Run:
    """A run of the program: its lines, and how it ends."""

    def __init__(self):
        self.lines = []
        self.end = "exit"
        self.cached = True  # whether copies of the designs are left from the run before
        self.backup = None  # the run before which the projects were backed up that are put back before this one
        self.expected = {}  # the marks that the program must show, by the number of the line that exports them


class World:
    def __init__(self, folder):
        self.folder = folder
        self.random = random.Random()
        self.designs = []
        self.tabs = []  # the open designs, the active one last
        self.closing = []  # those that close together now
        self.files = {}  # the marks in files of this computer
        self.runs = [Run()]
        self.offline = False
        self.automatic = False  # whether designs are saved when they are closed
        self.cached = True  # whether the newest versions of everything are on this computer
        self.backups = {0: {}}  # the versions of all designs, and their places, before some runs
        self.moving = None  # the tab in which the dialog of Move may still be open
        self.count = self.marks = self.steps = 0

    # ---- the script

    def do(self, *lines):
        self.runs[-1].lines += lines
        if self.tabs and "Document.Close" in lines:
            self.forget()

    def restart(self, end="exit"):
        self.runs[-1].end = end
        self.runs.append(Run())

    def look(self, shown=None, drawing=None):
        """Compares the active design with the model."""
        run = self.runs[-1]
        shown = self.active.shows() if shown is None else shown
        run.expected[len(run.lines)] = shown
        file = f"{self.folder}/{len(self.runs) - 1}-{len(run.lines)}"
        if drawing if drawing is not None else self.active.is_drawing:
            self.do(f"Document.CopyToDesktop {file}.v2d")
        else:  # an empty design can't be exported
            self.do(f"{'' if shown else '-'}KuCommands.ExportCmd {file}.obj")

    # ---- the designs

    @property
    def active(self):
        return self.tabs[-1]

    @property
    def stored(self):
        return [design for design in self.designs if design.versions]

    @property
    def insertable(self):
        return [design for design in self.stored
                if not design.is_drawing and not (design.is_configured and (design.changed or self.offline))]

    def change(self, design, parts):
        self.steps += 1
        design.done.append(Step(self.steps, design, self.active, design.parts, parts, self.steps))
        design.undone.clear()
        design.find_place()
        design.reserved |= not self.offline
        design.parts = parts
        if design.is_configured and any(design in each.within() for each in self.designs):
            self.cached = False  # others get its configurations from the project

    def insert(self, design, what, number=None):
        """Adds a component, or replaces the one with this number and keeps its place."""
        # A version that was chosen before also holds for the new instance.
        chosen = (part for part, _ in design.parts.values() if isinstance(part, Chosen) and part.source == what)
        what = next(chosen, Row(what) if what.table else what)
        if number is None:
            number, design.next = design.next, design.next + 1
        _, by = design.parts.get(number, (None, 0))
        self.change(design, design.parts | {number: (what, by)})

    def next_step(self, tab, undo):
        """The step that Undo or Redo reverses in a tab, or None. The program refuses one that later steps of other tabs
        hold back."""
        def steps(of):
            return [step for design in self.designs for step in of(design)
                    if tab == step.tab or tab == step.design and not step.ended]
        done, undone = steps(lambda design: design.done), steps(lambda design: design.undone)
        last = max((step.number for step in done + undone), default=0)
        step = max(done if undo else (step for step in undone if step.position > last),
                   key=lambda step: step.position, default=None)
        return step if step and (step.design.done if undo else step.design.undone)[-1] == step else None

    def depend_on(self, design, inside=()):
        """Those in a design that have no tab. Changes that were made in another open assembly belong to that, unless
        it is inside this one."""
        others = [tab for tab in self.tabs if tab != design and tab not in inside]
        return {each for each in design.within(removed=True) - set(self.tabs) if each.changed_in not in others}

    def has_changes(self, design):
        """Whether the user still works on this design, or on one that belongs to it."""
        return design.changed or any(each.changed for each in self.depend_on(design))

    def unsaved(self, tab):
        """The designs that lose changes if this tab closes. One that was also changed in place in another tab stays there
        as it is, unless it was removed there."""
        def is_kept(design):
            places = {design.changed_in, *design.places}
            return any(other in places and design in other.within()
                       for other in self.tabs if other not in (tab, design, *self.closing))
        return [each for each in {tab} | self.depend_on(tab) if each.changed and not is_kept(each)]

    def saved_with(self, design):
        """This design and those in it. Configured designs are saved only by themselves."""
        inside = design.within()
        return {design} | {each for each in inside | self.depend_on(design, inside) if not each.is_configured}

    def is_saved(self, design):
        return not any(each.changed for each in self.saved_with(design))

    def changes(self, design):
        """The designs that a save of this one must store. An unchanged design is saved if the user wants that."""
        return {each for each in self.saved_with(design) if each.changed} or {design}

    def save(self, design, description, closes=False):
        """Saves changed designs, also removed ones, and those shown that contain them, unless somebody else has changed
        these meanwhile."""
        changed = self.changes(design)
        time = self.number()
        for each in self.saved_with(design):
            shows_change = each == design or each in design.within() and changed & each.within(saved=True)
            if each in changed or shows_change and not each.is_overtaken:
                each.store(description, time, self.offline)
        # The design through which this one was changed in place can be saved with its new version, too, unless that was
        # saved because it closes.
        if design.context in self.tabs and not closes:
            for each in {design.context} | design.context.within():
                shows_it = ((each, design) in design.context.edited_through
                            and any(what == design for what, _ in each.parts.values()))
                if shows_it and not each.is_overtaken and each.versions and each.versions[-1].time < time:
                    if not each.changed or each.referring is None:
                        each.referring = each.saved
                    each.saved = dict(each.saved)
                    each.reserved |= not self.offline

    def close(self, design):
        for each in self.unsaved(design):
            each.parts, each.next = each.saved, each.stored_next
            each.changed_in = each.referring = None
            each.done, each.undone = [], []
        self.tabs.remove(design)
        for each in self.designs:
            if each.changed_in == design:
                each.changed_in = None  # the changes stay in the tab of their own design
            if each.context == design:
                each.context = None
        self.end_history(design)
        if not design.versions:
            self.designs.remove(design)
        self.forget()

    def end_history(self, design):
        """Only their own tabs can still undo what was changed in place in this one."""
        for each in self.designs:
            for steps in (each.done, each.undone):
                steps[:] = [step._replace(tab=each) if step.tab == design else step for step in steps]

    def update(self, design):
        """Components of the active design were brought up to date, which changes it and can't be undone."""
        design.parts = dict(design.parts)
        design.reserved = True
        self.end_undo(design)

    def end_undo(self, design):
        """Undo takes back nothing in this tab that was done until now."""
        self.end_history(design)
        for steps in (design.done, design.undone):
            steps[:] = [step._replace(tab=None if step.tab == design else step.tab, ended=True) for step in steps]

    def loaded(self):
        """The open designs, and those that they show or can show again."""
        return set(self.tabs).union(*(tab.within(removed=True) for tab in self.tabs))

    def forget(self):
        """Only loaded designs remember their steps. Whenever one closes, saved components that were removed from the
        others do so, too. They are loaded again if Undo brings them back."""
        kept = set(self.tabs) | {design for design in self.loaded() if design.changed}
        for design in set(self.designs) - kept.union(*(each.within() for each in kept)):
            design.done, design.undone = [], []
            design.reserved &= self.offline
            design.context = None
            design.edited_through = set()
            if not design.changed:  # which recovered designs still are
                design.next = design.stored_next = design.versions[-1].next
                design.known = len(design.versions)

    # ---- choices

    def pick(self, among):
        """One of these. If there is none, the act isn't possible now."""
        if not among:
            raise Impossible
        return self.random.choice(list(among))

    def number(self):
        """A new number, for a name or description."""
        self.count += 1
        return self.count


class Impossible(Exception):
    """The act makes no sense in the present state."""
