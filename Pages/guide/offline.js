// Shown in the guide's panel when the tips aren't available. The page's address contains the reason.

import { call } from "../common/bridge.js";
import { cover } from "../common/state.js";
import { words } from "../common/texts.js";

const { table, lang } = await call("getLocalizedStringsForGuideOfflinePage");
const states = {
    loading: { icon: "spinner", text: words.loading },
    offline: {
        icon: "offline",
        title: table.GuideOfflineTitle,
        text: `${table.GuideOfflineText1} ${table.GuideOfflineText2}`,
    },
    error: {
        icon: "error",
        title: table.GuideErrorStateTitle,
        text: table.GuideErrorStateText1,
        action: { title: words.tryAgain, run: () => call("reloadGuide") },
    },
};
document.documentElement.lang = lang;
cover(document.querySelector("main"), states[new URLSearchParams(location.search).get("content")] ?? states.loading);
