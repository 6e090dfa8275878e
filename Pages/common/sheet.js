// A page with one table and buttons below it. The application provides the content.

import { call, on } from "./bridge.js";
import { Collection } from "./collection.js";
import { batched, make, put } from "./dom.js";
import { log } from "./log.js";
import { notify } from "./notice.js";
import { cover } from "./state.js";

const list = new Collection({
    label: document.title,
    glyph: () => document.body.dataset.glyph,
    onSelect: (rows) => call("choose", { rows: rows.map(({ id }) => id) }),
});
const heading = make("h1", { className: "clipped" });
const place = make("div", { className: "place" }, list.element);
const footer = make("footer", { className: "bar" });
document.body.prepend(heading, place, footer);

/** Sends the first two columns to tests. The parts list has part numbers in the third, which differ from run to run. */
function report({ heading, rows }) {
    const lines = rows.map((cells, index) => [`row${index + 1}`, cells.slice(0, 2).join(": ")]);
    call("CDEITTestFinished", { heading, rows: String(rows.length), ...Object.fromEntries(lines) });
}

async function press(title) {
    const { error } = await call("press", { title });
    if (!error) return;
    notify(error, { level: "error" });
    log("ERROR", `${title}: ${error}`);
}

async function draw() {
    const sheet = await call("getSheet");
    heading.textContent = sheet.heading;
    list.setColumns(sheet.columns.map((title, id) => ({ id, title, width: id ? 160 : 240, cell: ({ cells }) => cells[id] })));
    list.show(sheet.rows.map((cells, id) => ({ id, name: cells[0], cells })));
    cover(place, !sheet.rows.length && { icon: "info", text: sheet.whenEmpty });
    put(footer, sheet.buttons.map(({ title, isEnabled }) => make("button", { disabled: !isEnabled, onclick: () => press(title) }, title)));
    footer.hidden = !sheet.buttons.length;
    report(sheet);
}

on("CDERefresh", batched(draw));
addEventListener("keydown", ({ key }) => key === "Escape" && call("closeCDEUI"));
draw().then(() => list.focus());
