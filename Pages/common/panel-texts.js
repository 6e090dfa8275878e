// Gives small pages the translated texts of the data panel.

import { call, on } from "./bridge.js";
import { format } from "./texts.js";

let table = {};

/** `text` can only be used after this promise is resolved. */
export const textsLoaded = call("getDashboardLocalizeStrings").then((answer) => {
    table = answer.table;
    document.documentElement.lang = answer.lang;
});

/** Returns the translation of a text and fills in its placeholders. */
export const text = (name, ...values) => format(table[name] ?? name, ...values);

// Sets the colours of scroll bars and input fields. `SingleTabBrowser` updates the theme's other colours.
on("UpdateUiTheme", ({ ThemeName }) => void (document.body.style.colorScheme = /dark/i.test(ThemeName) ? "dark" : "light"));
