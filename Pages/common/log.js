// Lines of a component's page in the application's log.

import { call } from "./bridge.js";

const levels = ["TRACE", "DEBUG", "INFO", "WARN", "ERROR", "FATAL", "OFF"];

/** Writes a line, unless the application only wants to hear of worse. */
export async function log(level, message) {
    const { commonConfig } = await call("getCDEConfig");
    if (levels.indexOf(level) >= levels.indexOf(commonConfig.logLevel)) call("applog", { level, message });
}
