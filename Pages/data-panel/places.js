// The current place of the panel and its content.

import { call, ticket } from "../common/bridge.js";
import { compareNames } from "../common/texts.js";
import { app, run, text } from "./session.js";

const recents = () => ({ id: "RECENT", type: "Clock", name: text("My Recent Data") });

export const place = {
    /**
     * The folders from the project's root to the current one, `{ id, name }`, or the recent files. Empty for the list
     * of projects.
     */
    path: [],
    search: "",
    /** The folder whose content is shown; null for other lists. */
    folder: null,
    order: "name",
};

export const isRecents = () => place.path[0]?.id === "RECENT";
export const folderId = () => (isRecents() ? undefined : place.path.at(-1)?.id);

/** Tells the application the current folder, since files are saved and uploaded there. */
export const announcePlace = () => call("setCurrentFolderPath", { path: isRecents() ? [] : place.path.map(({ id }) => id) });
export const upload = () => run("UploadCommand", { folder: folderId() });

function sorted(items) {
    const byName = (a, b) => compareNames(a.name, b.name);
    return items.sort(place.order === "name" ? byName : (a, b) => b.lastModifiedTime - a.lastModifiedTime);
}

async function projects() {
    const [own, samples] = await Promise.all([ticket("get_projects_list"), ticket("get_samples_projects_list")]);
    return [...sorted(own.projects), ...samples.projects];
}

/** Searches the list of projects if it is shown, and files in the whole hub. */
async function found(search) {
    const [all, { files }] = await Promise.all([place.path.length ? [] : projects(), ticket("search_items", { text: search })]);
    return [...all.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase())), ...sorted(files)];
}

/** The number of files in a partial list. This is more than a large screen shows. */
const firstScreen = 100;

/**
 * Returns a promise of `{ items, folder, isPartial }`. With `mayBePartial`, only the first files of a long folder are
 * loaded, unless the user works offline or has sorted the list by time.
 */
export async function fetchContents(mayBePartial) {
    if (place.search) return { items: await found(place.search) };
    if (isRecents()) return { items: (await ticket("get_recent_items")).files };
    if (!place.path.length) return { items: [recents(), ...(await projects())] };
    const first = mayBePartial && app.online && place.order === "name" ? firstScreen : 0;
    const { folder, folders, files, isPartial } = await ticket("get_folder_content", { id: folderId(), first });
    // Offline, files that can be opened come first.
    const isAtHand = ({ id }) => app.online || app.cached.has(id);
    sorted(files);
    return { folder, isPartial, items: [...sorted(folders), ...files.filter(isAtHand), ...files.filter((file) => !isAtHand(file))] };
}
