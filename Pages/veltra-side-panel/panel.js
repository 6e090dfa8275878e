// One half of the home tab, in a browser of its own.

import { sidePanel } from "../veltra-home-tab/side.js";

document.body.prepend(sidePanel());
