// Carries out the requests of automated tests, in any page. The bridge loads it with the first of them.

import { call, isWaiting, on } from "./bridge.js";
import { endHaste } from "./dom.js";

/** How long a step waits for what it needs, unless it names another time. In seconds. */
const usualPatience = 30;

// ---- finding elements

/** Names for elements, so that scripts need not follow changes of the markup. */
const locators = {
    "new-folder-button": "#createFolder, #newFolder",
    "new-folder-button-text": "#createFolder, #newFolder",
    "new-project-button": "#createProject, #newProject",
    "upload-button": "#tools #upload, header #upload",
    "search-field": "#search",
    "team-button": "#switcher, .side #team",
    "current-pivot": ".pivots [aria-current]",
    "current-location": ".way h1, #path [aria-current]",
    "selected-item": ".item[aria-selected=true] .name",
    "dialog-field": "dialog input",
};

const tidy = (text) => (text ?? "").replace(/\s+/g, " ").trim();
const all = (selector, root = document) => [...root.querySelectorAll(selector)].filter((e) => e.getClientRects().length);
const controls = "button, a, input, select, textarea, label, .item";

/** What a person could reach now, from the front to the back. */
const layers = () => [...all(".menu"), document.querySelector("dialog[open]") ?? document.body];

function namesOf(element) {
    const own = [...element.childNodes].filter((node) => node.nodeType === Node.TEXT_NODE).map((node) => node.data);
    return [own.join(""), element.ariaLabel, element.placeholder, element.title].map(tidy).filter(Boolean);
}

/** A list draws only the items that are on screen, so the wanted one may have to be scrolled to. */
function scrollTo(name, layer) {
    for (const { collection } of all(".collection", layer)) collection.scrollTo((item) => item.name === name);
}

/** `locator` is one of the names above, a selector that begins with "#", "." or "[", or the text of an element. */
function find(locator) {
    if (Object.hasOwn(locators, locator)) return all(locators[locator])[0];
    if (/^([#.][a-z]|\[)/i.test(locator)) return all(locator)[0];
    for (const layer of layers()) {
        scrollTo(locator, layer);
        const named = all("*", layer).filter((element) => namesOf(element).includes(locator));
        const control = named.map((element) => element.closest(controls)).find(Boolean);
        if (named.length) return control?.control ?? control ?? named[0];
    }
}

function need(locator) {
    const element = find(locator);
    if (!element) throw new Error(`"${locator}" is not on the page`);
    return element;
}

const isDisabled = (element) => Boolean(element.closest(":disabled, [aria-disabled=true], [inert]"));

function usable(locator) {
    const element = need(locator);
    if (isDisabled(element)) throw new Error(`"${locator}" is disabled`);
    return element;
}

// ---- reading

const valueOf = (element) => (element.matches("input, select, textarea") ? element.value : tidy(element.innerText) || tidy(element.ariaLabel));

const properties = {
    value: (locator) => valueOf(need(locator)),
    isDisplayed: (locator) => Boolean(find(locator)),
    isSelected: (locator) => Boolean(need(locator).closest("[aria-selected=true], [aria-current]")),
    isChecked: (locator) => need(locator).matches(":checked, [aria-checked=true]"),
    isReadonly: (locator) => Boolean(need(locator).readOnly) || isDisabled(need(locator)),
};

const texts = (selector) => () => all(selector).map(valueOf).filter(Boolean);
const itemsOfLists = () => all(".collection").flatMap(({ collection }) => collection.items);

/** Whether a person can scroll to what lies beyond the edge in this direction, "X" or "Y". A page itself scrolls only down. */
function scrolls(element, direction) {
    for (let box = element.parentElement; box; box = box.parentElement) {
        const overflow = getComputedStyle(box)[`overflow${direction}`];
        if (box === document.body) return direction === "Y" && overflow !== "hidden";
        if (/auto|scroll/.test(overflow)) return true;
    }
}

function isOutOfReach(element) {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const isBeside = left < -1 || right > innerWidth + 1;
    const isAboveOrBelow = top < -1 || bottom > innerHeight + 1;
    return (isBeside && !scrolls(element, "X")) || (isAboveOrBelow && !scrolls(element, "Y"));
}

/** None of them holds a time or an id, so that their results can be compared from run to run. */
const queries = {
    items: () => itemsOfLists().map(({ name }) => name),
    selection: () => all(".collection").flatMap(({ collection }) => collection.selection.map(({ name }) => name)),
    location: texts(".way > button, .way > h1, #path button"),
    pivots: texts(".pivots button"),
    headings: texts("h1, h2"),
    buttons: texts("button"),
    menu: texts(".menu button"),
    notices: texts(".notice"),
    unreachable: () => all("button, a, input, select, textarea").filter(isOutOfReach).map((e) => namesOf(e)[0] ?? e.id),
    fields: () => all("input, select, textarea").filter((e) => !e.matches("[type=radio]:not(:checked)")).map((e) => `${e.name || e.id}=${e.value}`),
};

/** A request that can never pass, however long it waits. */
class BadRequest extends Error {}

function lookUp(table, name, kind) {
    if (Object.hasOwn(table, name)) return table[name];
    throw new BadRequest(`There is no ${kind} "${name}"; there are ${Object.keys(table).join(", ")}`);
}

function expectEqual(what, actual, wanted) {
    if (String(actual) !== wanted) throw new Error(`${what} is "${actual}", not "${wanted}"`);
}

function assert({ locator, assertion, expectedValue }) {
    if (assertion !== "contains") return expectEqual(`${assertion} of "${locator}"`, lookUp(properties, assertion, "assertion")(locator), expectedValue);
    const value = properties.value(locator);
    if (!value.includes(expectedValue)) throw new Error(`"${locator}" shows "${value}", without "${expectedValue}"`);
}

function see({ locator, not }) {
    const isShown = Boolean(find(locator)) || tidy(document.body.innerText).includes(locator);
    if (isShown === Boolean(not)) throw new Error(`"${locator}" is ${not ? "" : "not "}on the page`);
}

// ---- acting

function sendMouse(type, element) {
    element.focus();
    const { x, y, width, height } = element.getBoundingClientRect();
    element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX: x + width / 2, clientY: y + height / 2 }));
}

const mouse =
    (...types) =>
    ({ locator }) => {
        usable(locator);
        // A list may draw its items anew after the first event.
        return () => types.forEach((type) => sendMouse(type, need(locator)));
    };

/** In a drop-down list it chooses the entry with this text. */
function type({ locator, text = "" }) {
    const field = usable(locator);
    if (!field.matches("input, select, textarea") || field.readOnly) throw new BadRequest(`"${locator}" takes no text`);
    const option = field.options && [...field.options].find((entry) => entry.text === text || entry.value === text);
    if (field.options && !option) throw new Error(`"${locator}" does not offer "${text}"`);
    field.focus();
    field.value = option?.value ?? text;
    for (const name of ["input", "change"]) field.dispatchEvent(new Event(name, { bubbles: true }));
}

/** The browser leaves out its own reaction to keys that a script sends. */
function press(key) {
    endHaste();
    const target = document.activeElement;
    if (!target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }))) return;
    if (key === "Enter") target.matches("button, a") ? target.click() : target.form?.requestSubmit();
    if (key === "Escape") target.closest("dialog")?.close();
}

/** Each throws until the page is ready for it. It returns what it has read, or a function if the page may close by it. */
const actions = {
    find: see,
    read: ({ locator }) => properties.value(locator),
    query: ({ text }) => lookUp(queries, text, "query")().join(", "),
    list: ({ query, text }) => expectEqual(`The list of ${query}`, actions.query({ text: query }), text),
    click: mouse("click"),
    doubleClick: mouse("click", "dblclick"),
    rightClick: mouse("contextmenu"),
    type,
    press: ({ text }) => () => press(text),
    assert,
    // All its work is the waiting that comes before it.
    wait() {},
};

// ---- waiting

const pause = () => new Promise((resolve) => setTimeout(resolve, 40));

async function retry(work, seconds) {
    for (const end = performance.now() + seconds * 1000; ; await pause()) {
        try {
            return work();
        } catch (error) {
            if (error instanceof BadRequest || error instanceof DOMException || !(performance.now() < end)) throw error;
        }
    }
}

/** Waits until the page has nothing more to load or to draw. Pages put off their reactions by up to 150 ms. */
async function settle() {
    let changed = performance.now();
    const observer = new MutationObserver(() => (changed = performance.now()));
    observer.observe(document.body, { subtree: true, childList: true });
    for (const end = changed + usualPatience * 1000; performance.now() < Math.min(end, changed + 250); await pause()) {
        if (isWaiting() || all(".place[aria-busy=true]").length) changed = performance.now();
    }
    observer.disconnect();
}

/** One step: `{ action, locator, text, timeout, … }`. `beforeClosing` is called before it does what may close the page. */
async function perform(step, beforeClosing) {
    const action = lookUp(actions, step.action, "action");
    // Nothing would make these wait, so a page that is still loading would pass them.
    if (step.not || step.expectedValue === "false" || ["read", "query", "press", "wait"].includes(step.action)) await settle();
    const outcome = await retry(() => action(step), Number(step.timeout ?? usualPatience));
    if (typeof outcome !== "function") return outcome;
    beforeClosing?.();
    outcome();
}

// ---- Gherkin

const states = { selected: "isSelected", checked: "isChecked", disabled: "isReadonly", displayed: "isDisplayed" };

/** "$" stands for a text in single or double quotes. */
const phrases = [
    ["I click $", (locator) => ({ action: "click", locator })],
    ["I double-click $", (locator) => ({ action: "doubleClick", locator })],
    ["I right-click $", (locator) => ({ action: "rightClick", locator })],
    ["I type $ into $", (text, locator) => ({ action: "type", locator, text })],
    ["I choose $ in $", (text, locator) => ({ action: "type", locator, text })],
    ["I press $", (text) => ({ action: "press", text })],
    ["I wait for the page", () => ({ action: "wait" })],
    ["I read $", (locator) => ({ action: "read", locator })],
    ["I list the (\\w+)", (text) => ({ action: "query", text })],
    ["I should( not)? see $", (not, locator) => ({ action: "find", locator, not })],
    ["the (\\w+) should be $", (query, text) => ({ action: "list", query, text })],
    ["$ should show $", (locator, expectedValue) => ({ action: "assert", assertion: "value", locator, expectedValue })],
    ["$ should contain $", (locator, expectedValue) => ({ action: "assert", assertion: "contains", locator, expectedValue })],
    [
        `$ should( not)? be (${Object.keys(states).join("|")})`,
        (locator, not, state) => ({ action: "assert", assertion: states[state], locator, expectedValue: String(!not) }),
    ],
];
const quoted = `"[^"]*"|'[^']*'`;

function stepOf(line) {
    for (const [phrase, step] of phrases) {
        const pattern = `^(?:Given|When|Then|And|But) ${phrase.replaceAll("$", `(${quoted})`)}(?: within ([\\d.]+) seconds?)?$`;
        const words = line.match(pattern)?.slice(1).map((word) => word?.replace(/^["'](.*)["']$/s, "$1"));
        if (words) return { line, timeout: words.pop(), ...step(...words) };
    }
    throw new BadRequest(`Unknown step: ${line}`);
}

/** Steps end at a line break or, since a text command has only one line, at a semicolon. */
function parse(gherkin) {
    const lines = gherkin.replace(/^\s*(#|Feature:|Scenario:|Background:)[^\n;]*/gm, "").match(new RegExp(`(?:${quoted}|[^;\\n])+`, "g"));
    const steps = (lines ?? []).map((line) => line.trim()).filter(Boolean).map(stepOf);
    if (!steps.length) throw new BadRequest("There is no step");
    return steps;
}

/** Runs Gherkin steps and returns what they have read. `onStep` gets each line before it runs. */
export async function runSteps(gherkin, { onStep, beforeClosing }) {
    const read = [];
    const steps = parse(gherkin);
    for (const step of steps) {
        onStep?.(step.line);
        const fail = (error) => Promise.reject(new Error(`${step.line}: ${error.message}`));
        read.push(await perform(step, step === steps.at(-1) ? beforeClosing : undefined).catch(fail));
    }
    return read.filter((text) => text !== undefined).join("\n");
}

// ---- the exchange with the application

const requests = {
    async KTestWebAutomation(step, say) {
        const beforeClosing = () => say({ Pulse: true, answerIfClosed: { isPassed: true } });
        return { diagnosticInfo: await ("gherkin" in step ? runSteps(step.gherkin, { beforeClosing }) : perform(step, beforeClosing)) };
    },
    async BulkQuery({ bulkQueryName }) {
        const query = lookUp(queries, bulkQueryName, "query");
        await settle();
        return { result: { [bulkQueryName]: query() } };
    },
    async getLocatorData({ locator, action }) {
        await settle();
        return { data: String(lookUp(properties, action === "getValue" ? "value" : action, "action")(locator)) };
    },
    async Assertion(question) {
        await settle();
        await retry(() => assert(question), 2);
    },
};

const answerMessage =
    { "extension-manager": "KTestExtensionManagerResponse", "first-launch-personalize": "KTestPersonalizationScreenResponse" }[
        location.pathname.split("/").at(-2)
    ] ?? "ktestSaveDataFromAppHome";

/** A request is sent again while the page is slow to load, but must not click twice. */
const taken = new Set();

for (const [name, work] of Object.entries(requests)) {
    on(name, async (data, { request }) => {
        if (taken.has(request)) return;
        taken.add(request);
        const say = (message) => void call(answerMessage, { ...message, request });
        const pulses = setInterval(() => say({ Pulse: true }), 3000);
        try {
            say({ isPassed: true, ...(await work(data, say)) });
        } catch ({ message }) {
            say({ isPassed: false, retryStep: false, error: message, diagnosticInfo: tidy(document.body.innerText).slice(0, 2000) });
        }
        clearInterval(pulses);
    });
}
