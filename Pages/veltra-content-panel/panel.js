// One half of the home tab, in a browser of its own.

import { contentPanel } from "../veltra-home-tab/content.js";

document.body.prepend(contentPanel());
