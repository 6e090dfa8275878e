import { call, on, ticket } from "../common/bridge.js";
import { make, walkable, when } from "../common/dom.js";

const [commands, message, files] = ["commands", "message", "files"].map((id) => document.getElementById(id));
const keys = walkable(files);

const say = (...content) => {
    message.hidden = content.length === 0;
    message.replaceChildren(...content);
};

const open = (file) =>
    call("run", { id: "CyclonOpenAttachmentCommand", arguments: { fileUri: file.id, extUrn: file.id } }).then((opened) => {
        if (opened !== true) say(`“${file.name}” could not be opened.`);
    });

const row = (file) =>
    make(
        "li",
        {},
        make(
            "button",
            { className: "file", "data-row": "", title: file.name, onclick: () => open(file) },
            make("span", {}, file.name),
            make("span", { className: "quiet" }, file.location ?? ""),
            make("span", { className: "quiet" }, when(file.lastOpenedDate ?? file.lastModifiedTime)),
        ),
    );

let request = 0;
async function load() {
    const mine = ++request;
    try {
        const found = await ticket("get_recent_items");
        if (mine !== request) return;
        files.replaceChildren(...found.files.map(row));
        keys.refresh();
        if (found.files.length) say();
        else say("Designs that you open appear here.");
    } catch (error) {
        if (mine === request) say(`${error.message} `, make("button", { onclick: load }, "Try again"));
    }
}

// New asks what to design before it makes anything.
const details = { NewDocumentCommand: { delayExecution: 1, fromHomeTabNew: 1 } };

function offer({ commands: offered = [] }) {
    const buttons = offered.filter(({ id }) => id !== "CyclonOpenAttachmentCommand");
    commands.replaceChildren(
        ...buttons.map(({ id, text, enabled }, index) =>
            make(
                "button",
                {
                    disabled: !enabled,
                    className: index ? "" : "main",
                    onclick: () => call("run", { id, arguments: details[id] ?? {} }),
                },
                text,
            ),
        ),
    );
}

for (const event of ["ActivateHomeTab", "CDERefresh", "file_update", "refreshRecentData"]) on(event, load);
offer((await call("getCDEConfig")).inputData);
await load();
call("CDEDataLoadFinished");
