// Line icons on a grid of 24 by 24, in the colour of the surrounding text.

const ring = "M3 12a9 9 0 1 0 18 0a9 9 0 1 0-18 0";
const sheet = "M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8zM14 3v5h5";
const cloud = "M7 18a4.5 4.5 0 0 1-.6-8.96a6 6 0 0 1 11.5 1A4 4 0 0 1 17.5 18z";

const paths = {
    add: "M12 5v14M5 12h14",
    back: "M15 6l-6 6 6 6",
    cached: `${ring}M12 7.5v8M8.5 12.5l3.5 3.5 3.5-3.5`,
    check: "M5 12.5l4.5 4.5L19 7.5",
    clock: `${ring}M12 7v5l3.5 2`,
    close: "M6 6l12 12M18 6L6 18",
    comment: "M4 5h16v11H11l-4.5 4v-4H4z",
    copy: "M9 9h11v11H9zM15 5V4H4v11h1",
    design: "M12 3l8 4.5v9L12 21l-8-4.5v-9zM4 7.5l8 4.5 8-4.5M12 12v9",
    down: "M6 9l6 6 6-6",
    drawing: "M3 5h18v14H3zM13 19v-4h8M6.5 8.5h5v4h-5z",
    error: `${ring}M12 7.5V13M12 16.4v.1`,
    external: "M14 4h6v6M20 4l-9 9M18 14v6H4V6h6",
    file: sheet,
    filter: "M4 7h16M7 12h10M10 17h4",
    flag: "M6 21V4M6 4h12l-3 4.5 3 4.5H6",
    folder: "M3 7a2 2 0 0 1 2-2h4l2.5 2.5H19a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z",
    forward: "M9 6l6 6-6 6",
    grid: "M4 4h6.5v6.5H4zM13.5 4H20v6.5h-6.5zM4 13.5h6.5V20H4zM13.5 13.5H20V20h-6.5z",
    image: "M4 5h16v14H4zM4 16l5-5 4 4 2.5-2.5L20 17M15.5 9v.1",
    info: `${ring}M12 11v5.5M12 7.5v.1`,
    invite: "M6 8a4 4 0 1 0 8 0a4 4 0 1 0-8 0M3 20c0-3 3-5 7-5c1.5 0 2.8.3 4 .8M19 14v6M16 17h6",
    list: "M9 6h11M9 12h11M9 18h11M4.5 6h.1M4.5 12h.1M4.5 18h.1",
    lock: "M6 11h12v9H6zM8.5 11V8a3.5 3.5 0 0 1 7 0v3",
    mail: "M3 6h18v12H3zM3 7l9 6.5L21 7",
    more: "M4.3 12a.7.7 0 1 0 1.4 0a.7.7 0 1 0-1.4 0M11.3 12a.7.7 0 1 0 1.4 0a.7.7 0 1 0-1.4 0M18.3 12a.7.7 0 1 0 1.4 0a.7.7 0 1 0-1.4 0",
    offline: `${cloud}M4 3l16 18`,
    pause: "M9 6v12M15 6v12",
    people: "M5.5 8a3.5 3.5 0 1 0 7 0a3.5 3.5 0 1 0-7 0M2.5 19c0-3 3-4.5 6.5-4.5s6.5 1.5 6.5 4.5M15.5 4.8a3.5 3.5 0 0 1 0 6.4M18 14.8c2 .7 3.5 2 3.5 4.2",
    person: "M8 8a4 4 0 1 0 8 0a4 4 0 1 0-8 0M5 20c0-3 3-5 7-5s7 2 7 5",
    pin: "M9 4h6l-.5 6 3.5 4H6l3.5-4zM12 14v7",
    point: "M12 21c-4-5-6-8-6-11a6 6 0 0 1 12 0c0 3-2 6-6 11zM12 10v.1",
    project: "M3 8h18v11H3zM9 8V5h6v3M3 13h18",
    refresh: "M20 12a8 8 0 1 1-2.5-5.8L20 8.5M20 4v4.5h-4.5",
    samples: "M12 3l9 5-9 5-9-5zM3 12l9 5 9-5M3 16l9 5 9-5",
    search: "M4 10.5a6.5 6.5 0 1 0 13 0a6.5 6.5 0 1 0-13 0M15.5 15.5L20 20",
    sort: "M8 5v14M4.5 15.5L8 19l3.5-3.5M16 19V5M12.5 8.5L16 5l3.5 3.5",
    trash: "M5 7h14M10 7V4h4v3M7 7l1 13h8l1-13",
    up: "M6 15l6-6 6 6",
    upload: "M12 16V4M7.5 8.5L12 4l4.5 4.5M4 15v5h16v-5",
    warning: "M12 4l9.5 16h-19zM12 10v4.5M12 17.2v.1",
};

/** Creates an icon. Screen readers ignore it if it has no label. */
export function icon(name, label) {
    const make = (tag) => document.createElementNS("http://www.w3.org/2000/svg", tag);
    const picture = make("svg");
    picture.setAttribute("class", "icon");
    picture.setAttribute("viewBox", "0 0 24 24");
    picture.appendChild(make("path")).setAttribute("d", paths[name]);
    if (label) picture.appendChild(make("title")).textContent = label;
    picture.setAttribute(...(label ? ["role", "img"] : ["aria-hidden", "true"]));
    return picture;
}

const kinds = { v3d: "design", v2d: "drawing", png: "image", jpg: "image", jpeg: "image" };

/** Returns the name of the icon for a project, folder or file. */
export const glyphOf = (item) =>
    item.type === "File" ? (kinds[item.extension?.toLowerCase()] ?? "file") : item.type.toLowerCase();
