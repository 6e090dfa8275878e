// The page "My Veltra" with a greeting and links for starting.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { load } from "../common/state.js";
import { app, newDocument, run, selectPivot } from "./session.js";

const tile = (name, title, text, onclick) =>
    make("button", { className: "tile", onclick }, icon(name), make("b", {}, title), make("span", { className: "quiet" }, text));

const offer = (text, title, onclick) =>
    make("div", { className: "card bar" }, make("span", { className: "grow" }, text), make("button", { onclick }, title));

const advice = ({ configuration, intent }) => configuration.advice?.[intent] ?? configuration.advice?.default ?? "";

function draw(place, [user, { isHomeTabDefaultTab }, { hometabUrl }]) {
    const makeDefault = () => call("makeHomeTabDefaultExperience").then(() => welcome(place));
    const content = make(
        "div",
        { className: "welcome" },
        make("h2", {}, `Welcome, ${user.name}`),
        make("p", { className: "quiet" }, `You are working in ${app.hub.name}.`),
        make(
            "div",
            { className: "tiles" },
            tile("add", "Create a design", "Begin a part or an assembly.", () => newDocument(undefined, "fromHomeTabDesignTile")),
            tile("folder", "Open a file", "From your team or this computer.", () => run("OpenDesignCommand")),
            tile("samples", "Explore the samples", "Look around finished designs.", () => selectPivot("Samples")),
            tile("project", "Go to your projects", "Everything your team has made.", () => selectPivot("Projects")),
        ),
        // The advice for the user's focus is in FirstLaunchConfiguration.json. Without this file, the line is left out.
        user.configuration &&
            offer(`Your focus: ${user.localizedIntentName}. ${advice(user)}`, "Change", () => call("openIntentSelector")),
        !isHomeTabDefaultTab && offer("See this tab whenever Veltra starts.", "Start here", makeDefault),
        hometabUrl.startsWith("https:") && make("a", { href: hometabUrl }, "About the home tab"),
    );
    put(place, content);
}

export function welcome(place) {
    const ask = () => Promise.all(["myVeltraData", "getHomeTabSetting", "getHomeTabWebUrl"].map((message) => call(message)));
    return load(place, ask, (answers) => draw(place, answers));
}
