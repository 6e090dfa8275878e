// The side panel of the home tab, in its own browser.

import { sidePanel } from "../veltra-home-tab/side.js";

document.body.prepend(sidePanel());
