// The home tab in one page. Its two halves know nothing of each other: they talk through the application.

import { contentPanel } from "./content.js";
import { sidePanel } from "./side.js";

document.body.prepend(sidePanel(), contentPanel());
