import { type DOMAttributes, type SyntheticEvent, useEffect, useRef } from 'react';

const DRIFT_PX = 10;

/** React hands on the events of a dialog or menu to the element that it is written in. */
const isOwn = ({ currentTarget, target }: SyntheticEvent) => currentTarget.contains(target as Node);

/** Handlers to spread on an element. The click that ends a long press is swallowed; a right click or the menu key counts as one. */
export function useLongPress(onLongPress: (() => void) | undefined, delayMs = 500): DOMAttributes<HTMLElement> {
  const press = useRef({ timer: 0, x: 0, y: 0, fired: false }).current;
  useEffect(() => () => window.clearTimeout(press.timer), [press]);
  if (!onLongPress) return {};

  const cancel = () => window.clearTimeout(press.timer);
  const fire = () => {
    cancel();
    press.fired = true;
    onLongPress();
  };
  return {
    onPointerDown(event) {
      cancel();
      Object.assign(press, { x: event.clientX, y: event.clientY, fired: false });
      if (event.button === 0 && isOwn(event)) press.timer = window.setTimeout(fire, delayMs);
    },
    onPointerMove(event) {
      if (Math.hypot(event.clientX - press.x, event.clientY - press.y) > DRIFT_PX) cancel();
    },
    onPointerUp: cancel,
    onPointerLeave: cancel,
    onPointerCancel: cancel,
    onKeyDownCapture() {
      press.fired = false;
    },
    onContextMenu(event) {
      if (!isOwn(event)) return;
      event.preventDefault();
      if (!press.fired) fire();
    },
    onClickCapture(event) {
      if (!press.fired) return;
      press.fired = false;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
