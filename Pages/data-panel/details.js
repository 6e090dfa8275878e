// The dialogs with the details of a file and the members of a project.

import { call, ticket } from "../common/bridge.js";
import { framed } from "../common/collection.js";
import { showDialog } from "../common/dialog.js";
import { iconButton, make, put } from "../common/dom.js";
import { glyphOf } from "../common/icons.js";
import { load } from "../common/state.js";
import { bytes, exactly, kindOf, ownerOf, writeTimesAs } from "../common/texts.js";
import { thumbnailOf } from "../common/thumbnails.js";
import { app, ask, openFile, showHistory, text } from "./session.js";

/** Opens a dialog and fills it: `draw` receives the answer of `work`. Returns a function that fills it again. */
function showLoaded(title, work, draw) {
    const body = make("div", { className: "details" });
    const place = make("div", { className: "place" }, body);
    showDialog({ title, content: place });
    const fill = () => load(place, work, (answer) => void put(body, draw(answer)));
    fill();
    return fill;
}

/** The number of versions in the dialog. The complete history has its own window. */
const newestShown = 20;

const section = (title, rows) => (rows.length ? [make("h2", {}, text(title)), make("ul", {}, rows)] : []);
const twoLines = (first, second) => make("div", { className: "grow" }, make("div", {}, first), make("div", { className: "caption" }, second));

export function showDetails(item) {
    const { id } = item;
    const closing = (title, work) => {
        const onclick = ({ target }) => {
            target.closest("dialog").close();
            work();
        };
        return make("button", { type: "button", onclick }, text(title));
    };
    const related = (file) =>
        make("li", { className: "bar" }, twoLines(file.name, file.location), closing("View", () => call("showInLocation", file)));
    const configuration = (file) =>
        make("li", { className: "bar" }, twoLines(file.name, `V${file.version}`), closing("Show History", () => showHistory(file)));
    const draw = ([{ file, uses, usedIn, drawings, configurations }, { versions, formerVersions = [] }, pattern]) => {
        writeTimesAs(pattern);
        const all = versions.concat(formerVersions);
        const version = (row) =>
            make(
                "li",
                { className: "bar" },
                twoLines(`V${row.number}${ownerOf(row)} ${row.description}`, exactly(row.created) + text(" by %s", row.createdBy)),
                closing("Open", () => openFile({ ...file, id: row.lineageUrn ?? id }, row.versionUrn)),
            );
        return [
            framed(glyphOf(file), thumbnailOf(file)),
            twoLines(`${text(kindOf(file, app.hasDesignKinds))} · ${bytes(file.size)}`, text("Stored in: %s", file.location)),
            ...section("History", all.slice(0, newestShown).map(version)),
            all.length > newestShown && closing("Show History", () => showHistory(file)),
            ...section("Uses", uses.map(related)),
            ...section("Used In", usedIn.map(related)),
            ...section("Drawings", drawings.map(related)),
            ...section("Configurations", configurations.map(configuration)),
        ];
    };
    const work = () => Promise.all([ticket("get_item_details", { id }), ticket("get_item_history", { id }), call("getDateTimeFormat")]);
    showLoaded(item.name, work, draw);
}

export function showMembers(project) {
    const remove = async (member) => {
        const question = { title: text("Remove"), text: text("Remove %s from %s?", member.name, project.name) };
        if (!(await ask("showQuestion", question, "deleteDesign")).answerYes) return;
        await ticket("set_member", { id: project.id, userId: member.id, role: "" }).catch(({ message }) =>
            call("showWarning", { title: text("Operation failed"), text: message }),
        );
        fill();
    };
    const row = (canChange) => (member) =>
        make(
            "li",
            { className: "bar" },
            twoLines(member.name + (member.isInvited ? text(" - Invited") : ""), member.email),
            iconButton("mail", text("Write to %s", member.name), () => call("sendEmail", { To: member.email, Subject: project.name })),
            canChange && !member.isFixed && iconButton("close", `${text("Remove")}: ${member.name}`, () => remove(member)),
        );
    const draw = ({ members, canChange }) => make("ul", {}, members.filter(({ role }) => role).map(row(canChange)));
    const fill = showLoaded(text("Project Members"), () => ticket("get_members", { id: project.id }), draw);
}
