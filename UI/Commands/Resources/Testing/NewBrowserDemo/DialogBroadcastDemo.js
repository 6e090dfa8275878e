import { log, onSend } from "./messages.js";

const channel = new BroadcastChannel("dialog-demo");
channel.addEventListener("message", ({ data }) => log(`Received: ${data}`));
onSend((text) => {
    channel.postMessage(text);
    log(`Sent: ${text}`);
});
