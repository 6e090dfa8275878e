// The list of projects, folders and files, and the navigation between them.

import { call, ticket } from "../common/bridge.js";
import { Collection } from "../common/collection.js";
import { batched, make } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { showMenu } from "../common/menu.js";
import { dismiss } from "../common/notice.js";
import { abandon, cover, load } from "../common/state.js";
import { rich, when } from "../common/texts.js";
import { thumbnailOf } from "../common/thumbnails.js";
import { announcePlace, fetchContents, folderId, isRecents, place, upload } from "./places.js";
import { app, isDesign, mayWrite, openFile, readLocalState, run, text } from "./session.js";

const contents = document.getElementById("contents");
const search = document.getElementById("search");
export let list;
/** Draws the header, with the path of the current place and its buttons. Set by `makeList`. */
let drawPlace;

function caption(item) {
    if (item.type === "Clock") return text("A list of what you've recently been working on");
    if (item.type === "Project") return item.description ?? item.ownerFullName;
    const isMixed = place.search || isRecents();
    const isForeign = item.type === "File" && !["v3d", "v2d"].includes(item.extension);
    // The time is that of a waiting save, which gets its version only with the upload.
    const version = item.version && !item.waitsForUpload && `V${item.version}`;
    const parts = [isForeign && item.extension.toUpperCase(), version, when(item.lastModifiedTime), isMixed ? item.location : item.lastModifiedBy];
    return parts.filter(Boolean).join(" · ");
}

function avatars(id) {
    const { inUsedByUserData: users, reserveUser: holder } = app.collaboration.get(id) ?? {};
    const avatar = (title) => (person) => make("img", { className: "avatar", src: person.userAvatarPath, alt: title, title });
    const names = users?.userNameList.map(({ userName }) => userName).join(", ");
    const reserved = holder && (holder.releasingReservationTooltip ?? text("Reserved by %s", holder.userName));
    return [
        holder?.isOther && icon("lock", reserved),
        holder && avatar(reserved)(holder),
        ...(users?.userAvatarList.map(avatar(text("Open by %s", names))) ?? []),
    ];
}

function badges(item) {
    const { id, type, locked, waitsForUpload } = item;
    const isReadOnly = item.permission && !item.isSample && item.kind !== "sample" && !mayWrite(item);
    return [
        (locked || isReadOnly) && icon("lock", locked ?? text("Read-Only")),
        ...avatars(id),
        app.busy.has(id) && make("span", { className: "spinner" }),
        waitsForUpload && icon("upload", waitsForUpload),
        app.open.has(id) && make("span", { className: "open" }, icon("check", text("Open by %s", text("Me")))),
        type === "File" && !app.online && !app.cached.has(id) && icon("offline", text("not available")),
    ].filter(Boolean);
}

/** A drag can't leave the page, so the application handles it. */
function onDragStart(item, event) {
    event.preventDefault();
    if (item?.type !== "File") return;
    const picture = event.target.querySelector(".picture img")?.src;
    const items = list.selection.includes(item) ? list.selection : [item];
    const other = items.find((each) => !isDesign(each));
    if (!other) return run("ContinueDragFromDashboardCommand", { fileId: items.map(({ id }) => id).join(" "), DragDropThumbnail: picture });
    call("displayNotification", {
        image: "warning",
        title: text("%s can't be inserted.", other.name),
        description: text("Only Veltra designs can be dragged into a design."),
    });
}

export function openItem(item) {
    if (item.type === "File") return openFile(item);
    const step = { id: item.rootFolderUrn ?? item.id, name: item.name };
    goTo(item.type === "Folder" ? [...place.path, step] : [step]);
}

/** `menuOf` makes the menu of some items, `onKey` performs the action of a key, and `onPlace` draws the header. */
export function makeList(view, { menuOf, onKey, onPlace }) {
    drawPlace = onPlace;
    list = new Collection({
        label: text("Data"),
        view,
        picture: thumbnailOf,
        caption,
        badges,
        busy: ({ id }) => app.busy.has(id),
        onOpen: openItem,
        onMenu: (items, anchor) => showMenu(anchor, menuOf(items)),
        onDragStart,
    });
    contents.append(list.element);
    list.element.addEventListener("keydown", ({ key, altKey }) => {
        const leadsUp = key === "Backspace" || (key === "ArrowUp" && altKey);
        if (leadsUp && place.path.length) goTo(place.path.slice(0, -1), place.path.at(-1).id);
        else onKey(key, list.selection);
    });
    search.placeholder = search.ariaLabel = text("Search");
    search.oninput = batched(() => {
        place.search = search.value.trim();
        list.element.scrollTop = 0;
        refresh();
    }, 150);
    // No value is returned, since false would prevent the text field from handling the key.
    search.onkeydown = ({ key }) => void (key === "ArrowDown" && list.focus());
}

/** Whether the page knows who has the listed designs open. If it does, the application only sends changes. */
let knowsUsers = false;
/** Offline, the list doesn't show who has a design open, so the page has to ask again later. */
export const forgetUsers = () => void (knowsUsers = false);
/** The id of the item to select after the list is loaded. It stays set if the list is refreshed before that. */
let wantedId;
/** The id of the place that the user had to leave because it was no longer available. */
let lostId;

function emptiness() {
    if (place.search) return { icon: "search", title: text("Nothing has this in its name.") };
    const action = mayWrite(place.folder) && { title: text("Upload"), run: upload };
    return { icon: "folder", title: text("(empty)"), text: text("Saved and Uploaded files will appear here"), action };
}

/** The timer of the next attempt to load a list that could not be loaded. */
let retry = 0;

function stopRetrying() {
    clearTimeout(retry);
    retry = 0;
}

/**
 * Loads the list as soon as the service answers again, since no event tells when it does. Until then the error message
 * stays visible.
 */
function retryLater() {
    stopRetrying();
    const own = (retry = setTimeout(async () => {
        const isBack = await fetchContents(true).then(() => true, () => false);
        if (retry !== own) return;
        if (isBack) refresh();
        else retryLater();
    }, 5000));
}

/** Loads the list again. With `quiet`, the present list stays visible meanwhile. */
export function refresh({ quiet = false } = {}) {
    knowsUsers &&= quiet;
    const show = ([{ items, folder = null, isPartial }]) => {
        stopRetrying();
        place.folder = folder;
        if (folder) place.path.at(-1).name = folder.name;
        list.show(items);
        const find = (wanted) => wanted && items.find(({ id, rootFolderUrn }) => wanted === id || wanted === rootFolderUrn);
        if (find(lostId)?.permission) dismiss("lostPlace");
        const wanted = find(wantedId);
        if (wanted) list.select(wanted.id);
        wantedId = undefined;
        drawPlace();
        // Of a long folder, only the beginning was loaded. Once that is on screen, the whole folder is loaded.
        if (isPartial) return void requestAnimationFrame(() => setTimeout(() => place.folder === folder && refresh({ quiet: true })));
        if (folder) call("isDesignsForFolderUpdated", folder.id);
        call("refreshInUseBy", { refreshInUseCache: !knowsUsers });
        knowsUsers = true;
        if (!items.length) return emptiness();
    };
    const failure = () => {
        retryLater();
        return { title: rich(app.texts["<b>%s</b> is unavailable"], place.path.at(-1)?.name ?? text("Projects")) };
    };
    return load(contents, () => Promise.all([fetchContents(!quiet && !wantedId), readLocalState()]), show, { quiet, failure });
}

export function goTo(path, select) {
    Object.assign(place, { path, search: (search.value = ""), folder: null });
    dismiss("lostPlace");
    announcePlace();
    list.show([]);
    drawPlace();
    wantedId = select;
    return refresh();
}

/**
 * Loads the list and its path again after a change. The application shortens the path if a folder was deleted or moved
 * to another project, or if the user has lost the access to it. Then the list shows the remaining place, and a message
 * is returned.
 */
export async function followChanges() {
    const shown = folderId();
    const path = shown ? await call("getCurrentFolderPath") : place.path;
    if (shown !== folderId()) return;
    if (path.at(-1)?.id === place.path.at(-1)?.id) {
        // Folders in the path may have been renamed or moved within the project.
        place.path = path;
        return refresh({ quiet: true });
    }
    lostId = place.path[path.length].id;
    const isElsewhere = await ticket("get_folder_content", { id: lostId, first: 1 }).then(() => path.length > 0, () => false);
    if (shown !== folderId()) return;
    goTo(path);
    if (isElsewhere) return text("The folder has been moved out of the project.");
    return text("The location you selected was deleted or is no longer available.");
}

/** Removes everything from the page at the end of a session. */
export function clear() {
    stopRetrying();
    abandon(contents);
    cover(contents);
    document.body.replaceChildren();
}
