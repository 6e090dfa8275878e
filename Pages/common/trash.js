// Moves items to the trash and restores them.

import { on, ticket } from "./bridge.js";
import { dismiss, notify } from "./notice.js";
import { format, named, words } from "./texts.js";

const key = "FileDelete";
/** The key of the notice that nothing was deleted. */
const refusalKey = "FileDeleteRefused";

/** The ids of the items that the notice offers to restore. */
let offered = new Set();

/**
 * Closes the notice when all its items were restored in another way, for example with an assembly that shows them. The
 * home tab gets one event for several files, with a list of those that were `added`.
 */
function followRestored({ id, status, added = status === "added" ? [id] : [] }) {
    const restored = added.filter((each) => offered.delete(each));
    if (restored.length && !offered.size) dismiss(key);
}

let follows = false;

/**
 * Must be called after the page has been loaded. The first handler of an event also gets the earlier ones, for which
 * other modules wait.
 */
function follow() {
    if (!follows) for (const event of ["file_update", "folder_created"]) on(event, followRestored);
    follows = true;
}

/**
 * Moves items to the trash. If one is in use, moves none and returns the name of the text that explains it. Other
 * reasons may soon be over, such as a running upload, so their notice doesn't stay until the user closes it.
 */
export async function moveToTrash(items) {
    dismiss(refusalKey);
    const ids = { items: items.map(({ id }) => ({ id })) };
    const refuse = ({ message }) => {
        notify(message, { level: "warning", key: refusalKey });
        return { canceled: true };
    };
    const { using, canceled } = await ticket("delete_items", { ...ids, unlessInUse: true }).catch(refuse);
    if (using) return refusalToDelete(items, using);
    if (canceled) return;
    const text = format(words.deleted, named(items.map(({ name }) => name)));
    const offerUndo = () => {
        offered = new Set(ids.items.map(({ id }) => id));
        notify(text, { level: "good", key, action: { title: words.undo, run: undo } });
    };
    const undo = () => {
        const offer = offered;
        return ticket("restore_items", ids).catch(({ message }) => {
            // The user can try again, for example when he is online. A later deletion has its own offer.
            if (offered === offer) offerUndo();
            notify(message, { level: "warning", key: "offline" });
        });
    };
    follow();
    offerUndo();
}

/**
 * Returns the name of the text for a refusal. The last parameter counts the open designs, `here` in this program and
 * `elsewhere` by other users, and the files that other designs refer to.
 */
function refusalToDelete(items, { here, elsewhere, referenced }) {
    const [{ type }] = items;
    const isOne = items.length === 1;
    const several = items.some((item) => item.type !== type) ? "MultipleSelection" : type === "File" ? "MultipleFile" : "MultipleFolders";
    if (elsewhere) return `${elsewhere > 1 ? "Multiple" : ""}InUseDelete${isOne ? `Single${type}` : several}NotAllowed`;
    if (referenced) return isOne ? "deleteSingleRefWarning" : "deleteMultipleRefWarning";
    if (isOne && type === "File") return "LocalInUseDeleteSingleFileNotAllowed";
    return `${here > 1 ? "Multiple" : "Single"}LocalInUseDeleteMultipleFileNotAllowed`;
}
