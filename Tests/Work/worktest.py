"""worktest.py PROGRAM [--seed N] [--count N] [--acts N] [--jobs N]

Plays random work in the program, and compares what it shows with a model. The same seed gives the same work again. Work
that fails is shortened to the acts that are needed for it, and printed as a script."""
import argparse
import json
import os
import random
import re
import shlex
import shutil
import signal
import subprocess
import sys
import tempfile
import zipfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from threading import Timer

from acts import ACTS, look_at_version, restart, show, work_online
from model import PROJECT, Impossible, World

PATIENCE = 300  # seconds for a run of the program
STOP = "Stop.Now"  # an unknown command. When the program says so, it gets a signal.
STATUS = {"exit": 0, "kill": -signal.SIGKILL, "terminate": 128 + signal.SIGTERM}


class Failure(Exception):
    """What the program did wrong, in one line."""


def do(world, act):
    """Returns whether the act was possible."""
    name, seed = act
    world.random = random.Random(seed)
    try:
        ACTS[name][1](world)
        return True
    except Impossible:
        return False


def choose(seed, count):
    """A sequence with this many possible acts: the name of each, and the seed of its choices."""
    chance = random.Random(seed)
    weights = [weight for weight, _ in ACTS.values()]
    world, acts = World(""), []
    while count:
        acts.append((chance.choices(list(ACTS), weights)[0], chance.random()))
        count -= do(world, acts[-1])
    return acts


def plan(acts, folder):
    """Writes the script for these acts. Those that make no sense in their place do nothing."""
    world = World(folder)
    for act in acts:
        do(world, act)
    if world.offline:
        work_online(world)
    restart(world)
    return world


def execute(program, data, lines, end="exit"):
    """Runs the program, and returns what it prints."""
    if end != "exit":
        lines = [*lines, "-" + STOP, "Transcripting.WaitWithEvents 100"]
    hangs = []
    with tempfile.TemporaryFile("w+", errors="replace") as errors:
        process = subprocess.Popen([program, "-data", data, "execute", *lines], text=True, errors="replace",
                                   env=os.environ | {"QT_QPA_PLATFORM": "offscreen"},
                                   stdout=subprocess.PIPE, stderr=errors)
        timer = Timer(PATIENCE, lambda: (hangs.append(True), process.kill()))
        timer.start()
        output = []
        for line in process.stdout:
            output.append(line)
            if line.startswith(STOP):
                process.send_signal(signal.SIGKILL if end == "kill" else signal.SIGTERM)
        status = process.wait()
        timer.cancel()
        errors.seek(0)
        reason = errors.read().strip()
    if hangs:
        raise Failure(f"It hangs. {reason}")
    if status != STATUS[end]:
        raise Failure(f"Status {status}: {reason}")
    return "".join(output)


def shown(file, expected):
    """The marks in an exported design, and how far each was moved. An empty design can't be exported."""
    if file.with_suffix(".v2d").exists():
        return drawn(file.with_suffix(".v2d"), expected[-1][0])
    boxes = []
    for line in file.read_text().splitlines() if file.exists() else []:
        if line.startswith("o "):
            boxes.append([])
        elif line.startswith("v "):
            boxes[-1].append([float(number) for number in line.split()[1:]])
    return sorted((round(min(x for x, _, _ in box) / 10), round(min(y for _, y, _ in box))) for box in boxes)


def drawn(file, last):
    """The edges of the marks in the view from the top of a drawing, which is as large as the sheet allows. So the place
    of the last mark tells the scale."""
    with zipfile.ZipFile(file) as package:
        design = json.loads(package.read("VeltraDrawingAssetType.1/Design.json"))
    view = next(each["properties"]["points"] for each in design["entities"] if each["properties"].get("name") == "Top")
    xs, ys = view[::2], view[1::2]
    unit = (max(xs) - min(xs)) / (last * 10 + 1)
    return sorted({(round((x - min(xs)) / unit) // 10, round((y - min(ys)) / unit)) for x, y in zip(xs, ys)})


def change_computer(folder):
    """The caches of two computers take turns. That of the second one is empty at first."""
    here, other, former = folder / "data/cloud", folder / "other", folder / "former"
    other.mkdir(exist_ok=True)
    here.rename(former)
    other.rename(here)
    former.rename(other)


def put_back(folder, number):
    """Makes a backup of the projects, or puts it back if it exists."""
    service, backup = folder / "data/data/service", folder / f"backup{number}"
    if backup.exists():
        shutil.rmtree(service)
        # The other computer would ask about each version that is lost now, also after that was recovered here.
        shutil.rmtree(folder / "other", ignore_errors=True)
    shutil.copytree(*(backup, service) if backup.exists() else (service, backup))


def perform(program, world, number):
    """Runs the program with the script of one run, and compares what it has shown."""
    run = world.runs[number]
    if run.backup is not None:
        put_back(world.folder, run.backup)
    if not run.cached:
        change_computer(world.folder)
    output = execute(program, world.folder / "data", run.lines, run.end)
    for line, expected in run.expected.items():
        found = shown(world.folder / f"{number}-{line}.obj", expected)
        if found != expected:
            raise Failure(f"Run {number + 1}, line {line + 1} shows {found} instead of {expected}")
    return output


def check_all(program, world):
    """Looks at the newest state of each design, and at each of its versions."""
    world.do("Store.Tree")
    for design in world.stored:
        show(world, design)
        world.look()
    world.runs[-1].cached = False
    shutil.rmtree(world.folder / "other", ignore_errors=True)
    world.restart()
    world.tabs = []
    tree, _ = json.JSONDecoder().raw_decode(perform(program, world, len(world.runs) - 2))
    found = {item["name"]: [(version["description"], version["milestone"])
                            for version in reversed(item["versions"])]
             for hub in tree["hubs"] for project in hub["projects"] if project["name"] == PROJECT
             for folder in [project, *project["folders"]] for item in folder["items"]}
    for design in world.stored:
        expected = [(version.description, version.name) for version in design.versions]
        if found.get(design.name) != expected:
            raise Failure(f"{design.name} has the versions {found.get(design.name)} instead of {expected}")
        for number in range(1, len(expected) + 1):
            look_at_version(world, design, number)
    perform(program, world, len(world.runs) - 1)


def play(program, template, acts):
    """Plays these acts. Returns the model with its script, and what went wrong."""
    with tempfile.TemporaryDirectory(prefix="worktest") as folder:
        shutil.copytree(template, Path(folder) / "data")
        world = plan(acts, Path(folder))
        try:
            for number in range(len(world.runs) - 1):
                perform(program, world, number)
            check_all(program, world)
        except Failure as failure:
            return world, str(failure)
    return world, None


def kind(failure):
    """The failure without its details, which change when acts are left out."""
    return failure and re.sub(r"\d+|\[.*?\]|Commands.Start|item::\S*", "", failure)[:60]


def shorten(program, template, acts, failure):
    """Leaves out acts as long as the others fail in the same way."""
    size = len(acts) // 2
    while size:
        start = 0
        while start < len(acts):
            fewer = acts[:start] + acts[start + size:]
            if kind(play(program, template, fewer)[1]) == kind(failure):
                acts = fewer
            else:
                start += size
        size //= 2
    return acts


def make_template(program, folder, count):
    """Makes a data folder with the marks, of which each sequence gets a copy."""
    lines = []
    for mark in range(1, count + 1):
        file = folder / f"M{mark}.obj"
        corners = [(mark * 10 + x, y, z) for x in (0, 1) for y in (0, 1) for z in (0, 1)]
        faces = "1 2 4,1 4 3,5 7 8,5 8 6,1 5 6,1 6 2,3 4 8,3 8 7,1 3 7,1 7 5,2 6 8,2 8 4".split(",")
        file.write_text("".join(["v %d %d %d\n" % corner for corner in corners] + [f"f {face}\n" for face in faces]))
        lines += [f"Document.newDesignFromLocal {file}", f"Dashboard.SaveCmd mark M{mark}", "Document.Close"]
    execute(program, folder / "data", lines)
    return folder / "data"


def main():
    options = argparse.ArgumentParser(usage=__doc__)
    options.add_argument("program")
    options.add_argument("--seed", type=int, default=random.randrange(10**6))
    options.add_argument("--count", type=int, default=100)
    options.add_argument("--acts", type=int, default=30)
    options.add_argument("--jobs", type=int, default=3)
    options = options.parse_args()
    with tempfile.TemporaryDirectory(prefix="worktest") as folder, ThreadPoolExecutor(options.jobs) as pool:
        template = make_template(options.program, Path(folder), options.acts)

        known = set()  # kinds of failures that were shortened already

        def attempt(seed):
            acts = choose(seed, options.acts)
            failure = play(options.program, template, acts)[1]
            if not failure:
                return True
            print(f"Seed {seed}: {failure}", flush=True)
            if kind(failure) in known:
                return False
            known.add(kind(failure))
            acts = shorten(options.program, template, acts, failure)
            world, last = play(options.program, template, acts)
            lines = [f"  {run.end}: {shlex.join(run.lines)}" for run in world.runs]
            names = ", ".join(name for name, _ in acts)
            print(f"\nSeed {seed}, shortened to {names}: {last}", *lines, sep="\n", flush=True)
            return False

        passed = list(pool.map(attempt, range(options.seed, options.seed + options.count)))
    print(f"{sum(passed)} of {len(passed)} sequences have passed, from seed {options.seed}")
    sys.exit(not all(passed))


main()
