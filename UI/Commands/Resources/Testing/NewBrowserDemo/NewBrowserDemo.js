import { call, on } from "../../../../../../../VeltraCDEHostApps/common/bridge.js";
import { log, onSend } from "./messages.js";

on("CPPEvent", ({ key }) => log(`Event: ${key}`));
on("CPPQuery", ({ key1, key2 }) => {
    log(`Query: ${key1}; ${key2}`);
    return "this is the answer from JavaScript";
});
onSend(async (text) => log(`Answer: ${await call("JSQuery", text)}`));
document.getElementById("close").addEventListener("click", () => (location.hash = "close"));
