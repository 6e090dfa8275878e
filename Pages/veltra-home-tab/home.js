// The home tab with both panels in one page. They don't call each other, but communicate through the application and
// the events of `session.js`.

import { contentPanel } from "./content.js";
import { sidePanel } from "./side.js";

document.body.prepend(sidePanel(), contentPanel());
