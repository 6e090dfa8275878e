// Moves items to the trash and restores them.

import { ticket } from "./bridge.js";
import { notify } from "./notice.js";
import { format, words } from "./texts.js";

/** Moves items to the trash. If one is in use, moves none and returns the name of the text that explains it. */
export async function moveToTrash(items) {
    const ids = { items: items.map(({ id }) => ({ id })) };
    const { using, canceled } = await ticket("delete_items", { ...ids, unlessInUse: true });
    if (using) return refusalToDelete(items, using);
    if (canceled) return;
    const undo = () => ticket("restore_items", ids).catch(({ message }) => notify(message, { level: "error" }));
    const names = items.length === 1 ? `“${items[0].name}”` : `${items.length} items`;
    notify(format(words.deleted, names), { level: "good", key: "FileDelete", action: { title: words.undo, run: undo } });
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
