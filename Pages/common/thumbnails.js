// The small pictures of versions. Only those that are on screen are asked for, several at a time.

import { ticket } from "./bridge.js";
import { batched } from "./dom.js";

const kept = 600;
/** By version: the picture's address, or the promise of it. */
const known = new Map();
let wanted = new Map();

const ask = batched(async () => {
    const asked = wanted;
    wanted = new Map();
    const found = await ticket("get_thumbnails", { ids: [...asked.keys()] }).catch(() => ({}));
    for (const [id, { answer, resolve }] of asked) {
        // A picture that is missing now may come later, so only those that exist are remembered. One that has
        // changed since the question is asked for again.
        if (known.get(id) === answer) found[id] ? known.set(id, found[id]) : known.delete(id);
        resolve(found[id] ?? "");
    }
    for (const oldest of known.keys()) {
        if (known.size <= kept) break;
        known.delete(oldest);
    }
}, 15);

/** The address of a version's picture, at once when it is known, else as a promise. Empty when it has none. */
export function thumbnail(versionUrn) {
    if (!versionUrn) return "";
    if (!known.has(versionUrn)) {
        const request = {};
        request.answer = new Promise((resolve) => (request.resolve = resolve));
        known.set(versionUrn, request.answer);
        wanted.set(versionUrn, request);
        ask();
    }
    return known.get(versionUrn);
}

/** The picture under this id has changed: it is asked for again. */
export const forgetThumbnail = (id) => known.delete(id);

/** The picture of a row of the service's lists. A design that waits for its upload has it under its own id. */
export const thumbnailOf = (item) => (item.type === "File" ? thumbnail(item.savedOffline ? item.id : item.versionUrn) : "");
