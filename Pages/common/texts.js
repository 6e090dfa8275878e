// Formats texts with placeholders, times and sizes for the user.

const language = new URLSearchParams(location.search).get("locale")?.replace("_", "-") || undefined;

/** Formats times in the computer's time zone, which may change while the page is open. */
function timeFormat(options) {
    let zone, known;
    return {
        format(time) {
            const now = new Date().getTimezoneOffset();
            if (now !== zone) [zone, known] = [now, new Intl.DateTimeFormat(language, options)];
            return known.format(time);
        },
    };
}
const clock = timeFormat({ hour: "numeric", minute: "2-digit" });
const day = timeFormat({ day: "numeric", month: "short" });
export const date = timeFormat({ dateStyle: "short" });
const number = new Intl.NumberFormat(language, { maximumFractionDigits: 1 });

/** Compares names for sorting: "Part 2" before "Part 10", ignoring the case. */
export const compareNames = new Intl.Collator(language, { numeric: true, sensitivity: "base" }).compare;

function filler(values) {
    let next = 0;
    return (text) => text.replace(/%(\d+)%|%[sd]/g, (_, place) => values[place ? place - 1 : next++] ?? "");
}

/** Follows the number of a version from before its design was converted, which belongs to a configuration now. */
export const ownerOf = ({ configuration }) => (configuration ? ` · ${configuration}` : "");

/** Replaces the placeholders "%1%", "%s" and "%d" by values. */
export const format = (text, ...values) => filler(values)(text);

/** Names a single item, and counts several. */
export const named = (names) => (names.length === 1 ? `“${names[0]}”` : `${names.length} items`);

/** Like `format`, for a text with markup. Only the tags <b>, <i> and <br> are used. Values are never read as markup. */
export function rich(text, ...values) {
    const fill = filler(values);
    const whole = document.createDocumentFragment();
    let place = whole;
    for (const piece of text.split(/(<\/?[a-z][^>]*>)/i)) {
        const [, closes, tag] = piece.toLowerCase().match(/^<(\/?)([a-z]+)/) ?? [];
        if (!tag) place.append(fill(piece));
        else if (tag === "br") place.append(document.createElement(tag));
        else if (tag !== "b" && tag !== "i") continue;
        else place = closes ? (place.parentNode ?? whole) : place.appendChild(document.createElement(tag));
    }
    return whole;
}

/** Returns "14:05" for today, "3 Mar" for this year, otherwise the whole date. */
export function when(milliseconds) {
    if (!milliseconds) return "";
    const then = new Date(milliseconds);
    const now = new Date();
    if (then.toDateString() === now.toDateString()) return clock.format(then);
    return (then.getFullYear() === now.getFullYear() ? day : date).format(then);
}

/** Calls a function soon after midnight, since `when` returns other texts on a new day. */
export function onNewDay(callback) {
    let known = new Date().toDateString();
    setInterval(() => {
        const today = new Date().toDateString();
        if (today === known) return;
        known = today;
        callback();
    }, 30000);
}

let pattern = "";

/** Sets the format for times, such as "dd.MM.yy HH:mm". The application passes the one of the operating system. */
export const writeTimesAs = (systemPattern) => (pattern = systemPattern);

/** Returns the date and the time in the format from `writeTimesAs` or, without one, in that of the page's language. */
export function exactly(milliseconds) {
    if (!milliseconds) return "";
    return pattern ? byPattern(milliseconds) : `${date.format(milliseconds)} ${clock.format(milliseconds)}`;
}

function byPattern(milliseconds) {
    const time = new Date(milliseconds);
    const hours = time.getHours();
    const values = { d: time.getDate(), M: time.getMonth() + 1, H: hours, m: time.getMinutes(), s: time.getSeconds() };
    values.h = /a/i.test(pattern) ? hours % 12 || 12 : hours;
    return pattern.replace(/'([^']*)'|y+|[Aa][Pp]?|([dMHhms])\2*/g, (field, quoted, letter) => {
        if (field.length > 2 && letter)
            return time.toLocaleString([], { [letter === "M" ? "month" : "weekday"]: field.length > 3 ? "long" : "short" });
        if (letter) return String(values[letter]).padStart(field.length, "0");
        return quoted ?? (field[0] === "y" ? String(time.getFullYear()).slice(-field.length) : hours < 12 ? "AM" : "PM");
    });
}

/** Returns a size such as "820 B" or "1.4 MB". */
export function bytes(count) {
    if (typeof count !== "number") return "";
    const units = ["B", "kB", "MB", "GB", "TB"];
    const step = Math.min(Math.floor(Math.log10(Math.max(count, 1)) / 3), units.length - 1);
    return `${number.format(count / 1000 ** step)} ${units[step]}`;
}

/** Returns the type of a file from its details. `hasDesignKinds` says whether to distinguish parts and assemblies. */
export function kindOf({ subType, extension, fileType, designKind }, hasDesignKinds = true) {
    if (subType === "ConfiguredDesign") return "Veltra Configured Design";
    if (extension !== "v3d") return extension === "v2d" ? "Drawing" : fileType;
    const kinds = { part: "Part Design", sheetMetal: "Sheet Metal Design", assembly: "Assembly Design" };
    return (hasDesignKinds && kinds[designKind]) || "Veltra Design";
}

/** The texts of the shared modules. Pages with translations replace some of them. */
export const words = {
    cancel: "Cancel",
    close: "Close",
    copied: "Copied %1%.",
    deleted: "Deleted %1%. To restore it later, open the project on the web.",
    failed: "Something went wrong.",
    loading: "Loading...",
    moreActions: "More actions",
    slow: "This takes longer than usual.",
    tryAgain: "Try again",
    undo: "Undo",
};
