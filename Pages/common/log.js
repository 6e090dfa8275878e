// Writes the messages of a page to the application's log.

import { call } from "./bridge.js";

const levels = ["TRACE", "DEBUG", "INFO", "WARN", "ERROR", "FATAL", "OFF"];

/** Writes a message, unless the application only wants more serious ones. */
export async function log(level, message) {
    const { commonConfig } = await call("getCDEConfig");
    if (levels.indexOf(level) >= levels.indexOf(commonConfig.logLevel)) call("applog", { level, message });
}
