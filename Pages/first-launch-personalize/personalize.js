// The form for new users. A user who only wants to change his intent, which is his field of work, gets the form without
// the other questions.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";

const send = (type, data) => call("personalizeScreenCommand", { type, data });
const { data: input } = await send("GET_INPUT_DATA");
const { locale, mousePresets } = input;
const onlyIntent = "existingIntentId" in input;
const form = document.querySelector("form");
const error = make("span", { className: "error grow", role: "alert" });

const intents = {
    eDesign: ["Design", "design"],
    eCAM: ["Manufacturing", "samples"],
    eElectronics: ["Electronics", "grid"],
    eDrawing: ["Drawing", "drawing"],
    eSimulation: ["Simulation", "refresh"],
    eGenerative: ["Generative", "copy"],
};

// Only document types that this program can create. The first one is preselected.
const documentTypes = input.assemblyExperienceEnabled
    ? [["Part Design", locale.docTypePartDesign], ["Assembly Design", locale.docTypeAssemblyDesign], ["Hybrid Design", locale.docTypeHybridDesign]]
    : [["Design", locale.docTypeDesign]];
const units = ["mm", "cm", "m", "in", "ft"].map((unit) => [unit, locale[`docUnits${unit.toUpperCase()}`]]);
const presets = Object.keys(mousePresets);

/** Returns an empty answer and all answers whose keys begin with `start`. */
const answers = (start) => [
    ["", locale.selectOptionHint],
    ...Object.entries(locale).filter(([key]) => key.startsWith(start) && !key.endsWith("Question")),
];

function intentCard(id, chosen) {
    const [key, picture] = intents[id];
    return make(
        "label",
        { className: "card" },
        icon(picture),
        make("b", {}, locale[`intent${key}Name`]),
        make("input", { type: "radio", name: "intent", value: id, checked: id === chosen }),
        make("span", { className: "quiet" }, locale[`intent${key}Description`]),
    );
}

const choice = (name, label, options, chosen) =>
    make(
        "label",
        { className: "field" },
        make("span", {}, label),
        make("select", { name }, options.map(([value, text]) => make("option", { value, selected: value === chosen }, text))),
    );

const fields = () =>
    make(
        "div",
        { className: "fields" },
        choice("type", locale.defaultDocTypeLabel, documentTypes),
        choice("units", locale.docUnitsLabel, units, input.units),
        choice("teamSize", locale.teamSizeQuestion, answers("teamSize")),
        choice("experience", locale.previousCADExperienceQuestion, answers("CADExperience"), input.previousCADExperience),
        choice("mouse", locale.mousePresetQuestion, presets.map((name) => [name, name]), presets[input.mouseNavigationMode]),
        input.industryFieldEnabled && choice("industry", locale.industryQuestion, answers("industry")),
        make("div", { className: "mouse card", role: "group" }),
    );

function follow(event) {
    for (const radio of form.elements.intent) radio.parentElement.classList.toggle("chosen", radio.checked);
    if (onlyIntent) return;
    const { experience, mouse } = form.elements;
    // A user who has worked with another program probably wants its mouse buttons.
    if (event?.target === experience)
        mouse.value = presets.find((name) => experience.value.toLowerCase().endsWith(name.toLowerCase())) ?? mouse.value;
    const buttons = form.querySelector(".mouse");
    buttons.ariaLabel = locale.mousePresetLabel.replace("%product%", mouse.value);
    put(
        buttons,
        Object.entries(mousePresets[mouse.value]).map(([move, keys]) =>
            make("div", {}, make("h2", {}, locale[`${move}Label`]), make("span", { className: "quiet" }, keys)),
        ),
    );
}

function collect() {
    const value = (name) => form.elements[name]?.value || undefined;
    const intentSelectionData = { intentId: value("intent") };
    if (onlyIntent) return { intentSelectionData };
    return {
        intentSelectionData,
        documentPreferenceData: {
            units: value("units"),
            defaultDocument: { type: value("type"), override: value("type") !== documentTypes[0][0] },
        },
        mousePresetData: { mousePreset: value("mouse") },
        marketoData: { teamSize: value("teamSize"), previousCADExperience: value("experience"), industry: value("industry") },
    };
}

async function post(type, data) {
    error.textContent = (await send(type, data)).error ?? "";
}

// If a new user skips the form, an empty answer is sent, so that the form isn't shown again.
const leave = () => (onlyIntent ? post("POST_CLOSE_DIALOG") : post("POST_PERSONALIZATION_DATA", {}));
const chosen = input.intents.includes(input.existingIntentId) ? input.existingIntentId : input.intents[0];
const title = onlyIntent ? locale.intentChangeTitle.replace("%name%", () => input.userName) : locale.formTitle;

put(
    form,
    make(
        "main",
        {},
        make("header", {}, make("h1", {}, title), make("p", { className: "quiet" }, onlyIntent ? locale.intentChangeSubtitle : locale.formSubtitle)),
        make("div", { className: "intents", role: "radiogroup", "aria-label": title }, input.intents.map((id) => intentCard(id, chosen))),
        !onlyIntent && fields(),
    ),
    make(
        "footer",
        { className: "bar" },
        error,
        make("button", { type: "button", onclick: leave }, onlyIntent ? "Cancel" : "Skip"),
        make("button", { className: "main" }, locale.submitButtonText),
    ),
);
form.addEventListener("change", follow);
form.addEventListener("submit", (event) => {
    event.preventDefault();
    post(onlyIntent ? "POST_CHANGE_INTENT" : "POST_PERSONALIZATION_DATA", collect());
});
addEventListener("keydown", ({ key }) => key === "Escape" && onlyIntent && leave());
follow();
form.querySelector("input:checked").focus();
