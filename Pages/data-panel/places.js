// Where the user is, and what is listed there.

import { call, ticket } from "../common/bridge.js";
import { compareNames } from "../common/texts.js";
import { app, run, text } from "./session.js";

const recents = () => ({ id: "RECENT", type: "Clock", name: text("My Recent Data") });

export const place = {
    /** `{ id, name }` of each folder from the project's root down, or the recent files. Empty: the projects. */
    path: [],
    search: "",
    /** The folder whose contents are listed; null elsewhere. */
    folder: null,
    order: "name",
};

export const isRecents = () => place.path[0]?.id === "RECENT";
export const folderId = () => (isRecents() ? undefined : place.path.at(-1)?.id);

/** The application saves and uploads into the folder that the panel shows. */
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

/** A search finds projects in their list, and files anywhere in the hub. */
async function found(search) {
    const [all, { files }] = await Promise.all([place.path.length ? [] : projects(), ticket("search_items", { text: search })]);
    return [...all.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase())), ...sorted(files)];
}

/** More files than a large screen shows. */
const firstScreen = 100;

/** Promises `{ items, folder, isPartial }`. With `mayBePartial`, a long folder gives only its beginning. */
export async function fetchContents(mayBePartial) {
    if (place.search) return { items: await found(place.search) };
    if (isRecents()) return { items: (await ticket("get_recent_items")).files };
    if (!place.path.length) return { items: [recents(), ...(await projects())] };
    const first = mayBePartial && app.online && place.order === "name" ? firstScreen : 0;
    const { folder, folders, files, isPartial } = await ticket("get_folder_content", { id: folderId(), first });
    // Offline, what can be opened comes first.
    const isAtHand = ({ id }) => app.online || app.cached.has(id);
    sorted(files);
    return { folder, isPartial, items: [...sorted(folders), ...files.filter(isAtHand), ...files.filter((file) => !isAtHand(file))] };
}
