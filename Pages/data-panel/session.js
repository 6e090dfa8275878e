// What the page knows of the application, and how it asks it for things.

import { call, on, ticket } from "../common/bridge.js";
import { notify } from "../common/notice.js";
import { format } from "../common/texts.js";

export const app = {
    texts: {},
    hub: {},
    role: "",
    online: true,
    commands: [],
    /** Whether designs are parts or assemblies. */
    hasDesignKinds: false,
    /** Lineages of the designs that are open, of those in the cache, and of those on their way up. */
    open: new Set(),
    cached: new Set(),
    queued: new Set(),
    busy: new Set(),
    /** Who uses a design, by its lineage. */
    collaboration: new Map(),
};

/** The translation of a text, with its placeholders filled. */
export const text = (name, ...values) => format(app.texts[name] ?? name, ...values);

export async function readLocalState() {
    const { online, open, cached, queued } = await call("getLocalState");
    Object.assign(app, { online, open: new Set(open), cached: new Set(cached), queued: new Set(queued) });
}

/** None of this waits for the service. */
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

/** Promises what the user has chosen last; with a value, that is kept with their preferences first. */
export const option = async (name, value) => (await ticket("page_option", { name, value })).value;

/** Commands tell the user themselves when they fail. */
export const run = (id, args = {}) => call("run", { id, arguments: args });

/** Whether the application's own menus would offer the command now. `run` doesn't ask. */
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

/** Sends a message that the application answers with an event, once the user has decided. */
export function ask(message, args, answerEvent) {
    return new Promise((resolve) => {
        const stop = on(answerEvent, (answer) => {
            stop();
            resolve(answer);
        });
        call(message, args);
    });
}

/** Wraps what a button does, so that its failure is shown. */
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
