import { call, on, ticket } from "../common/bridge.js";
import { make, menu, walkable, when } from "../common/dom.js";

const part = (id) => document.getElementById(id);
const keys = walkable(part("items"));
/** Where the panel stands, from the project down. Empty: it lists the projects. */
let path = [];

const say = (...content) => {
    part("message").hidden = content.length === 0;
    part("message").replaceChildren(...content);
};

// ---- asking for a name

/** Opens the question, and closes it only when `work` has taken the name. */
function ask(question, confirm, name, work) {
    part("question").textContent = question;
    part("confirm").textContent = confirm;
    part("refusal").textContent = "";
    part("name").value = name;
    part("naming").onsubmit = async (event) => {
        event.preventDefault();
        part("confirm").disabled = true;
        try {
            await work(part("name").value.trim());
            part("naming").close();
            load();
        } catch (error) {
            part("refusal").textContent = error.message;
        }
        part("confirm").disabled = false;
    };
    part("naming").showModal();
    part("name").select();
}

function create() {
    const place = path.at(-1);
    if (place) {
        return ask("New folder", "Create", "", (name) => ticket("create_folder", { parentId: place.folder, name }));
    }
    ask("New project", "Create", "", (name) => ticket("create_project", { name }));
}

// ---- the list

const enter = (item) => () => {
    part("search").value = "";
    path.push({ id: item.id, folder: item.rootFolderUrn ?? item.id, name: item.name });
    load();
};

const open = (file) => async () => {
    const opened = await call("run", { id: "CyclonOpenAttachmentCommand", arguments: { fileUri: file.id, extUrn: file.id } });
    if (opened !== true) say(`“${file.name}” could not be opened.`);
};

const insert = async (file) => {
    const inserted = await call("run", { id: "VeltraImportCommand", arguments: { DashboardImportFile: file.id } });
    if (inserted !== true) throw new Error(`“${file.name}” could not be inserted.`);
};

/** What can be done with an item. Whoever may only look at it can still take a copy. */
function actions(item) {
    const isFile = item.type === "File";
    const isMine = ["ADMIN", "EDITOR"].includes(item.permission);
    const all = {
        "Insert into current design": isFile && item.extension === "v3d" && insert,
        Rename: isMine && (() => ask("Rename", "Rename", item.name, (name) => ticket("rename_item", { id: item.id, name }))),
        "Copy to …": item.type !== "Project" && (() => ticket("copy_items", { items: [item] })),
        "Move to …": item.type !== "Project" && isMine && (() => ticket("move_items", { items: [item] })),
        "Move to trash": item.type !== "Project" && isMine && (() => ticket("delete_items", { items: [item] })),
    };
    const run = (work) => async () => {
        try {
            await work(item);
            load();
        } catch (error) {
            say(error.message);
        }
    };
    return Object.fromEntries(Object.entries(all).filter(([, work]) => work).map(([name, work]) => [name, run(work)]));
}

function row(item) {
    const isFile = item.type === "File";
    const details = isFile
        ? [item.version && `V${item.version}`, when(item.lastModifiedTime), opened.has(item.id) && "open"]
        : [item.description];
    const line = make(
        "button",
        { className: "item", "data-row": "", title: item.name, onclick: isFile ? open(item) : enter(item) },
        make("span", {}, isFile ? item.name : `▸ ${item.name}`),
        make("span", { className: "caption" }, details.filter(Boolean).join(" · ")),
    );
    const choices = actions(item);
    const row = make("li", {}, line, Object.keys(choices).length ? menu(`Actions for ${item.name}`, choices) : null);
    row.dataset.id = item.id;
    return row;
}

async function contents() {
    const text = part("search").value.trim();
    if (text) return (await ticket("search_items", { text })).files;
    if (path.length) {
        const { folders, files } = await ticket("get_folder_content", { id: path.at(-1).folder });
        return [...folders, ...files];
    }
    const [own, samples] = await Promise.all([ticket("get_projects_list"), ticket("get_samples_projects_list")]);
    return [...own.projects, ...samples.projects];
}

/** The designs that are open, by their ids. */
let opened = new Set();

let request = 0;
async function load() {
    const mine = ++request;
    const steps = [{ name: "Projects" }, ...path];
    part("path").replaceChildren(
        ...steps.map(({ name }, index) =>
            make("button", { onclick: () => ((path = path.slice(0, index)), load()) }, name),
        ),
    );
    part("create").textContent = path.length ? "New folder" : "New project";
    call("setCurrentFolderPath", { path: path.map(({ folder }) => folder) });
    try {
        const [items, lineages] = await Promise.all([contents(), call("getOpenDocuments")]);
        if (mine !== request) return;
        opened = new Set(lineages);
        part("items").replaceChildren(...items.map(row));
        keys.refresh();
        if (items.length) say();
        else say(part("search").value ? "Nothing has this in its name." : "Nothing is here yet.");
    } catch (error) {
        if (mine === request) say(`${error.message} `, make("button", { onclick: load }, "Try again"));
    }
}

// ---- news

part("search").addEventListener("input", load);
part("create").onclick = create;
part("cancel").onclick = () => part("naming").close();
on("ActivateProjectFilter", () => part("search").focus());
on("waitCursor", ({ show }) => (document.body.style.cursor = show ? "wait" : ""));
on("showSpinner", ({ show, id }) => {
    for (const row of part("items").children) if (row.dataset.id === id) row.classList.toggle("busy", show);
});
const news = ["project_created", "project_updated", "folder_created", "folder_update", "file_update"];
for (const event of ["refreshDashboard", "CDERefresh", "documentOpened", "documentClosed", ...news]) on(event, load);

await load();
call("CDEDataLoadFinished");
