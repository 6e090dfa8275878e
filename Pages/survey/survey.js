// Asks for a rating and a comment. The application writes them to a file.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";

const surveys = {
    profile: { question: "How well does Veltra fit your work?", ends: ["Not at all", "Very well"], more: "What do you use it for, and what is missing?" },
    update: { question: "How satisfied are you with this version?", ends: ["Not at all", "Very satisfied"], more: "What has become better or worse?" },
    impromptu: { question: "How satisfied are you with Veltra?", ends: ["Not at all", "Very satisfied"], more: "What would you like to tell us?" },
    nps: { question: "Before you go: how likely are you to recommend Veltra?", ends: ["Not likely", "Very likely"], more: "Why?", from: 0, to: 10 },
};

const type = new URLSearchParams(location.search).get("survey_type");
const { question, ends, more, from = 1, to = 5 } = surveys[type] ?? surveys.impromptu;
const { inputData } = await call("getCDEConfig");
const form = document.querySelector("form");
const note = make("p", { className: "caption", role: "status" }, "Your answers are saved to a file on this computer. Nothing is sent.");
const save = make("button", { className: "main", disabled: true }, "Save");
const close = () => call("closeCDEUI");
const mayRefuse = type !== "impromptu" && inputData.asksUnprompted;

const step = (value) => make("label", { className: "card" }, make("input", { type: "radio", name: "rating", value }), String(value));

function answers() {
    const { rating, comment } = form.elements;
    return { survey: type, question, rating: rating.value === "" ? null : Number(rating.value), comment: comment.value.trim() };
}

function thank(file) {
    put(
        form,
        make("main", { className: "state" }, icon("check"), make("h2", {}, "Thank you"), make("p", { className: "quiet file" }, `Your answers are in ${file}`)),
        make("footer", { className: "bar" }, make("span", { className: "grow" }), make("button", { type: "button", className: "main", onclick: close }, "Close")),
    );
    form.querySelector("button").focus();
}

put(
    form,
    make(
        "main",
        {},
        make("h1", {}, question),
        make("div", { className: "scale", role: "radiogroup", "aria-label": question }, Array.from({ length: to - from + 1 }, (_, i) => step(from + i))),
        make("div", { className: "ends caption" }, ends.map((end) => make("span", {}, end))),
        make("label", { className: "field" }, make("span", {}, more), make("textarea", { name: "comment", maxLength: 5000 })),
        note,
    ),
    make(
        "footer",
        { className: "bar" },
        mayRefuse && make("button", { type: "button", className: "plain", onclick: () => call("stopSurveys").then(close) }, "Don't Ask Again"),
        make("span", { className: "grow" }),
        make("button", { type: "button", onclick: close }, type === "impromptu" ? "Cancel" : "No, Thanks"),
        save,
    ),
);
form.querySelector("input").focus();
form.addEventListener("input", () => {
    const { rating, comment } = answers();
    save.disabled = rating === null && !comment;
});
form.addEventListener("submit", async (event) => {
    event.preventDefault();
    save.disabled = true;
    const { file, error } = await call("submitSurvey", answers());
    if (file) return thank(file);
    Object.assign(note, { className: "error", textContent: error });
    save.disabled = false;
});
addEventListener("keydown", ({ key }) => key === "Escape" && close());
