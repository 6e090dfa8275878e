// Importing this file protects the page against a second click or Enter that the user hasn't meant.

/**
 * Returns the part of the page that contains the event's target and that may appear or disappear, such as a menu or a
 * dialog.
 */
const layerOf = ({ target }) => target.closest?.(".collection, .menu, .notice, .state, dialog") ?? null;
/** Returns the control that an event concerns. For a key in a list, this is the active item. */
const controlOf = ({ target }) =>
    target.closest?.("button, input") ?? document.getElementById(target.getAttribute?.("aria-activedescendant"));
/**
 * Returns a name that identifies a control. It includes the text beside the control, since many buttons have the same
 * name, such as "Remove".
 */
const nameOf = (control) => control && [control.ariaLabel, control.textContent, control.parentElement.textContent].join();
let pressed = { layer: null };
let entered = -Infinity;

/** Makes the next press of Enter count, even if it follows quickly, as in a test script. */
export const endHaste = () => void (entered = -Infinity);

/**
 * Ignores the second click of a double click, or a second quick press of Enter, if the first one has opened, closed or
 * replaced something at this place. Otherwise it would activate a control that the user hasn't meant.
 */
function keepToOneLayer(event) {
    const isEnter = event.key === "Enter";
    const isSecond = isEnter ? event.repeat || performance.now() - entered < 500 : event.detail > 1;
    // Some controls are redrawn after each press. By their name they are recognised as the same control.
    const control = controlOf(event);
    const isReplaced = pressed.control?.isConnected === false && pressed.name !== nameOf(control);
    if (isSecond && (isReplaced || layerOf(event) !== pressed.layer)) {
        event.preventDefault();
        event.stopPropagation();
        return;
    }
    if (isEnter || (event.type === "mousedown" && !isSecond)) pressed = { layer: layerOf(event), control, name: nameOf(control) };
    if (event.type === "keydown") entered = isEnter ? performance.now() : -Infinity;
}
for (const name of ["mousedown", "click", "dblclick", "keydown"]) addEventListener(name, keepToOneLayer, { capture: true });
