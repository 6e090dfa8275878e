// Executes the requests of automated tests in any page. The bridge loads this module with the first request.

import { call, isWaiting, on } from "./bridge.js";
import { endHaste } from "./second-click.js";

/** The time in seconds for which a step waits for its element, unless the step has its own `timeout`. */
const usualPatience = 30;

// ---- finding elements

/** Names of elements for test scripts, which stay the same when the markup changes. */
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
    "dialog-field": "dialog input, dialog textarea",
};

const tidy = (text) => (text ?? "").replace(/\s+/g, " ").trim();
const all = (selector, root = document) => [...root.querySelectorAll(selector)].filter((e) => e.getClientRects().length);
const controls = "button, a, input, select, textarea, label, .item";

/** The parts of the page that the user can use now, the topmost first. */
const layers = () => [...all(".menu"), document.querySelector("dialog[open]") ?? document.body];

function namesOf(element) {
    const own = [...element.childNodes].filter((node) => node.nodeType === Node.TEXT_NODE).map((node) => node.data);
    return [own.join(""), element.ariaLabel, element.placeholder, element.title].map(tidy).filter(Boolean);
}

/** Scrolls to a list item. A list only has elements for the visible items. */
function scrollTo(name, layer) {
    for (const { collection } of all(".collection", layer)) collection.scrollTo((item) => item.name === name);
}

/**
 * Finds an element. `locator` is one of the names above, a selector that begins with "#", "." or "[", or the element's
 * text, label, placeholder or tooltip.
 */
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

/**
 * Whether the user can scroll to an element outside the visible area. `direction` is "X" or "Y". The page itself only
 * scrolls vertically.
 */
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

/** The results contain no times and no ids of files, so that they can be compared with those of another run. */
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

/** An error in the request itself, so that trying again is useless. */
class BadRequest extends Error {}

function lookUp(table, name, kind) {
    if (Object.hasOwn(table, name)) return table[name];
    throw new BadRequest(`There is no ${kind} "${name}"; there are ${Object.keys(table).join(", ")}`);
}

const listOf = (query) => lookUp(queries, query, "query")().join(", ");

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
        // The element is searched again for each event, since a list may redraw its items after the first one.
        return () => types.forEach((type) => sendMouse(type, need(locator)));
    };

/** Enters a text, or selects the entry with this text in a drop-down list. */
function type({ locator, text = "" }) {
    const field = usable(locator);
    if (!field.matches("input, select, textarea") || field.readOnly) throw new BadRequest(`"${locator}" takes no text`);
    const option = field.options && [...field.options].find((entry) => entry.text === text || entry.value === text);
    if (field.options && !option) throw new Error(`"${locator}" does not offer "${text}"`);
    field.focus();
    field.value = option?.value ?? text;
    for (const name of ["input", "change"]) field.dispatchEvent(new Event(name, { bubbles: true }));
}

/**
 * Sends a key to the focused element. The browser doesn't react to keys from scripts, so the default actions of Enter
 * and Escape are done here.
 */
function press(key) {
    endHaste();
    const target = document.activeElement;
    if (!target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }))) return;
    if (key === "Enter") target.matches("button, a") ? target.click() : target.form?.requestSubmit();
    if (key === "Escape") target.closest("dialog")?.close();
}

/**
 * The actions of steps. `run` throws an error until the page is ready for it. It returns the text that it has read, or a
 * function for work that may close the page. With `settlesFirst`, the action waits until the page has stopped changing.
 * Otherwise it would succeed immediately while the page is still loading, or act on an item of the former list.
 */
const actions = {
    find: { run: see },
    read: { run: ({ locator }) => properties.value(locator), settlesFirst: true },
    query: { run: ({ text }) => listOf(text), settlesFirst: true },
    list: { run: ({ query, text }) => expectEqual(`The list of ${query}`, listOf(query), text) },
    click: { run: mouse("click"), settlesFirst: true },
    doubleClick: { run: mouse("click", "dblclick"), settlesFirst: true },
    rightClick: { run: mouse("contextmenu"), settlesFirst: true },
    type: { run: type },
    press: { run: ({ text }) => () => press(text), settlesFirst: true },
    assert: { run: assert },
    wait: { run() {}, settlesFirst: true },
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

/** Waits until the page has loaded and hasn't changed for 250 ms. Pages delay most changes by less than that. */
async function settle() {
    let changed = performance.now();
    const observer = new MutationObserver(() => (changed = performance.now()));
    observer.observe(document.body, { subtree: true, childList: true });
    for (const end = changed + usualPatience * 1000; performance.now() < Math.min(end, changed + 250); await pause()) {
        if (isWaiting() || all(".place[aria-busy=true]").length) changed = performance.now();
    }
    observer.disconnect();
}

/**
 * Executes one step: `{ action, locator, text, timeout, … }`. `onDone` gets the text that it has read. It is called before
 * work that may close the page or load it again.
 */
async function perform(step, onDone) {
    const { run, settlesFirst } = lookUp(actions, step.action, "action");
    // A dialog can be cancelled while its work is still running.
    const isInDialog = step.action === "click" && find(step.locator)?.closest("dialog");
    // Steps that expect something to be absent would also succeed too early.
    if ((settlesFirst && !isInDialog) || step.not || step.expectedValue === "false") await settle();
    const outcome = await retry(() => run(step), Number(step.timeout ?? usualPatience));
    if (typeof outcome !== "function") return onDone(outcome);
    onDone();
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

/** Splits a script into steps. They end at a line break or at a semicolon, since a text command has only one line. */
function parse(gherkin) {
    const lines = gherkin.replace(/^\s*(#|Feature:|Scenario:|Background:)[^\n;]*/gm, "").match(new RegExp(`(?:${quoted}|[^;\\n])+`, "g"));
    const steps = (lines ?? []).map((line) => line.trim()).filter(Boolean).map(stepOf);
    if (!steps.length) throw new BadRequest("There is no step");
    return steps;
}

/**
 * Runs steps and returns the texts that they have read. `onStep` is called with the line of each step before it runs, and
 * `onProgress` when it is done. With the last progress, the steps can continue after the page was loaded again.
 */
async function runAll(steps, { onStep, onProgress, progress }) {
    const { done, read } = progress ?? { done: 0, read: [] };
    for (const [index, step] of steps.entries()) {
        if (index < done) continue;
        onStep?.(step.line);
        const onDone = (text) => {
            if (text !== undefined) read.push(text);
            onProgress?.({ done: index + 1, read });
        };
        await perform(step, onDone).catch((error) => {
            throw step.line ? new Error(`${step.line}: ${error.message}`) : error;
        });
    }
    return read.join("\n");
}

export const runSteps = (gherkin, options) => runAll(parse(gherkin), options);

// ---- communication with the application

const requests = {
    async KTestWebAutomation(step, say, progress) {
        const steps = "gherkin" in step ? parse(step.gherkin) : [step];
        const onProgress = (now) => {
            const answer = { isPassed: true, diagnosticInfo: now.read.join("\n") };
            say({ Pulse: true, progress: now, ...(now.done === steps.length && { answerIfClosed: answer }) });
        };
        return { diagnosticInfo: await runAll(steps, { onProgress, progress }) };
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

/**
 * The requests that were received. The application repeats a request while the page loads slowly, but it must be
 * executed only once.
 */
const taken = new Set();

for (const [name, work] of Object.entries(requests)) {
    on(name, async (data, { request, progress }) => {
        if (taken.has(request)) return;
        taken.add(request);
        const say = (message) => void call(answerMessage, { ...message, request });
        const pulses = setInterval(() => say({ Pulse: true }), 3000);
        try {
            say({ isPassed: true, ...(await work(data, say, progress)) });
        } catch ({ message }) {
            say({ isPassed: false, retryStep: false, error: message, diagnosticInfo: tidy(document.body.innerText).slice(0, 2000) });
        }
        clearInterval(pulses);
    });
}
