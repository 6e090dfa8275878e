"""Copies the resource files of a module to the folder where it loads them.

    resources.py SOURCE TARGET THEME

All files below SOURCE are copied unchanged, except the icons. SOURCE/icons.json has the name of the picture for each
icon. The picture is in SOURCE/Drawings or, if it isn't there, in the icon theme. A key that ends in ".svg" is a single
file; any other key is a folder with a file for each size and colour.
"""

import json
import pathlib
import shutil
import sys

source, target, theme = map(pathlib.Path, sys.argv[1:])
SIZES = {"16": "16x16", "22": "24x24", "32": "32x32"}
# The line colour of the theme's pictures, and the colours that replace it in the variants of an icon.
INK = "#232629"
VARIANTS = {"": INK, "-dark": "#E9ECEF", "-highlight": "#0B65B8"}


def pictures(name):
    """Returns the picture's files by their sizes in the theme."""
    drawing = source / "Drawings" / f"{name}.svg"
    if drawing.exists():
        return {"22": drawing}
    for category in sorted(theme.iterdir()):
        found = {size: category / size / f"{name}.svg" for size in SIZES}
        found = {size: file for size, file in found.items() if file.exists()}
        if found:
            return found
    sys.exit(f"{source}/icons.json: there is no picture {name}")


def write(file, to, ink=INK):
    to.parent.mkdir(parents=True, exist_ok=True)
    to.write_text(file.read_text().replace(INK, ink))


shutil.rmtree(target, ignore_errors=True)
shutil.copytree(source, target, ignore=shutil.ignore_patterns("Drawings", "icons.json"))
for resource, name in json.loads((source / "icons.json").read_text()).items():
    found = pictures(name)
    if resource.endswith(".svg"):
        write(found.get("22") or found.get("32") or found["16"], target / resource)
        continue
    for size, file in found.items():
        for variant, ink in VARIANTS.items():
            write(file, target / resource / f"{SIZES[size]}{variant}.svg", ink)
