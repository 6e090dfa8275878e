import { call, on } from "../common/bridge.js";
import { make, put } from "../common/dom.js";

/** Asks the user why a tip wasn't useful. */
export async function showSurvey(insightId) {
    const { title, reasons = [] } = await call("insightFeedbackSurveyData", { insightId });
    const close = () => call("insightFeedbackClose");
    async function send() {
        const answers = new FormData(form);
        const comment = [answers.get("reason"), answers.get("more").trim()].filter(Boolean).join(": ");
        if (comment) await call("updateInsightStatus", { insightId, useful: false, comment });
        close();
    }
    const choice = (value) => make("label", { className: "bar" }, make("input", { type: "radio", name: "reason", value }), value);
    const form = make(
        "form",
        { onsubmit: (event) => (event.preventDefault(), send()) },
        make("h1", {}, "Why was this tip of no use?"),
        make("p", { className: "quiet" }, title),
        reasons.map(choice),
        make("textarea", { name: "more", placeholder: "Anything else?", "aria-label": "Anything else?" }),
        make("p", { className: "caption" }, "Your answer is kept on this computer."),
        make(
            "div",
            { className: "bar" },
            make("button", { type: "button", onclick: close }, "Cancel"),
            make("button", { className: "main" }, "Send"),
        ),
    );
    put(document.body, form);
    form.querySelector("input")?.focus();
    addEventListener("keydown", ({ key }) => key === "Escape" && close());
    on("sendFeedback", send);
    call("initialized");
}
