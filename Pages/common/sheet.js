// A page that is one table with buttons below it. The application says what it holds.

import { call, on } from "./bridge.js";
import { batched, make, put } from "./dom.js";
import { notify } from "./notice.js";
import { cover } from "./state.js";

const heading = make("h1", { className: "clipped" });
const table = make("table");
const place = make("div", { className: "place" }, table);
const footer = make("footer", { className: "bar" });
document.body.prepend(heading, place, footer);

let sheet;
let chosen;

/** Tests get the first two columns; the others hold numbers that differ from run to run. */
function report() {
    const rows = sheet.rows.map((cells, index) => [`row${index + 1}`, cells.slice(0, 2).join(": ")]);
    return call("CDEITTestFinished", { heading: sheet.heading, rows: String(rows.length), ...Object.fromEntries(rows) });
}

async function choose(row) {
    chosen = row;
    [...table.tBodies[0].rows].forEach((line, index) => line.setAttribute("aria-selected", index === row));
    await call("choose", { row });
}

/** Returns what went wrong. */
async function press(title) {
    const { error } = await call("press", { title });
    if (error) notify(error, { level: "error" });
    await draw();
    return error;
}

function line(cells, index) {
    const onkeydown = ({ key }) => (key === "Enter" || key === " ") && choose(index);
    const properties = { tabIndex: 0, "aria-selected": index === chosen, onclick: () => choose(index), onkeydown };
    return make("tr", properties, cells.map((text) => make("td", { title: text }, text)));
}

async function draw() {
    const next = await call("getSheet");
    if (JSON.stringify(next) === JSON.stringify(sheet)) return;
    sheet = next;
    chosen = undefined;
    heading.textContent = sheet.heading;
    const head = make("tr", {}, sheet.columns.map((title) => make("th", {}, title)));
    put(table, make("thead", {}, head), make("tbody", {}, sheet.rows.map(line)));
    cover(place, !sheet.rows.length && { icon: "info", text: sheet.whenEmpty });
    put(footer, sheet.buttons.map(({ title, isEnabled }) => make("button", { disabled: !isEnabled, onclick: () => press(title) }, title)));
    footer.hidden = !sheet.buttons.length;
    await report();
}

async function clickOn(text) {
    await draw();
    if (sheet.buttons.some(({ title }) => title === text)) return press(text);
    const row = sheet.rows.findIndex(([first]) => first === text);
    return row < 0 ? `The page has no "${text}".` : choose(row);
}

on("CDERefresh", batched(draw));
on("clickOn", async ({ text }) => call("pressed", { error: await clickOn(text) }));
addEventListener("keydown", ({ key }) => key === "Escape" && call("closeCDEUI"));
draw();
