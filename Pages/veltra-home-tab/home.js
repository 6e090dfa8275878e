// The home tab with both panels in one page. The panels don't call each other, but communicate through the application.

import { contentPanel } from "./content.js";
import { sidePanel } from "./side.js";

document.body.prepend(sidePanel(), contentPanel());
