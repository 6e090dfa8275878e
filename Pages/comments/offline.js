import { text, textsLoaded } from "../common/panel-texts.js";
import { emptyState } from "../common/state.js";

await textsLoaded;
document.body.append(emptyState({ icon: "offline", text: text("Activity Feed Offline") }));
