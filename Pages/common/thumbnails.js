// The thumbnails of versions. Only those of visible items are loaded, several with one request.

import { ticket } from "./bridge.js";
import { batched } from "./dom.js";

const kept = 600;
/** The address of each version's thumbnail, or a promise of it. */
const known = new Map();
let wanted = new Map();

const ask = batched(async () => {
    const asked = wanted;
    wanted = new Map();
    const found = await ticket("get_thumbnails", { ids: [...asked.keys()] }).catch(() => ({}));
    for (const [id, { answer, resolve }] of asked) {
        // A missing thumbnail isn't cached, since it may exist later. A thumbnail that has changed since the request
        // isn't cached either.
        if (known.get(id) === answer) found[id] ? known.set(id, found[id]) : known.delete(id);
        resolve(found[id] ?? "");
    }
    for (const oldest of known.keys()) {
        if (known.size <= kept) break;
        known.delete(oldest);
    }
}, 15);

/**
 * Returns the address of a version's thumbnail if it is cached, otherwise a promise of it. The address is empty when
 * there is no thumbnail.
 */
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

/** Removes a thumbnail from the cache after it has changed. */
export const forgetThumbnail = (id) => known.delete(id);

/**
 * Returns the thumbnail for an item of a list. A design that waits for its upload has its thumbnail under the id of the
 * item.
 */
export const thumbnailOf = (item) => (item.type === "File" ? thumbnail(item.waitsForUpload ? item.id : item.versionUrn) : "");
