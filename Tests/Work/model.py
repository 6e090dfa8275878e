"""What people rely on: a small model of the user's designs, and the script that brings the program into the same state.

A design consists of components. Each component shows a mark, which is a small box with a number, or another design. So
whatever the program shows can be written as the list of the marks in it, with the places that they were moved to."""
import random
from pathlib import Path

PROJECT = "My First Project"


class Design:
    def __init__(self, name):
        self.name = name
        # The components as the user sees them, by their numbers: what each shows, and how far it was moved.
        self.now = {}
        self.stored = None if name else self.now  # what the last save has stored
        self.next = 6  # the number of the next component
        self.done, self.undone = [], []
        self.changed_in = None  # the assembly in which the user has changed it in place since its last save
        self.saves = {}  # what each save has shown, by its description

    @property
    def changed(self):
        return self.now is not self.stored

    def change(self, components):
        self.done.append(self.now)
        self.undone.clear()
        self.now = components

    def insert(self, what):
        self.change(self.now | {self.next: (what, 0)})
        self.next += 1


class Run:
    """A run of the program: its lines, and how it ends."""

    def __init__(self):
        self.lines = []
        self.end = "exit"
        self.expected = {}  # what the program must have shown, by the number of the line that looks


class World:
    def __init__(self, folder):
        self.folder = Path(folder)
        self.random = random.Random()
        self.designs = {}
        self.tabs = []  # the names of the open designs, the active one last
        self.runs = [Run()]
        self.marks = self.names = self.descriptions = 0

    # ---- the script

    def do(self, *lines):
        self.runs[-1].lines += lines

    def restart(self, end="exit"):
        self.runs[-1].end = end
        self.runs.append(Run())

    def look(self, shown=None):
        """Compares the active design with the model."""
        run = self.runs[-1]
        shown = self.shows(self.tabs[-1]) if shown is None else shown
        run.expected[len(run.lines)] = shown
        # An empty design can't be exported.
        self.do(f"{'' if shown else '-'}KuCommands.ExportCmd {self.folder}/{len(self.runs) - 1}-{len(run.lines)}.obj")

    # ---- the designs

    @property
    def active(self):
        return self.designs[self.tabs[-1]] if self.tabs else None

    def shows(self, name, moved=0):
        """The marks in a design, at every depth."""
        if name not in self.designs:
            return [(int(name[1:]), moved)]
        parts = self.designs[name].now.values()
        return sorted(mark for what, by in parts for mark in self.shows(what, moved + by))

    def within(self, name, removed=False):
        """The names of the designs in a design, at every depth; if wanted, also of those that Undo can bring back."""
        design = self.designs[name]
        states = [design.now, *(design.done + design.undone if removed else [])]
        parts = {what for state in states for what, _ in state.values() if what in self.designs}
        return parts.union(*(self.within(part, removed) for part in parts))

    def unsaved(self, name):
        """The designs that lose changes if this one closes."""
        inner = self.within(name, removed=True) - set(self.tabs)
        return [each for each in sorted(inner | {name}) if self.designs[each].changed]

    def saved(self, name, description):
        """Notes that a design was saved, together with the changes in its components."""
        for each in self.within(name, removed=True) | {name}:
            design = self.designs[each]
            if design.changed or each == name:
                design.stored = design.now
                design.changed_in = None
                design.saves[description] = self.shows(each)

    def closed(self, name):
        lost = self.unsaved(name)
        self.tabs.remove(name)
        for each in lost:
            self.designs[each].now = self.designs[each].stored
            self.designs[each].changed_in = None
        if self.designs[name].stored is None:
            del self.designs[name]
        self.forget()

    def forget(self):
        """Only designs that are still open, or shown in others, remember their steps."""
        for name in self.designs.keys() - set(self.tabs).union(*(self.within(tab, removed=True) for tab in self.tabs)):
            design = self.designs[name]
            design.done, design.undone, design.next = [], [], max(design.now, default=5) + 1

    # ---- choices

    def pick(self, among):
        """One of these, or an act that isn't possible now."""
        if not among:
            raise Impossible
        return self.random.choice(sorted(among))

    def mark(self):
        self.marks += 1
        return f"M{self.marks}"

    def name(self):
        self.names += 1
        return f"D{self.names}"

    def description(self):
        self.descriptions += 1
        return f"s{self.descriptions}"


class Impossible(Exception):
    """The act makes no sense in the present state."""
