// For the small pages that have their texts from the data panel.

import { call, on } from "./bridge.js";
import { format } from "./texts.js";

let table = {};

/** Wait for this before the first `text`. */
export const textsLoaded = call("getDashboardLocalizeStrings").then((answer) => {
    table = answer.table;
    document.documentElement.lang = answer.lang;
});

/** The translation of a text, with its placeholders filled. */
export const text = (name, ...values) => format(table[name] ?? name, ...values);

// The colours come by themselves; this is for the scroll bars and fields.
on("UpdateUiTheme", ({ ThemeName }) => void (document.body.style.colorScheme = /dark/i.test(ThemeName) ? "dark" : "light"));
