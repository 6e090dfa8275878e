// The content panel of the home tab, in its own browser.

import { contentPanel } from "../veltra-home-tab/content.js";

document.body.prepend(contentPanel());
