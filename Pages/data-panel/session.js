// Data from the application, and functions for requests to it.

import { call, on, ticket } from "../common/bridge.js";
import { notify } from "../common/notice.js";
import { format } from "../common/texts.js";

export const app = {
    texts: {},
    hub: {},
    role: "",
    online: true,
    commands: [],
    /** Whether the application distinguishes parts and assemblies. */
    hasDesignKinds: false,
    /** The lineages of designs that are open, and of cached ones. */
    open: new Set(),
    cached: new Set(),
    /** The ids of files and folders with running operations. The list shows them with a spinner. */
    busy: new Set(),
    /** The versions that stay on this computer for offline work. */
    kept: new Set(),
    /** The lineage of the active design; empty if it isn't in a project. */
    currentLineage: "",
    /** Whether other designs can be inserted into the active one. Into a drawing or a part they can't. */
    takesDesigns: false,
    /** Who has a design open or reserved, `{ inUsedByUserData, reserveUser }`, by the lineage of the design. */
    collaboration: new Map(),
};

/** Returns the translation of a text and fills in its placeholders. */
export const text = (name, ...values) => format(app.texts[name] ?? name, ...values);

export async function readLocalState() {
    const { online, currentLineage, takesDesigns, ...lists } = await call("getLocalState");
    Object.assign(app, { online, currentLineage, takesDesigns });
    for (const name of ["open", "cached", "kept"]) app[name] = new Set(lists[name]);
}

/** Reads the initial data. None of these requests waits for the service. */
export async function readSession() {
    const [{ table, lang }, hub, lastRole, hasDesignKinds, commands] = await Promise.all([
        call("getDashboardLocalizeStrings"),
        call("getCurrentHubInfo"),
        call("getUserRoleInCurrentHub"),
        call("isAssemblyExperienceModeEnabled"),
        call("getCommands"),
        readLocalState(),
    ]);
    document.documentElement.lang = lang;
    Object.assign(app, { texts: table, hub, role: app.role || lastRole, hasDesignKinds, commands: commands.map(({ id }) => id) });
}

/** Returns a promise of an option that is stored with the user's preferences. With `value`, the option is set first. */
export const option = async (name, value) => (await ticket("page_option", { name, value })).value;

/** Runs a command. If it fails, the command itself informs the user. */
export const run = (id, args = {}) => call("run", { id, arguments: args });

/** Whether the application's own menus would offer the command now. Check this before `run`, which doesn't. */
const isEnabled = async (id) => Boolean((await ticket("get_command_state", { id })).state?.Enabled);

export const warn = (title, reason) => call("showWarning", { title: text(title), text: reason });

export async function openFile({ id, name }, version = id) {
    if (!(await isEnabled("CyclonOpenAttachmentCommand"))) return warn("Open is unavailable", name);
    if (!app.online && !app.cached.has(id)) return warn("Open is unavailable", text("%s is not stored on this computer. Go online to open it.", name));
    await call("waitCursor", { show: true });
    await run("CyclonOpenAttachmentCommand", { fileUri: version, extUrn: id });
    call("waitCursor", { show: false });
}

export const showHistory = ({ id, versionUrn }) => run("HistoryCommand", { datasets: JSON.stringify([{ id, versionUrn }]) });

/** Sends a message and waits for the event with which the application answers after the user has decided. */
export function ask(message, args, answerEvent) {
    return new Promise((resolve) => {
        const stop = on(answerEvent, (answer) => {
            stop();
            resolve(answer);
        });
        call(message, args);
    });
}

/** Returns a function that runs `work` and shows its error if it fails. */
export const guarded =
    (work) =>
    async (...args) => {
        try {
            await work(...args);
        } catch (error) {
            call("logDashboardEvent", { message: error.message });
            notify(error.message, { level: "error" });
        }
    };

export const mayWrite = (item) => ["ADMIN", "EDITOR"].includes(item?.permission);
export const isDesign = (item) => item.type === "File" && item.extension === "v3d";
