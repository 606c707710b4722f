/** On a touch screen no click says that it is a second one. */
const DOUBLE_TAP_MS = 300;
const NEAR_PX = 20;

const CONTROLS = `button, a, label, summary, select, input, ${['button', 'option', 'tab', 'switch', 'checkbox', 'radio']
  .map((role) => `[role="${role}"]`)
  .join()}, [role^="menuitem"]`;

/** Its name without figures: a button that counts along keeps its meaning. */
const meaningOf = (control: Element): string =>
  (control.getAttribute('aria-label') ?? control.textContent ?? '').replace(/[\d.,]+/g, '');

interface Press {
  at: number;
  x: number;
  y: number;
  control: Element;
  meaning: string;
  /** A card's stepper takes over from the card. */
  box: Element | null;
}

let first: Press | null = null;
let isTouch = false;

function isSecondOf({ at, x, y }: Press, { detail, timeStamp, clientX, clientY }: MouseEvent): boolean {
  const isNear = Math.hypot(clientX - x, clientY - y) < NEAR_PX;
  return isNear && (detail > 1 || (isTouch && timeStamp - at < DOUBLE_TAP_MS));
}

const meansTheSame = (press: Press, control: Element): boolean =>
  control === press.control
    ? meaningOf(control) === press.meaning
    : press.control.isConnected && Boolean(press.box?.contains(control));

/** The second half of a double press was meant for what the first one hit, and not for what has taken its place. */
function dropSecondHalf(event: MouseEvent): void {
  const control = event.target instanceof Element && event.target.closest(CONTROLS);
  // A key presses what has the focus.
  if (event.detail === 0) return;
  if (!control) {
    first = null;
    return;
  }
  if (first && isSecondOf(first, event) && !meansTheSame(first, control)) {
    event.preventDefault();
    event.stopImmediatePropagation();
    return;
  }
  const { timeStamp: at, clientX: x, clientY: y } = event;
  first = { at, x, y, control, meaning: meaningOf(control), box: control.parentElement };
}

globalThis.window?.addEventListener('pointerdown', ({ pointerType }) => (isTouch = pointerType === 'touch'), true);
globalThis.window?.addEventListener('click', dropSecondHalf, true);
