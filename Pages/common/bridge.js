// The communication between a page and the application that shows it. Data are sent as JSON.

const port = new Promise((resolve) => {
    if (!globalThis.qt?.webChannelTransport) return resolve(null);
    new QWebChannel(qt.webChannelTransport, (channel) => resolve(channel.objects.application));
});

const calls = new Map();
const handlers = new Map();
const early = [];
let openTickets = 0;
// Starts with a random number, so that the page doesn't receive an answer to a call of the previous page.
let lastCall = Math.floor(Math.random() * 1e9);

const read = (text) => {
    try {
        return JSON.parse(text);
    } catch {
        return text;
    }
};
const write = (value) => (typeof value === "string" ? value : JSON.stringify(value ?? {}));

/** Functions that are called before each message, for measurements. */
export const watchers = new Set();

/** Sends a message and returns a promise of the answer as text. Needed for texts that could be read as numbers. */
export async function callForText(message, args = {}) {
    for (const watch of watchers) watch();
    const application = await port;
    if (!application) throw new Error(`Nobody answers "${message}": this page runs outside the application.`);
    const number = ++lastCall;
    const answer = new Promise((resolve) => calls.set(number, resolve));
    application.call(number, message, write(args));
    return answer;
}

/** Sends a message and returns a promise of the answer. */
export const call = async (message, args) => read(await callForText(message, args));

/**
 * Adds a handler for an event: `on("CDERefresh", (data, details) => …)`. If the event came inside an AGG_EVENT or
 * KTestWebAutomation, `details` is the data of that outer event, such as `complete` and `failed`. Events that arrived
 * while there was no handler for them are delivered now. If the application has asked a question, the handler returns
 * the answer. Returns a function that removes the handler.
 */
export function on(name, handler) {
    if (!handlers.has(name)) handlers.set(name, new Set());
    handlers.get(name).add(handler);
    for (const event of early.filter((event) => event.name === name)) {
        early.splice(early.indexOf(event), 1);
        deliver(event);
    }
    return () => handlers.get(name).delete(handler);
}

/**
 * Opens a ticket of the service, such as "get_recent_items", and returns a promise of its data. `progress` is called
 * with partial answers.
 */
export function ticket(name, args = {}, progress = () => {}) {
    const id = `ticket-${++lastCall}`;
    ++openTickets;
    return new Promise((resolve, reject) => {
        const stop = on(id, (data, { complete, failed }) => {
            if (!complete && !failed) return progress(data);
            stop();
            failed ? reject(Object.assign(new Error(data?.error_reason ?? name), { data })) : resolve(data);
        });
        call("openTicket", { id, name, arguments: args }).then((opened) => {
            if (opened === true) return;
            stop();
            reject(new Error(`The ticket "${name}" could not be opened.`));
        }, reject);
    }).finally(() => --openTickets);
}

/** Whether a message or a ticket has not been answered yet. */
export const isWaiting = () => calls.size + openTickets > 0;

async function deliver({ name, data, details, number }) {
    let answer;
    for (const handler of [...(handlers.get(name) ?? [])]) answer = (await handler(data, details)) ?? answer;
    if (number) (await port).answer(number, write(answer ?? ""));
}

function receive(application, number, name, payload, isQuestion) {
    application.received(number);
    let data = read(payload);
    let details = {};
    // AGG_EVENT and KTestWebAutomation only carry another event, with its name and its data.
    const isTest = name === "KTestWebAutomation";
    if (isTest) import("./automation.js");
    if ((name === "AGG_EVENT" || isTest) && data?.event) {
        details = data;
        name = data.event;
        data = typeof data.data === "string" ? read(data.data) : data.data;
    }
    const event = { name, data, details, number: isQuestion ? number : 0 };
    if (handlers.get(name)?.size) deliver(event);
    else if (early.push(event) > 1000) early.shift();
}

port.then((application) => {
    if (!application) return;
    application.answered.connect((number, handled, text) => {
        if (!handled && !text) console.debug(`No answer to message ${number}`);
        calls.get(number)?.(text);
        calls.delete(number);
    });
    // The application sends a long text in several parts.
    let begun = "";
    application.continued.connect((part) => (begun += part));
    application.sent.connect((number, name, lastPart, isQuestion) => {
        const payload = begun + lastPart;
        begun = "";
        receive(application, number, name, payload, isQuestion);
    });
    application.start();
});
