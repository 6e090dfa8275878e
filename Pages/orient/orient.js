// Explains the parts of a workspace.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";

// This comes first, so that the button works even if an error follows. The window has no other button for closing it.
const button = document.querySelector("button");
button.addEventListener("click", () => call("closeCDEUI"));
addEventListener("keydown", ({ key }) => key === "Escape" && button.click());
button.focus();

const { inputData } = await call("getCDEConfig");
const names = { design: "Design", cam: "Manufacture", electronicsDesign: "Electronics", electronicsLibrary: "Electronics Library" };
const presets = Object.values(inputData.mousePresets);
const mouse = presets[inputData.mouseNavigationMode] ?? presets[0];

const places = [
    ["Home, File and your tabs", "Open, save and switch between designs. Home lists your team's projects."],
    ["The toolbar", "The commands of this workspace. Its first button switches to another workspace."],
    ["The browser", "Everything that the design holds. Right-click an entry for more."],
    ["The canvas", `Pan: ${mouse.pan}\nOrbit: ${mouse.orbit}\nZoom: ${mouse.zoom}`],
    ["The cube", "Click a side or a corner to look from there."],
];

put(
    document.querySelector("ol"),
    places.map(([title, text]) => make("li", {}, make("h2", {}, title), make("p", { className: "quiet" }, text))),
);
document.querySelector("footer span").textContent = "You can change the units and the mouse at any time: Help > Quick Setup.";
button.textContent = inputData.btnTitle;
call("setOrientDialogTitle", `Welcome to the ${names[inputData.workspaceId] ?? inputData.workspaceId} workspace`);
