// The page of the test `CDE_history_test_interface`: sends the history page's messages about an entry, and reports
// whether the application has accepted each of them.
import { call } from "../common/bridge.js";
import { commitOf, sampleHistory } from "./rows.js";

const [version] = sampleHistory().versions;
const messages = { "history.setSelected": "setSelectedCommit", "history.open": "openHistoryCommit", "history.chooseCommit": "choose_commit" };
const results = {};
for (const [test, message] of Object.entries(messages)) {
    const { status } = await call(message, commitOf(version));
    results[test] = { status: status === true };
}
call("CDEITTestFinished", results);
